#include "Classes/Physics/PhysicsNode.h"

#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Simulation.h"

#include <utility>

namespace BrelkEngine::Physics {
namespace {

/// Turning a matrix changes its scale by rounding, which must not rebuild the shape.
constexpr float SCALE_TOLERANCE = 1e-4f;

/// One NaN in the solver spreads to everything that the body touches.
bool IsFinite(const Vec3& vector) {
    return std::isfinite(vector.LengthSquared());
}

} // namespace

PhysicsNode::PhysicsNode(std::shared_ptr<PhysicsWorld> world, std::weak_ptr<Entity> entity,
                         const BodySettings& settings, const Mat4& matrix)
    : world(std::move(world)), settings(settings), entity(std::move(entity)) {
    StoreMatrix(matrix);
}

PhysicsNode::~PhysicsNode() {
    DestroyBody();
}

void PhysicsNode::Build() {
    if (body || !world) return;
    body = world->GetSimulation().CreateBody(*this);
    world->AddNode(*this, MovesItself());
    registered = true;
}

void PhysicsNode::DestroyBody() {
    while (!joints.empty()) joints.back()->Release();
    while (!carried.empty()) carried.back()->LeaveCarrier();
    LeaveCarrier();
    body.reset();
    if (std::exchange(registered, false)) world->RemoveNode(*this);
    world.reset();
}

void PhysicsNode::SetShape(std::shared_ptr<PhysicsShape> value) {
    shape = std::move(value);
    if (body)
        body->ShapeChanged();
    else
        Build();
}

bool PhysicsNode::StoreMatrix(const Mat4& value) {
    Vec3 size = value.GetScale();
    if (!IsFinite(size) || !IsFinite(value.GetPosition())) return false;

    Mat4 proper = value;
    if (value.GetDeterminant() < 0) {
        proper.i = -proper.i;
        size.x = -size.x;
    }
    matrix = Mat4(value.GetPosition(), proper.GetQuaternion().Normalize());

    const Vec3 excess = Abs(size - scale) - Abs(scale) * SCALE_TOLERANCE;
    if (excess.x <= 0 && excess.y <= 0 && excess.z <= 0) return false;
    scale = size;
    return true;
}

void PhysicsNode::SetMatrix(const Mat4& value) {
    const bool rescaled = StoreMatrix(value);
    if (!body) return;
    if (rescaled) body->ShapeChanged();
    body->MatrixChanged();
}

void PhysicsNode::SetOrientation(Mat4 value) {
    value.SetPosition(matrix.GetPosition());
    SetMatrix(value);
}

void PhysicsNode::SetSettings(const BodySettings& value) {
    settings = value;
    if (body) body->SettingsChanged();
    Wake();
}

void PhysicsNode::SetDensity(float value) {
    BodySettings changed = settings;
    changed.density = value;
    if (world && world->GetDimension() == Dimension::Three) changed.mass = 0;
    SetSettings(changed);
}

void PhysicsNode::AddForce(const Vec3& force) {
    if (body && IsFinite(force)) body->AddForce(force);
}

void PhysicsNode::AddTorque(const Vec3& torque) {
    if (body && IsFinite(torque)) body->AddTorque(torque);
}

void PhysicsNode::AddPointForce(const Vec3& force, const Vec3& point, bool global) {
    if (!body || !IsFinite(force) || !IsFinite(point)) return;
    if (global)
        body->AddPointForce(force, point);
    else
        body->AddPointForce(matrix.TransformVector(force), matrix * point);
}

void PhysicsNode::AddForceAt(const Mat4& place, const Vec3& force, const Vec3& point) {
    const Mat4 move = matrix * place.Inverse();
    const Vec3 turned = move.TransformVector(force);
    AddPointForce(turned, move * point, true);
    AddForce(force - turned);
}

void PhysicsNode::SetCarrier(const std::shared_ptr<PhysicsNode>& value) {
    LeaveCarrier();
    for (const PhysicsNode* above = value.get(); above; above = above->carrier)
        if (above == this) return; // a model may hang on its own bone
    carrier = value.get();
    if (!carrier) return;
    carrier->carried.push_back(this);
    carrier->Wake();
}

void PhysicsNode::LeaveCarrier() {
    if (!carrier) return;
    std::erase(carrier->carried, this);
    std::exchange(carrier, nullptr)->Wake();
}

bool PhysicsNode::Carries(const PhysicsNode& other) const {
    if (other.settings.mass > 0) return false;
    for (const PhysicsNode* body = other.carrier; body; body = body->carrier)
        if (body == this || std::ranges::any_of(joints, [&](const PhysicsJoint* joint) { return joint->Joins(*body); }))
            return true;
    return false;
}

void PhysicsNode::SetVelocity(const Vec3& value) {
    if (!body || !IsFinite(value)) return;
    body->SetVelocity(value);
    if (const unsigned step = world->GetStepCount(); step != drivenIn) drivenBefore = std::exchange(drivenIn, step);
}

bool PhysicsNode::IsDriven() const {
    return drivenIn + 1 == world->GetStepCount() && drivenBefore + 1 == drivenIn;
}

void PhysicsNode::SetOmega(const Vec3& value) {
    if (body && IsFinite(value)) body->SetOmega(value);
}

Vec3 PhysicsNode::GetVelocity() const {
    return body ? body->GetVelocity() : Vec3();
}

Vec3 PhysicsNode::GetOmega() const {
    return body ? body->GetOmega() : Vec3();
}

Vec3 PhysicsNode::GetPointVelocity(const Vec3& point) const {
    return body ? body->GetPointVelocity(point) : Vec3();
}

void PhysicsNode::Wake() {
    if (body) body->Wake();
}

PhysicsBodyDescription PhysicsNode::Describe() const {
    return {entity, matrix, GetVelocity(), GetOmega()};
}

void PhysicsNode::OnMoved(const Mat4& pose) {
    matrix = pose;
    world->AddMovedNode(*this);
}

} // namespace BrelkEngine::Physics
