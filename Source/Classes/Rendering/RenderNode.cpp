#include "Classes/Rendering/RenderNode.h"

#include "Classes/Core/IDSystem.h"
#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/Report.h"
#include "Classes/Culling/CullingNode.h"
#include "Classes/Rendering/RenderSkeleton.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"

#include <utility>

namespace BrelkEngine::Render {

using Culling::CullingNode;

namespace {

constexpr int RESERVED_NODE_IDS = 4096;
constexpr float MAX_COLOR = 8;
constexpr float MAX_TEXTURE_SCALE = 16;
constexpr float UNIT_SCALE_TOLERANCE = 0.001f;
constexpr float Z_AXIS_TOLERANCE = 1e-5f; // as a share of its length

int ToByte(float fraction) {
    return SaturateCast<int>(Clamp(fraction, 0, 1) * 255);
}

uint32_t PackCorner(int64_t x, int64_t y) {
    return uint32_t(Clamp(y, 0, 0xFFFF) << 16 | Clamp(x, 0, 0xFFFF));
}

// Channels above 1 are stored as a full byte and a range.
void PackColor(const Vec4& color, NodeRecord& record) {
    Vec3 range;
    for (int i = 0; i < 3; ++i) range[i] = Clamp(color[i], 1, MAX_COLOR);
    const Vec3 fraction = color.xyz() / range;
    range /= MAX_COLOR;
    record.color = PackBytes(ToByte(fraction.r), ToByte(fraction.g), ToByte(fraction.b), ToByte(color.a));
    record.colorRange = PackBytes(ToByte(range.r), ToByte(range.g), ToByte(range.b), 255);
}

float GetZScale(const Mat4& matrix) {
    const Vec3 normal = matrix.i.xyz().Cross(matrix.j.xyz()), zAxis = matrix.k.xyz();
    const float area = normal.Length();
    return area > 0 ? Sign(normal.Dot(zAxis)) * zAxis.Length() / area : 0;
}

// Below an unevenly scaled parent, a turned child leans.
bool NeedsZAxis(const Mat4& matrix) {
    const Vec3 zAxis = matrix.k.xyz(), rebuilt = matrix.i.xyz().Cross(matrix.j.xyz()) * GetZScale(matrix);
    return (zAxis - rebuilt).LengthSquared() > zAxis.LengthSquared() * Z_AXIS_TOLERANCE * Z_AXIS_TOLERANCE;
}

// Null when too few are left. The last ones are only for those who may take from the reserve.
std::shared_ptr<Core::IDHandle> TakeNodeIds(int count, bool fromReserve) {
    auto ids = GetRenderingThreadManager()->nodeIds->Allocate(count);
    if (ids && !fromReserve && ids->GetID() + count > MAX_NODE_IDS - RESERVED_NODE_IDS) ids.reset();
    return ids;
}

void WriteSlot(int id, const void* data, size_t size) {
    GPUDevice::Get().GetBuffer(BUFFER_NODES).Write(data, uint64_t(id) * NODE_SLOT_SIZE, size);
}

bool HasUnitScale(const Mat4& matrix) {
    for (int axis = 0; axis < 3; ++axis)
        if (Abs(matrix[axis].xyz().LengthSquared() - 1) > UNIT_SCALE_TOLERANCE) return false;
    return true;
}

} // namespace

RenderNode::RenderNode() : RenderNode(Core::MakePooled<CullingNode>()) {}

RenderNode::RenderNode(std::shared_ptr<CullingNode> twin) : cullingNode(std::move(twin)) {}

RenderNode::~RenderNode() {
    Post(&CullingNode::Release, cullingNode);
}

void RenderNode::Initialize(const std::shared_ptr<RenderWorld>& newWorld) {
    if (!newWorld) return;
    world = newWorld;
    Post(&CullingNode::SetWorld, cullingNode, newWorld->GetCullingWorld());
    RequestRefresh();
}

void RenderNode::Release() {
    hidden = true;
    missingIds = 0;
    parent.reset();
    if (zAxisSlot) GetRenderingThreadManager()->Retire(zAxisSlot);
    Post(&CullingNode::Release, cullingNode);
}

void RenderNode::AllocateId(int count, bool fromReserve) {
    if (idHandle) return;
    idHandle = TakeNodeIds(count, fromReserve);
    missingIds = idHandle ? 0 : count;
    hasIdReserve = fromReserve;
    if (idHandle)
        Post(&CullingNode::SetIdHandle, cullingNode, idHandle);
    else
        Warn("Error: Too many entities to draw. The newest stay invisible until others are gone.");
}

int RenderNode::GetID() const {
    return idHandle ? idHandle->GetID() : -1;
}

void RenderNode::SetTransform(const Mat4& global, const Vec3& position, const Quat& rotation, const Vec3& scale,
                              const Vec4& newColor) {
    if (newColor != latest.color) Post(&CullingNode::InvalidateColor, cullingNode);
    if (newColor.a != latest.color.a) Post(&CullingNode::InvalidateMask, cullingNode);
    color = latest.color = newColor;
    if (!isStatic) {
        matrix = targetMatrix = global;
        latest = {position, rotation, scale, newColor};
        Post(&CullingNode::SetMatrix, cullingNode, global);
    }
    if (placed)
        AddToMovingList();
    else
        previous = latest;
    RequestRefresh();
}

void RenderNode::AddToMovingList() {
    if (moving) return;
    if (const auto home = world.lock()) {
        home->movingNodes.push_back(Self<RenderNode>());
        moving = true;
    }
}

void RenderNode::SnapTransform() {
    previous = latest;
    matrix = targetMatrix;
    color = latest.color;
    RequestRefresh();
}

void RenderNode::FinishInterpolation() {
    moving = false;
    previous = latest;
    if (matrix != targetMatrix || color != latest.color) SnapTransform();
}

void RenderNode::UpdateInterpolation(float t, uint64_t round) {
    if (std::exchange(interpolatedRound, round) == round) return;
    RequestRefresh();
    color = t < 1 ? Mix(previous.color, latest.color, t) : latest.color;
    if (t >= 1 || isStatic || !placed) {
        matrix = targetMatrix;
        return;
    }
    matrix.SetTransform(Mix(previous.position, latest.position, t), previous.rotation.Slerp(latest.rotation, t),
                        Mix(previous.scale, latest.scale, t));
    if (const auto above = parent.lock()) {
        if (above->moving) above->UpdateInterpolation(t, round);
        matrix = above->matrix * matrix;
    }
}

void RenderNode::SetParent(const std::shared_ptr<RenderNode>& newParent) {
    parent = newParent;
    placed = false; // the previous pose was relative to another parent
    RequestRefresh();
    Post(&CullingNode::SetParent, cullingNode, newParent ? newParent->cullingNode : nullptr);
}

void RenderNode::SetBounds(const Aabb& box, int slot) {
    if (slot != BOUNDS_SLOT_LOCAL) Post(&CullingNode::SetBounds, cullingNode, box, BoundsSlot(slot));
}

void RenderNode::SetHidden(bool value) {
    if (std::exchange(hidden, value) != value) Post(&CullingNode::SetHidden, cullingNode, value);
}

bool RenderNode::IsHidden() const {
    if (hidden) return true;
    const auto above = parent.lock();
    return above && above->IsHidden();
}

void RenderNode::SetStatic(bool value) {
    isStatic = value;
    Post(&CullingNode::SetShadowGroup, cullingNode, value);
    SnapTransform();
}

void RenderNode::SetShadows(bool value) {
    Post(&CullingNode::SetShadows, cullingNode, value);
}
void RenderNode::InvalidateShadow() {
    Post(&CullingNode::InvalidateShadow, cullingNode);
}
void RenderNode::SetRenderMask(uint32_t mask) {
    Post(&CullingNode::SetRenderMask, cullingNode, mask);
}
void RenderNode::SetRenderableCount(int count) {
    Post(&CullingNode::SetRenderableCount, cullingNode, count);
}
void RenderNode::SetVisibleToProbes(bool value) {
    Post(&CullingNode::SetVisibleToProbes, cullingNode, value);
}
void RenderNode::SetUserValue(int64_t value) {
    Post(&CullingNode::SetUserValue, cullingNode, value);
}

void RenderNode::SetSkeleton(const std::shared_ptr<RenderSkeleton>& value) {
    if (value == skeleton) return;
    skeleton = value;
    Post(&CullingNode::SetSkeletonId, cullingNode, skeleton ? skeleton->GetID() : -1);
    RequestRefresh();
}

void RenderNode::SetTextureMapping(float offsetU, float offsetV, float scaleU, float scaleV) {
    textureMapping = {offsetU, offsetV, scaleU, scaleV};
    Post(&CullingNode::InvalidateMask, cullingNode);
    Post(&CullingNode::InvalidateColor, cullingNode);
    RequestRefresh();
}

void RenderNode::SetClipRegion(bool enabled, const iVec4& region) {
    if (enabled != clipRegion.has_value()) Post(&CullingNode::SetClipped, cullingNode, enabled);
    clipRegion = enabled ? std::optional(region) : std::nullopt;
    RequestRefresh();
}

void RenderNode::SetRecordFlag(bool value) {
    recordFlag = value;
    RequestRefresh();
}

void RenderNode::SetRecordParent(const std::shared_ptr<RenderNode>& node, const iVec2& data) {
    recordParent = node;
    linkData = data;
    RequestRefresh();
}

void RenderNode::RequestRefresh() {
    if (refreshRequested) return;
    if (const auto home = world.lock()) {
        home->refreshNodes.Add(Self<RenderNode>());
        refreshRequested = true;
    }
}

void RenderNode::Refresh() {
    refreshRequested = false;
    placed = true;
    if (missingIds > 0) AllocateId(missingIds, hasIdReserve);
    if (idHandle) {
        WriteZAxis();
        UpdateRecord();
    }
    if (missingIds > 0) RequestRefresh();
}

void RenderNode::WriteZAxis() {
    const Mat4 shown = GetRecordMatrix();
    if (!NeedsZAxis(shown)) return;
    if (!zAxisSlot) zAxisSlot = TakeNodeIds(1, hasIdReserve);
    if (zAxisSlot) WriteSlot(zAxisSlot->GetID(), &shown.k, sizeof shown.k);
}

void RenderNode::UpdateRecord() {
    const NodeRecord record = GetNodeRecord();
    WriteRecord(&record, sizeof record);
}

void RenderNode::WriteRecord(const void* data, size_t size, int slot) const {
    WriteSlot(GetID() + slot, data, size);
}

NodeRecord RenderNode::GetNodeRecord() const {
    const Mat4 shown = GetRecordMatrix();
    NodeRecord record;
    record.xAxis = shown.i.xyz();
    record.yAxis = shown.j.xyz();
    record.zScale = GetZScale(shown);
    record.position = shown.GetPosition();
    PackColor(color, record);
    record.textureMapping =
        PackBytes(ToByte(Mod(textureMapping.x, 1.0f)), ToByte(Mod(textureMapping.y, 1.0f)),
                  ToByte(Abs(textureMapping.z) / MAX_TEXTURE_SCALE), ToByte(Abs(textureMapping.w) / MAX_TEXTURE_SCALE));
    uint32_t flags = 0;
    if (recordFlag) flags |= NODE_MARKED;
    if (isStatic) flags |= NODE_STATIC;
    if (HasUnitScale(shown)) flags |= NODE_UNIT_SCALE;

    if (const auto linked = recordParent.lock(); linked && linked->idHandle) {
        flags |= NODE_LINKED;
        record.link = linked->GetID();
        record.color = uint32_t(linkData.x);
        record.colorRange = uint32_t(linkData.y);
    } else if (skeleton) {
        record.link = skeleton->GetID();
    }
    if (clipRegion) {
        const iVec4& region = *clipRegion;
        record.link = int32_t(PackCorner(region.x, region.y));
        // An empty region at the origin must still read as clipped.
        record.clipEnd = Max(PackCorner(int64_t(region.x) + region.z, int64_t(region.y) + region.w), 1u);
    }
    record.flags = flags << NODE_FLAGS_SHIFT;
    if (zAxisSlot && NeedsZAxis(shown)) record.flags |= uint32_t(zAxisSlot->GetID());
    return record;
}

} // namespace BrelkEngine::Render
