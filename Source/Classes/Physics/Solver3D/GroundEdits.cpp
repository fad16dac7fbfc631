#include "Classes/Physics/Solver3D/GroundEdits.h"

#include "Classes/Math/Transform.h"
#include "Classes/Physics/HeightSamples.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"

#include <algorithm>

namespace BrelkEngine::Physics {
namespace {

/// What is this near on top of a body lies on it, in metres.
constexpr float STACKING_DISTANCE = 0.1f;

/// Higher than anything piles up.
constexpr float MAX_PILE = 1e4f;

/// A body above edited ground, in the ground's space.
struct Load {
    PhysicsNode* node;
    Aabb bounds;
    float lift;
};

/// One edit, asked in the space of the ground's body.
class Rise {
public:
    Rise(const HeightSamples& samples, const HeightEdit& edit, const Vec3& scale)
        : samples(samples), edit(edit), scale(scale) {}

    Aabb GetArea() const {
        const Vec3 low = Vec3(edit.x - samples.width / 2, 0, edit.y - samples.height / 2),
                   high = low + Vec3(edit.columns - 1, 0, edit.rows - 1);
        Aabb area(low * scale, low * scale);
        area.Expand(high * scale);
        return {area.min, area.max + Vec3(0, MAX_PILE, 0)};
    }

    /// How far a body with these bounds has to rise to be as much above the ground as before, or just out of it.
    float GetLift(const Aabb& bounds) const {
        const Vec3 a = bounds.min / scale, b = bounds.max / scale;
        const int left = ToColumn(Floor(Min(a.x, b.x))), right = ToColumn(Ceil(Max(a.x, b.x)));
        const int near = ToRow(Floor(Min(a.z, b.z))), far = ToRow(Ceil(Max(a.z, b.z)));
        float rise = 0, top = 0, former = INFINITY;
        for (int row = near; row <= far; ++row) {
            for (int column = left; column <= right; ++column) {
                const float now = samples.elevations[samples.IndexOf(edit.x + column, edit.y + row)];
                const float before = edit.elevations[column + size_t(row) * edit.columns];
                rise = Max(rise, now - before);
                top = Max(top, now);
                former = Min(former, before);
            }
        }
        const bool wasBelow = bounds.max.y < former * scale.y;
        return wasBelow ? 0 : Clamp(top * scale.y - bounds.min.y, 0.0f, rise * scale.y);
    }

private:
    int ToColumn(int x) const { return Clamp(x + samples.width / 2 - edit.x, 0, edit.columns - 1); }
    int ToRow(int z) const { return Clamp(z + samples.height / 2 - edit.y, 0, edit.rows - 1); }

    const HeightSamples& samples;
    const HeightEdit& edit;
    const Vec3 scale;
};

void Shift(PhysicsNode& node, const Vec3& offset) {
    Mat4 place = node.GetMatrix() * Mat4::MakeScale(node.GetScale());
    place.SetPosition(place.GetPosition() + offset);
    node.SetMatrix(place);
    node.OnMoved(node.GetMatrix());
}

bool LiesOn(const Aabb& upper, const Aabb& lower) {
    return upper.min.y >= lower.center.y && upper.min.y <= lower.max.y + STACKING_DISTANCE &&
           upper.min.x <= lower.max.x && upper.max.x >= lower.min.x && upper.min.z <= lower.max.z &&
           upper.max.z >= lower.min.z;
}

} // namespace

Vec3 GetFieldScale(const CollisionShape& shape) {
    const auto isField = [](const auto& part) { return part.shape->getShapeType() == TERRAIN_SHAPE_PROXYTYPE; };
    return FromBullet(std::ranges::find_if(shape.GetParts(), isField)->shape->getLocalScaling());
}

void WatchEdits(const Body3D& ground) {
    HeightSamples& samples = *ground.GetCollision().GetSamples();
    std::scoped_lock lock(samples.mutex);
    samples.unseenEdits[&ground];
}

void IgnoreEdits(const Body3D& ground) {
    HeightSamples& samples = *ground.GetCollision().GetSamples();
    std::scoped_lock lock(samples.mutex);
    samples.unseenEdits.erase(&ground);
}

void NoteRescaling(const Body3D& ground, const Vec3& formerScale) {
    HeightSamples& samples = *ground.GetCollision().GetSamples();
    const Vec3 growth = GetFieldScale(ground.GetCollision()) / formerScale;
    const auto formerPlace = [](int place, int cells, float growth) {
        const int middle = cells / 2;
        return middle + Clamp(Round((place - middle) * growth), -middle, cells - middle);
    };
    auto edit = std::make_shared<HeightEdit>(HeightEdit{0, 0, samples.width + 1, samples.height + 1, {}});
    edit->elevations.reserve(samples.elevations.size());
    std::scoped_lock lock(samples.mutex);
    for (int row = 0; row < edit->rows; ++row) {
        const int formerRow = formerPlace(row, samples.height, growth.z);
        for (int column = 0; column < edit->columns; ++column) {
            const size_t former = samples.IndexOf(formerPlace(column, samples.width, growth.x), formerRow);
            edit->elevations.push_back(samples.elevations[former] / growth.y);
        }
    }
    samples.unseenEdits[&ground].push_back(std::move(edit));
}

std::vector<std::shared_ptr<const HeightEdit>> TakeEdits(const Body3D& ground) {
    HeightSamples& samples = *ground.GetCollision().GetSamples();
    std::scoped_lock lock(samples.mutex);
    return std::exchange(samples.unseenEdits[&ground], {});
}

void LiftBodies(Simulation3D& simulation, const Body3D& ground, const HeightEdit& edit) {
    if (edit.elevations.empty()) return;
    HeightSamples& samples = *ground.GetCollision().GetSamples();
    const Mat4 pose = FromBullet(ground.GetPose()), toGround = pose.Inverse();
    const Rise rise(samples, edit, GetFieldScale(ground.GetCollision()));
    const auto bodies = simulation.FindBodies(TransformAABB(rise.GetArea(), pose));

    std::vector<Load> loads;
    for (std::shared_lock lock(samples.mutex); const Body3D* body : bodies) {
        PhysicsNode& node = body->GetNode();
        if (!body->IsDynamic() || node.GetWorld()->GetCollisionResponse(node, ground.GetNode()) != RESPONSE_COLLIDE)
            continue;
        btVector3 low, high;
        body->GetRigidBody().getAabb(low, high);
        const Aabb bounds = TransformAABB({FromBullet(low), FromBullet(high)}, toGround);
        loads.push_back({&node, bounds, rise.GetLift(bounds)});
    }

    // From the lowest up, so that a pile rises as one.
    std::ranges::sort(loads, {}, [](const Load& load) { return load.bounds.min.y; });
    std::vector<const Load*> lifted;
    for (Load& load : loads) {
        for (const Load* lower : lifted)
            if (LiesOn(load.bounds, lower->bounds)) load.lift = Max(load.lift, lower->lift);
        if (load.lift > 0) lifted.push_back(&load);
    }
    for (const Load* load : lifted) Shift(*load->node, pose.TransformVector({0, load->lift, 0}));
}

} // namespace BrelkEngine::Physics
