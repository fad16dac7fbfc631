#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads the key=value lines of a legacy material file into a Material.
class MATMaterialLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
