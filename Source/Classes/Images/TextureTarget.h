#pragma once

#include "Classes/Images/TextureFormat.h"

#include <memory>

namespace BrelkEngine {

class Buffer;
class Pixmap;
class Texture;

/// What a texture file says about the image that it holds.
struct TextureDescription {
    TextureType type = TEXTURE_2D;
    int width = 0;
    int height = 0;
    int layers = 1; ///< array size, 6 for a cube map, the depth of a volume
    int mipmaps = 1;
    TextureFormat format = TEXTURE_RGBA;
    TextureFlags flags = TEXTURE_DEFAULT;
    TextureFilter filter = TEXTUREFILTER_LINEAR;
};

/// The side of a GPU texture that file readers fill. Texture implements it, so that this layer needs no renderer.
class TextureTarget {
public:
    /// Called once, before any pixels.
    virtual void BeginImage(const TextureDescription& description) = 0;

    /// One level of one layer; for a volume all slices of the level, as layer 0. The caller may reuse the buffer.
    virtual void ReceivePixels(const std::shared_ptr<Buffer>& pixels, int level, int layer) = 0;

    /// Appends to the source images that LOAD_KEEP_PIXMAPS asks for.
    virtual void KeepPixmap(std::shared_ptr<Pixmap> pixmap) = 0;

    /// A small level of a 2-D texture.
    virtual void SetPreview(std::shared_ptr<Pixmap> pixmap) = 0;

protected:
    ~TextureTarget() = default;
};

/// Makes a 2-D texture of one level from a pixmap, or returns null. The texture may keep the pixmap, to be saved with
/// it.
using TextureFactory = std::shared_ptr<Texture> (*)(const std::shared_ptr<Pixmap>& pixmap, TextureFlags flags,
                                                    TextureFilter filter, bool keepPixmap);

/// Installed by the engine layer before main. Without it, pixmaps and fonts have no textures.
void SetTextureFactory(TextureFactory factory);

/// Calls the installed factory; null when there is none.
std::shared_ptr<Texture> CreateTextureFromPixmap(const std::shared_ptr<Pixmap>& pixmap, TextureFlags flags,
                                                 TextureFilter filter, bool keepPixmap = true);

} // namespace BrelkEngine
