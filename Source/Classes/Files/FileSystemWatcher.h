#pragma once

#include "Classes/Core/Object.h"

#include <memory>
#include <thread>

namespace BrelkEngine {

namespace Platform {
class FolderMonitor;
}

/// Emits EVENT_FILECREATE, EVENT_FILEDELETE, EVENT_FILERENAME and EVENT_FILECHANGE, within half a second, with itself
/// as source and the full path as text. For a rename the text is the new path followed by the old one, and the data is
/// the length of the new. A file replaced by an atomic save counts as changed. The folder itself counts too: after it
/// was deleted, another in its place is followed in the same way. Releasing the watcher stops it.
class FileSystemWatcher : public Object {
public:
    ~FileSystemWatcher() override;

private:
    friend std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& folder, bool subfolders);

    std::shared_ptr<Platform::FolderMonitor> monitor;
    std::thread thread;
};

/// Null when the folder cannot be watched.
std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& folder, bool subfolders = true);

} // namespace BrelkEngine
