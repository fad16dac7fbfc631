#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/ScopedFlag.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/PostEffect.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Models/Sprite.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/World.h"
#include "Editor/AssetEditor/RenderMasks.h"
#include "Editor/Program.h"

#include <optional>

namespace BrelkEngine::Editor {
namespace {

constexpr Vec3 DEFAULT_ORBIT_ROTATION(15, 180, 0);

/// Relative to the camera.
constexpr Vec3 LIGHT_ROTATION(65, 45, 0);
constexpr Vec4 ENTITY_OUTLINE(0, 1, 1, 1), MATERIAL_OUTLINE(1, 1, 0, 1);

constexpr float CAMERA_ZOOM = 2, TESSELLATION = 16;
constexpr float NEAR_RANGE = 0.1f, FAR_RANGE = 1000;
constexpr float SPHERE_RADIUS = 0.5f;
constexpr int SPHERE_SEGMENTS = 32;
constexpr int IDLE_MILLISECONDS = 16;

/// The configuration's "previewEnvironment" is the folder or address of the two maps.
std::shared_ptr<Texture> LoadEnvironmentMap(const char* name) {
    WString folder = program ? JsonToWString(Member(program->config, "previewEnvironment")) : WString();
    folder = folder.empty() ? AppDir() + "/Materials/Environment/neutral" : ExpandPathVariables(folder);
    return LoadTexture(folder + "/" + name, LOAD_QUIET);
}

/// Unlike the recursive bounds, leaves out the empty nodes that mark where a file's cameras and lights were.
void EncloseMeshes(const std::shared_ptr<Entity>& entity, std::optional<Aabb>& box) {
    if (const auto model = Cast<Model>(entity); model && !model->lods[0]->meshes.empty()) {
        if (!box) box = model->GetBounds();
        box->Expand(model->GetBounds());
    }
    for (const auto& kid : entity->GetKids()) EncloseMeshes(kid, box);
}

/// Metres per notch of the wheel.
float GetZoomSpeed(Window& window, bool showsModel) {
    return (showsModel ? 1 : 0.1f) * (window.KeyDown(KEY_CONTROL) ? 0.25f : 1) * (window.KeyDown(KEY_SHIFT) ? 4.0f : 1);
}

} // namespace

void ModelEditor::BuildPreview() {
    // Only a window of a display server has a surface to draw on.
    if (viewportWindow->GetDisplayHandle()) framebuffer = CreateFramebuffer(viewportWindow);

    previewWorld = CreateWorld();
    previewWorld->SetAmbientLight(0, 0, 0);
    previewWorld->SetEnvironmentMap(LoadEnvironmentMap("specular.dds"), ENVIRONMENTMAP_SPECULAR);
    previewWorld->SetEnvironmentMap(LoadEnvironmentMap("diffuse.dds"), ENVIRONMENTMAP_DIFFUSE);
    light = CreateDirectionalLight(previewWorld);
    previewSphere = CreateSphere(previewWorld, SPHERE_RADIUS, SPHERE_SEGMENTS);
    previewSphere->SetHidden(true);

    camera = CreateCamera(previewWorld);
    camera->SetTessellation(TESSELLATION);
    camera->SetRefraction(true);

    outlineCamera = CreateCamera(previewWorld);
    outlineCamera->SetBackfaceCulling(false);
    outlineCamera->SetRenderMask(MASK_OUTLINE);
    if (auto effect = LoadPostEffect("Shaders/PostEffects/Outline.json")) outlineCamera->AddPostEffect(effect);

    overlayCamera = CreateCamera(previewWorld, PROJECTION_ORTHOGRAPHIC);
    overlayCamera->SetClearMode(CLEAR_DEPTH);
    overlayCamera->SetRenderMask(MASK_OVERLAY);
    overlayCamera->SetOrder(1);

    const auto material = CreateMaterial();
    material->SetShaderFamily(LoadShaderFamily("Shaders/Unlit.json"));
    material->SetTransparent(true);
    outlineSprite = CreateSprite(previewWorld, 1, 1);
    outlineSprite->SetMaterial(material);
    outlineSprite->SetRenderMask(MASK_OVERLAY);
    outlineSprite->SetPickMode(PICK_NONE);
}

void ModelEditor::FrameModel() {
    std::optional<Aabb> visible;
    EncloseMeshes(modelInstance, visible);
    const Aabb bounds = visible ? Aabb(visible->min, visible->max) : modelInstance->GetBounds(BOUNDS_RECURSIVE);
    orbit = initialOrbit = {bounds.center, DEFAULT_ORBIT_ROTATION, 2 * bounds.radius};
}

void ModelEditor::ResetView() {
    orbit = initialOrbit;
    CenterTextureView();
    RequestRender();
}

void ModelEditor::SetWireframe(bool on) {
    camera->SetWireframe(on);
    for (const auto& menu : {modelMenu, materialMenu}) {
        if (const auto item = menu->FindChild("Wireframe")) item->SetState(on);
        if (const auto item = menu->FindChild("Solid")) item->SetState(!on);
    }
    RequestRender();
}

void ModelEditor::RequestRender() {
    if (!std::exchange(renderPending, true)) EmitEvent(EVENT_ASSETEDITORREDRAW, Self());
}

void ModelEditor::RenderPreview(bool vsync) {
    if (splitterDragging) return;
    renderPending = false;
    if (!framebuffer) return;

    // Without a picture to draw, the renderer still has to take, and free, what was queued for it.
    const iVec2 extent = framebuffer->GetSize();
    if (window->GetHidden() || viewportWindow->GetHidden() || extent.x < 1 || extent.y < 1)
        return previewWorld->Render(nullptr, false);

    PlaceCamera();
    camera->SetClearColor(viewportPanel->GetColor());
    PrepareOutline(extent);
    light->SetRotation(TransformRotation(Quat(LIGHT_ROTATION), camera, nullptr));
    for (const auto& entity : previewWorld->GetEntities()) entity->Sync();
    previewWorld->Render(framebuffer, vsync);
}

void ModelEditor::PlaceCamera() {
    // The usual range would cut off a model that is very small or very large.
    const float scale = initialOrbit.distance > 0 ? initialOrbit.distance : 1;
    const float nearRange = std::clamp(NEAR_RANGE, scale / FAR_RANGE, scale * NEAR_RANGE);
    const float farRange = std::max(FAR_RANGE, 2 * (orbit.distance + scale));
    for (const auto& viewer : {camera, outlineCamera}) {
        viewer->SetRange(nearRange, farRange);
        viewer->SetZoom(CAMERA_ZOOM);
        viewer->SetPosition(orbit.center);
        viewer->SetRotation(orbit.rotation);
        viewer->Move(0, 0, -orbit.distance);
    }
}

void ModelEditor::PrepareOutline(const iVec2& extent) {
    const auto selection = GetSelectedObject();
    outlineCamera->SetHidden(!selection);
    overlayCamera->SetHidden(!selection);
    outlineSprite->SetHidden(!selection);
    if (!selection) return;

    if (const auto& target = outlineCamera->GetRenderTarget(); !target || target->GetSize() != extent) {
        const auto buffer = CreateTextureBuffer(extent.x, extent.y);
        outlineCamera->SetRenderTarget(buffer);
        outlineSprite->GetMesh()->material->SetTexture(buffer->GetColorAttachment());
    }
    outlineSprite->SetColor(Cast<Material>(selection) ? MATERIAL_OUTLINE : ENTITY_OUTLINE);
    outlineSprite->SetScale(float(extent.x), float(extent.y), 1);
    outlineSprite->SetPosition(float(-extent.x) / 2, float(-extent.y) / 2, 0);
}

void ModelEditor::NavigateView(const iVec2& start) {
    if (navigating) return;
    const ScopedFlag running(navigating);
    Window& view = *viewportWindow;
    const auto isHeld = [&] { return view.MouseDown(MOUSE_RIGHT) || view.MouseDown(MOUSE_MIDDLE); };

    OrbitNavigation navigation(orbit);
    iVec2 reference = start;
    float wheel = view.GetMouseAxis().z;
    bool moved = false, wasActive = false;
    while (!view.GetHidden()) {
        // The release of the button is lost along with the focus, which the press may not have brought yet.
        const bool active = ActiveWindow() == window;
        wasActive |= active;
        const bool dragging = isHeld() && (active || !wasActive);
        if (!dragging && !navigation.IsEasing()) break;

        const iVec3 pointer = view.GetMousePosition();
        const iVec2 pixels = dragging ? iVec2(pointer.x, pointer.y) - reference : iVec2();
        if (pixels != iVec2()) {
            moved = true;
            view.SetCursor(CURSOR_NONE);
            reference = view.ClientSize() / 2;
            view.SetMousePosition(reference);
        }
        const float before = std::exchange(wheel, view.GetMouseAxis().z);
        const float retreat = (wheel - before) * GetZoomSpeed(*window, modelInstance != nullptr);

        using enum OrbitNavigation::Drag;
        const auto drag = !dragging                      ? Hold
                          : view.MouseDown(MOUSE_MIDDLE) ? Pan
                          : window->KeyDown(KEY_SHIFT)   ? Hold
                                                         : Turn;
        if (navigation.Step(pixels, retreat, drag))
            RenderPreview(true);
        else
            Sleep(IDLE_MILLISECONDS);
    }
    if (moved) view.SetMousePosition(start);
    view.SetCursor(CURSOR_ARROW);
}

} // namespace BrelkEngine::Editor
