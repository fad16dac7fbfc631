#include "Classes/Rendering/Vulkan/DescriptorSet.h"

#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"
#include "Classes/Rendering/Vulkan/VulkanBuffer.h"

#include <deque>

namespace BrelkEngine::Render {

namespace {

/// How an image binding shows the textures of its kind.
enum class Access {
    Sampled,
    SampledColor,   ///< as linear light where the GPU can decode it, see RenderTexture::IsDecoded()
    SampledStorage, ///< only storage textures
    SampledFaces,   ///< a cube as an array of six layers
    Storage,        ///< only storage textures, each level in a slot of its own
};

struct ImageBinding {
    TextureKind kind;
    Access access;
    int fixedCount = 0; ///< 0: all slots of the kind

    uint32_t Count() const { return fixedCount ? fixedCount : TextureSlots::GetCount(kind); }

    VkDescriptorType Type() const {
        return access == Access::Storage ? VK_DESCRIPTOR_TYPE_STORAGE_IMAGE : VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER;
    }
};

constexpr int MAX_STORAGE_2D = 512;
constexpr int MAX_STORAGE_VOLUMES = 256;
constexpr int MAX_STORAGE_CUBES = 128;

/// In binding order, following the storage buffers.
constexpr ImageBinding IMAGE_BINDINGS[] = {
    {TEXTURE_KIND_2D, Access::Sampled},
    {TEXTURE_KIND_CUBE, Access::Sampled},
    {TEXTURE_KIND_SHADOW, Access::Sampled},
    {TEXTURE_KIND_INTEGER, Access::Sampled},
    {TEXTURE_KIND_UNSIGNED, Access::Sampled},
    {TEXTURE_KIND_VOLUME, Access::Sampled},
    {TEXTURE_KIND_CUBE_SHADOW, Access::Sampled},
    {TEXTURE_KIND_2D, Access::SampledStorage, MAX_STORAGE_2D},
    {TEXTURE_KIND_VOLUME, Access::SampledStorage, MAX_STORAGE_VOLUMES},
    {TEXTURE_KIND_CUBE, Access::SampledFaces},
    {TEXTURE_KIND_2D, Access::Storage, MAX_STORAGE_2D},
    {TEXTURE_KIND_VOLUME, Access::Storage, MAX_STORAGE_VOLUMES},
    {TEXTURE_KIND_CUBE, Access::Storage, MAX_STORAGE_CUBES},
    {TEXTURE_KIND_MULTISAMPLED, Access::Sampled},
    {TEXTURE_KIND_2D, Access::SampledColor},
};

SamplerState ChooseSampler(const VulkanDevice& device, RenderTexture& texture) {
    const VkFormat format = texture.GetCore()->GetInfo().format;
    const int flags = texture.GetFlags();
    SamplerState state;
    state.compareDepth = (flags & TEXTURE_SHADOW) && IsDepthFormat(format);
    // Cubic filtering needs an extension that the device is not made with, so it falls back to linear.
    const bool smooth = texture.GetFilter() != TEXTUREFILTER_NEAREST &&
                        device.Supports(format, VK_FORMAT_FEATURE_SAMPLED_IMAGE_FILTER_LINEAR_BIT);
    state.filter = smooth ? VK_FILTER_LINEAR : VK_FILTER_NEAREST;
    state.anisotropic =
        smooth && texture.GetMipCount() > 1 && texture.GetType() == TEXTURE_2D && !(flags & TEXTURE_BUFFER);
    state.clampU = flags & TEXTURE_CLAMP_U;
    state.clampV = flags & TEXTURE_CLAMP_V;
    state.clampW = flags & TEXTURE_CLAMP_W;
    state.cube = texture.GetKind() == TEXTURE_KIND_CUBE;
    return state;
}

bool IsUsable(RenderTexture& texture, const ImageBinding& binding) {
    if (!texture.HasContents() || !texture.GetCore()) return false;
    const bool needsStorage = binding.access == Access::Storage || binding.access == Access::SampledStorage;
    return !needsStorage || (texture.GetFlags() & TEXTURE_STORAGE);
}

DescriptorSet::Entry Describe(VulkanDevice& device, RenderTexture& texture, Access access, int level) {
    const auto& image = texture.GetCore();
    if (access == Access::Storage)
        return {image, texture.GetType() == TEXTURE_CUBE ? image->GetView() : image->GetLevelView(level)};
    const VkImageView view = access == Access::SampledFaces   ? image->GetArrayView()
                             : access == Access::SampledColor ? image->GetColorView()
                                                              : image->GetView();
    return {image, view, device.GetSampler(ChooseSampler(device, texture))};
}

std::vector<DescriptorSet::Entry> DescribeBinding(GPUDevice& gpu, const ImageBinding& binding) {
    VulkanDevice& device = *gpu.GetVulkan();
    const auto& fallback = gpu.GetDefaultTexture(binding.kind, binding.access != Access::Sampled &&
                                                                   binding.access != Access::SampledColor);
    std::vector<DescriptorSet::Entry> entries(binding.Count(), Describe(device, *fallback, binding.access, 0));

    for (size_t slot = 0; slot < entries.size(); ++slot) {
        const auto texture = gpu.GetTextureSlots().Find(binding.kind, int(slot));
        if (!texture || !IsUsable(*texture, binding)) continue;
        const bool slotPerLevel = binding.access == Access::Storage && binding.kind != TEXTURE_KIND_CUBE;
        const int levels = slotPerLevel ? texture->GetMipCount() : 1;
        for (int level = 0; level < levels && slot + level < entries.size(); ++level)
            entries[slot + level] = Describe(device, *texture, binding.access, level);
    }
    return entries;
}

} // namespace

std::vector<VkDescriptorSetLayoutBinding> DescriptorSet::GetLayoutBindings() {
    std::vector<VkDescriptorSetLayoutBinding> bindings;
    const auto add = [&](VkDescriptorType type, uint32_t count) {
        bindings.push_back({uint32_t(bindings.size()), type, count, VK_SHADER_STAGE_ALL, nullptr});
    };
    for (int i = 0; i < STORAGE_BUFFER_COUNT; ++i) add(VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, 1);
    for (const ImageBinding& binding : IMAGE_BINDINGS) add(binding.Type(), binding.Count());
    return bindings;
}

uint64_t DescriptorSet::CountDescriptors(VkDescriptorType type) {
    uint64_t count = 0;
    for (const VkDescriptorSetLayoutBinding& binding : GetLayoutBindings())
        if (binding.descriptorType == type) count += binding.descriptorCount;
    return count;
}

DescriptorSet::DescriptorSet(std::shared_ptr<VulkanDevice> owner)
    : device(std::move(owner)), written(std::size(IMAGE_BINDINGS)), writtenBuffers(STORAGE_BUFFER_COUNT) {
    std::vector<VkDescriptorPoolSize> sizes;
    for (const VkDescriptorSetLayoutBinding& binding : GetLayoutBindings())
        sizes.push_back({binding.descriptorType, binding.descriptorCount});

    auto poolInfo = MakeInfo<VkDescriptorPoolCreateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO);
    poolInfo.maxSets = 1;
    poolInfo.poolSizeCount = uint32_t(sizes.size());
    poolInfo.pPoolSizes = sizes.data();
    pool = {device, vkCreateDescriptorPool, poolInfo};

