#include "Classes/Scene/Camera.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Materials/PostEffect.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Rendering/RenderCamera.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

using Render::RenderCamera;

Camera::Camera() {
    SetCollisionType(COLLISION_NONE);
    staysInOctreeRoot = true;
    SetOcclusionCulling(true);
}

std::shared_ptr<RenderCamera> Camera::GetRenderCamera() const {
    return Cast<RenderCamera>(renderNode);
}

void Camera::SetProjectionMode(CameraProjectionMode mode) {
    if (mode == projectionMode) return;
    projectionMode = mode;
    UpdateBounds();
    Post(&RenderCamera::SetProjectionMode, GetRenderCamera(), mode);
}

void Camera::SetRange(float nearRange, float farRange) {
    range = {nearRange, farRange};
    UpdateBounds();
    Post(&RenderCamera::SetRange, GetRenderCamera(), nearRange, farRange);
}

void Camera::SetZoom(float value) {
    if (value == zoom) return;
    zoom = value;
    UpdateBounds();
    Post(&RenderCamera::SetZoom, GetRenderCamera(), value);
}

void Camera::SetFOV(float degrees) {
    SetZoom(1 / Tan(degrees / 2));
}

float Camera::GetFOV() const {
    return 2 * ATan(1 / zoom);
}

void Camera::SetViewport(const iVec4& rectangle) {
    viewport = rectangle;
    Post(&RenderCamera::SetViewport, GetRenderCamera(), viewport.x, viewport.y, viewport.z, viewport.w);
}

void Camera::SetRenderTarget(std::shared_ptr<TextureBuffer> target) {
    if (target == renderTarget) return;
    Post(&RenderCamera::SetRenderTarget, GetRenderCamera(), target ? target->GetRenderBuffer() : nullptr);
    renderTarget = std::move(target);
}

void Camera::SetClearMode(int mode) {
    clearMode = ClearMode(mode);
    Post(&RenderCamera::SetClearMode, GetRenderCamera(), mode);
}

void Camera::SetClearColor(const Vec4& value) {
    if (std::exchange(clearColor, value) != value) Post(&RenderCamera::SetClearColor, GetRenderCamera(), value);
}

void Camera::SetGamma(float value) {
    gamma = value;
    Post(&RenderCamera::SetGamma, GetRenderCamera(), value);
}

void Camera::SetWireframe(bool value) {
    if (std::exchange(wireframe, value) != value) Post(&RenderCamera::SetWireframe, GetRenderCamera(), value);
}

void Camera::SetRefraction(bool value) {
    refraction = value;
    Post(&RenderCamera::SetRefraction, GetRenderCamera(), value);
}

void Camera::SetDepthPrepass(bool value) {
    depthPrepass = value;
    Post(&RenderCamera::SetDepthPrepass, GetRenderCamera(), value);
}

void Camera::SetTessellation(float value) {
    if (std::exchange(tessellation, value) != value) Post(&RenderCamera::SetTessellation, GetRenderCamera(), value);
}

void Camera::SetBackfaceCulling(int mode) {
    backfaceCulling = mode;
    Post(&RenderCamera::SetBackfaceCulling, GetRenderCamera(), mode);
}

void Camera::SetOrder(int value) {
    if (std::exchange(order, value) != value) Post(&RenderCamera::SetOrder, GetRenderCamera(), value);
}

void Camera::SetRealtime(bool value) {
    if (std::exchange(realtime, value) != value) Post(&RenderCamera::SetRealtime, GetRenderCamera(), value);
}

void Camera::Render() {
    Post(&RenderCamera::RequestRender, GetRenderCamera());
}

int Camera::AddPostEffect(std::shared_ptr<PostEffect> effect) {
    if (!effect) RuntimeError("PostEffect is null.");
    postEffects.push_back(std::move(effect));
    SendPostEffects();
    return int(postEffects.size()) - 1;
}

void Camera::ClearPostEffects() {
    postEffects.clear();
    SendPostEffects();
}

void Camera::SendPostEffects() {
    std::vector<std::shared_ptr<Render::RenderPostEffect>> chain;
    for (const auto& effect : postEffects)
        if (!effect->GetRenderEffect()->subpasses.empty()) chain.push_back(effect->GetRenderEffect());
    Post(&RenderCamera::SetPostEffects, GetRenderCamera(), std::move(chain));
}

std::vector<WString> Camera::GetPostEffectFiles() const {
    std::vector<WString> files;
    for (const auto& effect : postEffects)
        if (!effect->GetPath().empty()) files.push_back(JsonToWString(Core::ScenePathToJson(effect->GetPath())));
    return files;
}

void Camera::SetPostEffectFiles(const std::vector<WString>& files) {
    if (files == GetPostEffectFiles()) return;
    postEffects.clear();
    for (const WString& file : files) {
        const WString path = Core::JsonToScenePath(WStringToJson(file));
        auto effect = LoadPostEffect(path);
        if (!effect) { // the next save still names the file
            effect = std::make_shared<PostEffect>();
            effect->SetPath(path);
        }
        postEffects.push_back(std::move(effect));
    }
    SendPostEffects();
}

