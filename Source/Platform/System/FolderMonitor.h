#pragma once

#include "Platform/System/Descriptor.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace BrelkEngine::Platform {

struct FolderChange {
    enum Kind { Created, Deleted, Renamed, Modified };

    bool operator==(const FolderChange&) const = default;

    Kind kind;
    std::string path;
    std::string oldPath; ///< For Renamed.
};

/// Follows the changes in a folder. When that is deleted or moved away, it waits for another to be made in its place,
/// and reports both. One thread at a time, except for Interrupt().
class FolderMonitor {
public:
    /// Entries for which it gives true are treated as if they did not exist.
    using Filter = bool (*)(const std::string& name);

    /// `folder` is absolute. Null when it cannot be watched.
    static std::unique_ptr<FolderMonitor> Open(const std::string& folder, bool subfolders, Filter ignore);

    /// Blocks until something has changed, and then for `settleMilliseconds`. False once interrupted.
    bool Wait(int settleMilliseconds);
    void Interrupt();

    /// The changes since the last call, in order. Never blocks.
    std::vector<FolderChange> TakeChanges();

private:
    struct Notice;
    struct Entry {
        bool isFolder;
        uint64_t number; // stays when it is renamed
    };

    FolderMonitor() = default;

    std::vector<Notice> ReadNotices();
    bool Watch(const std::string& folder);
    void Add(const std::string& path, bool isFolder);
    void Remove(const std::string& path);
    void Move(const std::string& from, const std::string& to, bool isFolder);
    void Rescan();
    bool IsRootWatched() const;
    void DropRoot();
    void Report(FolderChange change);

    Descriptor notifications;
    Descriptor interruption;
    std::string root;
    bool subfolders = false, isRootThere = false;
    Filter ignore = nullptr;
    std::map<int, std::string> folders;       // by watch number
    std::map<std::string, Entry> entries;     // every known path
    std::map<uint64_t, std::string> departed; // what was moved to where no watch was, such as a new folder
    std::vector<FolderChange> changes;
};

} // namespace BrelkEngine::Platform
