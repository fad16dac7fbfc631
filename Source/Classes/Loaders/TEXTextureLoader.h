#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads a legacy texture file into a Pixmap (one image) or into an asset that is a TextureTarget (every image).
class TEXTextureLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;

    /// The image that a pixmap receives.
    int level = 0;
    int face = 0;
};

} // namespace BrelkEngine::Core
