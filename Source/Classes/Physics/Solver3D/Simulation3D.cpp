#include "Classes/Physics/Solver3D/Simulation3D.h"

#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Constraint3D.h"
#include "Classes/Physics/Solver3D/ContactSet.h"
#include "Classes/Physics/Solver3D/GroundEdits.h"
#include "Classes/Physics/Solver3D/ImpulseSolver.h"
#include "Classes/Physics/Solver3D/Proximity.h"
#include "Classes/Physics/Solver3D/SurfaceContacts.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btSimulationIslandManager.h>

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// With fewer, high stacks fall over.
constexpr int MIN_ITERATIONS = 12;

// Metres per second.
constexpr float MIN_SLIDING_SPEED = 0.05f;
constexpr float MIN_BOUNCE_SPEED = 0.2f;
constexpr float MIN_PARTING_SPEED = 0.1f;
constexpr float MIN_WAKING_SPEED = 0.002f;

/// What has fallen onto scenery for no more than a substep does not bounce, or it would do so for ever where substeps
/// are long. This leaves room for rounding.
constexpr float LONGER_FALL = 1.01f;

/// Friction or elasticity between two surfaces that are both infinite, which the solver can't take.
constexpr float MAX_RESPONSE = 1e6f;

/// Bullet looks for contacts no farther off than 2 % of a body's size. What falls farther in a substep would land with
/// all its speed, and bounce for ever. This is the most, in metres, that is looked ahead for it.
constexpr float MAX_FALL = 0.011f;

/// Bullet keeps points that are farther apart than this, but they are not reported.
constexpr float CONTACT_DISTANCE = 0.005f;

/// Of what lies on something, in metres, so that it does not lose touch by a rounding error.
constexpr float RESTING_DEPTH = 1e-4f;

/// Beyond its bounds, a body matters to what is as near as this. A player's body floats a little above the ground.
constexpr float REACH = 0.1f;

Aabb GetReach(const Body3D& body) {
    btVector3 low, high;
    body.GetRigidBody().getAabb(low, high);
    return {FromBullet(low) - REACH, FromBullet(high) + REACH};
}

Body3D& BodyOf(const btBroadphaseProxy& proxy) {
    return Body3D::Of(*static_cast<const btCollisionObject*>(proxy.m_clientObject));
}

bool RespondSolidly(const PhysicsWorld& world, const btCollisionObject& a, const btCollisionObject& b) {
    const int response = world.GetCollisionResponse(Body3D::Of(a).GetNode(), Body3D::Of(b).GetNode());
    return response != RESPONSE_NONE && response != RESPONSE_OVERLAP;
}

int FaceOf(const Body3D& body, int triangle) {
    const auto& parts = body.GetCollision().GetParts();
    return parts.size() == 1 ? parts.front().GetFace(triangle) : 0;
}

/// Whether scenery has come over half of a body or more, and so would push it out at the back or into the floor. Both
/// have travelled since the last step. `away` leads from the scenery to the body, whose inner radius is `size`.
bool IsOverrun(const btManifoldPoint& contact, const btVector3& away, const btVector3& sceneryTravel,
               const btVector3& bodyTravel, float size) {
    if (contact.m_contactPointFlags & ContactSet::STEADY || sceneryTravel.dot(away) > size) return false;
    return contact.m_contactPointFlags & ContactSet::REVERSED ||
           contact.getDistance() + away.dot(sceneryTravel - bodyTravel) < -size;
}

struct BodyCollector : btBroadphaseAabbCallback {
    bool process(const btBroadphaseProxy* proxy) override {
        bodies.push_back(&BodyOf(*proxy));
        return true;
    }

    std::vector<Body3D*> bodies;
};

} // namespace

/// Filters pairs by their collision types. It does so in every step, since types and responses can change.
///
/// Debian builds Bullet without its own support for threads. The pairs are spread over threads here, which takes care
/// of what they share: Bullet's pools and its list of manifolds.
class Simulation3D::Dispatcher : public btCollisionDispatcher {
public:
    explicit Dispatcher(Simulation3D& owner)
        : btCollisionDispatcher(&owner.configuration), owner(owner), world(owner.world), workers(owner.workers) {}

