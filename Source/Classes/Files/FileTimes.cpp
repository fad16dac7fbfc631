#include "Classes/Files/FileTimes.h"

#include "Classes/Files/Asset.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"

#include <string_view>

namespace BrelkEngine {

namespace {

/// Nothing for a file that is not there, or was written meanwhile.
std::optional<size_t> HashContents(const WString& path, int64_t time) {
    const auto bytes = time == 0 ? nullptr : LoadBuffer(path, LOAD_QUIET);
    if (!bytes || ExactFileTime(path) != time) return std::nullopt;
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes->Data()), bytes->GetSize()});
}

} // namespace

void FileTimes::Note(const WString& path) {
    const auto onDisk = FindDiskFile(path); // perhaps in another letter case
    const WString file = onDisk ? FromDiskPath(*onDisk) : path;
    Note(file, ExactFileTime(file));
}

void FileTimes::Note(const WString& path, int64_t time) {
    states[AbsolutePath(path)] = {time};
}

void FileTimes::Add(const FileTimes& more) {
    for (const auto& [path, state] : more.states) states[path] = state;
}

void FileTimes::RememberContents() {
    for (auto& [path, state] : states)
        if (!state.contents) state.contents = HashContents(path, state.time);
}

void FileTimes::Refresh() {
    for (auto& [path, state] : states) state = {ExactFileTime(path)};
    RememberContents();
}

bool FileTimes::Contains(const WString& path) const {
    return states.contains(AbsolutePath(path));
}

std::vector<WString> FileTimes::GetPaths() const {
    std::vector<WString> paths;
    for (const auto& [path, state] : states) paths.push_back(path);
    return paths;
}

bool FileTimes::HasChanged(const WString& path, State& state) {
    const int64_t now = ExactFileTime(path);
    if (now == 0 || now == state.time) return false;
    if (!state.contents || HashContents(path, now) != state.contents) return true;
    state.time = now;
    return false;
}

std::vector<WString> FileTimes::FindChanged() {
    std::vector<WString> changed;
    for (auto& [path, state] : states)
        if (HasChanged(path, state)) changed.push_back(path);
    return changed;
}

void FileTimes::FollowMove(const WString& from, const WString& to) {
    std::map<WString, State> moved;
    for (const auto& [path, state] : states) moved[BrelkEngine::FollowMove(path, from, to).value_or(path)] = state;
    states = std::move(moved);
}

} // namespace BrelkEngine
