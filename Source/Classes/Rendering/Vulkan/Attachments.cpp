#include "Classes/Rendering/Vulkan/Attachments.h"

#include "Classes/Culling/RenderPipelineSettings.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"

#include <algorithm>

namespace BrelkEngine::Render {

namespace {

const Attachments::Image& First(const Attachments& attachments) {
    return attachments.colors.empty() ? *attachments.depth : attachments.colors.front();
}

VkRenderingAttachmentInfo Describe(GPUCommandBuffer& commands, const Attachments::Image& image, int layerCount) {
    commands.Retain(image.core);
    auto info = MakeInfo<VkRenderingAttachmentInfo>(VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO);
    info.imageView = image.core->GetLevelView(image.level, image.layer, layerCount);
    info.imageLayout = VK_IMAGE_LAYOUT_GENERAL;
    info.loadOp = image.clear ? VK_ATTACHMENT_LOAD_OP_CLEAR : VK_ATTACHMENT_LOAD_OP_LOAD;
    info.storeOp = VK_ATTACHMENT_STORE_OP_STORE;
    if (image.clear && image.core->IsDepth())
        info.clearValue.depthStencil = {image.clear->x, 0};
    else if (image.clear)
        info.clearValue.color = {{image.clear->x, image.clear->y, image.clear->z, image.clear->w}};

    if (image.resolveInto) {
        commands.Retain(image.resolveInto);
        info.resolveMode = image.core->IsDepth() ? VK_RESOLVE_MODE_SAMPLE_ZERO_BIT : VK_RESOLVE_MODE_AVERAGE_BIT;
        info.resolveImageView = image.resolveInto->GetLevelView(0);
        info.resolveImageLayout = VK_IMAGE_LAYOUT_GENERAL;
    }
    return info;
}

} // namespace

Attachments::Image::Image(const std::shared_ptr<RenderTexture>& texture, int level, int layer)
    : core(texture ? texture->GetCore() : nullptr), level(level), layer(layer) {}

Attachments::Attachments(RenderBuffer& buffer, int samples) {
    const RenderBuffer& drawn = samples > 1 ? *buffer.GetMultisampled(samples) : buffer;
    for (int i = 0; i < drawn.CountColorAttachments(); ++i) {
        colors.emplace_back(drawn.GetColorAttachment(i), drawn.GetColorLevel(i), drawn.GetFace());
        if (samples > 1) colors.back().resolveInto = buffer.GetColorAttachment(i)->GetCore();
    }
    if (drawn.GetDepthAttachment()) {
        depth.emplace(drawn.GetDepthAttachment(), 0, drawn.GetFace());
        if (samples > 1) depth->resolveInto = buffer.GetDepthAttachment()->GetCore();
    }
}

bool Attachments::IsDrawable() const {
    if ((colors.empty() && !depth) || !First(*this).core) return false;
    const VkExtent2D size = GetSize();
    const auto fits = [&](const Image& image, bool isDepth) {
        if (!image.core) return false;
        const VkImageCreateInfo& info = image.core->GetInfo();
        const VkExtent3D extent = image.core->GetExtent(image.level);
        return image.core->IsDepth() == isDepth && info.imageType == VK_IMAGE_TYPE_2D &&
               image.level < int(info.mipLevels) && image.layer + viewCount <= int(info.arrayLayers) &&
               info.samples == First(*this).core->GetInfo().samples && extent.width == size.width &&
               extent.height == size.height;
    };
    return std::ranges::all_of(colors, [&](const Image& image) { return fits(image, false); }) &&
           (!depth || fits(*depth, true));
}

VkExtent2D Attachments::GetSize() const {
    const VkExtent3D extent = First(*this).core->GetExtent(First(*this).level);
    return {extent.width, extent.height};
}

void Attachments::FillPipelineFormats(RenderPipelineSettings& settings) const {
    settings.colorAttachmentCount = int(colors.size());
    settings.colorFormats = {};
    for (size_t i = 0; i < colors.size(); ++i) settings.colorFormats[i] = colors[i].core->GetInfo().format;
    settings.depthFormat = depth ? depth->core->GetInfo().format : VK_FORMAT_UNDEFINED;
    settings.samples = First(*this).core->GetInfo().samples;
    settings.viewCount = viewCount;
}

void Attachments::Begin(GPUCommandBuffer& commands, VkRect2D area, const Vec4& viewport) const {
    std::vector<VkRenderingAttachmentInfo> colorInfos;
    for (const Image& image : colors) colorInfos.push_back(Describe(commands, image, viewCount));
    const auto depthInfo = depth ? Describe(commands, *depth, viewCount) : VkRenderingAttachmentInfo{};

    auto info = MakeInfo<VkRenderingInfo>(VK_STRUCTURE_TYPE_RENDERING_INFO);
    info.renderArea = area;
    info.layerCount = viewCount;
    info.viewMask = GetViewMask(viewCount);
    info.colorAttachmentCount = uint32_t(colorInfos.size());
    info.pColorAttachments = colorInfos.data();
    info.pDepthAttachment = depth ? &depthInfo : nullptr;

    const VkCommandBuffer handle = commands.GetHandle();
    const VkViewport box{viewport.x, viewport.y, viewport.z, viewport.w, 0, 1};
    vkCmdBeginRendering(handle, &info);
    vkCmdSetViewport(handle, 0, 1, &box);
    vkCmdSetScissor(handle, 0, 1, &area);
    vkCmdSetDepthBias(handle, 0, 0, 0);
}

void Attachments::End(GPUCommandBuffer& commands, bool deferred) {
    vkCmdEndRendering(commands.GetHandle());
    if (deferred)
        commands.DeferBarrier();
    else
        commands.MemoryBarrier();
}

VkRect2D Clip(const Vec4& rectangle, VkExtent2D size) {
    const auto clamp = [](float value, uint32_t limit) { return int(std::clamp(value, 0.0f, float(limit))); };
    const int left = clamp(rectangle.x, size.width), right = clamp(rectangle.x + rectangle.z, size.width);
    const int top = clamp(rectangle.y, size.height), bottom = clamp(rectangle.y + rectangle.w, size.height);
    return {{left, top}, {uint32_t(std::max(right - left, 0)), uint32_t(std::max(bottom - top, 0))}};
}

} // namespace BrelkEngine::Render
