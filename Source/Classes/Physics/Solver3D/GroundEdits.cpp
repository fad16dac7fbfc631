#include "Classes/Physics/Solver3D/GroundEdits.h"

#include "Classes/Math/Transform.h"
#include "Classes/Physics/HeightSamples.h"
#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Solver3D/Body3D.h"
#include "Classes/Physics/Solver3D/Simulation3D.h"

#include <algorithm>
#include <functional>
#include <unordered_set>

namespace BrelkEngine::Physics {
namespace {

/// What is this near on top of a body lies on it, in metres.
constexpr float STACKING_DISTANCE = 0.1f;

/// Higher than anything piles up, or ground is raised at once.
constexpr float MAX_PILE = 1e4f;

/// A body above edited ground, with all that joints connect to it.
struct Load {
    std::vector<Body3D*> bodies;
    std::vector<Aabb> bounds; ///< Theirs, in the ground's space.
    float lift = 0;
};

/// How high the ground was at a sample, in metres above where its bottom is now.
using FormerHeight = std::function<float(int column, int row)>;

/// A change of the samples in a rectangle, asked in the space of the ground's body.
class Rise {
public:
    Rise(const HeightSamples& samples, const Vec3& scale, iVec4 rectangle, FormerHeight getFormerHeight)
        : samples(samples), scale(scale), rectangle(rectangle), getFormerHeight(std::move(getFormerHeight)) {}

    Aabb GetArea() const {
        const Vec3 low = Vec3(rectangle.x - samples.width / 2, 0, rectangle.y - samples.height / 2),
                   high = low + Vec3(rectangle.z - 1, 0, rectangle.w - 1);
        Aabb area(low * scale, low * scale);
        area.Expand(high * scale);
        return {area.min - Vec3(0, MAX_PILE, 0), area.max + Vec3(0, MAX_PILE, 0)};
    }

    /// How far a body with these bounds has to rise to be as much above the ground as before, or just out of it.
    float GetLift(const Aabb& bounds) const {
        const Vec3 a = bounds.min / scale, b = bounds.max / scale;
        if (Max(a.x, b.x) < -samples.width / 2 || Min(a.x, b.x) > samples.width / 2 ||
            Max(a.z, b.z) < -samples.height / 2 || Min(a.z, b.z) > samples.height / 2)
            return 0; // beside the ground
        const int left = ToColumn(Floor(Min(a.x, b.x))), right = ToColumn(Ceil(Max(a.x, b.x)));
        const int near = ToRow(Floor(Min(a.z, b.z))), far = ToRow(Ceil(Max(a.z, b.z)));
        float rise = 0, top = 0, former = INFINITY;
        for (int row = near; row <= far; ++row) {
            for (int column = left; column <= right; ++column) {
                const float now = samples.elevations[samples.IndexOf(column, row)] * scale.y;
                const float before = getFormerHeight(column, row);
                rise = Max(rise, now - before);
                top = Max(top, now);
                former = Min(former, before);
            }
        }
        const bool wasBelow = bounds.max.y < former;
        return wasBelow ? 0 : Clamp(top - bounds.min.y, 0.0f, rise);
    }

private:
    int ToColumn(int x) const { return Clamp(x + samples.width / 2, rectangle.x, rectangle.x + rectangle.z - 1); }
    int ToRow(int z) const { return Clamp(z + samples.height / 2, rectangle.y, rectangle.y + rectangle.w - 1); }

