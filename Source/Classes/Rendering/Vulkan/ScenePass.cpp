#include "Classes/Rendering/Vulkan/ScenePass.h"

#include "Classes/Rendering/RenderLight.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/FilterPasses.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderPipeline.h"
#include "Classes/Rendering/Vulkan/RenderShaderFamily.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/VulkanBuffer.h"

namespace BrelkEngine::Render {

namespace {

/// One bit for each environment map that holds linear light. A camera of a linked world sees its own world's sky, but
/// the light of the world being rendered.
int FindLinearMaps(const RenderWorld& rendered, const RenderCamera& camera) {
    const auto home = camera.GetWorld();
    int bits = 0;
    for (int i = 0; i < ENVIRONMENT_MAP_COUNT; ++i) {
        const RenderWorld& world = home && i == RenderWorld::BACKGROUND_MAP ? *home : rendered;
        if (const auto& map = world.GetEnvironmentMaps()[i]; map && HoldsLinearLight(*map)) bits |= 1 << i;
    }
    return bits;
}

/// The colour from which the last post effect makes `color` when it applies the camera's gamma. ApplyGamma() in
/// Color.glsl does the same.
Vec4 TakeOffGamma(const Vec4& color, float gamma) {
    const auto apply = [gamma](float channel) { return std::pow(Max(channel, 0), gamma); };
    return {apply(color.r), apply(color.g), apply(color.b), color.a};
}

} // namespace

ScenePass::ScenePass(GPUCommandBuffer& commands, const Culling::VisibilityList& list,
                     const Culling::CameraVisibilityList& cameraList, const RenderCamera& camera, VkExtent2D targetSize,
                     const iVec2& targetCorner)
    : commands(commands), list(list), cameraList(cameraList), camera(camera) {
    const CameraSettings& settings = camera.GetSettings();
    const RenderingThreadManager& manager = *GetRenderingThreadManager();
    const iVec4 viewport = settings.viewport.value_or(iVec4(0, 0, int(targetSize.width), int(targetSize.height)));

    constants.camera = camera.GetID();
    if (const auto& bones = manager.GetSkeletonTexture()) constants.skeletonTexture = bones->GetSlot();
    if (const auto& bones = manager.GetSkeletonTexture(true)) constants.previousSkeletonTexture = bones->GetSlot();
    constants.lightGridOffset = cameraList.lightGridOffset;
    constants.renderFlags = RENDER_FINAL;
    constants.targetSize = iVec2(int(targetSize.width), int(targetSize.height));
    constants.projectionMode = settings.projectionMode;
    constants.viewport = Vec4(viewport) - Vec4(float(targetCorner.x), float(targetCorner.y), 0, 0);
    constants.gamma = settings.gamma;
    constants.tessellation = cameraList.tessellation;
    const DetailView detail = camera.GetDetailView(constants.viewport.w);
    constants.detailEye = detail.eye;
    constants.detailScale = detail.scale;
    constants.detailProjection = detail.projectionMode;
    if (const auto& world = manager.GetFrame().renderWorld) constants.linearMaps = FindLinearMaps(*world, camera);
    area = Clip(constants.viewport, targetSize);
}

void ScenePass::DrawScene(Attachments target, bool opaqueOnly) {
    const CameraSettings& settings = camera.GetSettings();
    const bool isLight = dynamic_cast<const RenderLight*>(&camera);
    const bool prepass = settings.depthPrepass && target.depth && !isLight;
    refracting = opaqueOnly;

    if (target.depth && (settings.clearMode & CLEAR_DEPTH)) target.depth->clear = FAR_PLANE;
    if (prepass) {
        Attachments depthOnly;
        depthOnly.depth = target.depth;
        depthOnly.depth->resolveInto = nullptr;
        DrawPass(depthOnly, Kind::Depth, {Culling::BATCHES_MAIN});
        target.depth->clear.reset();
    }

    // The attachments after the first describe surfaces, so they never keep the last frame's.
    for (size_t i = 1; i < target.colors.size(); ++i) target.colors[i].clear = Vec4(0, 0, 0, 0);
    if (!target.colors.empty() && (settings.clearMode & CLEAR_COLOR))
        target.colors[0].clear = constants.renderFlags & RENDER_FINAL
                                     ? settings.clearColor
                                     : TakeOffGamma(settings.clearColor, settings.gamma);
    DrawPass(target, prepass ? Kind::MainAfterDepth : Kind::Main, {Culling::BATCHES_MAIN, Culling::BATCHES_STATIC});
}

void ScenePass::DrawRefraction(Attachments target, int opaqueDepthTexture) {
    target.colors.at(0).clear = target.colors.at(1).clear = Vec4(0, 0, 0, 0);
    constants.depthTexture = opaqueDepthTexture;
    constants.cameraIndices = iVec2(-1, -1);
    DrawPass(target, Kind::Refraction, {Culling::BATCHES_MAIN});
}

void ScenePass::DrawShadows(Attachments target, std::initializer_list<Culling::BatchGroup> groups, bool clear) {
    if (clear) target.depth->clear = FAR_PLANE;
    DrawPass(target, Kind::Shadow, groups);
}

void ScenePass::DrawPass(const Attachments& target, Kind kind, std::initializer_list<Culling::BatchGroup> groups) {
    if (area.extent.width == 0 || area.extent.height == 0 || constants.camera < 0) return;
    // Shadow maps are drawn without a look at other maps, and so is a camera's depth.
    if (kind != Kind::Shadow && kind != Kind::Depth) commands.SettleBarrier();
    target.Begin(commands, area, constants.viewport);
    if (kind == Kind::Shadow) {
        const Vec2& bias = static_cast<const RenderLight&>(camera).GetDescriptor().depthBias;
        vkCmdSetDepthBias(commands.GetHandle(), bias.x, 0, bias.y);
    }
    for (Culling::BatchGroup group : groups)
        for (const Culling::ShaderBatch& batch : cameraList.shaderBatches[group])
            if (IsDrawnIn(kind, batch.settings)) DrawBatch(target, kind, batch);
    Attachments::End(commands, kind == Kind::Shadow);
}

bool ScenePass::IsDrawnIn(Kind kind, const RenderPipelineSettings& settings) const {
    switch (kind) {
    case Kind::Depth: return !settings.transparent && settings.depthWrite;
    case Kind::Refraction: return settings.depthSorted;
    case Kind::Shadow: return true;
    default: return !(settings.depthSorted && refracting);
    }
}

void ScenePass::DrawBatch(const Attachments& target, Kind kind, const Culling::ShaderBatch& batch) {
    RenderPipelineSettings settings = batch.settings;
    const auto family = settings.shaderFamily.lock();
    const Culling::CommandRange range = kind == Kind::Depth ? batch.depthCommands : batch.commands;
    if (!family || range.count == 0) return;
    const ShaderPass pass = kind == Kind::Depth    ? SHADER_PASS_DEPTH
                            : kind == Kind::Shadow ? SHADER_PASS_SHADOW
                                                   : SHADER_PASS_BASE;
    const auto shader = family->GetFamilyShader(settings, pass, kind == Kind::Refraction && settings.transparent);
    if (!shader) return;

    if (kind == Kind::MainAfterDepth && !settings.transparent && settings.depthWrite &&
        batch.depthCommands == batch.commands && family->GetFamilyShader(settings, SHADER_PASS_DEPTH, false)) {
        settings.depthCompareOp = DEPTH_COMPARE_EQUAL;
        settings.depthWrite = false;
    }
    settings.wireframe = camera.GetSettings().wireframe;
    target.FillPipelineFormats(settings);
    const auto pipeline = shader->GetPipeline(settings);
    if (!pipeline) return;

    constants.transparent = settings.transparent;
    commands.Bind(pipeline, AsBytes(constants));
    IssueCommands(range);
}

void ScenePass::IssueCommands(Culling::CommandRange range) {
    static_assert(sizeof(DrawCommand) == sizeof(VkDrawIndexedIndirectCommand));
    if (range.count <= commands.GetDevice().properties.limits.maxDrawIndirectCount) {
        const VkBuffer buffer = GPUDevice::Get().GetBuffer(BUFFER_DRAW_COMMANDS).storage->GetHandle();
        vkCmdDrawIndexedIndirect(commands.GetHandle(), buffer, range.first * sizeof(DrawCommand), range.count,
                                 sizeof(DrawCommand));
        return;
    }
    for (const DrawCommand& draw : std::span(list.drawCommands).subspan(range.first, range.count))
        vkCmdDrawIndexed(commands.GetHandle(), draw.indexCount, draw.instanceCount, draw.firstIndex, draw.vertexOffset,
                         draw.firstInstance);
}

} // namespace BrelkEngine::Render