    void dispatchAllCollisionPairs(btOverlappingPairCache* cache, const btDispatcherInfo& info,
                                   btDispatcher*) override {
        btBroadphasePair* const pairs = cache->getOverlappingPairArrayPtr();
        const int count = cache->getNumOverlappingPairs(), listed = m_manifoldsPtr.size();
        std::vector<ManifoldChanges> changes((count + PAIRS_PER_PART - 1) / PAIRS_PER_PART);
        workers.Run(changes.size(), [&](int part, int) {
            ownChanges = &changes[part];
            for (int i = part * PAIRS_PER_PART; i < Min(count, (part + 1) * PAIRS_PER_PART); ++i)
                Collide(pairs[i], info);
            ownChanges = nullptr;
        });

        // In the order of the pairs, so that runs repeat exactly.
        int index = listed;
        for (const ManifoldChanges& change : changes) {
            for (btPersistentManifold* manifold : change.made) {
                m_manifoldsPtr[index] = manifold;
                manifold->m_index1a = index++;
            }
        }
        for (const ManifoldChanges& change : changes)
            for (btPersistentManifold* manifold : change.released) btCollisionDispatcher::releaseManifold(manifold);
    }

    btPersistentManifold* getNewManifold(const btCollisionObject* a, const btCollisionObject* b) override {
        std::scoped_lock lock(mutex);
        btPersistentManifold* manifold = btCollisionDispatcher::getNewManifold(a, b);
        const float fall = owner.GetGravity().Length() * owner.substep * owner.substep;
        if (a->isStaticOrKinematicObject() || b->isStaticOrKinematicObject())
            manifold->setContactBreakingThreshold(Max(manifold->getContactBreakingThreshold(), Min(fall, MAX_FALL)));
        if (ownChanges) ownChanges->made.push_back(manifold);
        return manifold;
    }

    void releaseManifold(btPersistentManifold* manifold) override {
        if (ownChanges)
            ownChanges->released.push_back(manifold);
        else
            btCollisionDispatcher::releaseManifold(manifold);
    }

    /// Each triangle that a body touches takes one for a moment. The heap keeps some ready for each thread.
    void* allocateCollisionAlgorithm(int size) override { return ::operator new(size); }
    void freeCollisionAlgorithm(void* algorithm) override { ::operator delete(algorithm); }

    bool needsCollision(const btCollisionObject* a, const btCollisionObject* b) override {
        return btCollisionDispatcher::needsCollision(a, b) && RespondSolidly(world, *a, *b) &&
               !AvoidsByItself(Body3D::Of(*a), Body3D::Of(*b)) && !AvoidsByItself(Body3D::Of(*b), Body3D::Of(*a));
    }

    bool needsResponse(const btCollisionObject* a, const btCollisionObject* b) override {
        return btCollisionDispatcher::needsResponse(a, b) && RespondSolidly(world, *a, *b);
    }

private:
    static constexpr int PAIRS_PER_PART = 64;

    void Collide(btBroadphasePair& pair, const btDispatcherInfo& info) {
        const auto &a = BodyOf(*pair.m_pProxy0).GetRigidBody(), &b = BodyOf(*pair.m_pProxy1).GetRigidBody();
        if (!needsCollision(&a, &b)) return;
        const btCollisionObjectWrapper first(nullptr, a.getCollisionShape(), &a, a.getWorldTransform(), -1, -1),
            second(nullptr, b.getCollisionShape(), &b, b.getWorldTransform(), -1, -1);
        if (!pair.m_algorithm) pair.m_algorithm = findAlgorithm(&first, &second, nullptr, BT_CONTACT_POINT_ALGORITHMS);
        ContactSet contacts(&first, &second);
        pair.m_algorithm->processCollision(&first, &second, info, &contacts);
        contacts.Store();
    }

