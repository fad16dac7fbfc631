#pragma once

#include "Classes/Rendering/Vulkan/GPUCommandBuffer.h"
#include "Classes/Rendering/Vulkan/VulkanSurface.h"

#include <deque>

namespace BrelkEngine::Render {

class RenderBuffer;
class RenderTexture;

/// The images of a window and the frames in flight towards them. A frame is Acquire, recording, Submit and Present.
class Swapchain {
public:
    /// What one frame in flight records into.
    struct FrameSlot {
        explicit FrameSlot(const std::shared_ptr<VulkanDevice>& device);

        GPUCommandBuffer uploads;
        GPUCommandBuffer graphics;
        VulkanFence finished;
        VulkanSemaphore imageAvailable;
    };

    /// Null while the window has no area. Throws when the driver refuses, or the GPU has no images that large.
    static std::unique_ptr<Swapchain> Create(std::shared_ptr<VulkanDevice> device,
                                             std::shared_ptr<VulkanSurface> surface, bool vsync);

    /// Waits for the frames in flight.
    ~Swapchain();

    /// Waits until the next slot is free and takes an image. False when there is none to be had.
    bool Acquire();

    FrameSlot& GetSlot() { return slots[slotIndex]; }

    /// The acquired image, with the depth texture that all images share. The image's layout is undefined.
    const std::shared_ptr<RenderBuffer>& GetTarget() const { return images[imageIndex].buffer; }

    void Submit();
    void Present();

    /// True once the swapchain no longer fits its window and must be made anew.
    bool IsOutOfDate() const { return outOfDate; }

    /// False when the last frame met with a sign that the window has changed.
    bool IsFitting() const { return fitting; }

private:
    struct Image {
        std::shared_ptr<RenderBuffer> buffer;
        VulkanSemaphore drawn; ///< one per image, since only acquiring an image again shows that its wait is over
    };

    Swapchain() = default;
    void WrapImages(VkExtent2D extent, const std::shared_ptr<RenderTexture>& depth);
    void MarkUnlessShown(VkResult result);

    std::shared_ptr<VulkanDevice> device;
    std::shared_ptr<VulkanSurface> surface;
    DeviceObject<VkSwapchainKHR, vkDestroySwapchainKHR> handle;
    std::vector<Image> images;
    std::deque<FrameSlot> slots;
    size_t slotIndex = 0;
    uint32_t imageIndex = 0;
    bool imageHeld = false; ///< acquired, and not submitted yet
    bool outOfDate = false;
    bool fitting = true;
};

} // namespace BrelkEngine::Render
