#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads a DDS file into a Pixmap (one image) or into an asset that is a TextureTarget (every image).
class DDSTextureLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;

    /// The image that a pixmap receives. `face` is a layer, a cube face or a slice of a volume.
    int miplevel = 0;
    int face = 0;

    /// Above 0, a pixmap receives the smallest level whose sides are both at least this long, not `miplevel`.
    int minimumSize = 0;
};

} // namespace BrelkEngine::Core
