#include "Classes/Files/Path.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Platform/System/Environment.h"

#include <algorithm>
#include <filesystem>
#include <mutex>

namespace BrelkEngine {

namespace {

constexpr const char16_t* SEPARATORS = u"/\\";

/// Never destroyed: destructors at exit still resolve paths.
struct WorkingFolder {
    static WorkingFolder& Get() {
        static auto& instance = *new WorkingFolder;
        return instance;
    }

    std::mutex mutex;
    WString url;      ///< Stands in for the folder while it is not empty.
    std::string path; ///< Where the folder was last, as the system forgets that once it is deleted.
};

WString WithSlashes(WString path) {
    std::ranges::replace(path, u'\\', u'/');
    return path;
}

/// The length of the part that ".." cannot remove: "/", or the scheme and host of a URL.
size_t RootLength(const WString& absolute) {
    if (!IsUrl(absolute)) return 1;
    return std::min(absolute.find(u'/', absolute.find(u"://") + 3), absolute.size());
}

/// As PathBelow(), but the folder may have another name in `path`, which leads to it through links.
std::optional<WString> PathBelowLinks(const WString& path, const WString& folder) {
    if (auto rest = PathBelow(path, folder); rest || IsUrl(path) || IsUrl(folder)) return rest;
    std::error_code ignored;
    for (WString above = ExtractDir(path); !above.empty(); above = ExtractDir(above))
        if (std::filesystem::equivalent(DiskPath(above), DiskPath(folder), ignored)) return PathBelow(path, above);
    return std::nullopt;
}

/// Whether a path on disk is absolute and has only plain names, each after one "/".
bool IsClean(const WString& path) {
    if (!path.starts_with(u'/') || path.ends_with(u'/')) return false;
    for (size_t slash = 0; slash != WString::npos; slash = path.find(u'/', slash + 1))
        if (path[slash + 1] == u'/' || path[slash + 1] == u'.') return false;
    return true;
}

size_t FindExtensionDot(const WString& path) {
    const size_t last = path.find_last_of(u"./\\");
    return last != WString::npos && path[last] == u'.' ? last : WString::npos;
}

WString StoredName(const WString& folder, const WString& name) {
    if (name == "." || name == ".." || FileType(JoinPath(folder, name), false) != FILE_NONE) return name;
    const WString wanted = name.Lower();
    for (const WString& stored : LoadDir(folder))
        if (stored.Lower() == wanted) return stored;
    return {};
}

} // namespace

bool IsUrl(const WString& path) {
    return path.starts_with(u"http://") || path.starts_with(u"https://") || path.starts_with(u"ftp://");
}

bool IsAbsolutePath(const WString& path) {
    return path.find_first_of(SEPARATORS) == 0 || IsUrl(path);
}

WString AppPath() {
    // Read once: the link changes when an update replaces the file.
    static const auto& path = *new WString(Platform::GetExecutablePath());
    return path;
}

WString AppDir() {
    return ExtractDir(AppPath());
}

WString CurrentDir() {
    WorkingFolder& folder = WorkingFolder::Get();
    std::unique_lock lock(folder.mutex);
    if (!folder.url.empty()) return folder.url;
    std::error_code error;
    std::string path = std::filesystem::current_path(error);
    if (!error)
        folder.path = path;
    else if (!(path = folder.path).empty())
        std::filesystem::current_path(path, error); // another may have been made in its place
    lock.unlock();
    if (path.empty()) Print("Warning: Failed to get current directory.  Check directory permissions.");
    return FromDiskPath(path);
}

bool ChangeDir(const WString& path) {
    const WString absolute = AbsolutePath(path);
    WorkingFolder& folder = WorkingFolder::Get();
    const std::scoped_lock lock(folder.mutex);
    folder.url = IsUrl(path) ? path : WString();
    if (!folder.url.empty()) return true;
    std::error_code error;
    std::filesystem::current_path(DiskPath(absolute), error);
    if (!error) folder.path = std::filesystem::current_path(error);
    return !error;
}

WString GetPath(int kind) {
    switch (kind) {
    case PATH_DESKTOP: return CleanPath(Platform::GetDesktopFolder());
    case PATH_DOCUMENTS: return CleanPath(Platform::GetDocumentsFolder());
    case PATH_PROGRAMDATA: {
        const WString folder = CleanPath(Platform::GetDataFolder());
        return CreateDir(folder, true) ? folder : WString();
    }
    default: return {};
    }
}

WString AbsolutePath(const WString& path) {
    if (IsUrl(path)) return path;
    const WString full = WithSlashes(IsAbsolutePath(path) ? path : JoinPath(CurrentDir(), path));
    if (IsClean(full)) return full;
    if (!IsAbsolutePath(full)) return {};

    const size_t rootLength = RootLength(full);
    std::vector<WString> names;
    for (const WString& name : SplitPath(full.substr(rootLength))) {
        if (name == "..") {
            if (names.empty()) return {};
            names.pop_back();
        } else if (name != ".") {
            names.push_back(name);
        }
    }

    WString result = full.substr(0, rootLength);
    for (const WString& name : names) result = JoinPath(result, name);
    return result;
}

WString RelativePath(const WString& path, const WString& base) {
    const WString absolute = AbsolutePath(path);
    const auto rest = PathBelowLinks(absolute, AbsolutePath(base));
    if (!rest) return absolute;
    if (base.empty()) return rest->empty() ? absolute : *rest;
    return rest->empty() ? *rest : JoinPath("/", *rest);
}

bool IsInsideDir(const WString& path, const WString& folder) {
    return PathBelow(AbsolutePath(path), AbsolutePath(folder)).has_value();
}

WString FixPathCase(const WString& path) {
    if (IsUrl(path)) return path;
    WString result = IsAbsolutePath(path) ? "/" : "";
    for (const WString& name : SplitPath(path)) {
        const WString stored = StoredName(result, name);
        if (stored.empty()) return {};
        result = JoinPath(result, stored);
    }
    return result;
}

std::optional<WString> PathBesideProgram(const WString& path) {
    const WString folder = CurrentDir();
    const auto relative = folder == AppDir() ? std::nullopt : PathBelow(AbsolutePath(path), folder);
    if (!relative || relative->empty()) return std::nullopt;
    return JoinPath(AppDir(), *relative);
}

WString PortablePath(const WString& path) {
    const WString nearby = RelativePath(path), data = WithoutAppDir(path);
    const bool isData = data.size() <= nearby.size() && (data == path || FindProgramData(data) == path);
    return isData ? data : nearby;
}

WString CleanPath(const WString& path) {
    WString clean = WithSlashes(path);
    if (clean.size() > 1 && clean.ends_with(u'/')) clean.pop_back();
    return clean;
}

WString ExtractDir(const WString& path) {
    const size_t last = path.find_last_of(SEPARATORS);
    return last == WString::npos ? WString() : WithSlashes(path.substr(0, last));
}

WString ExtractExt(const WString& path) {
    const size_t dot = FindExtensionDot(path);
    return dot == WString::npos ? WString() : WString(path.substr(dot + 1));
}

WString StripDir(const WString& path) {
    return path.substr(path.find_last_of(SEPARATORS) + 1);
}

WString StripExt(const WString& path) {
    return path.substr(0, FindExtensionDot(path));
}

WString StripAll(const WString& path) {
    return StripExt(StripDir(path));
}

} // namespace BrelkEngine
