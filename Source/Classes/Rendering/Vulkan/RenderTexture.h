#pragma once

#include "Classes/Core/WeakList.h"
#include "Classes/Images/TextureFormat.h"
#include "Classes/Math/Vector.h"
#include "Classes/Rendering/Mirror.h"
#include "Classes/Rendering/Vulkan/TextureSlots.h"

#include <array>
#include <atomic>
#include <memory>
#include <set>
#include <vector>

namespace BrelkEngine {
class Buffer;
class Pixmap;
} // namespace BrelkEngine

namespace BrelkEngine::Render {

class GPUCommandBuffer;
class RenderTextureCore;
class TextureUser;

/// The rendering thread's side of a texture. It takes its bindless slot at once; the image is made and filled at the
/// start of the next frame. A new image is cleared (colour to zero, depth to the far plane), so render targets need
/// no pixels. May be constructed and destroyed on any thread.
class RenderTexture : public Mirror, public SlotWaiter {
public:
    /// The renderer's own images always have room; those of the program are limited by the project settings.
    enum class Owner { Renderer, Program };

    explicit RenderTexture(Owner owner = Owner::Renderer) : owner(owner) {}
    ~RenderTexture() override;

    /// Once per texture. `format` is a TextureFormat, `flags` holds TextureFlags and `filter` is a TextureFilter.
    /// Only `samples` above 1 make it multisampled. `mipCount` 0 means the full chain when `mipmaps` is set.
    /// False, after an error, when the program has used up the slots of its kind. Then it shows once others are gone.
    bool Initialize(TextureType type, int format, int width, int height, int depth, int samples, bool mipmaps,
                    int layers, int flags, int filter, int mipCount);

    /// `clamp` is for u, v and w.
    void SetSamplerState(std::array<bool, 3> clamp, int filter);

    /// Right after Initialize: shaders see zeros, instead of the default texture, until there are pixels.
    void StartBlank();

    /// Queues one whole level of one layer. The buffer is read in the next frame, so it must not change meanwhile.
    bool SetPixels(const std::shared_ptr<Buffer>& pixels, int level, int layer);

    /// Queues a rectangle of the pixmap, which must have the texture's format, for position (x, y).
    void SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int sourceX, int sourceY, int width, int height, int x,
                      int y, int level, int layer);

    /// Has the GPU derive the layer's lower levels from level 0, after the pixels queued so far.
    void RequestMipmaps(int layer);

    /// From now on the user hears of new pixels.
    void AddUser(std::weak_ptr<TextureUser> user) { users.Add(std::move(user)); }

    /// For whoever draws into the texture.
    void ReportNewPixels();

    void FlagDescriptorsDirty();

    /// True once every level of every layer was given to SetPixels.
    bool IsComplete() const;

    /// The index by which shaders find the texture in the array of its kind; -1 until initialised, and while there is
    /// none left.
    int GetSlot() const { return slot; }
    bool OnFreeSlot() override;

    TextureKind GetKind() const { return kind; }
    TextureType GetType() const { return type; }
    iVec2 GetSize() const { return iVec2(size.x, size.y); }
    int GetSamples() const { return samples; }
    int GetFlags() const { return flags; }
    int GetFilter() const { return filter; }
    int GetMipCount() const { return mipCount; }
    int GetMipWidth(int level) const { return MipmapExtent(size.x, level); }
    int GetMipHeight(int level) const { return MipmapExtent(size.y, level); }
    int GetMipDepth(int level) const { return MipmapExtent(size.z, level); }
    uint64_t GetMipByteSize(int level) const;

    /// A Vulkan format number. Formats that stand for the device's choice are resolved once there is a device.
    int GetFormat() const;

    /// Whether the GPU can turn its sRGB values into linear light before it filters them, as colours should be. The
    /// array of colour textures then holds it that way.
    bool IsDecoded() const;

    /// The image, made on first request. Null without a device, and when the GPU cannot hold such an image.
    const std::shared_ptr<RenderTextureCore>& GetCore();

    /// The Vulkan image and its default view; 0 until they are made. Any thread.
    uint64_t GetImageHandle() const { return imageHandle; }
    uint64_t GetViewHandle() const { return viewHandle; }

    /// False while shaders would see nothing that was ever written.
    bool HasContents() const { return hasContents; }

    /// Records the work that waits: preparing the image, copying pixels and generating mipmaps.
    void RecordUploads(GPUCommandBuffer& commands);

    /// Stands for an image that a swapchain owns. Takes no slot.
    void Wrap(std::shared_ptr<RenderTextureCore> image);

private:
    struct PendingPixels {
        std::shared_ptr<Buffer> buffer;
        int level = 0;
        int layer = 0;
        iVec3 offset;
        iVec3 extent;
        uint64_t firstByte = 0;
        int rowLength = 0; ///< of the source in pixels; 0 when it holds just the extent
    };

    TextureKind ChooseKind() const;
    bool TakeSlot();
    void QueueUpload();
    void CreateImage();
    void UploadImageData(GPUCommandBuffer& commands, const PendingPixels& pixels);

    TextureType type = TEXTURE_2D;
    TextureKind kind = TEXTURE_KIND_2D;
    int format = TEXTURE_UNDEFINED;
    iVec3 size;
    int samples = 1;
    int layers = 1;
    int mipCount = 1;
    int flags = TEXTURE_DEFAULT;
    int filter = TEXTUREFILTER_LINEAR;
    int slot = -1;
    const Owner owner;
    bool initialized = false;

    std::shared_ptr<RenderTextureCore> core;
    std::atomic<uint64_t> imageHandle = 0, viewHandle = 0;
    bool unsupported = false;
    bool startsBlank = false;
    bool hasContents = false;
    bool uploadQueued = false;
    std::vector<PendingPixels> pendingPixels;
    std::set<int> mipmapLayers;
    std::vector<bool> loaded; ///< by layer, then level
    WeakSet<TextureUser> users;
};

/// A 2-D texture to render into, with clamped, linear sampling. `mipCount` is limited to what the size allows.
std::shared_ptr<RenderTexture> CreateTargetTexture(iVec2 size, int format, int mipCount = 1, int samples = 1);

} // namespace BrelkEngine::Render
