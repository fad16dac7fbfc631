#include "Classes/Loaders/PluginModelLoader.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Loaders/GMFModelLoader.h"

namespace BrelkEngine::Core {

bool PluginModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto plugins = GetPlugins();
    if (plugins.empty() || stream->Eof()) return false;
    const auto file = stream->ReadRemaining();
    for (const auto& plugin : plugins) {
        if (const auto container = plugin->LoadModel(*file, stream->GetPath()))
            return GMFModelLoader().Load(CreateBufferStream(container, stream->GetPath()), asset, flags);
    }
    return false;
}

} // namespace BrelkEngine::Core
