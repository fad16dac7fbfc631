#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Files/Asset.h"
#include "Classes/Images/Color.h"
#include "Classes/Images/TextureFormat.h"
#include "Classes/Math/Vector.h"

#include <map>
#include <memory>

namespace BrelkEngine {

class Buffer;
class Stream;
class Texture;
struct Bitmap;

/// An image in main memory. Not locked: one thread at a time may change it.
///
/// Colour words and Vec4 colours hold the channels in storage order, so the first channel of a BGRA image is blue.
class Pixmap : public Asset {
    struct Image {
        TextureFormat format = TEXTURE_RGBA;
        iVec2 size;
        iVec2 blocks;
        int blocksize = 1;
        int bytesperblock = 4;
        std::shared_ptr<Buffer> pixels;
    } image;

public:
    const TextureFormat& format = image.format;
    const iVec2& size = image.size;
    /// Storage blocks across and down; equal to `size` unless the format is compressed.
    const iVec2& blocks = image.blocks;
    /// Edge of a storage block in pixels: 4 for compressed formats, else 1.
    const int& blocksize = image.blocksize;
    const int& bytesperblock = image.bytesperblock;
    /// Rows of blocks from the top down. Null until loaded, and in a pixmap that stands for a texture.
    const std::shared_ptr<Buffer>& pixels = image.pixels;

    /// Which image of a texture file a load takes.
    int miplevel = 0;
    int face = 0;

    /// Width, height and depth or layer count, and kind, of the texture file that the image came from, where known.
    iVec3 textureextent;
    TextureType texturetype = {};

    Pixmap() = default;
    Pixmap(const Pixmap&) = delete;

    /// Drops the cached bitmap and textures; the pixels stay.
    void Unload() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;
    std::shared_ptr<Asset> Copy() override;
    /// Copy() as a pixmap; null when there are no pixels.
    std::shared_ptr<Pixmap> Clone() const;

    /// The extension chooses the file format: "dds", or one that a plug-in writes.
    bool Save(const WString& path, int flags = SAVE_DEFAULT) override;
    bool Save(const std::shared_ptr<Stream>& stream, int flags = SAVE_DEFAULT);

    /// For file readers: replaces the image, sharing the buffer. Unlike CreatePixmap it allows partial edge blocks.
    void SetImage(int width, int height, TextureFormat format, std::shared_ptr<Buffer> buffer);
    void TakeImage(const Pixmap& source);

    /// The pixel bytes, or null. Raises an error when somebody has shrunk the buffer below the image's size.
    uint8_t* Data() const;

    /// For formats of at most four bytes. Missing channels read 0, a missing alpha 255; 16-bit single channels read as
    /// their value, float ones as the bits of a float. Raises an error outside the image.
    uint32_t ReadPixel(int x, int y) const;
    void WritePixel(int x, int y, uint32_t color);
    /// In the scale that Sample returns.
    void WritePixel(int x, int y, const Vec4& color);
    void Fill(uint32_t color);
    void Fill(const Vec4& color);

    /// One pixel, clamped to the image. 8-bit channels give 0..1; wider ones give the stored number.
    Vec4 Sample(const iVec2& coordinates) const;
    /// Bilinear, at texture coordinates from 0 to 1.
    Vec4 Sample(float u, float v) const;
    Vec4 Sample(const Vec2& coordinates) const;

    /// The image in another format, or null when no conversion exists. A destination must have this size and that
    /// format; it saves an allocation on most paths, but only the returned pixmap is sure to hold the result.
    std::shared_ptr<Pixmap> Convert(TextureFormat format, std::shared_ptr<Pixmap> destination = nullptr) const;