    struct ManifoldChanges {
        std::vector<btPersistentManifold*> made, released;
    };

    /// Of the part that the thread is busy with.
    static thread_local inline ManifoldChanges* ownChanges = nullptr;

    /// Players keep out of the scenery by their own rules.
    static bool AvoidsByItself(const Body3D& player, const Body3D& other) {
        return player.IsPlayer() && !other.IsDynamic();
    }

    const Simulation3D& owner;
    const PhysicsWorld& world;
    WorkerGroup& workers;
    std::mutex mutex;
};

/// Sorts what has to be solved into parts that have no moving body in common.
class Simulation3D::Islands : public btSimulationIslandManager::IslandCallback {
public:
    struct Part {
        std::vector<btCollisionObject*> bodies;
        std::vector<btPersistentManifold*> manifolds;
        std::vector<btTypedConstraint*> constraints;
    };

    explicit Islands(const btAlignedObjectArray<btTypedConstraint*>& constraints) {
        for (int i = 0; i < constraints.size(); ++i) {
            const int child = constraints[i]->getRigidBodyA().getIslandTag();
            joints.emplace(child >= 0 ? child : constraints[i]->getRigidBodyB().getIslandTag(), constraints[i]);
        }
    }

    void processIsland(btCollisionObject** bodies, int bodyCount, btPersistentManifold** manifolds, int manifoldCount,
                       int island) override {
        if (parts.empty() || parts.back().manifolds.size() + parts.back().constraints.size() >= MIN_PART_SIZE)
            parts.emplace_back();
        Part& part = parts.back();
        part.bodies.insert(part.bodies.end(), bodies, bodies + bodyCount);
        part.manifolds.insert(part.manifolds.end(), manifolds, manifolds + manifoldCount);
        for (auto [joint, end] = joints.equal_range(island); joint != end; ++joint)
            part.constraints.push_back(joint->second);
    }

    std::vector<Part> parts;

private:
    /// In manifolds and joints. Smaller islands share a part, since each takes the solver some preparation.
    static constexpr size_t MIN_PART_SIZE = 256;

    std::multimap<int, btTypedConstraint*> joints; ///< By island.
};

class Simulation3D::Dynamics : public btDiscreteDynamicsWorld {
public:
    explicit Dynamics(Simulation3D& owner)
        : btDiscreteDynamicsWorld(owner.dispatcher.get(), &owner.broadphase, nullptr, &owner.configuration),
          owner(owner) {}

    /// Unlike stepSimulation(), takes exactly that many substeps.
    void Advance(int substeps) {
        applyGravity();
        for (int i = 0; i < substeps; ++i) {
            owner.stepElapsed = owner.substep * static_cast<float>(i);
            internalSingleStepSimulation(owner.substep);
        }
        clearForces();
    }

    void solveConstraints(btContactSolverInfo& info) override {
        for (int i = 0; i < m_dispatcher1->getNumManifolds(); ++i) {
            btPersistentManifold& manifold = *m_dispatcher1->getManifoldByIndexInternal(i);
            if (manifold.getNumContacts() > 0 &&
                !RespondSolidly(owner.world, *manifold.getBody0(), *manifold.getBody1()))
                manifold.clearManifold(); // of what no longer pushes each other
        }
        MendSurfaceContacts(*m_dispatcher1, owner.workers);
        for (int i = 0; i < m_dispatcher1->getNumManifolds(); ++i)
            owner.PrepareContacts(*m_dispatcher1->getManifoldByIndexInternal(i));

        for (int i = 0; i < m_constraints.size(); ++i) Constraint3D::Of(*m_constraints[i]).ReportLoads();
        for (int i = 0; i < m_constraints.size(); ++i) Constraint3D::Of(*m_constraints[i]).ApplyLoads();

        Islands islands(m_constraints);
        m_islandManager->buildAndProcessIslands(m_dispatcher1, this, &islands);
        while (std::ssize(solvers) < owner.workers.GetThreadCount())
            solvers.push_back(std::make_unique<ImpulseSolver>());
        owner.workers.Run(islands.parts.size(), [&](int part, int thread) {
            auto& [bodies, manifolds, constraints] = islands.parts[part];
            solvers[thread]->setRandSeed(owner.substepCount);
            solvers[thread]->solveGroup(bodies.data(), bodies.size(), manifolds.data(), manifolds.size(),
                                        constraints.data(), constraints.size(), info, nullptr, m_dispatcher1);
        });
    }

