#include "Classes/Physics/Solver3D/Simulation3D.h"

#include "Classes/Physics/HeightSamples.h"
#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Constraint3D.h"
#include "Classes/Physics/Solver3D/Seams.h"

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// Bullet cannot hold a stack with fewer.
constexpr int MIN_ITERATIONS = 10;

// Metres per second.
constexpr float MIN_SLIDING_SPEED = 0.05f;
constexpr float MIN_BOUNCE_SPEED = 1;

/// Bullet keeps points that are farther apart than this, but they are not reported.
constexpr float CONTACT_DISTANCE = 0.005f;

Body3D& BodyOf(const btBroadphaseProxy& proxy) {
    return Body3D::Of(*static_cast<const btCollisionObject*>(proxy.m_clientObject));
}

bool AreSolid(const PhysicsWorld& world, const btCollisionObject& a, const btCollisionObject& b) {
    const int response = world.GetCollisionResponse(Body3D::Of(a).GetNode(), Body3D::Of(b).GetNode());
    return response != RESPONSE_NONE && response != RESPONSE_OVERLAP;
}

int FaceOf(const Body3D& body, int triangle) {
    const auto& parts = body.GetCollision().GetParts();
    return parts.size() == 1 ? parts.front().GetFace(triangle) : 0;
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
class Simulation3D::Dispatcher : public btCollisionDispatcher {
public:
    explicit Dispatcher(Simulation3D& owner) : btCollisionDispatcher(&owner.configuration), world(owner.world) {}

    bool needsCollision(const btCollisionObject* a, const btCollisionObject* b) override {
        return btCollisionDispatcher::needsCollision(a, b) && AreSolid(world, *a, *b);
    }

    bool needsResponse(const btCollisionObject* a, const btCollisionObject* b) override {
        return btCollisionDispatcher::needsResponse(a, b) && AreSolid(world, *a, *b);
    }

private:
    const PhysicsWorld& world;
};

class Simulation3D::Dynamics : public btDiscreteDynamicsWorld {
public:
    explicit Dynamics(Simulation3D& owner)
        : btDiscreteDynamicsWorld(owner.dispatcher.get(), &owner.broadphase, &owner.solver, &owner.configuration),
          owner(owner) {}

    /// Unlike stepSimulation(), takes exactly that many substeps.
    void Advance(int substeps) {
        applyGravity();
        for (int i = 0; i < substeps; ++i) internalSingleStepSimulation(owner.substep);
        clearForces();
    }

    void solveConstraints(btContactSolverInfo& info) override {
        for (int i = 0; i < m_dispatcher1->getNumManifolds(); ++i)
            owner.PrepareContacts(*m_dispatcher1->getManifoldByIndexInternal(i));
        btDiscreteDynamicsWorld::solveConstraints(info);
    }

    template <class Visit>
    void ForEachDynamicBody(Visit visit) {
        for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i) visit(Body3D::Of(*m_nonStaticRigidBodies[i]));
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

    /// These contacts last from one step into the next, and must not outlive their bodies.
    using btDiscreteDynamicsWorld::releasePredictiveContacts;

private:
    Simulation3D& owner;
};

std::unique_ptr<Simulation> CreateSimulation3D(PhysicsWorld& world) {
    return std::make_unique<Simulation3D>(world);
}

Simulation3D::Simulation3D(PhysicsWorld& world)
    : world(world), dispatcher(std::make_unique<Dispatcher>(*this)), dynamics(std::make_unique<Dynamics>(*this)),
      ground(0, nullptr, nullptr) {
    dynamics->setForceUpdateAllAabbs(false);
    btContactSolverInfo& info = dynamics->getSolverInfo();
    info.m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;
    info.m_restitutionVelocityThreshold = MIN_BOUNCE_SPEED;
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
    if (!body.GetRigidBody().isInWorld()) return;
    WakeAround(body);
    dynamics->removeRigidBody(&body.GetRigidBody());
    heightfields.erase(&body);
    if (body.IsPlayer()) --playerCount;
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
        if (const auto& samples = body->GetCollision().GetSamples()) heightfields[body] = samples->revision;
        if (body->IsPlayer()) ++playerCount;
    }
}

void Simulation3D::UpdateBounds(Body3D& body) {
    if (body.GetRigidBody().isInWorld()) dynamics->updateSingleAabb(&body.GetRigidBody());
}

void Simulation3D::WakeAround(Body3D& body) {
    const btBroadphaseProxy* proxy = body.GetRigidBody().getBroadphaseHandle();
    if (!proxy || ending || (!dynamics->HasDynamicBodies() && playerCount == 0)) return;
    BodyCollector around;
    broadphase.aabbTest(proxy->m_aabbMin, proxy->m_aabbMax, around);
    for (Body3D* other : around.bodies)
        if (other != &body) other->GetNode().Wake();
}

