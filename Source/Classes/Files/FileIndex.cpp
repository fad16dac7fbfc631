#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"

#include <filesystem>
#include <limits>
#include <map>
#include <mutex>
#include <set>

namespace BrelkEngine {

namespace {

/// A project is searched whole, but the whole disk would take minutes.
constexpr const char* WHOLE_DISK = "/";
constexpr int MAX_ENTRIES_OF_DISK = 20'000;

/// Of what LoadDir() has listed. For a broken link, FileType() would also look for other letter cases.
int GetListedType(const WString& path) {
    int type = FileType(path, false);
    for (const auto& [package, inside] : LocateInPackages(path))
        if (type == FILE_NONE) type = package->FileType(inside);
    return type;
}

/// The files below one folder.
class FileIndex {
public:
    /// Builds the index unless there is one for that folder.
    WString Find(const WString& name, const WString& folder) {
        if (paths.empty() || root != folder) Rebuild(folder);
        const auto found = paths.find(name.Lower());
        return found != paths.end() && FileType(found->second) == FILE_FILE ? found->second : WString();
    }

    void Rebuild(const WString& folder) {
        root = folder;
        paths.clear();
        const bool isWholeDisk = root == WHOLE_DISK;
        entriesLeft = isWholeDisk ? MAX_ENTRIES_OF_DISK : std::numeric_limits<int>::max();
        std::set<std::string> visited;
        if (!isWholeDisk) visited.insert(WHOLE_DISK); // where a link may lead
        Add(root, visited);
    }

    void Clear() { paths.clear(); }

private:
    void Add(const WString& folder, std::set<std::string>& visited) {
        // Links may lead in a circle.
        std::error_code error;
        if (!visited.insert(std::filesystem::weakly_canonical(DiskPath(folder), error)).second) return;

        for (const WString& name : LoadDir(folder)) {
            if (--entriesLeft < 0) return;
            const WString path = JoinPath(folder, name);
            const int type = GetListedType(path);
            if (type == FILE_FILE) paths[name.Lower()] = path;
            if (type == FILE_FOLDER) Add(path, visited);
        }
    }

    WString root;
    std::map<std::u16string, WString> paths; // by lower-case name
    int entriesLeft = 0;
};

struct Indexes {
    static Indexes& Get() {
        static Indexes indexes;
        return indexes;
    }

    std::mutex mutex;
    FileIndex current, program;
};

} // namespace

WString FindFile(const WString& name) {
    Indexes& indexes = Indexes::Get();
    const std::scoped_lock lock(indexes.mutex);
    const WString found = indexes.current.Find(name, CurrentDir());
    return found.empty() ? indexes.program.Find(name, AppDir()) : found;
}

void ClearFileIndex() {
    Indexes& indexes = Indexes::Get();
    const std::scoped_lock lock(indexes.mutex);
    indexes.current.Clear();
    indexes.program.Clear();
}

bool RebuildFileIndex() {
    Indexes& indexes = Indexes::Get();
    const std::scoped_lock lock(indexes.mutex);
    indexes.current.Rebuild(CurrentDir());
    return true;
}

} // namespace BrelkEngine