    /// Bullet's own continuous collision sweeps a sphere, and leaves out bodies of several parts.
    void integrateTransforms(btScalar seconds) override {
        std::vector<Body3D*> moving;
        ForEachDynamicBody([&](Body3D& body) {
            if (!body.GetRigidBody().isActive()) return;
            body.PlanMove(seconds);
            if (body.MovesFreely()) moving.push_back(&body);
        });
        std::vector<uint8_t> waits(moving.size());
        owner.workers.Run((moving.size() + BODIES_PER_PART - 1) / BODIES_PER_PART, [&](int part, int) {
            for (size_t i = part * BODIES_PER_PART; i < Min(moving.size(), (part + 1) * BODIES_PER_PART); ++i)
                waits[i] = !moving[i]->MoveAmongScenery();
        });
        for (size_t i = 0; i < moving.size(); ++i)
            if (waits[i]) moving[i]->Move();
        for (Body3D* body : moving) body->FinishMove();
        ++owner.substepCount;
        owner.sceneryTravel = 0;
    }
    void createPredictiveContacts(btScalar) override {}

    template <class Visit>
    void ForEachDynamicBody(Visit visit) {
        for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i) visit(Body3D::Of(*m_nonStaticRigidBodies[i]));
    }

    /// All that hangs together comes to rest together, though only some of it may lie on something.
    void ShareNeighbours() {
        for (bool changed = true; std::exchange(changed, false);)
            for (int i = 0; i < m_constraints.size(); ++i)
                changed |= Constraint3D::Of(*m_constraints[i]).ShareNeighbours();
    }

    bool HasDynamicBodies() const { return m_nonStaticRigidBodies.size() > 0; }

    /// Taking bodies out one by one searches these lists each time.
    void ForgetPairsAndBodies() {
        btOverlappingPairCache& cache = *getPairCache();
        while (const int count = cache.getNumOverlappingPairs()) {
            const btBroadphasePair& last = cache.getOverlappingPairArray()[count - 1];
            cache.removeOverlappingPair(last.m_pProxy0, last.m_pProxy1, m_dispatcher1);
        }
        m_nonStaticRigidBodies.clear();
    }

private:
    static constexpr size_t BODIES_PER_PART = 64;

    Simulation3D& owner;
    std::vector<std::unique_ptr<ImpulseSolver>> solvers; ///< One for each thread.
};

std::unique_ptr<Simulation> CreateSimulation3D(PhysicsWorld& world) {
    return std::make_unique<Simulation3D>(world);
}

Simulation3D::Simulation3D(PhysicsWorld& world)
    : world(world), dispatcher(std::make_unique<Dispatcher>(*this)), dynamics(std::make_unique<Dynamics>(*this)),
      ground(0, nullptr, nullptr) {
    dynamics->setForceUpdateAllAabbs(false);
    btContactSolverInfo& info = dynamics->getSolverInfo();
    info.m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS | SOLVER_ENABLE_FRICTION_DIRECTION_CACHING;
    info.m_restitutionVelocityThreshold = MIN_BOUNCE_SPEED;
    info.m_linearSlop = RESTING_DEPTH;
}

Simulation3D::~Simulation3D() = default;

std::unique_ptr<Body> Simulation3D::CreateBody(PhysicsNode& node) {
    return std::make_unique<Body3D>(*this, node);
}