    auto info = MakeInfo<VkDescriptorSetAllocateInfo>(VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO);
    info.descriptorPool = pool;
    info.descriptorSetCount = 1;
    info.pSetLayouts = &device->descriptorSetLayout;
    CheckVulkanResult(vkAllocateDescriptorSets(device->device, &info, &handle));
}

void DescriptorSet::UpdateDescriptors(GPUDevice& gpu) {
    std::vector<VkWriteDescriptorSet> writes;
    const auto addWrite = [&](uint32_t binding, uint32_t slot, VkDescriptorType type) -> VkWriteDescriptorSet& {
        auto& write = writes.emplace_back(MakeInfo<VkWriteDescriptorSet>(VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET));
        write.dstSet = handle;
        write.dstBinding = binding;
        write.dstArrayElement = slot;
        write.descriptorCount = 1;
        write.descriptorType = type;
        return write;
    };

    std::deque<VkDescriptorBufferInfo> bufferInfos;
    std::vector<std::shared_ptr<const void>> buffers;
    for (int i = 0; i < STORAGE_BUFFER_COUNT; ++i) {
        const auto& storage = gpu.GetBuffer(DeviceBuffer(i)).storage;
        buffers.push_back(storage);
        if (buffers[i] == writtenBuffers[i]) continue;
        bufferInfos.push_back({storage->GetHandle(), 0, VK_WHOLE_SIZE});
        addWrite(i, 0, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER).pBufferInfo = &bufferInfos.back();
    }

    std::deque<VkDescriptorImageInfo> imageInfos;
    std::vector<std::vector<Entry>> images;
    for (uint32_t i = 0; i < written.size(); ++i) {
        const auto& entries = images.emplace_back(DescribeBinding(gpu, IMAGE_BINDINGS[i]));
        for (uint32_t slot = 0; slot < entries.size(); ++slot) {
            if (slot < written[i].size() && entries[slot] == written[i][slot]) continue;
            imageInfos.push_back({entries[slot].sampler, entries[slot].view, VK_IMAGE_LAYOUT_GENERAL});
            addWrite(STORAGE_BUFFER_COUNT + i, slot, IMAGE_BINDINGS[i].Type()).pImageInfo = &imageInfos.back();
        }
    }
    if (writes.empty()) return;

    gpu.WaitIdle();
    vkUpdateDescriptorSets(device->device, uint32_t(writes.size()), writes.data(), 0, nullptr);
    written = std::move(images);
    writtenBuffers = std::move(buffers);
}

} // namespace BrelkEngine::Render
