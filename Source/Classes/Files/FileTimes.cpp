#include "Classes/Files/FileTimes.h"

#include "Classes/Files/Asset.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"

namespace BrelkEngine {

void FileTimes::Note(const WString& path) {
    const auto onDisk = FindDiskFile(path); // perhaps in another letter case
    const WString file = onDisk ? FromDiskPath(*onDisk) : path;
    Note(file, ExactFileTime(file));
}

void FileTimes::Note(const WString& path, int64_t time) {
    times[AbsolutePath(path)] = time;
}

bool FileTimes::Contains(const WString& path) const {
    return times.contains(AbsolutePath(path));
}

std::vector<WString> FileTimes::GetPaths() const {
    std::vector<WString> paths;
    for (const auto& [path, time] : times) paths.push_back(path);
    return paths;
}

std::vector<WString> FileTimes::FindChanged() const {
    std::vector<WString> changed;
    for (const auto& [path, time] : times)
        if (const int64_t now = ExactFileTime(path); now != 0 && now != time) changed.push_back(path);
    return changed;
}

void FileTimes::FollowMove(const WString& from, const WString& to) {
    std::map<WString, int64_t> moved;
    for (const auto& [path, time] : times) moved[BrelkEngine::FollowMove(path, from, to).value_or(path)] = time;
    times = std::move(moved);
}

} // namespace BrelkEngine
