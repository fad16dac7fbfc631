#include "Classes/Physics/Solver2D/Body2D.h"

#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/Solver2D/Shape2D.h"

namespace BrelkEngine::Physics {

Body2D::Body2D(b2World& world, PhysicsNode& node) : node(node) {
    b2BodyDef definition;
    definition.type = b2_dynamicBody;
    definition.userData.pointer = reinterpret_cast<uintptr_t>(&node);
    body = world.CreateBody(&definition);
    MatrixChanged();
    ShapeChanged();
    NotePose();
}

Body2D::~Body2D() {
    body->GetWorld()->DestroyBody(body);
}

Body2D& Body2D::Of(b2Body& body) {
    return static_cast<Body2D&>(*NodeOf(body)->GetBody());
}

b2Transform Body2D::PredictPose(float seconds) const {
    const b2Rot turn(body->GetAngle() + body->GetAngularVelocity() * seconds);
    const b2Vec2 center = body->GetWorldCenter() + seconds * body->GetLinearVelocity();
    return {center - b2Mul(turn, body->GetLocalCenter()), turn};
}

void Body2D::ShapeChanged() {
    // The body itself stays, and with it its joints.
    while (b2Fixture* fixture = body->GetFixtureList()) body->DestroyFixture(fixture);
    if (const auto& shape = node.GetShape())
        for (const auto& member : shape->kind == ShapeKind::Compound ? shape->subShapes : std::vector{shape})
            for (const auto& part : GetShapes2D(*member)) body->CreateFixture(part.get(), 1);
    SettingsChanged();
}

void Body2D::SettingsChanged() {
    const BodySettings& settings = node.GetSettings();
    for (b2Fixture* fixture = body->GetFixtureList(); fixture; fixture = fixture->GetNext()) {
        fixture->SetDensity(settings.density > 0 ? settings.density : 1);
        fixture->SetFriction(Max(settings.kineticFriction, 0.0f));
        fixture->SetRestitution(settings.elasticity);
        fixture->Refilter();
    }
    for (b2ContactEdge* edge = body->GetContactList(); edge; edge = edge->next) {
        edge->contact->ResetFriction();
        edge->contact->ResetRestitution();
    }
    ApplyMass();
    body->SetLinearDamping(Max(settings.damping.x, 0.0f));
    body->SetAngularDamping(Max(settings.damping.y, 0.0f));
    body->SetGravityScale(settings.gravityMode ? 1 : 0);
    body->SetBullet(settings.continuousCollision);
}

void Body2D::ApplyMass() {
    const BodySettings& settings = node.GetSettings();
    body->SetType(settings.mass > 0 || settings.density > 0 ? b2_dynamicBody : b2_kinematicBody);
    body->ResetMassData();
    if (settings.density > 0 || settings.mass <= 0) return;

    b2MassData data;
    body->GetMassData(&data);
    if (data.mass > 0) data.I *= settings.mass / data.mass;
    data.mass = settings.mass;
    body->SetMassData(&data);
}

void Body2D::MatrixChanged() {
    const Mat4& matrix = node.GetMatrix();
    body->SetTransform(ToBox2D(matrix.t.xy()), std::atan2(matrix.i.y, matrix.i.x));
    Wake();
}

void Body2D::AddForce(const Vec3& force) {
    body->ApplyForceToCenter(ToBox2D(force.xy()), true);
}

void Body2D::AddTorque(const Vec3& torque) {
    body->ApplyTorque(Radians(torque.z), true);
}

void Body2D::AddPointForce(const Vec3& force, const Vec3& point) {
    body->ApplyForce(ToBox2D(force.xy()), ToBox2D(point.xy()), true);
}

void Body2D::SetVelocity(const Vec3& velocity) {
    body->SetLinearVelocity(ToBox2D(velocity.xy()));
}

void Body2D::SetOmega(const Vec3& omega) {
    body->SetAngularVelocity(Radians(omega.z));
}

Vec3 Body2D::GetVelocity() const {
    return {FromBox2D(body->GetLinearVelocity()), 0};
}

Vec3 Body2D::GetOmega() const {
    return {0, 0, Degrees(body->GetAngularVelocity())};
}

Vec3 Body2D::GetPointVelocity(const Vec3& point) const {
    return {FromBox2D(body->GetLinearVelocityFromWorldPoint(ToBox2D(point.xy()))), 0};
}

} // namespace BrelkEngine::Physics
