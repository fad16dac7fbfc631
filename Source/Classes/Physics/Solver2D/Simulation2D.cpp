#include "Classes/Physics/Solver2D/Simulation2D.h"

#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Solver2D/Body2D.h"
#include "Classes/Physics/Solver2D/Constraint2D.h"
#include "Classes/Physics/Solver2D/Shape2D.h"

namespace BrelkEngine::Physics {
namespace {

struct NearestHit : b2RayCastCallback {
    float ReportFixture(b2Fixture*, const b2Vec2&, const b2Vec2& normal, float fraction) override {
        hit = {fraction, Vec2(normal.x, normal.y)};
        return fraction;
    }

    std::optional<RayHit2D> hit;
};

/// The fixtures near a point, by the places that they have now.
struct FixtureCollector : b2QueryCallback {
    bool ReportFixture(b2Fixture* fixture) override {
        fixtures.push_back(fixture);
        return true;
    }

    std::vector<b2Fixture*> fixtures;
};

/// A body that goes farther in one step has been put elsewhere, and hits nothing on its way. In Box2D's units.
constexpr float MAX_TRAVEL = 1;

} // namespace

std::unique_ptr<Simulation> CreateSimulation2D(PhysicsWorld& world) {
    return std::make_unique<Simulation2D>(world);
}

Simulation2D::Simulation2D(PhysicsWorld& world) : world(world) {
    dynamics.SetContactListener(this);
    dynamics.SetContactFilter(this);
    const b2BodyDef fixed;
    ground = dynamics.CreateBody(&fixed);
}

std::unique_ptr<Body> Simulation2D::CreateBody(PhysicsNode& node) {
    return std::make_unique<Body2D>(dynamics, node);
}

std::unique_ptr<Constraint> Simulation2D::CreateConstraint(const JointSettings& settings, Body* parent, Body& child) {
    if (settings.kind == JointKind::Ball || settings.kind == JointKind::Plane ||
        (settings.kind == JointKind::Rope && !parent))
        return nullptr;
    return std::make_unique<Constraint2D>(settings, parent ? static_cast<Body2D*>(parent)->GetBody() : *ground,
                                          static_cast<Body2D&>(child).GetBody());
}

void Simulation2D::SettingsChanged() {
    dynamics.SetGravity(ToBox2D(world.GetGravity().xy()));
    for (b2Body* body = dynamics.GetBodyList(); body; body = body->GetNext())
        for (b2Fixture* fixture = body->GetFixtureList(); fixture; fixture = fixture->GetNext()) fixture->Refilter();
}

void Simulation2D::Step(const StepSettings& step) {
    const int iterations = Max(step.iterations, 1);
    dynamics.Step(step.GetDuration(), iterations, iterations);

    for (b2Body* body = dynamics.GetBodyList(); body; body = body->GetNext()) {
        PhysicsNode* node = Body2D::NodeOf(*body);
        if (!node) continue;
        Body2D::Of(*body).NotePose();
        if (!body->IsAwake()) continue;
        node->OnMoved(Mat4(Vec3(FromBox2D(body->GetPosition()), 0), Quat(Vec3(0, 0, Degrees(body->GetAngle())))));
    }
    for (b2Contact* contact = dynamics.GetContactList(); contact; contact = contact->GetNext())
        if (contact->IsTouching()) Report(*contact);
}

std::optional<RayHit2D> Simulation2D::CastRay(const Vec2& start, const Vec2& end) const {
    NearestHit nearest;
    if (b2DistanceSquared(ToBox2D(start), ToBox2D(end)) > 0) dynamics.RayCast(&nearest, ToBox2D(start), ToBox2D(end));
    return nearest.hit;
}

std::optional<Impact2D> Simulation2D::FindImpact(const Vec2& point, float seconds) const {
    const b2Vec2 place = ToBox2D(point), reach(MAX_TRAVEL, MAX_TRAVEL);
    FixtureCollector near;
    dynamics.QueryAABB(&near, {place - reach, place + reach});

    std::optional<Impact2D> first;
    b2RayCastInput ray{.p1 = {}, .p2 = {}, .maxFraction = 1};
    for (b2Fixture* fixture : near.fixtures) {
        const Body2D& body = Body2D::Of(*fixture->GetBody());
        const b2Transform before = body.GetLastPose(), after = body.PredictPose(seconds);
        if (b2Distance(before.p, after.p) > MAX_TRAVEL) continue;

        // For the body it is the point that moves.
        ray.p1 = b2MulT(before, place);
        ray.p2 = b2MulT(after, place);
        b2RayCastOutput hit;
        if (ray.p1 == ray.p2 || !fixture->GetShape()->RayCast(&hit, ray, b2Transform({0, 0}, b2Rot(0)), 0)) continue;
        ray.maxFraction = hit.fraction;
        const b2Vec2 normal = b2Mul(after.q, hit.normal);
        first = {FromBox2D(b2Mul(after, ray.p1 + hit.fraction * (ray.p2 - ray.p1))), Vec2(normal.x, normal.y),
                 body.GetPointVelocity(Vec3(point, 0)).xy()};
    }
    return first;
}

int Simulation2D::GetResponse(b2Fixture& a, b2Fixture& b) const {
    return world.GetCollisionResponse(*Body2D::NodeOf(*a.GetBody()), *Body2D::NodeOf(*b.GetBody()));
}

bool Simulation2D::ShouldCollide(b2Fixture* a, b2Fixture* b) {
    return GetResponse(*a, *b) != RESPONSE_NONE;
}

/// A touch may begin and end within one step.
void Simulation2D::BeginContact(b2Contact* contact) {
    Report(*contact);
}

void Simulation2D::PreSolve(b2Contact* contact, const b2Manifold*) {
    // Only this pair passes through: sensor fixtures would also fall through the floor.
    if (GetResponse(*contact->GetFixtureA(), *contact->GetFixtureB()) == RESPONSE_SENSOR) contact->SetEnabled(false);
}

void Simulation2D::Report(b2Contact& contact) {
    const PhysicsNode& a = *Body2D::NodeOf(*contact.GetFixtureA()->GetBody());
    const PhysicsNode& b = *Body2D::NodeOf(*contact.GetFixtureB()->GetBody());
    if (!a.GetSettings().reportsCollisions && !b.GetSettings().reportsCollisions) return;
    b2WorldManifold manifold;
    contact.GetWorldManifold(&manifold);
    world.AddContact(a, b, Vec3(FromBox2D(manifold.points[0]), 0), Vec3(manifold.normal.x, manifold.normal.y, 0));
}

} // namespace BrelkEngine::Physics