std::unique_ptr<Constraint> Simulation3D::CreateConstraint(const JointSettings& settings, Body* parent, Body& child) {
    if (settings.kind == JointKind::Rope) return nullptr;
    return std::make_unique<Constraint3D>(*this, settings, static_cast<Body3D*>(parent), static_cast<Body3D&>(child));
}

const Vec3& Simulation3D::GetGravity() const {
    return world.GetGravity();
}

btDynamicsWorld& Simulation3D::GetDynamics() {
    return *dynamics;
}

void Simulation3D::SettingsChanged() {
    dynamics->ForEachDynamicBody([](Body3D& body) { body.SettingsChanged(); });
    for (const auto& entry : waiting) entry.first->SettingsChanged();
}

void Simulation3D::PrepareToEnd() {
    ending = true;
    dynamics->ForgetPairsAndBodies();
}

void Simulation3D::Add(Body3D& body) {
    waiting.emplace(&body, nextPlace++);
}

void Simulation3D::Remove(Body3D& body) {
    waiting.erase(&body);
    movedGround.erase(&body);
    if (heightfields.erase(&body)) IgnoreEdits(body);
    if (!body.GetRigidBody().isInWorld()) return;
    WakeAround(body);
    dynamics->removeRigidBody(&body.GetRigidBody());
    players.erase(&body);
    if (body.GetCollision().HasSurface()) --surfaceCount;
}

void Simulation3D::AdmitBodies() {
    if (waiting.empty()) return;
    std::vector<std::pair<Body3D*, uint64_t>> queue(waiting.begin(), waiting.end());
    std::ranges::sort(queue, {}, [](const auto& entry) { return entry.second; });
    waiting = {};

    for (const auto& [body, place] : queue) {
        dynamics->addRigidBody(&body->GetRigidBody());
        body->Wake();
        if (!body->IsDynamic()) WakeAround(*body);
        if (body->GetCollision().GetSamples()) {
            heightfields.insert(body);
            WatchEdits(*body);
        }
        if (body->IsPlayer()) players.insert(body);
        if (body->GetCollision().HasSurface()) ++surfaceCount;
    }
}

void Simulation3D::UpdateBounds(Body3D& body) {
    if (body.GetRigidBody().isInWorld()) dynamics->updateSingleAabb(&body.GetRigidBody());
}

void Simulation3D::WakeAround(Body3D& body) {
    if (ending) return;
    for (PhysicsJoint* joint : body.GetNode().GetJoints()) joint->Wake();
    if (!body.GetRigidBody().isInWorld() || (!dynamics->HasDynamicBodies() && players.empty())) return;
    for (Body3D* other : Search(GetReach(body)))
        if (other != &body) other->GetNode().Wake();
}

std::vector<SolidBody> Simulation3D::FindSolids(const Aabb& area) {
    std::vector<SolidBody> found;
    for (const Body3D* body : FindBodies(area))
        found.push_back({body->GetNode(), {body->GetCollision(), FromBullet(body->GetPose())}});
    return found;
}

std::vector<Body3D*> Simulation3D::FindBodies(const Aabb& area) {
    AdmitBodies();
    return Search(area);
}

std::vector<Body3D*> Simulation3D::Search(const Aabb& area) {
    BodyCollector found;
    broadphase.aabbTest(ToBullet(area.min), ToBullet(area.max), found);
    return std::move(found.bodies);
}

bool Simulation3D::AreSolid(const Body3D& a, const Body3D& b) const {
    return &a != &b && dispatcher->needsCollision(&a.GetRigidBody(), &b.GetRigidBody());
}

void Simulation3D::Step(const StepSettings& step) {
    AdmitBodies();
    FollowChangedHeightfields();
    stepDuration = step.GetDuration();
    substep = stepDuration / step.substeps;
    iterations = Max(step.iterations, 1);
    dynamics->getSolverInfo().m_numIterations = Max(step.iterations, MIN_ITERATIONS);
    if (step.threads > 0) workers.SetThreadCount(step.threads);
    dynamics->Advance(step.substeps);
    substep = stepElapsed = stepDuration;
    ReportOverlaps();
    WakePlayers();
    dynamics->ShareNeighbours();
    dynamics->ForEachDynamicBody([](Body3D& body) {
        if (body.MovesFreely()) body.ReportMotion();
    });
    ++stepCount;
}

