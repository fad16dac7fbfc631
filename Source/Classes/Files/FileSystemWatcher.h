#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine {

/// Reports changes in a folder as events on the main thread, with itself as source and the full path as text:
/// 37 created, 38 deleted, 39 renamed, 40 modified. For a rename the text is the new path followed by the old one, and
/// the data is the length of the new. A file replaced by an atomic save counts as modified. Releasing it stops it.
class FileSystemWatcher : public Object {
public:
    ~FileSystemWatcher() override;

private:
    friend std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& folder, bool subfolders);

    struct State;
    std::shared_ptr<State> state;
};

/// Null when the folder cannot be watched.
std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& folder, bool subfolders = true);

} // namespace BrelkEngine
