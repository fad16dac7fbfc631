#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads the chunk tree of a legacy model file and has ModelBase::ReadChunk() interpret it.
class MDLModelLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