void Simulation3D::GroundMoved(Body3D& ground, const GroundPlace& former) {
    movedGround.try_emplace(&ground, former);
}

void Simulation3D::FollowChangedHeightfields() {
    for (Body3D* body : heightfields) {
        const auto edits = TakeEdits(*body);
        if (const auto moved = movedGround.find(body); moved != movedGround.end())
            LiftBodies(*this, *body, moved->second);
        if (edits.empty()) continue;
        dynamics->getPairCache()->cleanProxyFromPairs(body->GetRigidBody().getBroadphaseHandle(), dispatcher.get());
        for (const auto& edit : edits) LiftBodies(*this, *body, *edit);
        WakeAround(*body);
    }
    movedGround.clear();
}

/// Bullet takes all scenery to stand still. This has a contact drag along and throw back the other body as scenery in
/// motion does. ImpulseSolver has it push.
void Simulation3D::MoveScenery(btManifoldPoint& contact, const Body3D& a, const Body3D& b) {
    contact.m_contactPointFlags &= ~BT_CONTACT_FLAG_LATERAL_FRICTION_INITIALIZED;
    const Body3D &scenery = a.IsDynamic() ? b : a, &other = a.IsDynamic() ? a : b;
    const float side = a.IsDynamic() ? 1 : -1;

    const float size = other.GetCollision().GetInnerRadius();
    const btVector3 travel = sceneryTravel > size ? ToBullet(scenery.GetPath().travel) : btVector3(0, 0, 0);
    if (travel.length() > size && IsOverrun(contact, contact.m_normalWorldOnB * side, travel,
                                            ToBullet(other.GetVelocity() * stepDuration), size)) {
        contact.m_normalWorldOnB = travel.normalized() * side;
        contact.setDistance(0);
    }
    const Vec3 point = FromBullet(contact.m_positionWorldOnB);
    const btVector3 velocity = ToBullet(scenery.GetCarryingVelocity(other, point)) * side;
    if (velocity.isZero()) return;

    btPlaneSpace1(contact.m_normalWorldOnB, contact.m_lateralFrictionDir1, contact.m_lateralFrictionDir2);
    contact.m_contactMotion1 = velocity.dot(contact.m_lateralFrictionDir1);
    contact.m_contactMotion2 = velocity.dot(contact.m_lateralFrictionDir2);
    contact.m_contactPointFlags |= BT_CONTACT_FLAG_LATERAL_FRICTION_INITIALIZED;

    const Vec3 outwards = FromBullet(contact.m_normalWorldOnB) * side;
    const float rise = outwards.Dot(scenery.GetSceneryVelocity(point)),
                fall = -outwards.Dot(other.GetPointVelocity(point));
    if (rise == 0) return;
    const bool bounces = fall > 0 && fall + rise > MIN_BOUNCE_SPEED;
    contact.m_combinedRestitution *= bounces ? (fall + rise) / fall : 0;

    // In the later substeps the scenery is on its way to where the game will put it next.
    contact.setDistance(contact.getDistance() - rise * stepElapsed);
}

