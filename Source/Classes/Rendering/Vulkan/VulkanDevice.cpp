#include "Classes/Rendering/Vulkan/VulkanDevice.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Rendering/Vulkan/DescriptorSet.h"
#include "Classes/Rendering/Vulkan/VulkanSurface.h"
#include "Platform/System/Heap.h"

#include <nlohmann/json.hpp>
#include <vk_mem_alloc.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <optional>
#include <set>

/// Defined by the linker for programs that are built for debugging; see BrelkConfig.cmake.in.
extern "C" [[gnu::weak]] const char brelkDebugProgram;

namespace BrelkEngine::Render {

namespace {

constexpr const char* REQUIRED_EXTENSIONS[] = {
    VK_KHR_SYNCHRONIZATION_2_EXTENSION_NAME,      VK_KHR_MULTIVIEW_EXTENSION_NAME,
    VK_KHR_SHADER_DRAW_PARAMETERS_EXTENSION_NAME, VK_KHR_SWAPCHAIN_EXTENSION_NAME,
    VK_KHR_DYNAMIC_RENDERING_EXTENSION_NAME,
};

constexpr VkFormat DEPTH_FORMATS[] = {VK_FORMAT_D32_SFLOAT, VK_FORMAT_D24_UNORM_S8_UINT, VK_FORMAT_D32_SFLOAT_S8_UINT,
                                      VK_FORMAT_D16_UNORM, VK_FORMAT_D16_UNORM_S8_UINT};

constexpr uint32_t QUAD_PATCH_POINTS = 4;
constexpr uint32_t CUBE_VIEWS = 6;
constexpr float MAX_ANISOTROPY = 4;

std::string Explain(VkResult result) {
    switch (result) {
    case VK_ERROR_DEVICE_LOST: return " (the GPU has stopped responding)";
    case VK_ERROR_OUT_OF_HOST_MEMORY: return " (out of memory)";
    case VK_ERROR_OUT_OF_DEVICE_MEMORY: return " (the GPU is out of memory)";
    case VK_ERROR_SURFACE_LOST_KHR: return " (the window can no longer be drawn into)";
    case VK_ERROR_NATIVE_WINDOW_IN_USE_KHR: return " (the window is already in use)";
    default: return "";
    }
}

VkPhysicalDeviceProperties GetProperties(VkPhysicalDevice device) {
    VkPhysicalDeviceProperties properties;
    vkGetPhysicalDeviceProperties(device, &properties);
    return properties;
}

bool IsSoftware(VkPhysicalDevice device) {
    return GetProperties(device).deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU;
}

std::deque<VkPhysicalDevice> ListCandidates(VkInstance instance, bool preferDiscreteGPU) {
    std::deque<VkPhysicalDevice> candidates;
    for (VkPhysicalDevice device : Enumerate<VkPhysicalDevice>(vkEnumeratePhysicalDevices, instance)) {
        const bool discrete = GetProperties(device).deviceType == VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU;
        if (discrete == preferDiscreteGPU)
            candidates.push_front(device);
        else
            candidates.push_back(device);
    }
    std::ranges::stable_partition(candidates, std::not_fn(IsSoftware));
    return candidates;
}

/// A queue family that can both draw and present to the surface.
std::optional<uint32_t> FindQueueFamily(VkPhysicalDevice device, VkSurfaceKHR surface) {
    std::optional<uint32_t> found;
    const auto families = Enumerate<VkQueueFamilyProperties>(vkGetPhysicalDeviceQueueFamilyProperties, device);
    for (uint32_t i = 0; i < families.size(); ++i) {
        VkBool32 presents = VK_FALSE;
        vkGetPhysicalDeviceSurfaceSupportKHR(device, i, surface, &presents);
        if (presents && (families[i].queueFlags & VK_QUEUE_GRAPHICS_BIT)) found = i;
    }
    if (!found || Enumerate<VkSurfaceFormatKHR>(vkGetPhysicalDeviceSurfaceFormatsKHR, device, surface).empty() ||
        Enumerate<VkPresentModeKHR>(vkGetPhysicalDeviceSurfacePresentModesKHR, device, surface).empty())
        return std::nullopt;
    return found;
}

VkPhysicalDeviceFeatures ChooseCoreFeatures(VkPhysicalDevice device) {
    VkPhysicalDeviceFeatures offered;
    vkGetPhysicalDeviceFeatures(device, &offered);

    VkPhysicalDeviceFeatures features{};
    features.independentBlend = VK_TRUE;
    features.geometryShader = VK_TRUE;
    features.tessellationShader = VK_TRUE;
    features.multiDrawIndirect = VK_TRUE;
    features.drawIndirectFirstInstance = VK_TRUE;
    features.fillModeNonSolid = VK_TRUE;
    features.multiViewport = VK_TRUE;
    features.samplerAnisotropy = VK_TRUE;
    features.vertexPipelineStoresAndAtomics = VK_TRUE;
    features.fragmentStoresAndAtomics = VK_TRUE;
    features.shaderSampledImageArrayDynamicIndexing = VK_TRUE;
    features.textureCompressionBC = offered.textureCompressionBC;
    return features;
}

std::set<std::string> ListExtensions(VkPhysicalDevice device) {
    std::set<std::string> names;
    for (const auto& extension :
         Enumerate<VkExtensionProperties>(vkEnumerateDeviceExtensionProperties, device, nullptr))
        names.insert(extension.extensionName);
    return names;
}

bool HasFeatures(VkPhysicalDevice device, VkFormat format, VkFormatFeatureFlags features) {
    VkFormatProperties offered;
    vkGetPhysicalDeviceFormatProperties(device, format, &offered);
    return (offered.optimalTilingFeatures & features) == features;
}

VkFormat ChooseDepthFormat(VkPhysicalDevice device) {
    const auto found = std::ranges::find_if(DEPTH_FORMATS, [&](VkFormat format) {
        return HasFeatures(device, format, VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT);
    });
    return found != std::end(DEPTH_FORMATS) ? *found : VK_FORMAT_UNDEFINED;
}

/// Why the renderer cannot use a device; empty when it can.
std::string FindShortcoming(VkPhysicalDevice device) {
    const VkPhysicalDeviceProperties properties = GetProperties(device);
    const VkPhysicalDeviceLimits& limits = properties.limits;
    if (properties.apiVersion < VK_API_VERSION_1_3) return "Vulkan 1.3 is required.";
    const std::set<std::string> extensions = ListExtensions(device);
    for (const char* name : REQUIRED_EXTENSIONS)
        if (!extensions.contains(name)) return "Required device extension \"" + std::string(name) + "\"not found.";
    if (limits.maxTessellationPatchSize < QUAD_PATCH_POINTS)
        return "Hardware must support at least 4 tesselation patch points.";

    auto multiview =
        MakeInfo<VkPhysicalDeviceMultiviewProperties>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_MULTIVIEW_PROPERTIES);
    auto extended = MakeInfo<VkPhysicalDeviceProperties2>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2);
    extended.pNext = &multiview;
    vkGetPhysicalDeviceProperties2(device, &extended);
    if (multiview.maxMultiviewViewCount < CUBE_VIEWS) return "maxMultiviewViewCount must be at leat 6";
    if (limits.maxPushConstantsSize < PUSH_CONSTANT_SIZE)
        return "Max push constants size is too small (" + std::to_string(limits.maxPushConstantsSize) + ")";

