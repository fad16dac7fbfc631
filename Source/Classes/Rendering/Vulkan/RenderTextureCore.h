#pragma once

#include "Classes/Rendering/Vulkan/VulkanDevice.h"

#include <array>
#include <map>

namespace BrelkEngine::Render {

/// The Vulkan image of a texture, with its views. Command buffers and the descriptor set hold it while the GPU may
/// use it, so it can outlive its texture.
///
/// Images stay in the general layout from their first upload on; only a window's images leave it, to be presented.
class RenderTextureCore {
public:
    /// Makes the image and its memory. `viewType` is how shaders sample it.
    RenderTextureCore(std::shared_ptr<VulkanDevice> device, const VkImageCreateInfo& info, VkImageViewType viewType);

    /// Stands for a swapchain image, which must outlive it.
    RenderTextureCore(std::shared_ptr<VulkanDevice> device, VkImage image, VkFormat format, VkExtent2D size);

    RenderTextureCore(const RenderTextureCore&) = delete;
    ~RenderTextureCore();

    VkImage GetImage() const { return image; }
    const VkImageCreateInfo& GetInfo() const { return info; }
    VkExtent3D GetExtent(int level) const;

    bool IsDepth() const;

    /// All that the image holds, as barriers and clears name it.
    VkImageSubresourceRange GetWholeRange() const;

    /// The colour or depth of some layers of one level, as copies name it.
    VkImageSubresourceLayers GetLayers(int level, int firstLayer, int layerCount) const;

    /// Of all levels and layers.
    VkImageView GetView() { return GetView(viewType, 0, info.mipLevels, 0, info.arrayLayers); }

    /// The same, and gives linear light where the image was made for that.
    VkImageView GetColorView();
    VkImageView GetArrayView() { return GetView(VK_IMAGE_VIEW_TYPE_2D_ARRAY, 0, info.mipLevels, 0, info.arrayLayers); }

    /// Of one level, to draw into or to store to.
    VkImageView GetLevelView(int level, int firstLayer = 0, int layerCount = 1);

    /// False until the image was moved into the general layout.
    bool prepared = false;

private:
    VkImageView GetView(VkImageViewType type, uint32_t level, uint32_t levelCount, uint32_t layer, uint32_t layerCount,
                        VkFormat format = VK_FORMAT_UNDEFINED);

    std::shared_ptr<VulkanDevice> device;
    VkImageCreateInfo info{};
    VkImageViewType viewType = VK_IMAGE_VIEW_TYPE_2D;
    VkImage image = VK_NULL_HANDLE;
    VmaAllocation allocation = VK_NULL_HANDLE; ///< null for a swapchain image
    std::map<std::array<uint32_t, 6>, VulkanImageView> views;
};

/// The format in which the same bytes stand for sRGB values; undefined when there is none.
VkFormat GetDecodingFormat(VkFormat format);

constexpr bool IsDepthFormat(int format) {
    return format >= VK_FORMAT_D16_UNORM && format <= VK_FORMAT_D32_SFLOAT_S8_UINT && format != VK_FORMAT_S8_UINT;
}

} // namespace BrelkEngine::Render
