#include "Classes/Files/Asset.h"

#include "Classes/Files/CachedAssets.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Loader.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Stream.h"

#include <mutex>
#include <nlohmann/json.hpp>
#include <unordered_map>

namespace BrelkEngine {

namespace {

/// Never destroyed: assets held by static objects leave it during exit.
struct AssetCache {
    struct Entry {
        const Asset* identity; // still comparable while the asset is being destroyed
        std::weak_ptr<Asset> asset;
    };

    static AssetCache& Get() {
        static auto& cache = *new AssetCache;
        return cache;
    }

    std::shared_ptr<Asset> Find(const WString& key) {
        const std::scoped_lock lock(mutex);
        const auto entry = entries.find(key);
        return entry == entries.end() ? nullptr : entry->second.asset.lock();
    }

    std::mutex mutex;
    std::unordered_map<std::u16string, Entry> entries;
};

} // namespace

Asset::Asset() = default;

Asset::Asset(const Asset& other)
    : Object(other), name(other.name), metaData(other.metaData ? std::make_unique<Json>(*other.metaData) : nullptr) {}

Asset::~Asset() {
    RemoveFromCache();
}

bool Asset::Reload(int flags) {
    const auto stream = OpenSource(flags);
    return stream && Load(stream, flags);
}

bool Asset::Load(const std::shared_ptr<Stream>&, int) {
    return false;
}

std::shared_ptr<Asset> Asset::Copy() {
    return nullptr;
}

bool Asset::Save(const WString&, int) {
    return false;
}

bool Asset::ReloadFrom(const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return false;
    struct Pending {
        ~Pending() { stream.reset(); }
        std::shared_ptr<Stream>& stream;
    } const pending{pendingStream = stream};
    return Reload(flags);
}

void Asset::FollowMove(const WString& from, const WString& to) {
    if (auto moved = BrelkEngine::FollowMove(path, from, to)) path = *moved;
}

Json& Asset::GetMetaData() {
    if (!metaData) metaData = std::make_unique<Json>();
    return *metaData;
}

std::shared_ptr<Stream> Asset::OpenSource(int flags) {
    const auto stream = pendingStream ? pendingStream : ReadFile(path, flags);
    if (!stream) return nullptr;
    SetSource(*stream);
    exactFileTime = stream->GetPath().empty() ? 0 : ExactFileTime(stream->GetPath(), !(flags & LOAD_SKIP_PACKAGES));
    return stream;
}

void Asset::SetSource(const Stream& stream) {
    package = stream.GetPackage();
}

bool Asset::RunLoaders(Core::LoaderKind kind, const std::shared_ptr<Stream>& stream, int flags) {
    SetSource(*stream);
    const uint64_t start = stream->GetPosition();
    for (const auto& candidate : Core::GetLoaders(kind)) {
        if (candidate->Load(stream, Self<Asset>(), flags)) {
            loader = candidate;
            return true;
        }
        stream->Seek(start);
    }
    return false;
}

void Asset::AddToCache() {
    AddToCache(path);
}

void Asset::AddToCache(const WString& key) {
    RemoveFromCache();
    if (key.empty()) return;
    cacheKey = AbsolutePath(key);
    if (cacheKey.empty()) return;
    AssetCache& cache = AssetCache::Get();
    const std::scoped_lock lock(cache.mutex);
    cache.entries[cacheKey] = {this, Self<Asset>()};
}

void Asset::RemoveFromCache() {
    if (cacheKey.empty()) return;
    AssetCache& cache = AssetCache::Get();
    const std::scoped_lock lock(cache.mutex);
    const auto entry = cache.entries.find(cacheKey);
    if (entry != cache.entries.end() && entry->second.identity == this) cache.entries.erase(entry);
    cacheKey.clear();
}

std::shared_ptr<Asset> FindCachedAsset(const WString& path) {
    AssetCache& cache = AssetCache::Get();
    const auto asset = cache.Find(AbsolutePath(path));
    return asset || IsUrl(path) ? asset : cache.Find(FindProgramData(path));
}

std::vector<std::shared_ptr<Asset>> GetCachedAssets() {
    std::vector<std::shared_ptr<Asset>> assets;
    AssetCache& cache = AssetCache::Get();
    const std::scoped_lock lock(cache.mutex);
    for (const auto& [key, entry] : cache.entries)
        if (auto asset = entry.asset.lock()) assets.push_back(std::move(asset));
    return assets;
}

std::optional<WString> FollowMove(const WString& path, const WString& from, const WString& to) {
    const auto inside = PathBelow(path, from);
    if (!inside) return std::nullopt;
    return inside->empty() ? to : JoinPath(to, *inside);
}

void MoveCachedAssets(const WString& from, const WString& to) {
    std::vector<std::pair<std::shared_ptr<Asset>, WString>> moved;
    {
        AssetCache& cache = AssetCache::Get();
        const std::scoped_lock lock(cache.mutex);
        for (const auto& [key, entry] : cache.entries)
            if (const auto path = FollowMove(key, from, to))
                if (auto asset = entry.asset.lock()) moved.emplace_back(std::move(asset), *path);
    }
    for (const auto& [asset, path] : moved) {
        asset->SetPath(path);
        asset->AddToCache();
        if (const auto package = Cast<Package>(asset)) package->Reload(LOAD_QUIET); // which writes to its file
    }
}

} // namespace BrelkEngine
