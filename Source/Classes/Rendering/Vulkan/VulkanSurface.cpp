#include "Classes/Rendering/Vulkan/VulkanSurface.h"

#include <X11/Xlib.h>
#include <vulkan/vulkan_xlib.h>

namespace BrelkEngine::Render {

VulkanSurface::VulkanSurface(std::shared_ptr<VulkanDevice> owner, const WindowHandle& window)
    : device(std::move(owner)) {
    const auto create =
        reinterpret_cast<PFN_vkCreateXlibSurfaceKHR>(vkGetInstanceProcAddr(device->instance, "vkCreateXlibSurfaceKHR"));
    auto info = MakeInfo<VkXlibSurfaceCreateInfoKHR>(VK_STRUCTURE_TYPE_XLIB_SURFACE_CREATE_INFO_KHR);
    info.dpy = static_cast<::Display*>(window.display);
    info.window = window.handle;
    if (!create || !window.handle || create(device->instance, &info, nullptr, &handle) != VK_SUCCESS)
        handle = VK_NULL_HANDLE;
}

VulkanSurface::~VulkanSurface() {
    if (handle) vkDestroySurfaceKHR(device->instance, handle, nullptr);
}

bool VulkanSurface::IsSupported() const {
    VkBool32 supported = VK_FALSE;
    if (handle) vkGetPhysicalDeviceSurfaceSupportKHR(device->physicalDevice, device->queueFamily, handle, &supported);
    return supported;
}

VkSurfaceCapabilitiesKHR VulkanSurface::GetCapabilities() const {
    VkSurfaceCapabilitiesKHR capabilities;
    if (vkGetPhysicalDeviceSurfaceCapabilitiesKHR(device->physicalDevice, handle, &capabilities) != VK_SUCCESS)
        return {};
    return capabilities;
}

} // namespace BrelkEngine::Render
