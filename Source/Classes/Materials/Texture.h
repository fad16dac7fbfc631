#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Files/Asset.h"
#include "Classes/Images/TextureTarget.h"
#include "Classes/Math/Vector.h"

#include <vector>

namespace BrelkEngine {

class Material;
struct PluginTexture;

namespace Render {
class RenderTexture;
}

/// An image that shaders sample: 2-D (with one or more layers), a volume or a cube map. The pixels live on the GPU;
/// this side keeps only their description. Main thread only.
class Texture : public Asset, public TextureTarget {
public:
    Texture();
    ~Texture() override;

    /// Starts over with a new, empty mirror.
    void Unload() override;

    /// Reads the file again and has the materials that use the texture show the new image.
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// A texture of the same description with all pixels zero.
    std::shared_ptr<Asset> Copy() override;

    /// Describes the image; once per mirror, before any pixels. 0 mipmaps derives the count from size and flags.
    void Initialize(const TextureDescription& description);

    /// Replaces one level of one layer with a copy of the data, which must have exactly that size. A level of a volume
    /// holds all its slices and counts as layer 0.
    void SetPixels(const std::shared_ptr<Buffer>& pixels, int level = 0, int layer = 0);
    void SetPixels(const std::shared_ptr<Pixmap>& pixmap, int level = 0, int layer = 0);

    /// Uploads a chain in the order that CreateTexture() describes.
    void SetMipChain(const std::vector<std::shared_ptr<Pixmap>>& chain);

    /// Copies a rectangle of the pixmap to (dstx, dsty), clipped to both images; in whole blocks when compressed.
    void SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int x, int y, int width, int height, int dstx, int dsty,
                      int level = 0, int layer = 0);

    /// Has the GPU derive the lower levels from the first, which it can't do for compressed formats.
    void BuildMipmaps(int face);
    void BuildMipmaps();

    /// Has the next World::Render() call Update(), once.
    void RequestUpdate();

    /// Where a subclass that makes its own pixels, such as a video, sends them.
    virtual void Update() {}

    /// Serves the requests made so far. World::Render() calls it.
    static void UpdateRequested();

    void SetFilter(TextureFilter value);
    TextureFilter GetFilter() const { return filter; }

    /// Takes the flags for clamping, and has the other axes repeat.
    void SetClamp(TextureFlags axes);

    TextureType GetType() const { return type; }
    TextureFormat GetFormat() const { return format; }
    TextureFlags GetFlags() const { return flags; }
    int GetSamples() const { return 0; }

    /// The array size: 6 for a cube map, 1 for a volume.
    int CountFaces() const { return faces; }

    /// 1 for a 2-D texture, 6 for a cube map, the slices of the level for a volume.
    int CountLayers(int level = 0) const;
    int CountMipmaps() const { return mipmapCount; }

    /// In pixels; the depth is 1 except for volumes.
    iVec3 GetSize() const { return size; }
    iVec3 GetMipmapSize(int level) const { return {GetWidth(level), GetHeight(level), GetDepth(level)}; }
    int GetWidth(int level = 0) const;
    int GetHeight(int level = 0) const;
    int GetDepth(int level = 0) const;

    /// Of one layer of the level.
    uint64_t GetMipmapBytes(int level) const;

    /// The images that it was made from, layer after layer with all their levels, for saving it. Those of a file are
    /// there only after a load with LOAD_KEEP_PIXMAPS.
    const std::vector<std::shared_ptr<Pixmap>>& GetPixmaps() const { return pixmaps; }
    void SetPixmaps(std::vector<std::shared_ptr<Pixmap>> images) {
        pixmaps = std::move(images);
        embeddedFile = nullptr; // which they replace
    }

    /// The image file that a texture was read from when that lies inside another file, for saving it again. Else null.
    const std::shared_ptr<Buffer>& GetEmbeddedFile() const { return embeddedFile; }
    void SetEmbeddedFile(std::shared_ptr<Buffer> file, int loadFlags);

