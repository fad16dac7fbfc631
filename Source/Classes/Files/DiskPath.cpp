#include "Classes/Files/DiskPath.h"

#include "Classes/Files/FileSystem.h"
#include "Platform/System/Disk.h"

#include <algorithm>

namespace BrelkEngine {

namespace {

std::optional<std::string> FindInAnyCase(const WString& folder, const std::vector<WString>& names, size_t next) {
    const auto status = Platform::GetFileStatus(DiskPath(folder));
    if (!status) return std::nullopt;
    if (next == names.size()) return status->isFile ? std::optional(DiskPath(folder)) : std::nullopt;

    if (const WString exact = JoinPath(folder, names[next]); Platform::GetFileStatus(DiskPath(exact)))
        return FindInAnyCase(exact, names, next + 1);
    const WString wanted = names[next].Lower();
    for (const WString& name : LoadDir(folder, false))
        if (name.Lower() == wanted) return FindInAnyCase(JoinPath(folder, name), names, next + 1);
    return std::nullopt;
}

} // namespace

std::string DiskPath(const WString& path) {
    if (path.find(u'\0') != WString::npos) return {};
    std::string bytes = String(path);
    std::ranges::replace(bytes, '\\', '/');
    return bytes;
}

std::optional<std::string> FindDiskFile(const WString& path) {
    const std::string exact = DiskPath(path);
    if (const auto status = Platform::GetFileStatus(exact)) return status->isFile ? std::optional(exact) : std::nullopt;
    const WString absolute = AbsolutePath(path);
    return absolute.starts_with(u'/') ? FindInAnyCase("/", SplitPath(absolute), 0) : std::nullopt;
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