/// Gives each point the friction and elasticity of its pair, and reports it.
void Simulation3D::PrepareContacts(btPersistentManifold& manifold) {
    const btCollisionObject &objectA = *manifold.getBody0(), &objectB = *manifold.getBody1();
    if (manifold.getNumContacts() == 0 || (!objectA.isActive() && !objectB.isActive())) return;

    Body3D &a = Body3D::Of(objectA), &b = Body3D::Of(objectB);
    if ((a.MovesFreely() && b.MovesFreely()) || !a.GetNode().GetJoints().empty() || !b.GetNode().GetJoints().empty()) {
        a.NoteNeighbour();
        b.NoteNeighbour();
    }
    const BodySettings &first = a.GetNode().GetSettings(), &second = b.GetNode().GetSettings();
    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        btManifoldPoint& contact = manifold.getContactPoint(i);
        const Vec3 point = FromBullet(contact.m_positionWorldOnB), normal = FromBullet(contact.m_normalWorldOnB);
        const Vec3 closing = b.GetPointVelocity(point) - a.GetPointVelocity(point);
        const float speed = closing.Dot(normal);
        if (speed < -MIN_PARTING_SPEED) contact.m_appliedImpulse = 0; // that of the blow is no guide to the next one
        const float riding = MIN_SLIDING_SPEED + a.GetSwerve(point) + b.GetSwerve(point);
        const bool sliding = closing.LengthSquared() - speed * speed > riding * riding;
        const float friction = sliding ? Min(first.kineticFriction, second.kineticFriction)
                                       : Min(first.staticFriction, second.staticFriction);
        contact.m_combinedFriction = Clamp(friction, 0.0f, MAX_RESPONSE);
        contact.m_combinedRestitution = Min(Min(first.elasticity, second.elasticity), MAX_RESPONSE);

        const float approach = Max(speed, 0.0f);
        if ((first.reportsCollisions || second.reportsCollisions) &&
            contact.getDistance() <= CONTACT_DISTANCE + approach * substep) {
            // The moving body comes first, so that the normal points out of scenery.
            const int face = Max(FaceOf(a, contact.m_index0), FaceOf(b, contact.m_index1));
            if (a.IsDynamic())
                world.AddContact(a.GetNode(), b.GetNode(), point, normal, approach, face);
            else
                world.AddContact(b.GetNode(), a.GetNode(), point, -normal, approach, face);
        }
        if (!a.IsDynamic() || !b.IsDynamic()) MoveScenery(contact, a, b);

        // Bullet adds what mends an overlap to the speed of a bounce, and takes off what closes a gap.
        if (speed < MIN_BOUNCE_SPEED || contact.m_combinedRestitution <= 0) continue;
        const bool isLoose = a.IsDynamic() && b.IsDynamic();
        const float fall = Abs(GetGravity().Dot(normal)) * substep;
        if ((isLoose || speed > fall * LONGER_FALL) && contact.getDistance() <= speed * substep)
            contact.setDistance(-RESTING_DEPTH);
        else
            contact.m_combinedRestitution = 0; // not yet, or no more
    }
}

void Simulation3D::ReportOverlaps() {
    if (!world.GetCollisionResponses().Uses(RESPONSE_OVERLAP)) return;
    const btBroadphasePairArray& pairs = dynamics->getPairCache()->getOverlappingPairArray();
    for (int i = 0; i < pairs.size(); ++i) {
        const btBroadphaseProxy &first = *pairs[i].m_pProxy0, &second = *pairs[i].m_pProxy1;
        if (!TestAabbAgainstAabb2(first.m_aabbMin, first.m_aabbMax, second.m_aabbMin, second.m_aabbMax)) continue;
        const PhysicsNode &a = BodyOf(first).GetNode(), &b = BodyOf(second).GetNode();
        if (a.MovesItself() || b.MovesItself()) continue; // a player reports its own
        if (world.GetCollisionResponse(a, b) == RESPONSE_OVERLAP) world.AddContact(a, b);
    }
}

/// A player that rests sees to itself again as soon as something moves beside it. That presses on what the player
/// stands on, so if mere trembling counted, the two would keep each other awake.
void Simulation3D::WakePlayers() {
    for (Body3D* player : players)
        for (const Body3D* other : Search(GetReach(*player)))
            if (other->MovesFreely() && other->GetRigidBody().isActive() &&
                other->GetPointVelocity(player->GetPosition()).Length() > MIN_WAKING_SPEED &&
                world.GetCollisionResponse(player->GetNode(), other->GetNode()) != RESPONSE_NONE)
                player->GetNode().Wake();
}

} // namespace BrelkEngine::Physics
