#include "Classes/Scene/Entity.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Core/Report.h"
#include "Classes/Math/Transform.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/EntityPhysics.h"
#include "Classes/Scene/EntityPlacement.h"

namespace BrelkEngine {
namespace {

constexpr int AXIS_X = 0, AXIS_Y = 1, AXIS_Z = 2;
constexpr Vec3 RIGHT(1, 0, 0), UP(0, 1, 0), FORWARD(0, 0, 1);

/// A matrix tells a scale no more exactly. What differs by less has not been changed, and errors would add up.
constexpr float SCALE_ROUNDING = 2e-6f;

/// Says so when not. Infinity could be neither drawn nor simulated nor saved.
bool IsFinite(const Vec3& values, const char* what) {
    const bool finite = std::isfinite(values.x + values.y + values.z);
    if (!finite) Print(String("Error: A ") + what + " must be finite.");
    return finite;
}

Mat4 SpaceOf(const std::shared_ptr<Entity>& entity) {
    return entity ? entity->GetMatrix(true) : Mat4();
}

bool HasUnitAxes(const Mat4& matrix) {
    constexpr float TOLERANCE = 1e-5f;
    const Vec3 i = matrix.i.xyz() - RIGHT, j = matrix.j.xyz() - UP, k = matrix.k.xyz() - FORWARD;
    return i.LengthSquared() + j.LengthSquared() + k.LengthSquared() < TOLERANCE * TOLERANCE;
}

/// The pitch and yaw that turn +Z to `direction`.
Vec3 AnglesTowards(const Vec3& direction, float roll) {
    return {-ATan(direction.y, direction.xz().Length()), ATan(direction.x, direction.z), roll};
}

/// The rotation whose `axis` is the unit vector `direction`, as upright as that allows, then rolled about that axis.
Quat AlignAxis(const Vec3& direction, int axis, float roll) {
    if (axis == AXIS_Z) return Quat(AnglesTowards(direction, roll));

    if (axis == AXIS_X) {
        const Vec3 level = direction.Cross(UP).Normalize();
        const Vec3 k = level == Vec3() ? FORWARD : level;
        return Quat::FromAxisAngle(RIGHT, roll) * Quat::FromAxes(direction, k.Cross(direction), k);
    }

    Vec3 k = direction.Cross(Abs(direction.y) >= 0.5f ? RIGHT : UP).Normalize();
    if (k.z < 0) k = -k;
    return Quat::FromAxisAngle(UP, roll) * Quat::FromAxes(direction.Cross(k), direction, k);
}

} // namespace

void Entity::SetPosition(const Vec3& value, bool global) {
    if (isStatic || value == GetPosition(global) || !IsFinite(value, "position")) return;
    const auto space = global ? GetParent() : nullptr;
    ownPosition = space ? TransformPoint(value, nullptr, space) : value;
    physics.hasMoved = true;
    UpdateTransformUnlessDeferred();
}

Vec3 Entity::GetPosition(bool global) const {
    return global ? ownMatrix.GetPosition() : ownPosition;
}

void Entity::SetRotation(const Vec3& angles, bool global) {
    if (global && parent) return SetRotation(Quat(angles), true);
    if (isStatic || angles == ownRotation || !IsFinite(angles, "rotation")) return;
    ownRotation = angles;
    ownQuaternion = Quat(angles);
    UpdateTransformUnlessDeferred();
}

void Entity::SetRotation(const Quat& value, bool global) {
    const auto space = global ? GetParent() : nullptr;
    if (isStatic || (!space && value == ownQuaternion)) return;
    if (!IsFinite(Vec3(value.x, value.y, value.z) + value.w, "rotation")) return;
    ownQuaternion = space ? TransformRotation(value, nullptr, space) : value;
    ownRotation = ownQuaternion.ToEuler();
    UpdateTransformUnlessDeferred();
}

void Entity::RestoreRotation(const Quat& value, const Vec3& angles) {
    if (isStatic) return;
    ownQuaternion = value;
    ownRotation = angles;
    UpdateTransformUnlessDeferred();
}

Vec3 Entity::GetRotation(bool global) const {
    return global && parent ? ownMatrix.GetRotation() : ownRotation;
}

Quat Entity::GetQuaternion(bool global) const {
    return global ? ownMatrix.GetQuaternion() : ownQuaternion;
}

void Entity::SetScale(const Vec3& value) {
    if (isStatic || !IsFinite(value, "scale")) return;
    ownScale = value;
    UpdateTransformUnlessDeferred();
}

Vec3 Entity::GetScale(bool global) const {
    return global ? ownMatrix.GetScale() : ownScale;
}

void Entity::SetMatrix(const Mat4& value, bool global) {
    if (isStatic || !IsFinite(value.GetPosition() + value.GetScale(), "matrix")) return;
    if (value.GetPosition() != GetPosition(global)) physics.hasMoved = true;
    if (global) {
        ownMatrix = value;
        UpdateGlobals();
        QueueRenderSync();
        SyncPhysicsMatrix();
    } else {
        SplitLocalMatrix(value);
        UpdateMatrix(false);
    }
    PropagateMatrixChange();
}

Mat4 Entity::GetMatrix(bool global) const {
    return global ? ownMatrix : Mat4(ownPosition, ownQuaternion, ownScale);
}

void Entity::Translate(const Vec3& offset, bool global) {
    if (offset != Vec3()) SetPosition(GetPosition(global) + offset, global);
}

void Entity::Move(const Vec3& offset) {
    if (isStatic || offset == Vec3()) return;
    const Vec3 target = ownMatrix.GetPosition() + ownMatrix.TransformVector(offset).Normalize() * offset.Length();
    const auto space = GetParent();
    ownPosition = space ? TransformPoint(target, nullptr, space) : target;
    physics.hasMoved = true;
    UpdateTransform();
}

void Entity::Turn(const Vec3& angles, bool global) {
    if (angles == Vec3()) return;
    if (!global) return SetRotation((Quat(angles) * ownQuaternion).Normalize());

    SetRotation((TransformRotation(ownQuaternion, GetParent(), nullptr) * Quat(angles)).Normalize(), true);
}

void Entity::AlignToVector(const Vec3& direction, int axis, float rate, float roll) {
    if (direction.Length() == 0 || axis < AXIS_X || axis > AXIS_Z) return;
    Quat aligned = AlignAxis(direction.Normalize(), axis, roll);
    if (rate != 1) aligned = ownMatrix.GetQuaternion().Slerp(aligned, rate);
    // Taken from the old matrix, the size would gather rounding errors.
    const Vec3 size = (SpaceOf(GetParent()) * GetMatrix(false)).GetSignedScale();
    SetMatrix(Mat4(ownMatrix.GetPosition(), aligned, size), true);
}

void Entity::Point(const Vec3& target, int axis, float rate, float roll) {
    const Vec3 direction = target - ownMatrix.GetPosition();
    if (direction == Vec3()) return;
    if (axis == AXIS_X || axis == AXIS_Y) return AlignToVector(direction, axis, rate, roll);

    const Vec3 angles = AnglesTowards(direction, roll);
    if (rate == 1)
        SetRotation(angles, true);
    else
        SetRotation(ownMatrix.GetQuaternion().Slerp(Quat(angles), rate), true);
}

void Entity::Point(const std::shared_ptr<Entity>& target) {
    PointAt(target.get(), AXIS_Z, 1, 0);
}

void Entity::PointAt(const Entity* target, int axis, float rate, float roll) {
    Assert(target != nullptr, "Entity must not be NULL");
    Point(target->GetPosition(true), axis, rate, roll);
}

float Entity::GetDistance(const Vec3& point) const {
    return ownMatrix.GetPosition().DistanceToPoint(point);
}

float Entity::GetDistance(const std::shared_ptr<Entity>& other) const {
    Assert(other, "Entity must not be NULL");
    return GetDistance(other->GetPosition(true));
}

void Entity::ApplyScale() {
    MoveScaleIntoGeometry(SpaceOf(GetParent()));
    UpdateMatrix(true);
    UpdateTransform();
}

/// `space` is the parent's global matrix without the scale that it has lost. The entities' own are still the old ones.
void Entity::MoveScaleIntoGeometry(const Mat4& space) {
    if (isStatic) return;
    const Mat4 local = space.Inverse() * ownMatrix, unscaled = space * Mat4(local.GetPosition(), ownQuaternion);
    const Mat4 change = unscaled.Inverse() * ownMatrix;
    if (!HasUnitAxes(change) && !TransformGeometry(change)) return SplitLocalMatrix(local);

    for (const auto& kid : ownKids) kid->MoveScaleIntoGeometry(unscaled);
    ownPosition = local.GetPosition();
    ownScale = Vec3(1);
    UpdateBounds(BOUNDS_LOCAL);
}

bool Entity::TransformGeometry(const Mat4& change) {
    const Vec3 factor(change.i.x, change.j.y, change.k.z), size = Abs(factor);
    if (physics.collider) SetCollider(physics.collider->Scale(factor));
    const Vec3 low = placement.pickBox.min * factor, high = placement.pickBox.max * factor;
    placement.pickBox = Aabb(low.x, low.y, low.z, high.x, high.y, high.z);
    placement.pickRadius *= std::max({size.x, size.y, size.z});
    return true;
}

void Entity::MakeStatic() {
    isStatic = true;
    QueueRenderSync();
    for (const auto& kid : ownKids) kid->MakeStatic();
}

void Entity::EndUpdate(int kind) {
    if (--updateDepth != 0) return;
    if (kind == UPDATE_TRANSFORM) UpdateTransform();
    if (kind == UPDATE_MATRICES) UpdateMatrix(true);
}

void Entity::UpdateTransformUnlessDeferred() {
    if (updateDepth == 0) UpdateTransform();
}

void Entity::UpdateTransform() {
    if (isStatic) return;
    UpdateMatrix(false);
    PropagateMatrixChange();
}

void Entity::UpdateMatrix(bool recursive) {
    if (isStatic)
        UpdateGlobals(); // it stays where it is
    else if (parent)
        ownMatrix.SetTransform(parent->ownMatrix, ownPosition, ownQuaternion, ownScale);
    else
        ownMatrix.SetTransform(ownPosition, ownQuaternion, ownScale);
    if (!(renderChanges & CHANGE_TRANSFORM)) QueueRenderSync();
    SyncPhysicsMatrix();
    if (!recursive) return;
    for (const auto& kid : ownKids) {
        kid->physics.hasMoved = true; // along with this one
        kid->UpdateMatrix(true);
    }
}

void Entity::UpdateGlobals() {
    if (!parent) return SplitLocalMatrix(ownMatrix);
    const Mat4& space = parent->ownMatrix;
    if (space.GetDeterminant() != 0) return SplitLocalMatrix(space.Inverse() * ownMatrix, space);
    ownPosition = {}; // in a flattened space nothing can keep its place
}

/// Takes the local values from a matrix. A scale that mirrors keeps its signs as far as the matrix allows.
void Entity::SplitLocalMatrix(const Mat4& local, const Mat4& space) {
    Vec3 signs(ownScale.x < 0 ? -1 : 1, ownScale.y < 0 ? -1 : 1, ownScale.z < 0 ? -1 : 1);
    if (local.GetDeterminant() * signs.x * signs.y * signs.z < 0) signs.x = -signs.x;
    ownPosition = local.GetPosition();
    ownQuaternion = Mat4(local.i * signs.x, local.j * signs.y, local.k * signs.z, local.t).GetQuaternion();
    ownRotation = ownQuaternion.ToEuler();

    Vec3 size = local.GetScale();
    // In an unevenly scaled space the values cannot tell how the entity leans, but they do tell its size.
    if (parent) size = (space * local).GetScale() / (space * Mat4({}, ownQuaternion)).GetScale();
    size *= signs;
    for (int axis = 0; axis < 3; ++axis)
        if (Abs(size[axis] - ownScale[axis]) > Abs(ownScale[axis]) * SCALE_ROUNDING) ownScale[axis] = size[axis];
}

std::optional<Mat4> Entity::FindLeaningMatrix() const {
    constexpr float TOLERANCE = 1e-3f;
    const auto differ = [](const Vec4& a, const Vec4& b) {
        return (a - b).LengthSquared() > TOLERANCE * TOLERANCE * a.LengthSquared();
    };
    Mat4 told;
    if (parent)
        told.SetTransform(parent->ownMatrix, ownPosition, ownQuaternion, ownScale);
    else
        told.SetTransform(ownPosition, ownQuaternion, ownScale);
    if (!differ(told.i, ownMatrix.i) && !differ(told.j, ownMatrix.j) && !differ(told.k, ownMatrix.k)) return {};
    if (!parent) return ownMatrix;
    if (parent->ownMatrix.GetDeterminant() == 0) return {};
    return parent->ownMatrix.Inverse() * ownMatrix;
}

void Entity::UpdateChildren() {
    for (const auto& kid : ownKids) {
        if (kid->isStatic || (kid->body && kid->IsMovedByPhysics()))
            kid->UpdateGlobals(); // it stays where it is, with its body if it has one
        else
            kid->UpdateTransform();
    }
}

/// Moves the children along at once. The bounds and all that hangs on them, which are the octree, the obstacles and
/// the lights' own shadows, wait until somebody asks for them or the world comes by.
void Entity::PropagateMatrixChange() {
    boundsStale = true;
    InvalidateRecursiveBounds();
    QueuePlacement();
    UpdateChildren();
    if (!speakers.empty()) UpdateSounds();
    if (isListener) MoveAudioListener(GetWorld());
    if (carriesAttachments) CarryAttachments();
}

Vec3 TransformPoint(const Vec3& point, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformPoint(point, SpaceOf(from), SpaceOf(to));
}

Vec3 TransformPoint(float x, float y, float z, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformPoint(Vec3(x, y, z), from, to);
}

Vec3 TransformVector(const Vec3& vector, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformVector(vector, SpaceOf(from), SpaceOf(to));
}

Vec3 TransformNormal(const Vec3& normal, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformNormal(normal, SpaceOf(from), SpaceOf(to));
}

Vec3 TransformNormal(float x, float y, float z, const std::shared_ptr<Entity>& from,
                     const std::shared_ptr<Entity>& to) {
    return TransformNormal(Vec3(x, y, z), from, to);
}

Plane TransformPlane(const Plane& plane, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformPlane(plane, SpaceOf(from), SpaceOf(to));
}

Vec3 TransformRotation(const Vec3& angles, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformRotation(angles, SpaceOf(from), SpaceOf(to));
}

Quat TransformRotation(const Quat& rotation, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformRotation(rotation, SpaceOf(from), SpaceOf(to));
}

Aabb TransformAABB(const Aabb& box, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to) {
    return TransformAABB(box, SpaceOf(from), SpaceOf(to));
}

} // namespace BrelkEngine
