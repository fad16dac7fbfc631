#pragma once

#include "Classes/Core/String.h"

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace BrelkEngine {

/// Files with the times that they had, which tell later what another program has written since.
class FileTimes {
public:
    /// Call before reading the file, which need not be there yet. Replaces an earlier note.
    void Note(const WString& path);
    void Note(const WString& path, int64_t time);
    void Add(const FileTimes& more);

    /// Reads the files, so that those written again with the same bytes do not count as changed.
    void RememberContents();

    /// Takes all files as they are now, with their contents.
    void Refresh();
    bool Contains(const WString& path) const;
    std::vector<WString> GetPaths() const;

    /// Those that are there and were not as they are now. What has gone may be on its way to being replaced.
    std::vector<WString> FindChanged();

    /// For when a file or folder was moved.
    void FollowMove(const WString& from, const WString& to);

private:
    struct State {
        int64_t time; ///< As ExactFileTime() gives it; 0 for a file that was not there.
        std::optional<size_t> contents = std::nullopt; ///< Their hash, once remembered.
    };
    static bool HasChanged(const WString& path, State& state);

    std::map<WString, State> states; // by absolute path
};

} // namespace BrelkEngine
