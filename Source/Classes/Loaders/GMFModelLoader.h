#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads a GMF2 container (Docs/GMF2.md) into a ModelBase.
class GMFModelLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
