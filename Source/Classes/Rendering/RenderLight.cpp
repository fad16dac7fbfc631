#include "Classes/Rendering/RenderLight.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingLight.h"
#include "Classes/Culling/VisibilityList.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <utility>

namespace BrelkEngine::Render {

using Culling::CullingLight;

namespace {

constexpr int PROBE_FORMAT = TEXTURE_RGBA16_SFLOAT;
constexpr float MIN_PERSPECTIVE_NEAR = 0.001f;
constexpr float MIN_BOX_WIDTH = 0.001f;

/// A box light's range starts at 0, which would leave a perspective view no precision of depth.
constexpr float BOX_NEAR_SHARE = 0.01f;

// Pitch, yaw and roll of the views along +X, -X, +Y, -Y, +Z and -Z.
constexpr std::array<Vec3, CUBE_FACE_COUNT> FACE_ROTATIONS{
    {{0, 90, 0}, {0, -90, 0}, {-90, 0, 0}, {90, 0, 0}, {0, 0, 0}, {0, 180, 0}}};

int GetSlot(const std::shared_ptr<RenderTexture>& texture) {
    return texture ? texture->GetSlot() : -1;
}

int GetKindFlag(LightKind kind) {
    switch (kind) {
    case LIGHT_PROBE: return LIGHT_FLAG_PROBE;
    case LIGHT_SPOT: return LIGHT_FLAG_SPOT;
    case LIGHT_BOX: return LIGHT_FLAG_BOX;
    case LIGHT_DIRECTIONAL: return LIGHT_FLAG_DIRECTIONAL;
    case LIGHT_POINT: break;
    }
    return 0;
}

bool HasFreeSlot(TextureKind kind) {
    for (int slot = TextureSlots::GetCount(kind) - 1; slot >= 0; --slot)
        if (!GPUDevice::Get().GetTextureSlots().Find(kind, slot)) return true;
    return false;
}

std::shared_ptr<RenderTexture> MakeCube(int edge, bool mipmaps) {
    auto cube = std::make_shared<RenderTexture>();
    // Clamping all three axes would stop filtering at the edges of the faces, which shows on rough surfaces.
    const int flags = TEXTURE_BUFFER | TEXTURE_CLAMP_UV | (mipmaps ? TEXTURE_MIPMAPS : TEXTURE_DEFAULT);
    cube->Initialize(TEXTURE_CUBE, PROBE_FORMAT, edge, edge, 1, 1, mipmaps, CUBE_FACE_COUNT, flags,
                     TEXTUREFILTER_LINEAR, 0);
    return cube;
}

std::shared_ptr<RenderBuffer> MakeShadowBuffer(const Core::LightDescriptor& light, int edge) {
    const bool probe = light.kind == LIGHT_PROBE;
    auto buffer = std::make_shared<RenderBuffer>();
    buffer->Initialize(PROBE_FORMAT, edge, edge, 1, probe ? 1 : 0, true, 1, !probe,
                       light.IsCube() ? CUBE_FACE_COUNT : 1, 0, probe);
    return buffer;
}

} // namespace

RenderLight::RenderLight(const Core::LightDescriptor& descriptor, int shadowMapSize)
    : RenderCamera(std::make_shared<CullingLight>(descriptor)), descriptor(descriptor), shadowMapSize(shadowMapSize) {
    settings.depthPrepass = false;
    settings.clearColor = Vec4(descriptor.kind == LIGHT_PROBE ? 0 : 1);
    ApplyDescriptor();
}

std::shared_ptr<CullingLight> RenderLight::GetCullingLight() const {
    return std::static_pointer_cast<CullingLight>(GetCullingNode());
}

int RenderLight::CountSlots() const {
    return int(descriptor.kind == LIGHT_PROBE ? sizeof(LightRecord) : offsetof(LightRecord, reserved1)) /
           NODE_SLOT_SIZE;
}

void RenderLight::Initialize(const std::shared_ptr<RenderWorld>& newWorld) {
    if (newWorld) AllocateId(CountSlots(), true);
    RenderCamera::Initialize(newWorld);
}

void RenderLight::Release() {
    ReleaseShadowMap();
    bakedTexture.reset();
    childLights.clear();
    RenderCamera::Release();
}

void RenderLight::SetDescriptor(const Core::LightDescriptor& value) {
    Assert(value.kind == descriptor.kind);
    if (value == descriptor) return;
    descriptor = value;
    ApplyDescriptor();
    cachedCasters.reset();
    Post(&CullingLight::SetDescriptor, GetCullingLight(), value);
    RequestRefresh();
}

void RenderLight::ApplyDescriptor() {
    settings.range = descriptor.range;
    settings.projectionMode = descriptor.IsOrthographic() ? PROJECTION_ORTHOGRAPHIC : PROJECTION_PERSPECTIVE;
    if (descriptor.kind == LIGHT_SPOT) settings.zoom = 1 / descriptor.GetConeSlope();
    if (descriptor.kind == LIGHT_BOX) settings.zoom = float(shadowMapSize) / Max(descriptor.shape.x, MIN_BOX_WIDTH);
}

void RenderLight::SetShadows(bool value) {
    if (std::exchange(castShadows, value) == value || bakedTexture) return;
    RenderCamera::SetShadows(value);
    ReleaseShadowMap();
}

void RenderLight::SetStatic(bool value) {
    if (IsStatic()) return;
    RenderCamera::SetStatic(value);
    InvalidateShadows();
}

void RenderLight::SetShadowMapSize(int size) {
    if (std::exchange(shadowMapSize, size) == size) return;
    ApplyDescriptor();
    InvalidateShadows();
}

void RenderLight::InvalidateShadows() {
    if (!bakedTexture || !specularCube) Post(&CullingLight::InvalidateShadows, GetCullingLight());
}

void RenderLight::ReportDrawn(uint64_t cullingSerial) {
    if (!IsHidden()) Post(&CullingLight::SetDrawn, GetCullingLight(), cullingSerial);
}

void RenderLight::SetCamera(const std::shared_ptr<RenderCamera>& camera) {
    servedCamera = camera;
    Post(&Culling::CullingCamera::AddDirectionalLight,
         std::static_pointer_cast<Culling::CullingCamera>(camera->GetCullingNode()), std::weak_ptr(GetCullingLight()));
}

void RenderLight::AddChildLight(const std::shared_ptr<RenderLight>& light) {
    childLights.push_back(light);
    light->servedCamera = servedCamera;
    Post(&CullingLight::AddCascade, GetCullingLight(), light->GetCullingLight());
    RequestRefresh();
}

void RenderLight::SetTexture(const std::shared_ptr<RenderTexture>& texture) {
    bakedTexture = texture;
    if (texture) texture->AddUser(Self<RenderLight>());
    RenderCamera::SetShadows(castShadows || bakedTexture);
    ReleaseShadowMap();
}

bool RenderLight::OnNewPixels(const RenderTexture& texture) {
    if (bakedTexture.get() != &texture) return false;
    ReleaseShadowMap();
    return true;
}

void RenderLight::ReleaseShadowMap() {
    settings.renderTarget.reset();
    staticShadowBuffer.reset();
    specularCube.reset();
    diffuseCube.reset();
    cachedCasters.reset();
    InvalidateShadows();
    RequestRefresh();
}

bool RenderLight::OnFreeSlot() {
    InvalidateShadows();
    RequestRefresh();
    return true;
}

bool RenderLight::HasRoomForShadowMap() {
    if (descriptor.IsCube() && !GetEngine()->GetProjectFlag("multipassCubemap", true)) {
        Warn("Warning: Point light shadows and probes need the project setting \"multipassCubemap\".");
        return false;
    }
    const TextureKind kind = descriptor.IsCube() ? TEXTURE_KIND_CUBE_SHADOW : TEXTURE_KIND_SHADOW;
    if (descriptor.kind != LIGHT_PROBE && !HasFreeSlot(kind)) {
        Warn("Warning: Too many shadow maps. Further lights cast no shadows until others are gone.");
        GPUDevice::Get().GetTextureSlots().Await(Self<RenderLight>());
        return false;
    }
    return true;
}

// The old map stays in use until the frame that draws the new one, so a change of size never shows an empty map.
void RenderLight::CreateShadowMap() {
    if (settings.renderTarget && settings.renderTarget->GetSize() != iVec2(shadowMapSize)) {
        settings.renderTarget.reset();
        staticShadowBuffer.reset();
    }
    if (!settings.renderTarget && HasRoomForShadowMap()) {
        if (descriptor.kind == LIGHT_PROBE) CreateProbeCubes(shadowMapSize);
        settings.renderTarget = MakeShadowBuffer(descriptor, shadowMapSize);
    }
    const bool wantsCache = settings.renderTarget && IsStatic() && descriptor.kind != LIGHT_PROBE;
    if (wantsCache && !staticShadowBuffer && HasRoomForShadowMap()) {
        staticShadowBuffer = MakeShadowBuffer(descriptor, shadowMapSize);
        cachedCasters.reset();
    }
}

void RenderLight::CreateProbeCubes(int edge) {
    specularCube = MakeCube(edge, true);
    diffuseCube = MakeCube(Max(edge / 2, 1), false);
    if (GetSlot(specularCube) < 0 || GetSlot(diffuseCube) < 0)
        GPUDevice::Get().GetTextureSlots().Await(Self<RenderLight>());
}

bool RenderLight::NeedsRender() const {
    return !IsHidden() && (bakedTexture ? !!specularCube : !!settings.renderTarget);
}

void RenderLight::Render(const RenderBuffer&, const Culling::CameraVisibilityList& list) {
    if (IsHidden()) return;
    if (bakedTexture) {
        if (!specularCube) CreateProbeCubes(bakedTexture->GetSize().x);
    } else if (castShadows) {
        CreateShadowMap();
    }
    staticCasters = list.staticCasters;
    UpdateProjection();
    RequestRefresh();
}

void RenderLight::FinishRender(uint64_t) {
    cachedCasters = staticCasters;
}

DetailView RenderLight::GetDetailView(float height) const {
    const auto served = servedCamera.lock();
    return served ? served->GetDetailView(served->GetPictureHeight()) : RenderCamera::GetDetailView(height);
}

void RenderLight::UpdateProjection() {
    const Mat4 lightMatrix = GetRecordMatrix();
    capturedMatrix = descriptor.IsCube() ? lightMatrix : lightMatrix.Inverse();
    capturedRange = descriptor.range;
    const Vec2 reach = descriptor.GetViewReach();
    if (descriptor.IsOrthographic()) {
        projectionView.fill(MakeOrthographic(reach * 2, capturedRange) * capturedMatrix);
        return;
    }
    capturedRange.x =
        Max(capturedRange.x, descriptor.kind == LIGHT_BOX ? BOX_NEAR_SHARE * capturedRange.y : MIN_PERSPECTIVE_NEAR);
    const Mat4 lens = MakePerspective(reach.x / reach.y, descriptor.range.y / reach.y, capturedRange);
    for (int face = 0; face < CUBE_FACE_COUNT; ++face) {
        const Mat4 faceMatrix(lightMatrix.GetPosition(), Quat(FACE_ROTATIONS[face]));
        projectionView[face] = lens * (descriptor.IsCube() ? faceMatrix.Inverse() : capturedMatrix);
    }
}

LightRecord RenderLight::GetLightRecord() const {
    LightRecord record;
    record.camera = GetCameraRecord();
    record.camera.view = capturedMatrix.Inverse();
    record.camera.projectionView = projectionView;
    record.range = descriptor.range;
    record.shape = descriptor.shape;
    record.kind = descriptor.kind;
    record.renderMode = descriptor.renderMode;
    record.shadowQuality = descriptor.shadowQuality;
    record.flags = GetKindFlag(descriptor.kind) | (descriptor.renderMode == 1 ? LIGHT_FLAG_RENDER_MODE : 0);
    record.capturedMatrix = capturedMatrix;
    record.capturedRange = capturedRange;
    if (const auto& buffer = settings.renderTarget) {
        record.shadowTexture = GetSlot(buffer->GetDepthAttachment());
        record.colorTexture = GetSlot(buffer->GetColorAttachment(0));
    }

    if (descriptor.kind == LIGHT_SPOT) {
        record.shape = {Cos(descriptor.shape.x), Cos(descriptor.shape.y)};
        record.coneZoom = settings.zoom;
    } else if (descriptor.kind == LIGHT_DIRECTIONAL) {
        for (size_t i = 0; i < SHADOW_CASCADE_COUNT; ++i)
            record.camera.projectionView[0].i[int(i)] =
                IntBitsToFloat(i < childLights.size() ? childLights[i]->GetID() : -1);
    } else if (descriptor.kind == LIGHT_PROBE) {
        const Vec3 size = GetMatrix().GetScale();
        const auto& faces = descriptor.faceValues;
        record.camera.node.flags |= NODE_PROBE << NODE_FLAGS_SHIFT;
        record.shape = size.xy();
        record.range.x = size.z;
        record.shadowTexture = GetSlot(specularCube);
        record.diffuseTexture = GetSlot(diffuseCube);
        record.evenFaceValues = {faces[0], faces[2], faces[4], 0};
        record.oddFaceValues = {faces[1], faces[3], faces[5], 0};
    }
    return record;
}

void RenderLight::UpdateRecord() {
    const LightRecord record = GetLightRecord();
    WriteRecord(&record, size_t(CountSlots()) * NODE_SLOT_SIZE);
}

} // namespace BrelkEngine::Render
