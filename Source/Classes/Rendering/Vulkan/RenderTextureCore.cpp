#include "Classes/Rendering/Vulkan/RenderTextureCore.h"

#include "Classes/Images/TextureFormat.h"

#include <vk_mem_alloc.h>

namespace BrelkEngine::Render {

namespace {

/// What pictures in shades of grey are stored as. Shaders see the one channel as red, green and blue.
bool IsGrey(VkFormat format) {
    switch (format) {
    case VK_FORMAT_R8_UNORM:
    case VK_FORMAT_R16_UNORM:
    case VK_FORMAT_R16_SFLOAT:
    case VK_FORMAT_R32_SFLOAT:
    case VK_FORMAT_BC4_UNORM_BLOCK:
    case VK_FORMAT_BC4_SNORM_BLOCK: return true;
    default: return false;
    }
}

} // namespace

VkFormat GetDecodingFormat(VkFormat format) {
    switch (format) {
    case VK_FORMAT_R8G8B8A8_UNORM: return VK_FORMAT_R8G8B8A8_SRGB;
    case VK_FORMAT_B8G8R8A8_UNORM: return VK_FORMAT_B8G8R8A8_SRGB;
    case VK_FORMAT_BC1_RGB_UNORM_BLOCK: return VK_FORMAT_BC1_RGB_SRGB_BLOCK;
    case VK_FORMAT_BC1_RGBA_UNORM_BLOCK: return VK_FORMAT_BC1_RGBA_SRGB_BLOCK;
    case VK_FORMAT_BC2_UNORM_BLOCK: return VK_FORMAT_BC2_SRGB_BLOCK;
    case VK_FORMAT_BC3_UNORM_BLOCK: return VK_FORMAT_BC3_SRGB_BLOCK;
    case VK_FORMAT_BC7_UNORM_BLOCK: return VK_FORMAT_BC7_SRGB_BLOCK;
    default: return VK_FORMAT_UNDEFINED;
    }
}

RenderTextureCore::RenderTextureCore(std::shared_ptr<VulkanDevice> owner, const VkImageCreateInfo& info,
                                     VkImageViewType viewType)
    : device(std::move(owner)), info(info), viewType(viewType) {
    VmaAllocationCreateInfo request{};
    request.usage = VMA_MEMORY_USAGE_GPU_ONLY;
    CheckVulkanResult(vmaCreateImage(device->allocator, &info, &request, &image, &allocation, nullptr));
}

RenderTextureCore::RenderTextureCore(std::shared_ptr<VulkanDevice> owner, VkImage image, VkFormat format,
                                     VkExtent2D size)
    : device(std::move(owner)), image(image) {
    info.imageType = VK_IMAGE_TYPE_2D;
    info.format = format;
    info.extent = {size.width, size.height, 1};
    info.mipLevels = info.arrayLayers = 1;
    info.samples = VK_SAMPLE_COUNT_1_BIT;
}

RenderTextureCore::~RenderTextureCore() {
    views.clear();
    if (allocation) vmaDestroyImage(device->allocator, image, allocation);
}

VkExtent3D RenderTextureCore::GetExtent(int level) const {
    const auto reduce = [&](uint32_t extent) { return uint32_t(MipmapExtent(int(extent), level)); };
    return {reduce(info.extent.width), reduce(info.extent.height), reduce(info.extent.depth)};
}

bool RenderTextureCore::IsDepth() const {
    return IsDepthFormat(info.format);
}

VkImageSubresourceRange RenderTextureCore::GetWholeRange() const {
    VkImageAspectFlags aspect = GetLayers(0, 0, 1).aspectMask;
    if (IsDepth() && info.format > VK_FORMAT_S8_UINT) aspect |= VK_IMAGE_ASPECT_STENCIL_BIT;
    return {aspect, 0, info.mipLevels, 0, info.arrayLayers};
}

VkImageSubresourceLayers RenderTextureCore::GetLayers(int level, int firstLayer, int layerCount) const {
    const VkImageAspectFlags aspect = IsDepth() ? VK_IMAGE_ASPECT_DEPTH_BIT : VK_IMAGE_ASPECT_COLOR_BIT;
    return {aspect, uint32_t(level), uint32_t(firstLayer), uint32_t(layerCount)};
}

VkImageView RenderTextureCore::GetLevelView(int level, int firstLayer, int layerCount) {
    const VkImageViewType flat = layerCount > 1 ? VK_IMAGE_VIEW_TYPE_2D_ARRAY : VK_IMAGE_VIEW_TYPE_2D;
    return GetView(info.imageType == VK_IMAGE_TYPE_3D ? VK_IMAGE_VIEW_TYPE_3D : flat, level, 1, firstLayer, layerCount);
}

VkImageView RenderTextureCore::GetColorView() {
    const bool decodes = info.flags & VK_IMAGE_CREATE_MUTABLE_FORMAT_BIT;
    return GetView(viewType, 0, info.mipLevels, 0, info.arrayLayers,
                   decodes ? GetDecodingFormat(info.format) : info.format);
}

VkImageView RenderTextureCore::GetView(VkImageViewType type, uint32_t level, uint32_t levelCount, uint32_t layer,
                                       uint32_t layerCount, VkFormat format) {
    if (type == VK_IMAGE_VIEW_TYPE_2D) layerCount = 1;
    if (format == VK_FORMAT_UNDEFINED) format = info.format;
    VulkanImageView& view = views[{uint32_t(type), level, levelCount, layer, layerCount, uint32_t(format)}];
    if (!view) {
        auto viewInfo = MakeInfo<VkImageViewCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO);
        viewInfo.image = image;
        viewInfo.viewType = type;
        viewInfo.format = format;
        viewInfo.subresourceRange = {GetLayers(0, 0, 1).aspectMask, level, levelCount, layer, layerCount};
        const bool isWritten = info.usage & (VK_IMAGE_USAGE_STORAGE_BIT | VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
        if (IsGrey(info.format) && !isWritten)
            viewInfo.components = {VK_COMPONENT_SWIZZLE_R, VK_COMPONENT_SWIZZLE_R, VK_COMPONENT_SWIZZLE_R,
                                   VK_COMPONENT_SWIZZLE_ONE};
        view = VulkanImageView(device, vkCreateImageView, viewInfo);
    }
    return view;
}

} // namespace BrelkEngine::Render
