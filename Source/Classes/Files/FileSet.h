#pragma once

#include "Classes/Core/String.h"
#include "Classes/Files/Flags.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace BrelkEngine {

class Stream;

/// The atomic save for files that belong together. Each is written in full under a temporary name, and none replaces
/// an earlier file before Commit(). Destruction deletes what was not committed. Prints nothing; TakeSaveError() tells
/// why an operation failed. `Companions` picks the names of files that the user did not name.
class FileSet {
public:
    FileSet();
    FileSet(const FileSet&) = delete;
    ~FileSet();

    /// False when the file cannot be written, or is in the set already; the caller then gives the set up. The flags are
    /// those of SaveFile().
    bool Add(const WString& path, std::string_view bytes, int flags = SAVE_DEFAULT);
    bool Add(const WString& path, std::span<const uint8_t> bytes, int flags = SAVE_DEFAULT);

    /// `write` gets a stream that carries `path`.
    bool Add(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write,
             int flags = SAVE_DEFAULT);

    /// Renames the files in the order of their adding.
    bool Commit();

    /// Call before reading `later`. If a process was killed in Commit() after it had replaced `first`, and `first` has
    /// not changed since, this does the rename of `later` that is still due. It takes files that came from elsewhere
    /// for no part of that save, and leaves what they would replace.
    static void FinishInterrupted(const WString& first, const WString& later);

private:
    struct Entry;

    std::vector<Entry> entries;
};

/// Has TakeSaveError() give this reason. Always false.
bool FailSave(std::string_view reason);

/// A name beside `path` for which IsTemporarySaveFile() holds, to set a file aside.
WString GetPathAside(const WString& path);

} // namespace BrelkEngine
