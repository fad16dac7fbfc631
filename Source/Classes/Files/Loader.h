#pragma once

#include "Classes/Core/Object.h"

#include <memory>
#include <vector>

namespace BrelkEngine {
class Asset;
class Stream;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

enum class LoaderKind { Model, Texture, Material, Sound };

/// Reads one file format into an asset. Loaders recognise files by their contents.
class Loader : public Object {
public:
    /// False when the stream or the asset is not its kind, or the file is damaged; the caller then seeks back.
    virtual bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) = 0;
};

/// Appends to the loaders of a kind, which are tried in this order. May be called before main().
void RegisterLoader(LoaderKind kind, std::shared_ptr<Loader> loader);

std::vector<std::shared_ptr<Loader>> GetLoaders(LoaderKind kind);

} // namespace BrelkEngine::Core
