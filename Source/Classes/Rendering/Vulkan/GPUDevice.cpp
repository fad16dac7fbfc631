#include "Classes/Rendering/Vulkan/GPUDevice.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/DescriptorSet.h"
#include "Classes/Rendering/Vulkan/GPUCommandBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <utility>

namespace BrelkEngine::Render {

namespace {

constexpr VkBufferUsageFlags STORAGE = VK_BUFFER_USAGE_STORAGE_BUFFER_BIT;

/// By DeviceBuffer.
constexpr struct {
    uint64_t initialSize;
    VkBufferUsageFlags usage;
} BUFFERS[BUFFER_COUNT] = {
    {131072, STORAGE},
    {4194304, STORAGE},
    {139264, STORAGE},
    {65536, STORAGE},
    {524288, STORAGE},
    {139264, STORAGE},
    {16384, VK_BUFFER_USAGE_INDIRECT_BUFFER_BIT},
    {44000000, STORAGE | VK_BUFFER_USAGE_VERTEX_BUFFER_BIT},
    {400000, STORAGE | VK_BUFFER_USAGE_INDEX_BUFFER_BIT},
};

constexpr uint32_t MAGENTA = 0xFFFF00FF;
constexpr uint32_t ROSE = 0xFF8000FF;
constexpr int SHADOW_FLAGS = TEXTURE_BUFFER | TEXTURE_CLAMP_UVW | TEXTURE_SHADOW;

constexpr struct {
    TextureType type;
    TextureFormat format;
    int flags;
    uint32_t pixel;
    bool multisampled = false;
} DEFAULT_TEXTURES[] = {
    {TEXTURE_2D, TEXTURE_RGBA, TEXTURE_DEFAULT, MAGENTA},
    {TEXTURE_2D, TEXTURE_RGBA, TEXTURE_STORAGE, MAGENTA},
    {TEXTURE_2D, TEXTURE_RGBA, TEXTURE_BUFFER, MAGENTA, true},
    {TEXTURE_2D, TEXTURE_D16, SHADOW_FLAGS, 0},
    {TEXTURE_2D, TEXTURE_R32_SINT, TEXTURE_DEFAULT, MAGENTA},
    {TEXTURE_2D, TEXTURE_R32_UINT, TEXTURE_DEFAULT, MAGENTA},
    {TEXTURE_CUBE, TEXTURE_RGBA, TEXTURE_DEFAULT, MAGENTA},
    {TEXTURE_CUBE, TEXTURE_RGBA, TEXTURE_STORAGE, MAGENTA},
    {TEXTURE_CUBE, TEXTURE_D16, SHADOW_FLAGS, 0},
    {TEXTURE_3D, TEXTURE_RGBA, TEXTURE_DEFAULT, ROSE},
    {TEXTURE_3D, TEXTURE_RGBA, TEXTURE_STORAGE, ROSE},
};

constexpr int DEFAULT_TEXTURE_SIZE = 16;

} // namespace

GPUDevice::GPUDevice() {
    for (const auto& [size, usage] : BUFFERS) buffers.emplace_back(size, usage | VK_BUFFER_USAGE_TRANSFER_DST_BIT);
}

GPUDevice::~GPUDevice() = default;

GPUDevice& GPUDevice::Get() {
    // Never destroyed: textures that are released during exit still give their slots back.
    static GPUDevice& device = *new GPUDevice;
    return device;
}

bool GPUDevice::Initialize(const WindowHandle& window, bool preferDiscreteGPU) {
    if (vulkan || setUpFailed) return IsInitialized();
    try {
        vulkan = VulkanDevice::Create(window, preferDiscreteGPU);
        descriptorSet = std::make_unique<DescriptorSet>(vulkan);
        CreateDefaultTextures();
    } catch (const std::runtime_error& error) {
        Shutdown();
        setUpFailed = true;
        GetRenderingThreadManager()->Fail(error.what());
    }
    return IsInitialized();
}

void GPUDevice::CreateDefaultTextures() {
    const VkSampleCountFlags multisampled = vulkan->sampleCounts & ~VK_SAMPLE_COUNT_1_BIT;
    const int fewestSamples = int(multisampled & -multisampled);

    for (const auto& entry : DEFAULT_TEXTURES) {
        const int layers = entry.type == TEXTURE_CUBE ? CUBE_FACE_COUNT : 1;
        auto texture = std::make_shared<RenderTexture>();
        texture->Initialize(entry.type, entry.format, DEFAULT_TEXTURE_SIZE, DEFAULT_TEXTURE_SIZE, 1,
                            entry.multisampled ? fewestSamples : 1, false, layers, entry.flags, TEXTUREFILTER_NEAREST,
                            1);

        const std::vector<uint32_t> words(DEFAULT_TEXTURE_SIZE * DEFAULT_TEXTURE_SIZE, entry.pixel);
        const auto pixels = CreateBuffer(words.data(), std::span(words).size_bytes());
        for (int layer = 0; layer < layers; ++layer) texture->SetPixels(pixels, 0, layer);
        defaultTextures[texture->GetKind()][bool(entry.flags & TEXTURE_STORAGE)] = texture;
    }
}

void GPUDevice::Shutdown() {
    WaitIdle();
    descriptorSet.reset();
    defaultTextures = {};
    for (GPUBuffer& buffer : buffers) buffer.storage.reset();
    vulkan.reset();
}

void GPUDevice::WaitIdle() {
    if (vulkan) vkDeviceWaitIdle(vulkan->device);
}

void GPUDevice::RecordUploads(GPUCommandBuffer& commands) {
    // The frame before may still be reading what is overwritten here.
    commands.MemoryBarrier();
    for (GPUBuffer& buffer : buffers)
        if (commands.UploadBuffer(buffer)) descriptorsDirty = true;
    for (const auto& pending : std::exchange(pendingTextures, {}))
        if (const auto texture = pending.lock()) texture->RecordUploads(commands);
    commands.MemoryBarrier();

    if (descriptorsDirty.exchange(false)) descriptorSet->UpdateDescriptors(*this);
}

std::string GPUDevice::GetName() const {
    return vulkan ? vulkan->properties.deviceName : "";
}

uint64_t GPUDevice::GetDeviceLocalMemory() const {
    return vulkan ? vulkan->deviceLocalMemory : 0;
}

bool GPUDevice::HasConservativeRasterization() const {
    return vulkan && vulkan->conservativeRasterization;
}

int GPUDevice::GetSupportedSamples(int requested) const {
    for (int samples = VK_SAMPLE_COUNT_64_BIT; vulkan && samples > 1; samples /= 2)
        if (samples <= requested && (vulkan->sampleCounts & samples)) return samples;
    return 1;
}

const std::shared_ptr<RenderTexture>& GPUDevice::GetDefaultTexture(TextureKind kind, bool storage) const {
    return defaultTextures[kind][storage];
}

} // namespace BrelkEngine::Render