    const HeightSamples& samples;
    const Vec3 scale;
    const iVec4 rectangle;
    const FormerHeight getFormerHeight;
};

/// The nearest sample to a place that is counted from the middle of the field.
int FindSample(float place, int cells) {
    const int middle = cells / 2;
    return middle + Clamp(Round(place), -middle, cells - middle);
}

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

bool LiesOn(const Load& upper, const Load& lower) {
    return std::ranges::any_of(upper.bounds, [&](const Aabb& bounds) {
        return std::ranges::any_of(lower.bounds, [&](const Aabb& support) { return LiesOn(bounds, support); });
    });
}

/// Adds what hangs on the load's bodies, unless it is in `known`. False when a joint holds some of it in its place.
bool FollowJoints(Load& load, const Body3D& ground, std::unordered_set<const Body3D*>& known) {
    bool isFree = true;
    for (size_t i = 0; i < load.bodies.size(); ++i) {
        for (const PhysicsJoint* joint : load.bodies[i]->GetNode().GetJoints()) {
            const bool holds = joint->GetKind() == JointKind::Hinge || joint->GetKind() == JointKind::Ball;
            for (PhysicsNode* node : {joint->GetParent(), joint->GetChild()}) {
                const auto body = node ? static_cast<Body3D*>(node->GetBody()) : nullptr;
                if (!body || !body->IsDynamic())
                    isFree &= !holds || body == &ground;
                else if (known.insert(body).second)
                    load.bodies.push_back(body);
            }
        }
    }
    return isFree;
}

std::vector<Load> FindLoads(Simulation3D& simulation, const Body3D& ground, const Rise& rise) {
    const Mat4 pose = FromBullet(ground.GetPose()), toGround = pose.Inverse();
    const auto found = simulation.FindBodies(TransformAABB(rise.GetArea(), pose));
    const std::unordered_set<const Body3D*> above(found.begin(), found.end());
    const auto standsOnGround = [&](const Body3D& body) {
        PhysicsNode& node = body.GetNode();
        return above.contains(&body) && body.IsDynamic() &&
               node.GetWorld()->GetCollisionResponse(node, ground.GetNode()) == RESPONSE_COLLIDE;
    };

    std::vector<Load> loads;
    std::unordered_set<const Body3D*> known;
    std::shared_lock lock(ground.GetCollision().GetSamples()->mutex);
    for (Body3D* first : found) {
        if (!standsOnGround(*first) || !known.insert(first).second) continue;
        Load load{{first}, {}};
        if (!FollowJoints(load, ground, known)) continue;
        for (const Body3D* body : load.bodies) {
            btVector3 low, high;
            body->GetRigidBody().getAabb(low, high);
            const Aabb& bounds = load.bounds.emplace_back(TransformAABB({FromBullet(low), FromBullet(high)}, toGround));
            if (standsOnGround(*body)) load.lift = Max(load.lift, rise.GetLift(bounds));
        }
        loads.push_back(std::move(load));
    }
    return loads;
}

void LiftBodies(Simulation3D& simulation, const Body3D& ground, const Rise& rise) {
    std::vector<Load> loads = FindLoads(simulation, ground, rise);
    std::ranges::sort(loads, std::greater(), &Load::lift);

    // What rises farthest takes along what lies on it, so that a pile rises as one.
    std::vector<Load*> pile, rest;
    for (Load& load : loads) rest.push_back(&load);
    while (!rest.empty() && rest.front()->lift > 0) {
        pile.assign(1, rest.front());
        rest.erase(rest.begin());
        for (size_t i = 0; i < pile.size(); ++i) {
            const auto lying =
                std::ranges::stable_partition(rest, [&](Load* load) { return !LiesOn(*load, *pile[i]); });
            pile.insert(pile.end(), lying.begin(), lying.end());
            rest.erase(lying.begin(), lying.end());
        }
        const Vec3 offset = FromBullet(ground.GetPose()).TransformVector({0, pile.front()->lift, 0});
        for (const Load* load : pile)
            for (const Body3D* body : load->bodies) Shift(body->GetNode(), offset);
    }
}

} // namespace

GroundPlace GetGroundPlace(const Body3D& ground) {
    const auto isField = [](const auto& part) { return part.shape->getShapeType() == TERRAIN_SHAPE_PROXYTYPE; };
    const auto& parts = ground.GetCollision().GetParts();
    return {FromBullet(ground.GetPose()), FromBullet(std::ranges::find_if(parts, isField)->shape->getLocalScaling())};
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

std::vector<std::shared_ptr<const HeightEdit>> TakeEdits(const Body3D& ground) {
    HeightSamples& samples = *ground.GetCollision().GetSamples();
    std::scoped_lock lock(samples.mutex);
    return std::exchange(samples.unseenEdits[&ground], {});
}

void LiftBodies(Simulation3D& simulation, const Body3D& ground, const HeightEdit& edit) {
    if (edit.elevations.empty()) return;
    const Vec3 scale = GetGroundPlace(ground).scale;
    const auto getFormerHeight = [&](int column, int row) {
        return edit.elevations[column - edit.x + size_t(row - edit.y) * edit.columns] * scale.y;
    };
    LiftBodies(
        simulation, ground,
        Rise(*ground.GetCollision().GetSamples(), scale, {edit.x, edit.y, edit.columns, edit.rows}, getFormerHeight));
}

void LiftBodies(Simulation3D& simulation, const Body3D& ground, const GroundPlace& former) {
    const HeightSamples& samples = *ground.GetCollision().GetSamples();
    const GroundPlace now = GetGroundPlace(ground);
    const Mat4 toFormer = former.pose.Inverse() * now.pose;
    const auto getFormerHeight = [&](int column, int row) {
        const Vec3 place = toFormer * (Vec3(column - samples.width / 2, 0, row - samples.height / 2) * now.scale);
        const int formerColumn = FindSample(place.x / former.scale.x, samples.width);
        const int formerRow = FindSample(place.z / former.scale.z, samples.height);
        return samples.elevations[samples.IndexOf(formerColumn, formerRow)] * former.scale.y - place.y;
    };
    LiftBodies(simulation, ground,
               Rise(samples, now.scale, {0, 0, samples.width + 1, samples.height + 1}, getFormerHeight));
}

} // namespace BrelkEngine::Physics