iVec4 Camera::GetTargetLayout() const {
    if (!renderTarget) return {};
    int colors = 0;
    while (colors < renderTarget->CountColorAttachments() && renderTarget->GetColorAttachment(colors)) ++colors;
    return {renderTarget->GetSize().x, renderTarget->GetSize().y, colors,
            renderTarget->GetDepthAttachment() != nullptr};
}

/// A target that fits stays, since the materials that show it know no other.
void Camera::SetTargetLayout(const iVec4& layout) {
    if (layout == GetTargetLayout()) return;
    SetRenderTarget(layout == iVec4() ? nullptr : CreateTextureBuffer(layout.x, layout.y, layout.z, layout.w != 0));
}

std::shared_ptr<Entity> Camera::CopyInto(std::shared_ptr<World> world, bool recursive, bool start) {
    return Duplicate(world, CopyMode::Copy, recursive, start);
}

std::shared_ptr<Entity> Camera::InstantiateInto(std::shared_ptr<World> world, bool recursive, bool start) {
    return Duplicate(world, CopyMode::Instance, recursive, start);
}

/// An older file has only the field of view, from which the zoom does not come back exactly.
const EntitySettings& Camera::GetSettings() const {
    using namespace Core;
    constexpr int SAVED = SETTING_ALWAYS_SAVED, COPIED = SETTING_COPIED;
    static const EntitySettings settings(
        *CreateCamera(nullptr), "camera",
        std::vector<Setting<Camera>>{
            {"projectionMode", &Camera::GetProjectionMode,
             [](Camera& camera, int mode) {
                 if (mode >= PROJECTION_NONE && mode <= PROJECTION_PERSPECTIVE)
                     camera.SetProjectionMode(CameraProjectionMode(mode));
             },
             SAVED | COPIED},
            {"range", &Camera::GetRange, [](Camera& camera, const Vec2& value) { camera.SetRange(value.x, value.y); },
             SAVED | COPIED},
            {"fov", &Camera::GetFOV, &Camera::SetFOV, SAVED},
            {"zoom", &Camera::GetZoom, &Camera::SetZoom, SAVED | COPIED},
            {"clearMode", &Camera::GetClearMode,
             [](Camera& camera, int mode) {
                 if (mode >= 0) camera.SetClearMode(mode & CLEAR_ALL);
             },
             SAVED | COPIED},
            {"clearColor", &Camera::GetClearColor,
             [](Camera& camera, const Vec4& value) { camera.SetClearColor(value); }, SAVED | COPIED},
            {"gamma", &Camera::GetGamma, &Camera::SetGamma, SAVED},
            {"order", &Camera::GetOrder, &Camera::SetOrder, SAVED},
            {"refraction", &Camera::GetRefraction, &Camera::SetRefraction, SAVED | COPIED},
            {"tessellation", &Camera::GetTessellation, &Camera::SetTessellation, SAVED},
            {"wireframe", &Camera::GetWireframe, &Camera::SetWireframe, SAVED},
            {"postEffects", &Camera::GetPostEffectFiles, &Camera::SetPostEffectFiles, SAVED},
            {"renderTarget", &Camera::GetTargetLayout, &Camera::SetTargetLayout, SAVED},
            {"viewport", &Camera::GetViewport, [](Camera& camera, const iVec4& value) { camera.SetViewport(value); }},
            {"depthPrepass", &Camera::GetDepthPrepass, &Camera::SetDepthPrepass},
            {"backfaceCulling", &Camera::GetBackfaceCulling, &Camera::SetBackfaceCulling},
            {"realtime", &Camera::GetRealtime, &Camera::SetRealtime},
        });
    return settings;
}

std::shared_ptr<Entity> Camera::Duplicate(const std::shared_ptr<World>& world, CopyMode mode, bool recursive,
                                          bool start) {
    const auto copy = CreateCamera(world);
    for (const auto& effect : postEffects) copy->AddPostEffect(effect);
    copy->SetRenderTarget(renderTarget);
    FinishCopy(copy, mode, recursive, start);
    return copy;
}

std::shared_ptr<Camera> CreateCamera(const std::shared_ptr<World>& world, CameraProjectionMode mode) {
    if (mode != PROJECTION_ORTHOGRAPHIC && mode != PROJECTION_PERSPECTIVE) {
        Print("Error: Camera projection mode must be orthographic or perpective at creation.");
        return nullptr;
    }
    auto camera = std::make_shared<Camera>();
    camera->renderNode = std::make_shared<RenderCamera>();
    camera->JoinWorld(world);
    if (world) world->cameras.Add(camera);
    camera->SetProjectionMode(mode);
    if (mode == PROJECTION_ORTHOGRAPHIC) camera->SetRange(-1, 1);
    return camera;
}

} // namespace BrelkEngine
