#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Files/Flags.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace BrelkEngine {

class Package;
class Stream;

namespace Core {
class Loader;
enum class LoaderKind;
} // namespace Core

/// Base of everything that is loaded from a file. Any thread may use the cache; it holds assets weakly.
class Asset : public Object {
public:
    Asset();

    /// A copy has the name and meta data, but no file and no place in the cache.
    Asset(const Asset& other);
    Asset& operator=(const Asset&) = delete;
    ~Asset() override;

    /// Drops the loaded contents.
    virtual void Unload() {}

    /// Reads the asset again. The base is OpenSource() followed by Load().
    virtual bool Reload(int flags = LOAD_DEFAULT);

    /// Fills the asset from the stream's position. The base refuses.
    virtual bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

    /// The base gives null.
    virtual std::shared_ptr<Asset> Copy();

    /// The base gives false.
    virtual bool Save(const WString& path, int flags = SAVE_DEFAULT);

    /// Runs Reload() with `stream` in place of the asset's file.
    bool ReloadFrom(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

    /// Empty for an asset made in memory.
    const WString& GetPath() const { return path; }
    void SetPath(const WString& value) { path = value; }

    /// For when a file or folder was moved: renames what lay there.
    virtual void FollowMove(const WString& from, const WString& to);

    /// The package that it was loaded from, if any and while that lives.
    std::shared_ptr<Package> GetPackage() const { return package.lock(); }

    /// The file's time at the last load, in seconds since 1970.
    int64_t GetFileTime() const { return exactFileTime / 1'000'000'000; }

    /// The same as ExactFileTime() gave it.
    int64_t GetExactFileTime() const { return exactFileTime; }

    /// The loader that read it last, if any.
    const std::shared_ptr<Core::Loader>& GetLoader() const { return loader; }

    /// Null until something is stored in it.
    Json& GetMetaData();

    /// Enters it in the cache under the absolute form of its path, or of `key`, replacing what was there.
    void AddToCache();
    void AddToCache(const WString& key);
    void RemoveFromCache();

    WString name;

    /// For the editor's records. The engine never touches it.
    std::shared_ptr<Object> editorData;

protected:
    /// The stream given to ReloadFrom(), else the file at `path`, else null. Notes its package and the file's time.
    std::shared_ptr<Stream> OpenSource(int flags);

    /// Notes the package that the stream comes from.
    void SetSource(const Stream& stream);

    /// Offers the stream to each loader of a kind until one accepts, seeking back after every refusal.
    bool RunLoaders(Core::LoaderKind kind, const std::shared_ptr<Stream>& stream, int flags);

    WString path;
    int64_t exactFileTime = 0;

private:
    WString cacheKey;
    std::weak_ptr<Package> package;
    std::shared_ptr<Stream> pendingStream;
    std::shared_ptr<Core::Loader> loader;
    std::unique_ptr<Json> metaData;
};

/// The live asset, of any kind, cached under the absolute form of `path` or under what FindProgramData() finds; or
/// null. Letter case counts.
std::shared_ptr<Asset> FindCachedAsset(const WString& path);

/// Where `path` is after the file or folder `from` was moved to `to`; nothing when it did not lie there.
std::optional<WString> FollowMove(const WString& path, const WString& from, const WString& to);

/// Gives the cached assets that came from a moved file or folder their new paths. Main thread only.
void MoveCachedAssets(const WString& from, const WString& to);

} // namespace BrelkEngine
