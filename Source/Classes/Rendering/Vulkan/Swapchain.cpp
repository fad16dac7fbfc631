#include "Classes/Rendering/Vulkan/Swapchain.h"

#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"

#include <algorithm>

namespace BrelkEngine::Render {

namespace {

constexpr uint32_t FRAMES_IN_FLIGHT = 2;
constexpr uint64_t ACQUIRE_TIMEOUT = 3'000'000'000; // nanoseconds

VulkanSemaphore CreateSemaphore(const std::shared_ptr<VulkanDevice>& device) {
    return {device, vkCreateSemaphore, MakeInfo<VkSemaphoreCreateInfo>(VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO)};
}

VkPresentModeKHR ChoosePresentMode(const VulkanDevice& device, VkSurfaceKHR surface, bool vsync) {
    const auto offered =
        Enumerate<VkPresentModeKHR>(vkGetPhysicalDeviceSurfacePresentModesKHR, device.physicalDevice, surface);
    for (VkPresentModeKHR mode : {VK_PRESENT_MODE_IMMEDIATE_KHR, VK_PRESENT_MODE_MAILBOX_KHR})
        if (!vsync && std::ranges::count(offered, mode)) return mode;
    return VK_PRESENT_MODE_FIFO_KHR;
}

} // namespace

Swapchain::FrameSlot::FrameSlot(const std::shared_ptr<VulkanDevice>& device)
    : uploads(device), graphics(device), imageAvailable(CreateSemaphore(device)) {
    auto info = MakeInfo<VkFenceCreateInfo>(VK_STRUCTURE_TYPE_FENCE_CREATE_INFO);
    info.flags = VK_FENCE_CREATE_SIGNALED_BIT;
    finished = {device, vkCreateFence, info};
}

std::unique_ptr<Swapchain> Swapchain::Create(std::shared_ptr<VulkanDevice> device,
                                             std::shared_ptr<VulkanSurface> surface, bool vsync) {
    const VkSurfaceCapabilitiesKHR capabilities = surface->GetCapabilities();
    if (capabilities.currentExtent.width == 0 || capabilities.currentExtent.height == 0) return nullptr;

    const VkExtent2D extent = capabilities.currentExtent; // an X11 surface always has its window's size
    const auto depth = CreateTargetTexture(iVec2(int(extent.width), int(extent.height)), TEXTURE_DEPTH);
    if (!depth->GetCore()) throw VulkanError("The window is too large for the GPU.");

    auto info = MakeInfo<VkSwapchainCreateInfoKHR>(VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR);
    info.surface = *surface;
    info.minImageCount = std::max(capabilities.minImageCount, FRAMES_IN_FLIGHT);
    if (capabilities.maxImageCount) info.minImageCount = std::min(info.minImageCount, capabilities.maxImageCount);
    info.imageFormat = device->surfaceFormat.format;
    info.imageColorSpace = device->surfaceFormat.colorSpace;
    info.imageExtent = extent;
    info.imageArrayLayers = 1;
    info.imageUsage =
        VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
    info.preTransform = capabilities.currentTransform;
    info.compositeAlpha = capabilities.supportedCompositeAlpha & VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR
                              ? VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR
                              : VK_COMPOSITE_ALPHA_INHERIT_BIT_KHR;
    info.presentMode = ChoosePresentMode(*device, *surface, vsync);
    info.clipped = VK_TRUE;

    VkSwapchainKHR handle;
    if (const VkResult result = vkCreateSwapchainKHR(device->device, &info, nullptr, &handle); result != VK_SUCCESS) {
        if (surface->GetCapabilities().currentExtent.width == 0) return nullptr; // the window has just gone
        throw VulkanError(result);
    }

    std::unique_ptr<Swapchain> swapchain(new Swapchain);
    swapchain->device = device;
    swapchain->surface = std::move(surface);
    swapchain->handle = {device, handle};
    swapchain->WrapImages(extent, depth);
    for (uint32_t i = 0; i < FRAMES_IN_FLIGHT; ++i) swapchain->slots.emplace_back(device);
    return swapchain;
}

Swapchain::~Swapchain() {
    vkDeviceWaitIdle(device->device);
}

void Swapchain::WrapImages(VkExtent2D extent, const std::shared_ptr<RenderTexture>& depth) {
    for (VkImage image : Enumerate<VkImage>(vkGetSwapchainImagesKHR, device->device, VkSwapchainKHR(handle))) {
        auto color = std::make_shared<RenderTexture>();
        color->Wrap(std::make_shared<RenderTextureCore>(device, image, device->surfaceFormat.format, extent));
        auto buffer = std::make_shared<RenderBuffer>();
        buffer->Initialize(TEXTURE_DEVICE_COLOR, int(extent.width), int(extent.height));
        buffer->SetColorAttachment(color, 0);
        buffer->SetDepthAttachment(depth);
        images.push_back({std::move(buffer), CreateSemaphore(device)});
    }
}

void Swapchain::MarkUnlessShown(VkResult result) {
    if (result == VK_ERROR_DEVICE_LOST) throw VulkanError(result);
    if (result < VK_SUCCESS) outOfDate = true;
    if (result != VK_SUCCESS) fitting = false;
}

bool Swapchain::Acquire() {
    if (imageHeld) return true; // the recording of the last frame failed
    FrameSlot& slot = GetSlot();
    const VkFence fence = slot.finished;
    CheckVulkanResult(vkWaitForFences(device->device, 1, &fence, VK_TRUE, UINT64_MAX));

    fitting = true;
    const VkResult result = vkAcquireNextImageKHR(device->device, handle, ACQUIRE_TIMEOUT, slot.imageAvailable,
                                                  VK_NULL_HANDLE, &imageIndex);
    MarkUnlessShown(result);
    return imageHeld = result == VK_SUCCESS || result == VK_SUBOPTIMAL_KHR;
}

void Swapchain::Submit() {
    FrameSlot& slot = GetSlot();
    const VkCommandBuffer buffers[] = {slot.uploads.GetHandle(), slot.graphics.GetHandle()};
    const VkSemaphore imageAvailable = slot.imageAvailable;
    const VkSemaphore drawn = images[imageIndex].drawn;
    const VkPipelineStageFlags waitStage = VK_PIPELINE_STAGE_ALL_COMMANDS_BIT;

    // The uploads need not wait for the image; their barriers order them against this frame and the last.
    auto uploads = MakeInfo<VkSubmitInfo>(VK_STRUCTURE_TYPE_SUBMIT_INFO);
    uploads.commandBufferCount = 1;
    uploads.pCommandBuffers = &buffers[0];

    VkSubmitInfo graphics = uploads;
    graphics.pCommandBuffers = &buffers[1];
    graphics.waitSemaphoreCount = graphics.signalSemaphoreCount = 1;
    graphics.pWaitSemaphores = &imageAvailable;
    graphics.pWaitDstStageMask = &waitStage;
    graphics.pSignalSemaphores = &drawn;

    const VkFence fence = slot.finished;
    const VkSubmitInfo submissions[] = {uploads, graphics};
    CheckVulkanResult(vkResetFences(device->device, 1, &fence));
    imageHeld = false;
    // After a failure nothing would ever signal the fence.
    const VkResult result = vkQueueSubmit(device->queue, std::size(submissions), submissions, fence);
    if (result != VK_SUCCESS) outOfDate = true;
    CheckVulkanResult(result);
}

void Swapchain::Present() {
    const VkSwapchainKHR swapchain = handle;
    const VkSemaphore drawn = images[imageIndex].drawn;
    auto info = MakeInfo<VkPresentInfoKHR>(VK_STRUCTURE_TYPE_PRESENT_INFO_KHR);
    info.waitSemaphoreCount = info.swapchainCount = 1;
    info.pWaitSemaphores = &drawn;
    info.pSwapchains = &swapchain;
    info.pImageIndices = &imageIndex;
    MarkUnlessShown(vkQueuePresentKHR(device->queue, &info));
    slotIndex = (slotIndex + 1) % slots.size();
}

} // namespace BrelkEngine::Render