std::vector<Body3D*> Simulation3D::FindBodies(const Aabb& area) {
    AdmitBodies();
    BodyCollector found;
    broadphase.aabbTest(ToBullet(area.min), ToBullet(area.max), found);
    return std::move(found.bodies);
}

void Simulation3D::Step(const StepSettings& step) {
    AdmitBodies();
    WakeOnChangedHeightfields();
    substep = step.GetDuration() / step.substeps;
    dynamics->getSolverInfo().m_numIterations = Max(step.iterations, MIN_ITERATIONS);
    dynamics->Advance(step.substeps);
    dynamics->releasePredictiveContacts();
    VisitPairs();
    dynamics->ForEachDynamicBody([](Body3D& body) { body.ReportMotion(); });
}

void Simulation3D::WakeOnChangedHeightfields() {
    for (auto& [body, seen] : heightfields) {
        const unsigned revision = body->GetCollision().GetSamples()->revision;
        if (std::exchange(seen, revision) == revision) continue;
        dynamics->getPairCache()->cleanProxyFromPairs(body->GetRigidBody().getBroadphaseHandle(), dispatcher.get());
        WakeAround(*body);
    }
}

/// Gives each point the friction and elasticity of its pair, and reports it.
void Simulation3D::PrepareContacts(btPersistentManifold& manifold) {
    const btCollisionObject &objectA = *manifold.getBody0(), &objectB = *manifold.getBody1();
    if (manifold.getNumContacts() == 0) return;
    if (!AreSolid(world, objectA, objectB)) return manifold.clearManifold();
    if (!objectA.isActive() && !objectB.isActive()) return;
    RemoveSeamContacts(manifold);

    const Body3D &a = Body3D::Of(objectA), &b = Body3D::Of(objectB);
    const BodySettings &first = a.GetNode().GetSettings(), &second = b.GetNode().GetSettings();
    for (int i = 0; i < manifold.getNumContacts(); ++i) {
        btManifoldPoint& contact = manifold.getContactPoint(i);
        const Vec3 point = FromBullet(contact.m_positionWorldOnB), normal = FromBullet(contact.m_normalWorldOnB);
        const Vec3 closing = b.GetPointVelocity(point) - a.GetPointVelocity(point);
        const float speed = closing.Dot(normal);
        const bool sliding = closing.LengthSquared() - speed * speed > MIN_SLIDING_SPEED * MIN_SLIDING_SPEED;
        contact.m_combinedFriction = Max(0.0f, sliding ? Min(first.kineticFriction, second.kineticFriction)
                                                       : Min(first.staticFriction, second.staticFriction));
        contact.m_combinedRestitution = Min(first.elasticity, second.elasticity);

        const float approach = Max(speed, 0.0f);
        if (!(first.reportsCollisions || second.reportsCollisions) ||
            contact.getDistance() > CONTACT_DISTANCE + approach * substep)
            continue;

        // The moving body comes first, so that the normal points out of scenery.
        const int face = Max(FaceOf(a, contact.m_index0), FaceOf(b, contact.m_index1));
        if (a.IsDynamic())
            world.AddContact(a.GetNode(), b.GetNode(), point, normal, approach, face);
        else
            world.AddContact(b.GetNode(), a.GetNode(), point, -normal, approach, face);
    }
}

/// Reports the pairs that only overlap, and wakes the players that something is coming near.
void Simulation3D::VisitPairs() {
    if (playerCount == 0 && !world.GetCollisionResponses().Uses(RESPONSE_OVERLAP)) return;
    const btBroadphasePairArray& pairs = dynamics->getPairCache()->getOverlappingPairArray();
    for (int i = 0; i < pairs.size(); ++i) {
        const btBroadphaseProxy &first = *pairs[i].m_pProxy0, &second = *pairs[i].m_pProxy1;
        if (!TestAabbAgainstAabb2(first.m_aabbMin, first.m_aabbMax, second.m_aabbMin, second.m_aabbMax)) continue;

        Body3D &a = BodyOf(first), &b = BodyOf(second);
        const int response = world.GetCollisionResponse(a.GetNode(), b.GetNode());
        if (response == RESPONSE_OVERLAP) {
            world.AddContact(a.GetNode(), b.GetNode());
        } else if (response != RESPONSE_NONE) {
            if (a.IsPlayer() && b.GetRigidBody().isActive()) a.GetNode().Wake();
            if (b.IsPlayer() && a.GetRigidBody().isActive()) b.GetNode().Wake();
        }
    }
}

} // namespace BrelkEngine::Physics
