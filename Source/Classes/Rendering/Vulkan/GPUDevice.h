#pragma once

#include "Classes/Rendering/Vulkan/GPUBuffer.h"
#include "Classes/Rendering/Vulkan/TextureSlots.h"

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace BrelkEngine::Render {

class DescriptorSet;
class GPUCommandBuffer;
class RenderTexture;
class VulkanDevice;
struct WindowHandle;

/// The device's shared buffers. The first six are the storage buffers of the same binding in Bindings.glsl.
enum DeviceBuffer {
    BUFFER_DRAW_DATA,
    BUFFER_NODES,
    BUFFER_MATERIALS,
    BUFFER_LIGHT_GRID,
    BUFFER_PRIMITIVES,
    BUFFER_SPARE,
    BUFFER_DRAW_COMMANDS, ///< filled from the visibility list by the render context
    BUFFER_VERTICES,
    BUFFER_INDICES,
    BUFFER_COUNT,
};

constexpr int STORAGE_BUFFER_COUNT = BUFFER_DRAW_COMMANDS;

/// The one GPU of the process, and all that waits to be sent to it.
///
/// It exists from the start, while Vulkan is only set up by the first window. Buffers, textures and shaders may be
/// filled before that: they reach the GPU with the first frame. Rendering thread only, unless stated otherwise.
class GPUDevice {
public:
    /// Any thread.
    static GPUDevice& Get();

    /// Finds a GPU that can present to the window. A failure reaches the main thread as an event, and is not retried.
    bool Initialize(const WindowHandle& window, bool preferDiscreteGPU);

    /// Lets go of the GPU, which is destroyed with the last object made on it. The rendering thread must have ended.
    void Shutdown();

    bool IsInitialized() const { return vulkan != nullptr; }

    /// Returns when no frame is in flight.
    void WaitIdle();

    /// Records all that waits to be sent, and brings the descriptor set up to date.
    void RecordUploads(GPUCommandBuffer& commands);

    GPUBuffer& GetBuffer(DeviceBuffer index) { return buffers[index]; }

    /// Empty, 0 or false before Initialize.
    std::string GetName() const;
    uint64_t GetDeviceLocalMemory() const;
    bool HasConservativeRasterization() const;

    /// The highest sample count up to `requested` that the GPU renders with; at least 1.
    int GetSupportedSamples(int requested) const;

    /// Null before Initialize.
    const std::shared_ptr<VulkanDevice>& GetVulkan() const { return vulkan; }

    TextureSlots& GetTextureSlots() { return textureSlots; }
    DescriptorSet& GetDescriptorSet() { return *descriptorSet; }

    /// What shaders see in a slot without a usable texture.
    const std::shared_ptr<RenderTexture>& GetDefaultTexture(TextureKind kind, bool storage) const;

    /// Textures with work for the next frame: an image to make, pixels to send or mipmaps to generate.
    std::vector<std::weak_ptr<RenderTexture>> pendingTextures;

    /// Raised, on any thread, when the descriptor set no longer matches the textures and buffers.
    std::atomic<bool> descriptorsDirty = true;

private:
    GPUDevice();
    ~GPUDevice();

    void CreateDefaultTextures();

    std::shared_ptr<VulkanDevice> vulkan;
    bool setUpFailed = false;
    std::vector<GPUBuffer> buffers;
    TextureSlots textureSlots;
    std::unique_ptr<DescriptorSet> descriptorSet;
    std::array<std::array<std::shared_ptr<RenderTexture>, 2>, TEXTURE_KIND_COUNT> defaultTextures;
};

} // namespace BrelkEngine::Render
