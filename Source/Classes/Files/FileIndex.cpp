#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <set>

namespace BrelkEngine {

namespace {

struct FileIndex {
    void Rebuild() {
        root = CurrentDir();
        paths.clear();
        std::set<std::string> visited;
        Add(root, visited);
    }

    void Add(const WString& folder, std::set<std::string>& visited) {
        // Links may lead in a circle.
        std::error_code error;
        if (!visited.insert(std::filesystem::weakly_canonical(DiskPath(folder), error)).second) return;

        for (const WString& name : LoadDir(folder)) {
            const WString path = JoinPath(folder, name);
            const int type = FileType(path);
            if (type == FILE_FILE) paths[name.Lower()] = path;
            if (type == FILE_FOLDER) Add(path, visited);
        }
    }

    std::mutex mutex;
    WString root;
    std::map<std::u16string, WString> paths; // by lower-case name
};

FileIndex& GetIndex() {
    static FileIndex index;
    return index;
}

} // namespace

WString FindFile(const WString& name) {
    FileIndex& index = GetIndex();
    const std::scoped_lock lock(index.mutex);
    if (index.paths.empty() || index.root != CurrentDir()) index.Rebuild();
    const auto found = index.paths.find(name.Lower());
    return found != index.paths.end() && FileType(found->second) == FILE_FILE ? found->second : WString();
}

void ClearFileIndex() {
    FileIndex& index = GetIndex();
    const std::scoped_lock lock(index.mutex);
    index.paths.clear();
}

bool RebuildFileIndex() {
    FileIndex& index = GetIndex();
    const std::scoped_lock lock(index.mutex);
    index.Rebuild();
    return true;
}

} // namespace BrelkEngine
