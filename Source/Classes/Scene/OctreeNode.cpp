#include "Classes/Scene/OctreeNode.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Rendering/RenderOctreeNode.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/EntityPlacement.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine::Core {
namespace {

using Render::RenderOctreeNode;

iVec3 ChildPosition(int index) {
    return {index >> 2 & 1, index >> 1 & 1, index & 1};
}

/// An entity stays listed while the destructors of its subclasses run.
std::shared_ptr<Entity> LockIfAlive(Entity& entity) {
    return std::static_pointer_cast<Entity>(entity.weak_from_this().lock());
}

} // namespace

/// Tests boxes against a segment with a radius, fast and with a little slack.
struct OctreeNode::Segment {
    Segment(const Vec3& start, const Vec3& end, float radius) {
        const Vec3 way = end - start, reach = Abs(start) * ROUNDING + (radius + SLACK);
        lowOrigin = start + reach;
        highOrigin = start - reach;
        for (int axis = 0; axis < 3; ++axis) inverse[axis] = Abs(way[axis]) * FAR > 1 ? 1 / way[axis] : FAR;
    }

    /// The share of the segment that lies before the box, or MISS.
    float FindEntry(const Vec3& min, const Vec3& max) const {
        const Vec3 low = (min - lowOrigin) * inverse, high = (max - highOrigin) * inverse;
        const float enter = std::max({std::min(low.x, high.x), std::min(low.y, high.y), std::min(low.z, high.z), 0.0f});
        const float leave = std::min({std::max(low.x, high.x), std::max(low.y, high.y), std::max(low.z, high.z), 1.0f});
        return enter <= leave ? enter : MISS;
    }

    static constexpr float MISS = -1;
    static constexpr float SLACK = 0.001f; ///< In metres.
    static constexpr float ROUNDING = 1e-6f;
    static constexpr float FAR = 1e30f;

    Vec3 lowOrigin, highOrigin, inverse;
};

void OctreeNode::Link(EntityList& list, Entity& entity, int EntityPlacement::* slot) {
    const Aabb box = entity.GetBounds(BOUNDS_RECURSIVE);
    entity.placement.*slot = static_cast<int>(list.size());
    list.push_back({&entity, box.min, box.max});
}

void OctreeNode::Unlink(EntityList& list, Entity& entity, int EntityPlacement::* slot) {
    int& place = entity.placement.*slot;
    list[place] = list.back();
    list.back().entity->placement.*slot = place;
    list.pop_back();
    place = -1;
}

template <class Test>
void OctreeNode::AppendIf(const EntityList& list, std::vector<std::shared_ptr<Entity>>& results, Test test) {
    for (const Resident& resident : list)
        if (test(resident))
            if (auto entity = LockIfAlive(*resident.entity)) results.push_back(std::move(entity));
}

OctreeNode::OctreeNode(std::weak_ptr<World> world, const Aabb& bounds, int depth)
    : world(std::move(world)), bounds(bounds), depth(depth), mirror(std::make_shared<RenderOctreeNode>()) {
    Post(&RenderOctreeNode::SetBounds, mirror, bounds);
}

OctreeNode::~OctreeNode() {
    for (const auto& child : children)
        if (child) child->parent = nullptr;
    RenderOctreeNode::GetThreadManager()->Release(std::move(mirror));
}

Aabb OctreeNode::GetChildBounds(int index) const {
    Vec3 min = bounds.min, max = bounds.max;
    const iVec3 position = ChildPosition(index);
    for (int axis = 0; axis < 3; ++axis) (position[axis] ? min : max)[axis] = bounds.center[axis];
    return {min, max};
}

OctreeNode& OctreeNode::GetChild(int index) {
    auto& child = children[index];
    if (!child) {
        child = std::make_shared<OctreeNode>(world, GetChildBounds(index), depth - 1);
        child->parent = this;
        const iVec3 position = ChildPosition(index);
        Post(&RenderOctreeNode::SetChild, mirror, position.x, position.y, position.z, child->mirror);
    }
    return *child;
}

std::shared_ptr<OctreeNode> OctreeNode::FindNode(const Aabb& box) {
    if (depth <= 0 || !bounds.Contains(box)) return shared_from_this();

    int index = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const bool upper = box.max[axis] > bounds.center[axis];
        if (upper && box.min[axis] < bounds.center[axis]) return shared_from_this();
        index = index * 2 + upper;
    }
    return GetChild(index).FindNode(box);
}

void OctreeNode::AddEntity(Entity& entity) {
    entity.placement.octreeNode = shared_from_this();
    Link(entities[entity.viewDistanceClass], entity, &EntityPlacement::octreeSlot);
    if (entity.lightCount > 0) Link(lights, entity, &EntityPlacement::octreeLightSlot);
    AdjustCounts(entity, 1);
}

void OctreeNode::RemoveEntity(Entity& entity) {
    AdjustCounts(entity, -1);
    if (entity.placement.octreeLightSlot >= 0) Unlink(lights, entity, &EntityPlacement::octreeLightSlot);
    Unlink(entities[entity.viewDistanceClass], entity, &EntityPlacement::octreeSlot);
    entity.placement.octreeNode.reset();
}