    /// Box-filters into a pixmap of half the size. Each side must be even or 1.
    bool Downsample(const std::shared_ptr<Pixmap>& destination) const;
    /// A scaled copy; null when the format cannot be filtered. A compressed image is decoded and encoded again.
    std::shared_ptr<Pixmap> Resize(int width, int height) const;
    /// Scales a rectangle onto a rectangle of the destination, clipped to both images.
    bool StretchRect(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx, int dy,
                     int dwidth, int dheight) const;
    /// Copies between images of one format, clipped to both; compressed images in whole blocks only.
    bool CopyRect(int x, int y, int width, int height, const std::shared_ptr<Pixmap>& destination, int dx,
                  int dy) const;
    /// Null unless the rectangle lies inside the image.
    std::shared_ptr<Pixmap> ExtractRect(int x, int y, int width, int height) const;

    /// From an R8 or R16 float height image to RG8, RGB8 or RGBA8 normals with +Y up.
    std::shared_ptr<Pixmap> BuildNormalMap(float strength, TextureFormat format,
                                           std::shared_ptr<Pixmap> destination = nullptr) const;
    /// Recomputes blue from the red and green of a normal map, and makes it opaque.
    bool ReconstructNormalZ();
    /// The one filter is "Colorize", which multiplies by {"color": [r, g, b, a]}.
    bool ApplyFilter(const WString& name, const Json& parameters);

    /// The image as windows paint it, cached; null when the format cannot be converted.
    std::shared_ptr<Bitmap> GetBitmap();
    /// Call after writing to `pixels` directly, or through CopyRect or Convert.
    void InvalidateBitmap();
    /// A clamped texture of the image as it is now, shared for as long as somebody holds it. Null for RGB and BGR.
    std::shared_ptr<Texture> GetTexture(int filter);

private:
    friend std::shared_ptr<Pixmap> CreateVirtualPixmap(const std::shared_ptr<Texture>&, int, int, TextureFormat);

    void Describe(int width, int height, TextureFormat format);
    bool Contains(int x, int y) const;
    uint8_t* PixelAddress(int x, int y) const;

    std::shared_ptr<Bitmap> bitmap;
    std::map<int, std::weak_ptr<Texture>> textures; // by filter
};

/// Shares `buffer`, which must have the image's size, or makes a zeroed one. Null when a side is below 1, or when a
/// side of a compressed image is above 4 and no multiple of it.
std::shared_ptr<Pixmap> CreatePixmap(int width, int height, TextureFormat format = TEXTURE_RGBA,
                                     std::shared_ptr<Buffer> buffer = nullptr);
std::shared_ptr<Pixmap> CreatePixmap(const iVec2& size, TextureFormat format = TEXTURE_RGBA,
                                     std::shared_ptr<Buffer> buffer = nullptr);
/// The same for a caller that writes every pixel, and so need not wait for zeros.
std::shared_ptr<Pixmap> CreateUnfilledPixmap(const iVec2& size, TextureFormat format);

/// A pixmap without pixels whose GetTexture gives `texture` for every filter, for as long as the caller holds that.
std::shared_ptr<Pixmap> CreateVirtualPixmap(const std::shared_ptr<Texture>& texture, int width, int height,
                                            TextureFormat format);

/// Reads DDS, legacy textures, raw "r16" height maps and what plug-ins read. Level 0 of face 0 is cached.
std::shared_ptr<Pixmap> LoadPixmap(const WString& path, int miplevel = 0, int face = 0, int flags = LOAD_DEFAULT);
/// For a single flag: a combination is an int, which the form above would take for a level.
std::shared_ptr<Pixmap> LoadPixmap(const WString& path, LoadFlags flags);

/// Reads DDS, square "r16", "r32" and "raw" height maps and what plug-ins read. A failure leaves the stream as it was.
std::shared_ptr<Pixmap> LoadPixmap(const std::shared_ptr<Stream>& stream, int miplevel = 0, int face = 0,
                                   int flags = LOAD_DEFAULT);

/// Fills `pixmap` (see TakeImage) with the image that its `miplevel` and `face` select, or returns false.
using PixmapReader = bool (*)(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Pixmap>& pixmap, int flags);

/// Installed by the engine layer before main: the reader of legacy textures, tried after the DDS reader.
void SetLegacyPixmapReader(PixmapReader reader);

} // namespace BrelkEngine
