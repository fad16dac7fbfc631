#pragma once

#include "Classes/Core/String.h"

#include <cstdint>
#include <map>
#include <vector>

namespace BrelkEngine {

/// Files with the times that they had, which tell later what another program has written since.
class FileTimes {
public:
    /// Call before reading the file, which need not be there yet. Replaces an earlier note.
    void Note(const WString& path);
    void Note(const WString& path, int64_t time);
    bool Contains(const WString& path) const;
    std::vector<WString> GetPaths() const;

    /// Those that are there and were not as they are now. What has gone may be on its way to being replaced.
    std::vector<WString> FindChanged() const;

    /// For when a file or folder was moved.
    void FollowMove(const WString& from, const WString& to);

private:
    /// By absolute path, as ExactFileTime() gives them; 0 for a file that was not there.
    std::map<WString, int64_t> times;
};

} // namespace BrelkEngine
