#include "Classes/Files/DiskPath.h"

#include "Classes/Files/FileSystem.h"
#include "Platform/System/Disk.h"

#include <algorithm>
#include <filesystem>

namespace BrelkEngine {

namespace {

std::optional<std::string> FindInAnyCase(const WString& folder, const std::vector<WString>& names, size_t next) {
    if (!Platform::GetFileStatus(DiskPath(folder))) return std::nullopt;
    if (next == names.size()) return DiskPath(folder);

    if (const WString exact = JoinPath(folder, names[next]); Platform::GetFileStatus(DiskPath(exact)))
        return FindInAnyCase(exact, names, next + 1);
    const WString wanted = names[next].Lower();
    for (const WString& name : LoadDir(folder, false))
        if (name.Lower() == wanted) return FindInAnyCase(JoinPath(folder, name), names, next + 1);
    return std::nullopt;
}

std::optional<std::string> FindKind(const WString& path, bool Platform::FileStatus::* kind) {
    auto found = FindOnDisk(path);
    const auto status = found ? Platform::GetFileStatus(*found) : std::nullopt;
    return status && *status.*kind ? found : std::nullopt;
}

} // namespace

std::string DiskPath(const WString& path) {
    if (path.find(u'\0') != WString::npos) return {};
    return String(path.Replace("\\", "/"));
}

WString FromDiskPath(const std::string& path) {
    constexpr char16_t BACKSLASH_IN_NAME = 0xDC5C;
    WString result = path;
    std::ranges::replace(result, u'\\', BACKSLASH_IN_NAME);
    return result;
}

std::optional<std::string> FindOnDisk(const WString& path) {
    const std::string exact = DiskPath(path);
    if (Platform::GetFileStatus(exact)) return exact;
    const WString absolute = AbsolutePath(path);
    return absolute.starts_with(u'/') ? FindInAnyCase("/", SplitPath(absolute), 0) : std::nullopt;
}

std::optional<std::string> FindDiskFile(const WString& path) {
    return FindKind(path, &Platform::FileStatus::isFile);
}

std::optional<std::string> FindDiskFolder(const WString& path) {
    return FindKind(path, &Platform::FileStatus::isFolder);
}

std::string DiskPathInFolder(const WString& path) {
    const std::string exact = DiskPath(path);
    const WString absolute = AbsolutePath(path), folder = ExtractDir(absolute);
    if (exact.empty() || folder.empty() || Platform::GetFileStatus(DiskPath(folder))) return exact;
    const auto found = FindDiskFolder(folder);
    return found ? DiskPath(JoinPath(FromDiskPath(*found), StripDir(absolute))) : exact;
}

bool CreateExactDir(const WString& path) {
    std::error_code error;
    std::filesystem::create_directories(DiskPath(path), error);
    return std::filesystem::is_directory(DiskPath(path), error);
}

std::vector<WString> SplitPath(const WString& path) {
    std::vector<WString> names = CleanPath(path).Split("/");
    std::erase_if(names, [](const WString& name) { return name.empty(); });
    return names;
}

WString JoinPath(const WString& folder, const WString& name) {
    return folder.empty() || folder.ends_with(u'/') ? folder + name : folder + "/" + name;
}

std::optional<WString> PathBelow(const WString& path, const WString& folder) {
    if (folder.empty()) return std::nullopt;
    if (path == folder) return WString();
    const WString prefix = JoinPath(folder, {});
    if (!path.starts_with(prefix)) return std::nullopt;
    return WString(path.substr(prefix.size()));
}

} // namespace BrelkEngine
