#include "Classes/Rendering/Vulkan/PostEffectPass.h"

#include "Classes/Rendering/RenderCamera.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"

namespace BrelkEngine::Render {

namespace {

int GetSlot(const std::shared_ptr<RenderTexture>& texture) {
    return texture ? texture->GetSlot() : -1;
}

void CopyToOutput(GPUCommandBuffer& commands, RenderTexture& source, const Attachments& output, const VkRect2D& area) {
    const Attachments::Image& destination = output.colors.front();
    if (destination.core->GetInfo().samples == VK_SAMPLE_COUNT_1_BIT && area.extent.width && area.extent.height)
        commands.BlitImage(source.GetCore(), {{}, area.extent}, destination.core, area.offset, destination.level,
                           destination.layer);
}

} // namespace

VkRect2D GetPictureArea(const CameraTargets& targets, const Attachments& output) {
    return Clip(Vec4(iVec4(targets.corner.x, targets.corner.y, targets.size.x, targets.size.y)), output.GetSize());
}

PostEffectPass::PostEffectPass(GPUCommandBuffer& commands, RenderCamera& camera, int lightGridOffset)
    : commands(commands), targets(camera.GetTargets()), previous(targets.mainBuffer->GetColorAttachment(0)) {
    constants.camera = camera.GetID();
    constants.lightGridOffset = lightGridOffset;
    constants.projectionMode = camera.GetSettings().projectionMode;

    for (size_t i = 0; i < targets.effects.size(); ++i) {
        Effect entry{targets.effectImages[i].get(), {}};
        for (const PostEffectSubpass& subpass : targets.effects[i]->subpasses)
            if (ChooseShader(subpass)) entry.subpasses.push_back(&subpass);
        if (!entry.subpasses.empty()) chain.push_back(std::move(entry));
    }
}

RenderShader* PostEffectPass::ChooseShader(const PostEffectSubpass& subpass) const {
    return (targets.samples > 1 && subpass.multisampleShader ? subpass.multisampleShader : subpass.shader).get();
}

void PostEffectPass::DrawUnderlay(const Attachments& output, Attachments scene) {
    const auto& shader = GetRenderingThreadManager()->GetUnderlayShader();
    if (output.colors.empty() || !shader) return;
    const Attachments::Image& shown = output.colors.front();
    if (shown.core->GetInfo().samples != VK_SAMPLE_COUNT_1_BIT || shown.level > 0 || shown.layer > 0) return;

    // A window's images have no slot that a shader could read them by.
    const auto& copy = targets.pingPongBuffers[0]->GetColorAttachment(0);
    const VkRect2D area = GetPictureArea(targets, output);
    if (!copy->GetCore() || area.extent.width == 0 || area.extent.height == 0) return;
    commands.BlitImage(shown.core, area, copy->GetCore(), {});

    scene.colors.resize(1);
    scene.colors.front().resolveInto = nullptr;
    scene.depth.reset();
    constants.renderFlags = IsEmpty() ? RENDER_FINAL : 0;
    constants.outputSize = targets.size;
    constants.inputs.fill(-1);
    constants.inputs[0] = copy->GetSlot();
    DrawFullScreen(commands, *shader, scene, AsBytes(constants));
}

void PostEffectPass::DrawPostEffects(Attachments output) {
    if (output.colors.empty()) return;
    output.colors.resize(1);
    output.depth.reset();
    const VkRect2D area = GetPictureArea(targets, output);

    size_t nextBuffer = 1;
    for (const Effect& entry : chain) {
        for (const PostEffectSubpass* subpass : std::span(entry.subpasses).first(entry.subpasses.size() - 1))
            DrawSubpass(entry, *subpass, GetOwnOutputs(entry, *subpass), std::nullopt);

        const PostEffectSubpass& last = *entry.subpasses.back();
        if (&entry == &chain.back()) {
            if (DrawSubpass(entry, last, output, area)) return;
        } else if (RenderBuffer& buffer = *targets.pingPongBuffers[nextBuffer];
                   DrawSubpass(entry, last, Attachments(buffer), std::nullopt)) {
            previous = buffer.GetColorAttachment(0);
            nextBuffer = 1 - nextBuffer;
        }
    }
    CopyToOutput(commands, *previous, output, area);
}

Attachments PostEffectPass::GetOwnOutputs(const Effect& effect, const PostEffectSubpass& subpass) const {
    Attachments outputs;
    for (int index : subpass.colorAttachments)
        if (index >= 0) outputs.colors.emplace_back(effect.images->textures.at(index), subpass.mipLevel);
    return outputs;
}

std::shared_ptr<RenderTexture> PostEffectPass::FindInput(const Effect& effect, int sampler,
                                                         const RenderBuffer& scene) const {
    switch (sampler) {
    case SAMPLER_NONE: return nullptr;
    case SAMPLER_PREVPASS: return previous;
    case SAMPLER_DEPTH: return scene.GetDepthAttachment();
    case SAMPLER_NORMAL: return targets.gBuffer[GBUFFER_NORMAL];
    case SAMPLER_METALLICROUGHNESS: return targets.gBuffer[GBUFFER_METALLIC_ROUGHNESS];
    case SAMPLER_ALBEDO: return targets.gBuffer[GBUFFER_ALBEDO];
    case SAMPLER_ZPOSITION: return targets.gBuffer[GBUFFER_POSITION];
    case SAMPLER_TRANSPARENCY: return targets.refraction ? targets.refractionBuffer->GetColorAttachment(0) : nullptr;
    case SAMPLER_TRANSPARENCY_NORMAL:
        return targets.refraction ? targets.refractionBuffer->GetColorAttachment(1) : nullptr;
    default: return effect.images->textures.at(sampler);
    }
}

bool PostEffectPass::DrawSubpass(const Effect& effect, const PostEffectSubpass& subpass, const Attachments& output,
                                 const std::optional<VkRect2D>& finalArea) {
    if (!output.IsDrawable()) return false;

    // Only a shader written for them is shown the multisampled images; any other gets the resolved ones.
    RenderShader& shader = *ChooseShader(subpass);
    const bool multisampled = targets.samples > 1 && subpass.multisampleShader;
    const RenderBuffer& scene =
        multisampled ? *targets.mainBuffer->GetMultisampled(targets.samples) : *targets.mainBuffer;

    const VkExtent2D size = finalArea ? finalArea->extent : output.GetSize();
    constants.renderFlags = finalArea ? RENDER_FINAL : 0;
    constants.outputSize = iVec2(int(size.width), int(size.height));
    constants.mipLevel = subpass.mipLevel;
    for (size_t i = 0; i < constants.sceneTextures.size(); ++i)
        constants.sceneTextures[i] = GetSlot(scene.GetColorAttachment(int(i)));
    for (size_t i = 0; i < constants.inputs.size(); ++i)
        constants.inputs[i] = GetSlot(FindInput(effect, subpass.samplers[i], scene));
    return DrawFullScreen(commands, shader, output, AsBytes(constants), finalArea);
}

} // namespace BrelkEngine::Render