    const uint32_t maxSamplers =
        std::min({limits.maxPerStageDescriptorSamplers, limits.maxDescriptorSetSamplers,
                  limits.maxPerStageDescriptorSampledImages, limits.maxDescriptorSetSampledImages});
    const uint32_t maxStorageImages =
        std::min(limits.maxPerStageDescriptorStorageImages, limits.maxDescriptorSetStorageImages);
    if (DescriptorSet::CountDescriptors(VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER) > maxSamplers ||
        DescriptorSet::CountDescriptors(VK_DESCRIPTOR_TYPE_STORAGE_IMAGE) > maxStorageImages)
        return "Not enough shader samplers";
    return ChooseDepthFormat(device) ? "" : "No supported depth image format found.";
}

/// The project lists its layers once, or apart for debug and release builds.
const Json& ChooseLayers(const Json& setting) {
#ifdef NDEBUG
    const bool debug = &brelkDebugProgram != nullptr;
#else
    const bool debug = true;
#endif
    return setting.is_object() ? Member(setting, debug ? "debug" : "release") : setting;
}

bool OffersMultiviewTessellation(VkPhysicalDevice device) {
    auto multiview = MakeInfo<VkPhysicalDeviceMultiviewFeatures>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_MULTIVIEW_FEATURES);
    auto features = MakeInfo<VkPhysicalDeviceFeatures2>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2);
    features.pNext = &multiview;
    vkGetPhysicalDeviceFeatures2(device, &features);
    return multiview.multiviewTessellationShader;
}

