#pragma once

#include "Classes/Core/Report.h"
#include "Classes/Files/Asset.h"
#include "Classes/Files/Path.h"

namespace BrelkEngine {

/// Relative when the path lies below the program's folder, and otherwise as it is.
inline WString WithoutAppDir(const WString& path) {
    const WString prefix = AppDir() + "/";
    return path.StartsWith(prefix) ? path.Mid(prefix.GetSize()) : path;
}

/// A path as messages show it: in quotes, and relative when it lies below the current folder or the program's.
inline WString ShownPath(const WString& path) {
    const WString nearby = RelativePath(path), data = WithoutAppDir(path);
    return "\"" + (data.size() < nearby.size() ? data : nearby) + "\"";
}

/// A cached asset as the kind that a Load function gives. Null, with an error line, when it is of another.
template <class T>
std::shared_ptr<T> CastCachedAsset(const std::shared_ptr<Asset>& cached, int flags) {
    auto asset = Cast<T>(cached);
    if (!asset && !(flags & LOAD_QUIET))
        Print("Error: " + ShownPath(cached->GetPath()) +
              " is loaded as another kind of asset. LOAD_UNMANAGED loads it again.");
    return asset;
}

/// The usual body of a Load function. Gives the cached asset (null when that is of another kind), or has
/// `read(asset)` fill a new one that carries the path at which its file was found, and caches it. Null when `read`
/// returns false.
template <class T, class Read>
std::shared_ptr<T> LoadCachedAsset(const WString& path, int flags, Read read) {
    if (path.empty()) return nullptr;
    const bool managed = !(flags & LOAD_UNMANAGED);
    if (const auto cached = managed ? FindCachedAsset(path) : nullptr) return CastCachedAsset<T>(cached, flags);

    auto asset = std::make_shared<T>();
    asset->SetPath(FindProgramData(path));
    if (!read(*asset)) {
        asset->SetPath({}); // so that its destructor announces nothing
        return nullptr;
    }
    if (managed) asset->AddToCache();
    return asset;
}

} // namespace BrelkEngine
