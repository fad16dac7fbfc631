#pragma once

#include <vulkan/vulkan.h>

#include <compare>
#include <map>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

VK_DEFINE_HANDLE(VmaAllocator)
VK_DEFINE_HANDLE(VmaAllocation)

namespace BrelkEngine::Render {

struct WindowHandle;

constexpr uint32_t PUSH_CONSTANT_SIZE = 128;

/// A Vulkan call that failed. It is reported where it is caught, so that one failure gives one message.
struct VulkanError : std::runtime_error {
    explicit VulkanError(VkResult result);

    /// For what the GPU cannot do, so that no call is made.
    explicit VulkanError(const char* reason) : std::runtime_error(reason), result(VK_ERROR_FEATURE_NOT_PRESENT) {}

    /// False when only what was asked for is missing, and other draws can go on.
    bool IsFatal() const { return result == VK_ERROR_DEVICE_LOST; }

    VkResult result;
};

/// Throws a VulkanError for every result but VK_SUCCESS.
void CheckVulkanResult(VkResult result);

/// Runs one of Vulkan's "count, then fill" queries; `arguments` are those before the count.
template <class Item, class Query, class... Arguments>
std::vector<Item> Enumerate(Query query, Arguments... arguments) {
    uint32_t count = 0;
    query(arguments..., &count, nullptr);
    std::vector<Item> items(count);
    query(arguments..., &count, items.data());
    items.resize(count);
    return items;
}

/// A failure of the set-up that the user can act on, such as a missing driver.
struct DeviceSetUpError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct SamplerState {
    VkFilter filter = VK_FILTER_LINEAR;
    bool clampU = false, clampV = false, clampW = false;
    bool anisotropic = false;
    bool compareDepth = false;
    bool cube = false;

    auto operator<=>(const SamplerState&) const = default;
};

/// The Vulkan instance and device, and what every draw shares. Each Vulkan object holds a reference to it, so it is
/// the last to go, whichever thread releases the others.
class VulkanDevice {
public:
    /// Throws DeviceSetUpError when no GPU will do, with what the preferred one lacks.
    static std::shared_ptr<VulkanDevice> Create(const WindowHandle& window, bool preferDiscreteGPU);

    VulkanDevice(const VulkanDevice&) = delete;
    ~VulkanDevice();

    /// True when optimally tiled images of the format have all the features.
    bool Supports(VkFormat format, VkFormatFeatureFlags features) const;

    /// Samplers are shared, and live as long as the device.
    VkSampler GetSampler(const SamplerState& state);

    VkInstance instance = VK_NULL_HANDLE;
    VkPhysicalDevice physicalDevice = VK_NULL_HANDLE;
    VkDevice device = VK_NULL_HANDLE;
    VmaAllocator allocator = VK_NULL_HANDLE;
    uint32_t queueFamily = 0;
    VkQueue queue = VK_NULL_HANDLE; ///< draws, copies and presents
    VkCommandPool commandPool = VK_NULL_HANDLE;
    VkDescriptorSetLayout descriptorSetLayout = VK_NULL_HANDLE;
    VkPipelineLayout pipelineLayout = VK_NULL_HANDLE;

    VkPhysicalDeviceProperties properties{};
    uint64_t deviceLocalMemory = 0; ///< in bytes
    VkSampleCountFlags sampleCounts = VK_SAMPLE_COUNT_1_BIT;
    VkSurfaceFormatKHR surfaceFormat{};
    VkFormat floatSurfaceFormat = VK_FORMAT_UNDEFINED;
    VkFormat depthFormat = VK_FORMAT_UNDEFINED;
    bool conservativeRasterization = false;
    bool nonSeamlessCubeMaps = false;
    bool multiviewTessellation = false;

private:
    VulkanDevice() = default;

    void CreateInstance();
    void ChooseDevice(VkSurfaceKHR surface, bool preferDiscreteGPU);
    bool CreateLogicalDevice(VkPhysicalDevice candidate, uint32_t family);
    void ChooseFormats(VkSurfaceKHR surface);
    void CreateSharedObjects();

    std::map<SamplerState, VkSampler> samplers;
};

/// Owns one handle that `Destroy` releases.
template <class Handle, auto Destroy>
class DeviceObject {
public:
    DeviceObject() = default;

    /// Calls a vkCreate function of the usual form and checks its result.
    template <class Info, class Creator>
    DeviceObject(std::shared_ptr<VulkanDevice> owner, Creator create, const Info& info) : owner(std::move(owner)) {
        CheckVulkanResult(create(this->owner->device, &info, nullptr, &handle));
    }

    /// Adopts a handle.
    DeviceObject(std::shared_ptr<VulkanDevice> owner, Handle handle) : owner(std::move(owner)), handle(handle) {}

    DeviceObject(DeviceObject&& other) noexcept { *this = std::move(other); }

    DeviceObject& operator=(DeviceObject&& other) noexcept {
        std::swap(owner, other.owner);
        std::swap(handle, other.handle);
        return *this;
    }

    ~DeviceObject() {
        if (handle) Destroy(owner->device, handle, nullptr);
    }

    operator Handle() const { return handle; }

private:
    std::shared_ptr<VulkanDevice> owner;
    Handle handle = VK_NULL_HANDLE;
};

using VulkanFence = DeviceObject<VkFence, vkDestroyFence>;
using VulkanSemaphore = DeviceObject<VkSemaphore, vkDestroySemaphore>;
using VulkanImageView = DeviceObject<VkImageView, vkDestroyImageView>;

/// A Vulkan structure that is zero but for its type.
template <class Structure>
Structure MakeInfo(VkStructureType type) {
    Structure info{};
    info.sType = type;
    return info;
}

/// The mask that draws `viewCount` layers at once; 0, a plain draw, for all counts but 2 and 6.
constexpr uint32_t GetViewMask(int viewCount) {
    return viewCount == 2 || viewCount == 6 ? (1u << viewCount) - 1 : 0;
}

} // namespace BrelkEngine::Render