    /// Whether the game has painted on it since it was read from that file.
    bool IsPainted() const { return embeddedFile && isPainted; }

    /// The live textures with such a file that levels and models may share: they still show it, and are not private.
    static std::vector<std::shared_ptr<Texture>> ListShared();

    /// How materials name a texture that came inside a model's file: "car.glb#2". Empty for any other.
    WString embeddedPath;

    /// The model's file alone: "car.glb".
    WString GetEmbeddingFile() const { return WString(embeddedPath.substr(0, embeddedPath.rfind(u'#'))); }

    /// Whether files besides the model's own name it so, for which saves of the model keep it.
    bool isNamedElsewhere = false;

    /// Whether nothing that is loaded later may share it, as after LOAD_UNMANAGED.
    bool isPrivate = false;

    /// Whether a level has it, with which models that are loaded later may share it.
    bool isOfLevel = false;

    /// A small level of the image, where its reader offered one.
    const std::shared_ptr<Pixmap>& GetPreview() const { return preview; }

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderTexture>& GetRenderTexture() const { return renderTexture; }

    /// The VkImage and its VkImageView, as numbers; 0 until the rendering thread has made them. For code that shares
    /// the engine's device.
    uint64_t GetImageHandle() const;
    uint64_t GetCoreHandle() const;

    void BeginImage(const TextureDescription& description) override { Initialize(description); }
    void ReceivePixels(const std::shared_ptr<Buffer>& pixels, int level, int layer) override;
    void KeepPixmap(std::shared_ptr<Pixmap> pixmap) override { pixmaps.push_back(std::move(pixmap)); }
    void SetPreview(std::shared_ptr<Pixmap> pixmap) override { preview = std::move(pixmap); }

private:
    friend class Material;

    void CheckImage(int level, int layer) const;

    /// SetPixels() without the copy: nobody may write to the buffer any more.
    void HandOver(std::shared_ptr<Buffer> pixels, int level, int layer);
    bool LoadWithPlugins(const std::shared_ptr<Stream>& stream, int loadFlags);
    bool ReadPluginRecord(const PluginTexture& record, const Json& meta, int loadFlags);
    bool GenerateLevelsBelow(std::shared_ptr<Pixmap> pixmap, int level, int layer);

    TextureType type = TEXTURE_2D;
    TextureFormat format = TEXTURE_RGBA;
    TextureFlags flags = TEXTURE_DEFAULT;
    TextureFilter filter = TEXTUREFILTER_NEAREST;
    iVec3 size{0, 0, 1};
    int faces = 1;
    int mipmapCount = 1;
    bool updateRequested = false;
    std::vector<std::shared_ptr<Pixmap>> pixmaps;
    std::shared_ptr<Pixmap> preview;
    std::shared_ptr<Buffer> embeddedFile;
    bool isPainted = false;
    WeakSet<Material> users;
    std::shared_ptr<Render::RenderTexture> renderTexture;
};

/// `mipchain` holds `layers` runs of equal length, each with level 0 first; null entries are skipped, and without a
/// chain the pixels are zero. For a volume, `layers` is the depth and each run belongs to one slice. Null for sizes
/// below 1 and for the formats TEXTURE_RGB and TEXTURE_BGR, which GPUs lack. `samples` must be 0.
std::shared_ptr<Texture> CreateTexture(TextureType type, int width, int height, TextureFormat format = TEXTURE_RGBA,
                                       const std::vector<std::shared_ptr<Pixmap>>& mipchain = {}, int layers = 1,
                                       TextureFlags flags = TEXTURE_DEFAULT,
                                       TextureFilter filter = TEXTUREFILTER_DEFAULT, int samples = 0);

/// Reads DDS, legacy textures and what plug-ins read.
std::shared_ptr<Texture> LoadTexture(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Texture> LoadTexture(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