void OctreeNode::UpdateBounds(Entity& entity) {
    const Aabb box = entity.GetBounds(BOUNDS_RECURSIVE);
    const auto update = [&](EntityList& list, int slot) { list[slot] = {&entity, box.min, box.max}; };
    update(entities[entity.viewDistanceClass], entity.placement.octreeSlot);
    if (entity.placement.octreeLightSlot >= 0) update(lights, entity.placement.octreeLightSlot);
}

void OctreeNode::AdjustCounts(const Entity& entity, int delta) {
    const int kind = entity.viewDistanceClass;
    const bool countsTwice = entity.placement.octreeLightSlot >= 0 && kind != VIEWDISTANCE_INFINITE;
    for (OctreeNode* node = this; node; node = node->parent) {
        node->SetChanged();
        node->counts[kind] += delta;
        if (countsTwice) node->counts[VIEWDISTANCE_INFINITE] += delta;
    }
}

void OctreeNode::SetChanged() {
    if (changed) return;
    const auto home = world.lock();
    if (!home) return;
    changed = true;
    home->changedNodes.push_back(shared_from_this());
}

void OctreeNode::SendContents() {
    changed = false;
    Culling::CellContents contents;
    for (int kind = 0; kind < VIEWDISTANCE_CLASSES; ++kind) {
        contents[kind].reserve(entities[kind].size());
        for (const Resident& resident : entities[kind])
            contents[kind].push_back(resident.entity->renderNode->GetCullingNode());
    }
    Post(&RenderOctreeNode::SetContents, mirror, counts, std::move(contents));
}

void OctreeNode::CollectEntities(std::vector<std::shared_ptr<Entity>>& results) const {
    for (const auto& child : children)
        if (child) child->CollectEntities(results);
    for (const auto& list : entities) AppendIf(list, results, [](const Resident&) { return true; });
}

void OctreeNode::GetEntitiesInArea(const Aabb& area, std::vector<std::shared_ptr<Entity>>& results) const {
    for (const auto& child : children)
        if (child && child->bounds.IntersectsAabb(area)) child->GetEntitiesInArea(area, results);
    for (int kind = 0; kind < VIEWDISTANCE_INFINITE; ++kind)
        AppendIf(entities[kind], results, [&](const Resident& resident) { return resident.Touches(area); });
}

void OctreeNode::ForEachLightInArea(const Aabb& area, const std::function<void(Entity&)>& visit) const {
    for (const auto& child : children)
        if (child && child->counts[VIEWDISTANCE_INFINITE] > 0 && child->bounds.IntersectsAabb(area))
            child->ForEachLightInArea(area, visit);

    std::vector<std::shared_ptr<Entity>> holders;
    AppendIf(lights, holders, [&](const Resident& resident) { return resident.Touches(area); });
    for (const auto& holder : holders) visit(*holder);
}

void OctreeNode::FindCandidates(const Segment& segment, std::vector<Candidate>& results) const {
    for (const auto& child : children)
        if (child && segment.FindEntry(child->bounds.min, child->bounds.max) != Segment::MISS)
            child->FindCandidates(segment, results);
    for (const auto& list : entities) {
        for (const Resident& resident : list) {
            const float entry = segment.FindEntry(resident.min, resident.max);
            if (entry == Segment::MISS) continue;
            if (auto entity = LockIfAlive(*resident.entity)) results.push_back({entry, std::move(entity)});
        }
    }
}

void OctreeNode::Walk(const std::shared_ptr<Camera>& camera, const CameraCallback& visit,
                      const std::shared_ptr<Object>& extra) const {
    std::vector<std::shared_ptr<Entity>> residents;
    for (const auto& list : entities) AppendIf(list, residents, [](const Resident&) { return true; });
    for (const auto& entity : residents)
        if (entity->GetRenderableCount() > 0 && !entity->GetHidden() && !camera->IsCulled(entity))
            visit(camera, entity, extra);
}

bool OctreeNode::Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest,
                      const PickFilter& filter, const std::shared_ptr<Object>& extra) const {
    // The candidates are gathered first, because the filter may change the tree.
    std::vector<Candidate> candidates;
    FindCandidates(Segment(start, end, radius), candidates);
    std::ranges::stable_sort(candidates, {}, &Candidate::entry);

    bool hit = false;
    Vec3 nearest = end;
    float nearestShare = 1;
    for (const auto& [entry, entity] : candidates) {
        if (entry > nearestShare) break;
        if (!entity->GetBounds(BOUNDS_RECURSIVE).IntersectsLine(start, nearest, radius)) continue;
        if (!entity->Pick(start, nearest, info, radius, closest, true, filter, extra)) continue;
        if (!closest || info.position == start) return true;
        hit = true;
        nearest = info.position;
        nearestShare = start.DistanceToPoint(nearest) / start.DistanceToPoint(end);
    }
    return hit;
}

} // namespace BrelkEngine::Core
