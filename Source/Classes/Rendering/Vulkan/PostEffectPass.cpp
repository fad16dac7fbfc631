#include "Classes/Rendering/Vulkan/PostEffectPass.h"

#include "Classes/Rendering/RenderCamera.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"

#include <algorithm>

namespace BrelkEngine::Render {

namespace {

int GetSlot(const std::shared_ptr<RenderTexture>& texture) {
    return texture ? texture->GetSlot() : -1;
}

void CopyToOutput(GPUCommandBuffer& commands, RenderTexture& source, const Attachments& output, const Vec4& viewport) {
    const Attachments::Image& destination = output.colors.front();
    const VkImageCreateInfo& info = destination.core->GetInfo();
    if (info.samples != VK_SAMPLE_COUNT_1_BIT) return;

    const VkExtent2D size = output.GetSize();
    const VkRect2D area = Clip(viewport, {std::min<uint32_t>(size.width, source.GetSize().x),
                                          std::min<uint32_t>(size.height, source.GetSize().y)});
    if (area.extent.width && area.extent.height)
        commands.BlitImage(source.GetCore(), destination.core, area, destination.level, destination.layer);
}

} // namespace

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

void PostEffectPass::DrawUnderlay(const Attachments& output, Attachments scene, const Vec4& viewport) {
    const auto& shader = GetRenderingThreadManager()->GetUnderlayShader();
    if (output.colors.empty() || !shader) return;
    const Attachments::Image& shown = output.colors.front();
    if (shown.core->GetInfo().samples != VK_SAMPLE_COUNT_1_BIT || shown.level > 0 || shown.layer > 0) return;

    // A window's images have no slot that a shader could read them by.
    const auto& copy = targets.pingPongBuffers[0]->GetColorAttachment(0);
    const VkRect2D area = Clip(viewport, output.GetSize());
    if (!copy->GetCore() || area.extent.width == 0 || area.extent.height == 0) return;
    commands.BlitImage(shown.core, copy->GetCore(), area, 0, 0);

    scene.colors.resize(1);
    scene.colors.front().resolveInto = nullptr;
    scene.depth.reset();
    constants.renderFlags = IsEmpty() ? RENDER_FINAL : 0;
    constants.outputSize = targets.size;
    constants.inputs.fill(-1);
    constants.inputs[0] = copy->GetSlot();
    DrawFullScreen(commands, *shader, scene, AsBytes(constants), viewport);
}

void PostEffectPass::DrawPostEffects(Attachments output, const Vec4& viewport) {
    if (output.colors.empty()) return;
    output.colors.resize(1);
    output.depth.reset();

    size_t nextBuffer = 1;
    for (const Effect& entry : chain) {
        for (const PostEffectSubpass* subpass : std::span(entry.subpasses).first(entry.subpasses.size() - 1))
            DrawSubpass(entry, *subpass, GetOwnOutputs(entry, *subpass), std::nullopt);

        const PostEffectSubpass& last = *entry.subpasses.back();
        if (&entry == &chain.back()) {
            if (DrawSubpass(entry, last, output, viewport)) return;
        } else if (RenderBuffer& buffer = *targets.pingPongBuffers[nextBuffer];
                   DrawSubpass(entry, last, Attachments(buffer), std::nullopt)) {
            previous = buffer.GetColorAttachment(0);
            nextBuffer = 1 - nextBuffer;
        }
    }
    CopyToOutput(commands, *previous, output, viewport);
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
                                 const std::optional<Vec4>& finalViewport) {
    if (!output.IsDrawable()) return false;

    // Only a shader written for them is shown the multisampled images; any other gets the resolved ones.
    RenderShader& shader = *ChooseShader(subpass);
    const bool multisampled = targets.samples > 1 && subpass.multisampleShader;
    const RenderBuffer& scene =
        multisampled ? *targets.mainBuffer->GetMultisampled(targets.samples) : *targets.mainBuffer;

    constants.renderFlags = finalViewport ? RENDER_FINAL : 0;
    constants.outputSize = iVec2(int(output.GetSize().width), int(output.GetSize().height));
    constants.mipLevel = subpass.mipLevel;
    for (size_t i = 0; i < constants.sceneTextures.size(); ++i)
        constants.sceneTextures[i] = GetSlot(scene.GetColorAttachment(int(i)));
    for (size_t i = 0; i < constants.inputs.size(); ++i)
        constants.inputs[i] = GetSlot(FindInput(effect, subpass.samplers[i], scene));
    return DrawFullScreen(commands, shader, output, AsBytes(constants), finalViewport);
}

} // namespace BrelkEngine::Render