uint64_t GetDeviceLocalMemory(VkPhysicalDevice device) {
    VkPhysicalDeviceMemoryProperties memory;
    vkGetPhysicalDeviceMemoryProperties(device, &memory);
    uint64_t total = 0;
    for (const VkMemoryHeap& heap : std::span(memory.memoryHeaps, memory.memoryHeapCount))
        if (heap.flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT) total += heap.size;
    return total;
}

} // namespace

VulkanError::VulkanError(VkResult result)
    : std::runtime_error("Vulkan error :" + std::to_string(result) + Explain(result)), result(result) {}

void CheckVulkanResult(VkResult result) {
    if (result != VK_SUCCESS) throw VulkanError(result);
}

std::shared_ptr<VulkanDevice> VulkanDevice::Create(const WindowHandle& window, bool preferDiscreteGPU) {
    std::shared_ptr<VulkanDevice> vulkan(new VulkanDevice);
    vulkan->CreateInstance();
    const VulkanSurface surface(vulkan, window);
    vulkan->ChooseDevice(surface, preferDiscreteGPU);
    vulkan->ChooseFormats(surface);
    vulkan->CreateSharedObjects();

    // A software driver allocates and frees its triangle bins in every frame, and page faults would triple its time.
    if (vulkan->properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU) Platform::KeepFreedMemory();
    return vulkan;
}

VulkanDevice::~VulkanDevice() {
    if (device) {
        vkDeviceWaitIdle(device);
        for (const auto& [state, sampler] : samplers) vkDestroySampler(device, sampler, nullptr);
        vkDestroyPipelineLayout(device, pipelineLayout, nullptr);
        vkDestroyDescriptorSetLayout(device, descriptorSetLayout, nullptr);
        vkDestroyCommandPool(device, commandPool, nullptr);
        vmaDestroyAllocator(allocator);
        vkDestroyDevice(device, nullptr);
    }
    if (instance) vkDestroyInstance(instance, nullptr);
}

void VulkanDevice::CreateInstance() {
    auto application = MakeInfo<VkApplicationInfo>(VK_STRUCTURE_TYPE_APPLICATION_INFO);
    application.pEngineName = "Brelk Engine";
    application.applicationVersion = application.engineVersion = application.apiVersion = VK_API_VERSION_1_3;

    const auto offeredExtensions = Enumerate<VkExtensionProperties>(vkEnumerateInstanceExtensionProperties, nullptr);
    std::vector<const char*> extensions;
    for (const VkExtensionProperties& extension : offeredExtensions) extensions.push_back(extension.extensionName);

    const auto offeredLayers = Enumerate<VkLayerProperties>(vkEnumerateInstanceLayerProperties);
    const Json& wantedLayers = ChooseLayers(GetEngine()->GetProjectSetting("validationLayers"));
    std::vector<const char*> layers;
    for (const VkLayerProperties& layer : offeredLayers)
        if (std::count(wantedLayers.begin(), wantedLayers.end(), Json(layer.layerName)))
            layers.push_back(layer.layerName);

    auto info = MakeInfo<VkInstanceCreateInfo>(VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO);
    info.pApplicationInfo = &application;
    info.enabledExtensionCount = uint32_t(extensions.size());
    info.ppEnabledExtensionNames = extensions.data();
    info.enabledLayerCount = uint32_t(layers.size());
    info.ppEnabledLayerNames = layers.data();

    const VkResult result = vkCreateInstance(&info, nullptr, &instance);
    if (result == VK_ERROR_INCOMPATIBLE_DRIVER) throw DeviceSetUpError("Cannot find a compatible Vulkan ICD");
    if (result != VK_SUCCESS) throw DeviceSetUpError("CreateInstance() failed (" + std::to_string(result) + ")");
}

void VulkanDevice::ChooseDevice(VkSurfaceKHR surface, bool preferDiscreteGPU) {
    std::string shortcoming;
    for (VkPhysicalDevice candidate : ListCandidates(instance, preferDiscreteGPU)) {
        const auto family = surface ? FindQueueFamily(candidate, surface) : std::nullopt;
        if (!family) continue;
        const std::string found = FindShortcoming(candidate);
        if (found.empty() && CreateLogicalDevice(candidate, *family)) break;
        if (shortcoming.empty()) shortcoming = found;
        if (!found.empty() && !IsSoftware(candidate))
            Print("Warning: " + std::string(GetProperties(candidate).deviceName) + " cannot be used. " + found);
    }
    if (device) return;
    throw DeviceSetUpError(shortcoming.empty() ? "Device not found." : shortcoming);
}

