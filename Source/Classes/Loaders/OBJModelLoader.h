#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads a Wavefront OBJ file and its material libraries into a ModelBase. The format has no signature, so the stream's
/// path must end in ".obj".
class OBJModelLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
