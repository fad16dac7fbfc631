#include "Classes/Rendering/Vulkan/FrameRecorder.h"

#include "Classes/Core/Report.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/DescriptorSet.h"
#include "Classes/Rendering/Vulkan/FilterPasses.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/PostEffectPass.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"
#include "Classes/Rendering/Vulkan/ScenePass.h"
#include "Classes/Rendering/Vulkan/VulkanBuffer.h"

#include <algorithm>

namespace BrelkEngine::Render {

namespace {

Attachments GetLayeredAttachments(RenderBuffer& buffer, const RenderLight& light) {
    Attachments attachments(buffer);
    attachments.viewCount = light.GetDescriptor().IsCube() ? CUBE_FACE_COUNT : 1;
    return attachments;
}

/// Copies `area` of one depth image to `corner` of another. False when the images are not alike.
bool CopyDepth(GPUCommandBuffer& commands, const Attachments& source, const VkRect2D& area,
               const Attachments& destination, VkOffset2D corner) {
    if (!source.depth || !destination.depth) return false;
    const VkImageCreateInfo &from = source.depth->core->GetInfo(), &to = destination.depth->core->GetInfo();
    if (from.format != to.format || from.samples != to.samples) return false;
    if (area.extent.width && area.extent.height)
        commands.CopyArea(source.depth->core, area, destination.depth->core, corner);
    return true;
}

} // namespace

FrameRecorder::FrameRecorder(GPUCommandBuffer& commands, const Culling::VisibilityList& list,
                             std::shared_ptr<RenderBuffer> window)
    : commands(commands), list(list), window(std::move(window)) {
    for (const Culling::CameraVisibilityList& cameraList : list.cameraLists) {
        auto camera = cameraList.camera.lock();
        if (!camera || !(camera->NeedsRender() || camera->HasKeptPicture())) continue;

        Stage stage = camera->GetSettings().renderTarget ? Stage::Texture : Stage::Window;
        if (const auto light = camera->As<RenderLight>())
            stage = light->GetDescriptor().kind == LIGHT_PROBE ? Stage::Probe : Stage::Shadow;
        views.push_back({stage, std::move(camera), &cameraList});
    }
    std::ranges::sort(views, {}, [](const View& view) {
        return std::tuple(view.stage, view.camera->GetSettings().order, view.camera->GetSerial());
    });
}

void FrameRecorder::RunHooks(HookId id, GPUCommandBuffer& target) {
    const auto& renderingThread = GetRenderingThreadManager();
    const auto& world = renderingThread->GetFrame().renderWorld;
    if (!world || world->GetHooks().empty()) return;
    target.SettleBarrier();
    const VkRenderer renderer{target.GetDevice().device, target.GetDevice().instance, target.GetHandle()};
    bool called = false;
    std::erase_if(world->GetHooks(), [&](const std::shared_ptr<RenderHook>& hook) {
        if (hook->id != id) return false;
        const auto object = hook->object.lock();
        const auto loan = object ? renderingThread->Borrow(object) : nullptr;
        if (!loan && hook->needsObject) return true;
        target.Retain(loan);
        bool succeeded = false;
        Core::ReportExceptions([&] {
            hook->function(renderer, object);
            succeeded = true;
        });
        called = true;
        return !hook->repeat || !succeeded; // it would fail in every frame
    });
    if (!called) return;
    target.MemoryBarrier();
    if (&target == &commands) BindSharedData();
}

void FrameRecorder::RecordFrame() {
    commands.Begin();
    BindSharedData();

    const auto& image = window->GetColorAttachment(0)->GetCore();
    commands.TransitionLayout(image, VK_IMAGE_LAYOUT_UNDEFINED, VK_IMAGE_LAYOUT_GENERAL);
    if (!IsWindowOverwritten()) {
        commands.ClearImage(image);
        if (const auto& depth = window->GetDepthAttachment()) commands.ClearImage(depth->GetCore());
    }

    auto view = views.begin();
    for (; view != views.end() && view->stage == Stage::Shadow; ++view)
        DrawShadowMap(static_cast<RenderLight&>(*view->camera), *view->list);
    if (!list.cameraLists.empty()) RunHooks(HOOKID_RENDER, commands);
    for (; view != views.end() && view->stage == Stage::Probe; ++view)
        DrawProbe(static_cast<RenderLight&>(*view->camera), *view->list);
    for (; view != views.end(); ++view) DrawCamera(*view);

    commands.TransitionLayout(image, VK_IMAGE_LAYOUT_GENERAL, VK_IMAGE_LAYOUT_PRESENT_SRC_KHR);
    commands.End();
}

void FrameRecorder::BindSharedData() {
    GPUDevice& gpu = GPUDevice::Get();
    const VkCommandBuffer handle = commands.GetHandle();
    const VkBuffer vertices = gpu.GetBuffer(BUFFER_VERTICES).storage->GetHandle();
    const VkDeviceSize offset = 0;
    vkCmdBindVertexBuffers(handle, 0, 1, &vertices, &offset);
    vkCmdBindIndexBuffer(handle, gpu.GetBuffer(BUFFER_INDICES).storage->GetHandle(), 0, VK_INDEX_TYPE_UINT32);

    const VkDescriptorSet set = gpu.GetDescriptorSet().GetHandle();
    for (VkPipelineBindPoint point : {VK_PIPELINE_BIND_POINT_GRAPHICS, VK_PIPELINE_BIND_POINT_COMPUTE})
        vkCmdBindDescriptorSets(handle, point, commands.GetDevice().pipelineLayout, 0, 1, &set, 0, nullptr);
}

bool FrameRecorder::IsWindowOverwritten() const {
    const auto first = std::ranges::find(views, Stage::Window, &View::stage);
    if (first == views.end()) return false;
    const CameraSettings& settings = first->camera->GetSettings();
    return (settings.clearMode & CLEAR_COLOR) && !settings.viewport;
}

void FrameRecorder::DrawShadowMap(const RenderLight& light, const Culling::CameraVisibilityList& cameraList) {
    if (!light.GetShadowBuffer()) return;
    const Attachments shadowMap = GetLayeredAttachments(*light.GetShadowBuffer(), light);
    if (!shadowMap.IsDrawable()) return;

    ScenePass pass(commands, list, cameraList, light, shadowMap.GetSize());
    if (!light.GetStaticShadowBuffer()) {
        pass.DrawShadows(shadowMap, {Culling::BATCHES_MAIN, Culling::BATCHES_STATIC}, true);
        return;
    }
    const Attachments cache = GetLayeredAttachments(*light.GetStaticShadowBuffer(), light);
    if (!cache.IsDrawable()) return;
    if (light.NeedsStaticShadowRefresh()) pass.DrawShadows(cache, {Culling::BATCHES_STATIC}, true);
    commands.CopyImage(cache.depth->core, shadowMap.depth->core, 0, shadowMap.viewCount);
    pass.DrawShadows(shadowMap, {Culling::BATCHES_MAIN}, false);
}

void FrameRecorder::DrawProbe(const RenderLight& probe, const Culling::CameraVisibilityList& cameraList) {
    auto source = probe.GetBakedTexture();
    if (!source) {
        if (!probe.GetShadowBuffer()) return;
        const Attachments capture = GetLayeredAttachments(*probe.GetShadowBuffer(), probe);
        if (!capture.IsDrawable()) return;
        ScenePass(commands, list, cameraList, probe, capture.GetSize()).DrawScene(capture, false);
        commands.GenerateMipmaps(capture.colors.at(0).core, 0, CUBE_FACE_COUNT);
        source = probe.GetShadowBuffer()->GetColorAttachment(0);
    }
    const bool linear = probe.GetBakedTexture() && HoldsLinearLight(*source);
    FilterEnvironmentMap(commands, *source, linear, probe.GetDiffuseCube(), EnvironmentFilter::Diffuse);
    FilterEnvironmentMap(commands, *source, linear, probe.GetSpecularCube(), EnvironmentFilter::Specular);
}

// By any later camera, since one in between clears no more than its own viewport.
bool FrameRecorder::IsDepthReused(const View& view) const {
    const auto& target = view.camera->GetSettings().renderTarget;
    return std::any_of(views.begin() + (&view - views.data()) + 1, views.end(), [&](const View& other) {
        const CameraSettings& settings = other.camera->GetSettings();
        return other.stage == view.stage && settings.renderTarget == target && !(settings.clearMode & CLEAR_DEPTH);
    });
}

void FrameRecorder::DrawCamera(const View& view) {
    RenderCamera& camera = *view.camera;
    const Culling::CameraVisibilityList& cameraList = *view.list;
    const CameraSettings& settings = camera.GetSettings();
    const Attachments output(settings.renderTarget ? *settings.renderTarget : *window);
    if (!output.IsDrawable()) return;

    CameraTargets& targets = camera.GetTargets();
    if (!targets.IsActive()) {
        ScenePass(commands, list, cameraList, camera, output.GetSize()).DrawScene(output, false);
        return;
    }

    Attachments scene(*targets.mainBuffer, targets.samples);
    if (!scene.IsDrawable()) return;
    PostEffectPass effects(commands, camera, cameraList.lightGridOffset);
    if (!camera.NeedsRender()) return effects.DrawPostEffects(output);

    const VkRect2D area = GetPictureArea(targets, output);
    ScenePass pass(commands, list, cameraList, camera, scene.GetSize(), targets.corner);

    pass.SetRenderFlags(targets.renderFlags | (effects.IsEmpty() ? RENDER_FINAL : 0));
    if (!(settings.clearMode & CLEAR_COLOR)) effects.DrawUnderlay(output, scene);
    if (!(settings.clearMode & CLEAR_DEPTH) && !CopyDepth(commands, output, area, scene, {}))
        scene.depth->clear = FAR_PLANE;
    pass.DrawScene(scene, targets.refraction);
    if (IsDepthReused(view))
        CopyDepth(commands, Attachments(*targets.mainBuffer), {{}, area.extent}, output, area.offset);

    if (targets.refraction) {
        const Attachments transparent(*targets.refractionBuffer);
        const auto& opaqueDepth = targets.mainBuffer->GetDepthAttachment();
        if (transparent.IsDrawable()) {
            commands.CopyImage(opaqueDepth->GetCore(), transparent.depth->core);
            pass.DrawRefraction(transparent, opaqueDepth->GetSlot());
        }
        BlurMipmaps(commands, targets.mainBuffer->GetColorAttachment(0), targets.mipTexture);
    }
    effects.DrawPostEffects(output);
}

} // namespace BrelkEngine::Render
