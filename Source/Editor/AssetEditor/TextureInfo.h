#pragma once

#include "Classes/Images/MipChain.h"
#include "Classes/Images/TextureFormat.h"
#include "Classes/Math/Vector.h"

namespace BrelkEngine {

class Buffer;
class Texture;
class WString;

namespace Editor {

/// The editor's working copy of a texture's images. An operation that fails prints why and changes nothing.
class TextureInfo {
public:
    /// `images` are in the order of SaveTexture(). `layers` counts faces, or the slices of a volume's first level.
    TextureInfo(TextureType type, MipChain images, int layers);

    /// The images that the texture kept or, if it kept none, those of its file. There may be none at all.
    explicit TextureInfo(const Texture& texture);

    int CountMipmaps() const { return int(levels.size()); }
    int CountLayers(int level = 0) const;

    /// Null when there is no such image.
    std::shared_ptr<Pixmap> GetTexturePixmap(int level = 0, int layer = 0) const;

    /// In the order of SaveTexture().
    MipChain GetPixmaps() const;
    uint64_t CountBytes() const;

    bool ClearMipmaps();

    /// Makes every level down to one pixel, or one block of a compressed format. The sides must be powers of two.
    bool BuildMipmaps();

    /// A compressed format drops the levels that are smaller than its block.
    bool Convert(TextureFormat format);

    /// Stretches images whose sides are not whole compressed blocks, which costs them their mipmaps.
    bool FitToBlocks();

    bool Save(const WString& path, int flags = 0) const;

    /// The file that Save() would write; null on failure.
    std::shared_ptr<Buffer> Encode(const WString& path, int flags = 0) const;

    /// Set once an operation has changed an image, or how many there are.
    bool edited = false;

private:
    /// Takes the result of an operation. Always true.
    bool Replace(std::vector<MipChain> changed);
    bool HasImages() const;
    iVec2 GetLevelSize(int level, int blockSize) const;

    TextureType type;

    /// The layers of each level.
    std::vector<MipChain> levels;
};

} // namespace Editor
} // namespace BrelkEngine
