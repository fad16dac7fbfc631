#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Offers a file to each plug-in in turn, and loads the GMF2 container that one of them makes of it.
class PluginModelLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
