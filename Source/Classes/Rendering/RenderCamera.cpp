#include "Classes/Rendering/RenderCamera.h"

#include "Classes/Culling/CullingCamera.h"
#include "Classes/Culling/VisibilityList.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/VoxelCascades.h"
#include "Classes/Rendering/Vulkan/Attachments.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <atomic>

namespace BrelkEngine::Render {

using Culling::CullingCamera;

namespace {

constexpr int CAMERA_SLOTS = 15;
constexpr float DEFAULT_VOXEL_SIZE = 0.125f;

std::atomic<uint64_t> cameraSerials;

} // namespace

RenderCamera::RenderCamera() : RenderCamera(std::make_shared<CullingCamera>()) {}

RenderCamera::RenderCamera(std::shared_ptr<CullingCamera> twin)
    : RenderNode(std::move(twin)), serial(++cameraSerials) {}

RenderCamera::~RenderCamera() = default;

std::shared_ptr<CullingCamera> RenderCamera::GetCullingCamera() const {
    return std::static_pointer_cast<CullingCamera>(GetCullingNode());
}

void RenderCamera::Initialize(const std::shared_ptr<RenderWorld>& newWorld) {
    if (!newWorld) return;
    AllocateId(CAMERA_SLOTS, true);
    Post(&CullingCamera::SetRenderCamera, GetCullingCamera(), std::weak_ptr(Self<RenderCamera>()));
    RenderNode::Initialize(newWorld);
}

void RenderCamera::Release() {
    SetProjectionMode(PROJECTION_NONE);
    SetRenderTarget(nullptr);
    postEffects.clear();
    targets = {};
    voxelCascades.reset();
    RenderNode::Release();
}

void RenderCamera::SetProjectionMode(int mode) {
    const bool known = mode == PROJECTION_ORTHOGRAPHIC || mode == PROJECTION_PERSPECTIVE;
    settings.projectionMode = known ? CameraProjectionMode(mode) : PROJECTION_NONE;
    Post(&CullingCamera::SetProjectionMode, GetCullingCamera(), settings.projectionMode);
}

void RenderCamera::SetRange(float near, float far) {
    settings.range = {near, far};
    Post(&CullingCamera::SetRange, GetCullingCamera(), settings.range);
}

void RenderCamera::SetZoom(float zoom) {
    settings.zoom = zoom;
    Post(&CullingCamera::SetZoom, GetCullingCamera(), zoom);
}

void RenderCamera::SetViewport(int x, int y, int width, int height) {
    const iVec4 rectangle(x, y, width, height);
    const bool set = rectangle != iVec4();
    settings.viewport = set ? std::optional(rectangle) : std::nullopt;
    Post(&CullingCamera::SetViewportSize, GetCullingCamera(), set ? std::optional(iVec2(width, height)) : std::nullopt);
}

void RenderCamera::SetRenderTarget(const std::shared_ptr<RenderBuffer>& target) {
    settings.renderTarget = target;
    Post(&CullingCamera::SetRenderTarget, GetCullingCamera(), target ? target->GetCullingBuffer() : nullptr);
}

void RenderCamera::SetClearMode(int mode) {
    settings.clearMode = mode;
    Post(&CullingCamera::SetClearMode, GetCullingCamera(), mode);
}

void RenderCamera::SetGamma(float gamma) {
    settings.gamma = gamma;
}

void RenderCamera::SetTessellation(float factor) {
    settings.tessellation = factor;
    Post(&CullingCamera::SetTessellation, GetCullingCamera(), factor);
}

void RenderCamera::SetBackfaceCulling(int mode) {
    Post(&CullingCamera::SetBackfaceCulling, GetCullingCamera(), mode);
}

void RenderCamera::SetRealtime(bool value) {
    settings.realtime = value;
    if (!value) RequestRender();
}

// The list at hand may be older than what the caller wants to see, so the camera draws until a newer one has come.
void RenderCamera::RequestRender() {
    requestedSerial = GetRenderingThreadManager()->GetNextCullingSerial();
}

void RenderCamera::FinishRender(uint64_t cullingSerial) {
    drawnMatrix = GetMatrix();
    if (requestedSerial && cullingSerial >= *requestedSerial) requestedSerial.reset();
    for (int i = 0; settings.renderTarget && i < settings.renderTarget->CountColorAttachments(); ++i)
        settings.renderTarget->GetColorAttachment(i)->ReportNewPixels();
}

bool RenderCamera::IsActive() const {
    return settings.projectionMode != PROJECTION_NONE && !cascadeRole && !IsHidden();
}

bool RenderCamera::NeedsRender() const {
    return IsActive() && (settings.realtime || requestedSerial);
}

bool RenderCamera::KeepsPicture() const {
    return !settings.realtime && !settings.renderTarget && (settings.clearMode & CLEAR_COLOR);
}

bool RenderCamera::HasKeptPicture() const {
    return IsActive() && KeepsPicture() && targets.IsActive();
}

void RenderCamera::SetVoxelCascades(bool enabled, int resolution, float voxelSize, int cascades, int value) {
    if (enabled && !GPUDevice::Get().HasConservativeRasterization()) return;
    voxelCascades = enabled ? std::make_unique<VoxelCascades>(*this, resolution, voxelSize, cascades, value) : nullptr;
    RequestRefresh();
}

iVec2 RenderCamera::GetTargetSize(const RenderBuffer& window) const {
    return (settings.renderTarget ? *settings.renderTarget : window).GetSize();
}

Vec2 RenderCamera::GetPictureSize(const iVec2& targetSize) const {
    const iVec2 pixels = settings.viewport ? iVec2(settings.viewport->z, settings.viewport->w) : targetSize;
    return Vec2(Max(pixels, iVec2(1)));
}

iVec4 RenderCamera::GetPictureArea(const iVec2& targetSize) const {
    if (!settings.viewport) return {0, 0, targetSize.x, targetSize.y};
    const auto [corner, size] = Clip(Vec4(*settings.viewport), {uint32_t(targetSize.x), uint32_t(targetSize.y)});
    return {corner.x, corner.y, int(size.width), int(size.height)};
}

Culling::Lens RenderCamera::GetLens(const iVec2& targetSize) const {
    return Culling::Lens::Make(settings.projectionMode == PROJECTION_PERSPECTIVE, GetPictureSize(targetSize),
                               settings.zoom, settings.range);
}

void RenderCamera::SendShownMatrix() const {
    if (GetMatrix() != GetTargetMatrix()) Post(&CullingCamera::SetShownMatrix, GetCullingCamera(), GetMatrix());
}

bool RenderCamera::IsServedBy(const Culling::CameraVisibilityList& list, const RenderBuffer& window) const {
    if (!NeedsRender()) return IsActive() || cascadeRole;
    const Culling::Lens lens = GetLens(GetTargetSize(window));
    return !lens.IsCut(drawnMatrix, GetTargetMatrix()) && list.lens->Covers(lens, GetMatrix(), list.inverseView);
}

void RenderCamera::Render(const RenderBuffer& window, const Culling::CameraVisibilityList& list) {
    const iVec2 size = GetTargetSize(window);
    const iVec4 area = GetPictureArea(size);
    const iVec2 corner(area.x, area.y), pictureSize(area.z, area.w);
    if (HasKeptPicture() && (corner != targets.corner || pictureSize != targets.size)) RequestRender();
    if (!NeedsRender()) return;

    const auto& refractionEffect = GetRenderingThreadManager()->GetRefractionEffect();
    const bool refraction = settings.refraction && list.refraction && refractionEffect;
    auto chain = postEffects;
    if (refraction) chain.insert(chain.begin(), refractionEffect);
    targets.Update(pictureSize, settings.multisample, chain, refraction, KeepsPicture());
    targets.corner = corner;

    projection = GetProjection(size);
    pictureHeight = float(settings.viewport ? settings.viewport->w : size.y);
    // Shaders find the cells of the light grid with the lens of today.
    cullingView = Mat4::MakeScale(Vec3(GetLens(size).halfSize / list.lens->halfSize, 1)) * list.inverseView;
    if (voxelCascades) voxelCascades->Follow(GetTargetMatrix().GetPosition());
    RequestRefresh();
}

Mat4 RenderCamera::GetProjection(const iVec2& targetSize) const {
    const Vec2 size = GetPictureSize(targetSize);
    if (settings.projectionMode == PROJECTION_ORTHOGRAPHIC)
        return MakeOrthographic(size / settings.zoom, settings.range);
    return MakePerspective(size.x / size.y, settings.zoom, settings.range);
}

Mat4 RenderCamera::MakePerspective(float aspect, float zoom, const Vec2& range) {
    const float depth = range.y - range.x;
    return {Vec4(zoom / aspect, 0, 0, 0), Vec4(0, -zoom, 0, 0), Vec4(0, 0, (range.y + range.x) / depth, 1),
            Vec4(0, 0, -2 * range.y * range.x / depth, 0)};
}

Mat4 RenderCamera::MakeOrthographic(const Vec2& extent, const Vec2& range) {
    const float depth = range.y - range.x;
    return {Vec4(2 / extent.x, 0, 0, 0), Vec4(0, -2 / extent.y, 0, 0), Vec4(0, 0, 2 / depth, 0),
            Vec4(0, 0, -(range.y + range.x) / depth, 1)};
}

CameraRecord RenderCamera::GetCameraRecord() const {
    CameraRecord record;
    record.node = GetNodeRecord();
    record.viewport = Vec4(settings.viewport.value_or(iVec4()));
    record.range = settings.range;
    record.zoom = settings.zoom;
    record.gamma = settings.gamma;
    record.view = GetMatrix().Inverse();
    record.cullingView = cullingView;
    record.projectionView[0] = record.projectionView[1] = cascadeRole ? projection : projection * record.view;

    record.voxelSize = DEFAULT_VOXEL_SIZE;
    if (voxelCascades) {
        record.firstCascade = record.relatedCamera = voxelCascades->GetFirstID();
        record.cascadeCount = int(voxelCascades->GetLevels().size());
        record.voxelSize = voxelCascades->GetVoxelSize();
    } else if (cascadeRole) {
        record.relatedCamera = cascadeRole->parentId;
        record.overrideMaterial = cascadeRole->materialIndex;
        record.cascadeCount = cascadeRole->count;
        record.voxelSize = cascadeRole->voxelSize;
    }
    return record;
}

DetailView RenderCamera::GetDetailView(float height) const {
    const bool isPerspective = settings.projectionMode == PROJECTION_PERSPECTIVE;
    return {GetMatrix().GetPosition(), settings.zoom * (isPerspective ? height / 2 : 1), settings.projectionMode};
}

void RenderCamera::UpdateRecord() {
    const CameraRecord record = GetCameraRecord();
    WriteRecord(&record, sizeof record);
}

} // namespace BrelkEngine::Render