bool VulkanDevice::CreateLogicalDevice(VkPhysicalDevice candidate, uint32_t family) {
    const std::set<std::string> offered = ListExtensions(candidate);
    std::vector<const char*> extensions(std::begin(REQUIRED_EXTENSIONS), std::end(REQUIRED_EXTENSIONS));
    const auto enable = [&](const char* name) {
        if (offered.contains(name)) extensions.push_back(name);
        return offered.contains(name);
    };
    enable(VK_AMD_SHADER_IMAGE_LOAD_STORE_LOD_EXTENSION_NAME);
    conservativeRasterization = enable(VK_EXT_CONSERVATIVE_RASTERIZATION_EXTENSION_NAME);
    nonSeamlessCubeMaps = enable(VK_EXT_NON_SEAMLESS_CUBE_MAP_EXTENSION_NAME);

    auto cubeMaps = MakeInfo<VkPhysicalDeviceNonSeamlessCubeMapFeaturesEXT>(
        VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_NON_SEAMLESS_CUBE_MAP_FEATURES_EXT);
    cubeMaps.nonSeamlessCubeMap = VK_TRUE;

    auto features13 = MakeInfo<VkPhysicalDeviceVulkan13Features>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES);
    features13.pNext = nonSeamlessCubeMaps ? &cubeMaps : nullptr;
    features13.synchronization2 = VK_TRUE;
    features13.dynamicRendering = VK_TRUE;
    features13.maintenance4 = VK_TRUE;
    features13.shaderTerminateInvocation = VK_TRUE;
    features13.shaderDemoteToHelperInvocation = VK_TRUE;

    // The texture arrays are sized by the project, and each pixel picks the shadow maps of its own lights.
    auto features12 = MakeInfo<VkPhysicalDeviceVulkan12Features>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES);
    features12.pNext = &features13;
    features12.runtimeDescriptorArray = VK_TRUE;
    features12.shaderSampledImageArrayNonUniformIndexing = VK_TRUE;

    auto features11 = MakeInfo<VkPhysicalDeviceVulkan11Features>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_1_FEATURES);
    features11.pNext = &features12;
    features11.multiview = VK_TRUE;
    features11.multiviewTessellationShader = multiviewTessellation = OffersMultiviewTessellation(candidate);
    features11.shaderDrawParameters = VK_TRUE;

    auto features = MakeInfo<VkPhysicalDeviceFeatures2>(VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2);
    features.pNext = &features11;
    features.features = ChooseCoreFeatures(candidate);

    const float priority = 1;
    auto queueInfo = MakeInfo<VkDeviceQueueCreateInfo>(VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO);
    queueInfo.queueFamilyIndex = family;
    queueInfo.queueCount = 1;
    queueInfo.pQueuePriorities = &priority;

    auto info = MakeInfo<VkDeviceCreateInfo>(VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO);
    info.pNext = &features;
    info.queueCreateInfoCount = 1;
    info.pQueueCreateInfos = &queueInfo;
    info.enabledExtensionCount = uint32_t(extensions.size());
    info.ppEnabledExtensionNames = extensions.data();

    VkDevice created;
    if (vkCreateDevice(candidate, &info, nullptr, &created) != VK_SUCCESS) return false;

    device = created;
    physicalDevice = candidate;
    queueFamily = family;
    vkGetDeviceQueue(device, family, 0, &queue);
    properties = GetProperties(candidate);
    deviceLocalMemory = GetDeviceLocalMemory(candidate);
    const VkPhysicalDeviceLimits& limits = properties.limits;
    sampleCounts = limits.framebufferColorSampleCounts & limits.framebufferDepthSampleCounts &
                   limits.sampledImageColorSampleCounts & limits.sampledImageDepthSampleCounts;
    return true;
}

