#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads glTF 2.0, as text or as GLB, into a ModelBase. GLTFDocument does the parsing.
class GLTFModelLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
