#pragma once

#include "Classes/Rendering/Vulkan/VulkanDevice.h"

namespace BrelkEngine::Render {

/// An X11 window, as Vulkan needs it.
struct WindowHandle {
    void* display = nullptr;
    uintptr_t handle = 0;
};

/// The Vulkan surface of a window, which must outlive it.
class VulkanSurface {
public:
    /// The handle is null when the driver cannot present to X11 windows.
    VulkanSurface(std::shared_ptr<VulkanDevice> device, const WindowHandle& window);
    VulkanSurface(const VulkanSurface&) = delete;
    ~VulkanSurface();

    operator VkSurfaceKHR() const { return handle; }

    /// True when the device's queue can present to it.
    bool IsSupported() const;

    /// All zero when the window is gone.
    VkSurfaceCapabilitiesKHR GetCapabilities() const;

private:
    std::shared_ptr<VulkanDevice> device;
    VkSurfaceKHR handle = VK_NULL_HANDLE;
};

} // namespace BrelkEngine::Render