void VulkanDevice::ChooseFormats(VkSurfaceKHR surface) {
    depthFormat = ChooseDepthFormat(physicalDevice);

    const auto offered = Enumerate<VkSurfaceFormatKHR>(vkGetPhysicalDeviceSurfaceFormatsKHR, physicalDevice, surface);
    surfaceFormat = offered.front();
    if (surfaceFormat.format == VK_FORMAT_UNDEFINED)
        surfaceFormat = {VK_FORMAT_B8G8R8A8_UNORM, VK_COLOR_SPACE_SRGB_NONLINEAR_KHR};
    for (const VkSurfaceFormatKHR& candidate : offered) {
        if (candidate.colorSpace != VK_COLOR_SPACE_SRGB_NONLINEAR_KHR) continue;
        if (candidate.format == VK_FORMAT_R32G32B32A32_SFLOAT) floatSurfaceFormat = candidate.format;
        if (candidate.format == VK_FORMAT_B8G8R8A8_UNORM || candidate.format == VK_FORMAT_R32G32B32A32_SFLOAT)
            surfaceFormat = candidate;
    }
}

void VulkanDevice::CreateSharedObjects() {
    VmaAllocatorCreateInfo allocatorInfo{};
    allocatorInfo.instance = instance;
    allocatorInfo.physicalDevice = physicalDevice;
    allocatorInfo.device = device;
    CheckVulkanResult(vmaCreateAllocator(&allocatorInfo, &allocator));

    auto poolInfo = MakeInfo<VkCommandPoolCreateInfo>(VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO);
    poolInfo.flags = VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT;
    poolInfo.queueFamilyIndex = queueFamily;
    CheckVulkanResult(vkCreateCommandPool(device, &poolInfo, nullptr, &commandPool));

    const auto bindings = DescriptorSet::GetLayoutBindings();
    auto setInfo = MakeInfo<VkDescriptorSetLayoutCreateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO);
    setInfo.bindingCount = uint32_t(bindings.size());
    setInfo.pBindings = bindings.data();
    CheckVulkanResult(vkCreateDescriptorSetLayout(device, &setInfo, nullptr, &descriptorSetLayout));

    const VkPushConstantRange constants{VK_SHADER_STAGE_ALL, 0, PUSH_CONSTANT_SIZE};
    auto layoutInfo = MakeInfo<VkPipelineLayoutCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO);
    layoutInfo.setLayoutCount = 1;
    layoutInfo.pSetLayouts = &descriptorSetLayout;
    layoutInfo.pushConstantRangeCount = 1;
    layoutInfo.pPushConstantRanges = &constants;
    CheckVulkanResult(vkCreatePipelineLayout(device, &layoutInfo, nullptr, &pipelineLayout));
}

bool VulkanDevice::Supports(VkFormat format, VkFormatFeatureFlags features) const {
    return HasFeatures(physicalDevice, format, features);
}

VkSampler VulkanDevice::GetSampler(const SamplerState& state) {
    VkSampler& sampler = samplers[state];
    if (sampler) return sampler;

    const auto addressMode = [](bool clamp) {
        return clamp ? VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE : VK_SAMPLER_ADDRESS_MODE_REPEAT;
    };
    auto info = MakeInfo<VkSamplerCreateInfo>(VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO);
    if (nonSeamlessCubeMaps && state.cube && state.clampU && state.clampV && state.clampW)
        info.flags = VK_SAMPLER_CREATE_NON_SEAMLESS_CUBE_MAP_BIT_EXT;
    info.magFilter = info.minFilter = state.filter;
    info.mipmapMode =
        state.filter == VK_FILTER_NEAREST ? VK_SAMPLER_MIPMAP_MODE_NEAREST : VK_SAMPLER_MIPMAP_MODE_LINEAR;
    info.addressModeU = addressMode(state.clampU);
    info.addressModeV = addressMode(state.clampV);
    info.addressModeW = addressMode(state.clampW);
    // A software driver's anisotropic filter gives black where the texture coordinates hardly change.
    info.anisotropyEnable = state.anisotropic && properties.deviceType != VK_PHYSICAL_DEVICE_TYPE_CPU;
    info.maxAnisotropy = MAX_ANISOTROPY;
    info.compareEnable = state.compareDepth;
    info.compareOp = state.compareDepth ? VK_COMPARE_OP_LESS_OR_EQUAL : VK_COMPARE_OP_ALWAYS;
    info.maxLod = VK_LOD_CLAMP_NONE;
    info.borderColor = VK_BORDER_COLOR_INT_OPAQUE_BLACK;
    CheckVulkanResult(vkCreateSampler(device, &info, nullptr, &sampler));
    return sampler;
}

} // namespace BrelkEngine::Render
