#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Platform/System/Environment.h"

#include <deque>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>

namespace BrelkEngine {

namespace {

constexpr const char* WHOLE_DISK = "/";
constexpr const char* PROJECT_FILE = "Brelk.json";

/// Of a folder that is no project.
constexpr int MAX_ENTRIES = 50'000;

/// A project is searched whole. A program that the desktop starts runs in the user's home, where that could take
/// minutes, as on the whole disk.
bool IsProject(const WString& folder) {
    if (folder == WHOLE_DISK) return false;
    const WString home = RealPath(Platform::GetHomeFolder());
    return home.empty() || !IsInsideDir(home, folder) || FileType(JoinPath(folder, PROJECT_FILE), false) == FILE_FILE;
}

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
        visited = {WHOLE_DISK}; // where a link may lead
        IsProject(root) ? AddAll(root) : AddNearest();
        visited.clear();
    }

    void Clear() { paths.clear(); }

private:
    /// False for one that was searched already, as links may lead in a circle.
    bool Visit(const WString& folder) {
        std::error_code error;
        return visited.insert(std::filesystem::weakly_canonical(DiskPath(folder), error)).second;
    }

    void AddAll(const WString& folder) {
        if (!Visit(folder)) return;
        for (const WString& name : LoadDir(folder)) {
            const WString path = JoinPath(folder, name);
            const int type = GetListedType(path);
            if (type == FILE_FILE) paths[name.Lower()] = path;
            if (type == FILE_FOLDER) AddAll(path);
        }
    }

    /// Level by level, and without hidden folders.
    void AddNearest() {
        int entriesLeft = MAX_ENTRIES;
        for (std::deque<WString> folders = {root}; !folders.empty(); folders.pop_front()) {
            for (const WString& name : LoadDir(folders.front())) {
                if (--entriesLeft < 0) return;
                const WString path = JoinPath(folders.front(), name);
                const int type = GetListedType(path);
                if (type == FILE_FILE) paths.try_emplace(name.Lower(), path);
                if (type == FILE_FOLDER && !name.starts_with(u'.') && Visit(path)) folders.push_back(path);
            }
        }
    }

    WString root;
    std::map<std::u16string, WString> paths; // by lower-case name
    std::set<std::string> visited;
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
