#include "Hub/Mods/GameManager.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Plugin.h"
#include "Hub/Archives.h"
#include "Hub/Mods/ModFiles.h"

#include <nlohmann/json.hpp>
#include <set>

namespace BrelkEngine::Hub {

namespace {

/// A file or folder that a mod needs in the game folder.
struct ModItem {
    WString path;   // relative to the game folder
    WString source; // empty for a folder
};

void ListTree(const WString& source, const WString& destination, std::vector<ModItem>& items) {
    for (const WString& name : LoadDir(source, false)) {
        const WString from = source + "/" + name, to = JoinPath(destination, name);
        const bool isFolder = FileType(from, false) == FILE_FOLDER;
        items.push_back({to, isFolder ? WString() : from});
        if (isFolder) ListTree(from, to, items);
    }
}

/// Every folder comes before its content.
std::vector<ModItem> ListModItems(const WString& unpacked, const WString& modFolder) {
    std::vector<ModItem> items;
    WString folder;
    for (const WString& name : SplitPath(modFolder)) items.push_back({folder = JoinPath(folder, name), {}});
    ListTree(unpacked, folder, items);
    return items;
}

/// Only two folders may share a name.
std::vector<WString> FindConflictingFiles(const std::vector<ModItem>& items, const WString& game) {
    std::vector<WString> conflicts;
    for (const auto& [path, source] : items) {
        const int present = FileType(game + "/" + path, false);
        if (present == FILE_FILE || (present == FILE_FOLDER && !source.empty())) conflicts.push_back(path);
    }
    return conflicts;
}

/// Appends what it makes to `created`, and stops at the first failure.
bool CopyModFiles(const std::vector<ModItem>& items, const WString& game, Json& created) {
    for (const auto& [path, source] : items) {
        const WString target = game + "/" + path;
        if (source.empty() && FileType(target, false) == FILE_FOLDER) continue;
        if (!(source.empty() ? CreateDir(target) : CopyFile(source, target))) return false;
        created.push_back(WStringToJson(path));
    }
    return true;
}

/// True when there is no file at any depth.
bool IsFolderEmpty(const WString& path) {
    return std::ranges::all_of(LoadDir(path, false), [&](const WString& name) {
        return FileType(path + "/" + name, false) == FILE_FOLDER && IsFolderEmpty(path + "/" + name);
    });
}

void DeleteIfEmpty(const WString& folder) {
    if (FileType(folder, false) == FILE_FOLDER && IsFolderEmpty(folder)) DeleteDir(folder, true);
}

/// False when a file stays.
bool RemoveModFiles(const Json& created, const WString& game) {
    bool removedAll = true;
    std::vector<WString> folders;
    for (const Json& entry : created) {
        const WString relative = JsonToWString(entry), path = game + "/" + relative;
        if (relative.empty() || LeavesFolder(relative)) continue;
        if (FileType(path, false) == FILE_FILE)
            removedAll &= DeleteFile(path);
        else
            folders.push_back(path);
    }
    std::ranges::for_each(folders, DeleteIfEmpty);
    return removedAll;
}

Json ListMaps(const WString& unpacked) {
    std::set<std::string> maps;
    const auto add = [&](const WString& file) {
        // Files named "b_..." are the models of items.
        if (!file.StartsWith("b_") && IsAllowedModName(file)) maps.insert(String(StripExt(file)));
    };
    for (const WString& file : LoadDir(unpacked + "/maps", false))
        if (ExtractExt(file) == "bsp") add(file);

    const auto packageReader = LoadPlugin(AppDir() + "/Plugins/VPK", LOAD_QUIET);
    for (const WString& name : LoadDir(unpacked, false)) {
        const auto package = ExtractExt(name).Lower() == "pak" ? LoadPackage(unpacked + "/" + name) : nullptr;
        if (!package) continue;
        for (const WString& file : package->LoadDir("maps"))
            if (ExtractExt(file).Lower() == "bsp") add(file);
    }

    // A name that is not valid UTF-8 could not be saved.
    return Json::parse(Json(maps).dump(-1, ' ', false, Json::error_handler_t::replace));
}

/// Always an object with an object "mod" in it.
Json LoadRecord(const WString& path) {
    Json record = FileType(path, false) == FILE_FILE ? LoadJson(path) : Json();
    if (!record.is_object()) record = Json::object();
    if (!record["mod"].is_object()) record["mod"] = Json::object();
    return record;
}

/// An empty folder that is gone again when the install ends.
struct WorkFolder {
    explicit WorkFolder(const WString& path) : path(path) { Delete(), CreateDir(path, true); }
    ~WorkFolder() { Delete(); }

    void Delete() const {
        if (FileType(path, false) == FILE_FOLDER) DeleteDir(path, true);
    }

    const WString path;
};

} // namespace

bool GameManager::IsModInstalled(int id) const {
    return Member(Member(LoadJson(ModFiles(id).record), "mod"), "installed") == true;
}

std::optional<WString> GameManager::ChooseModFolder(const Json& mod) const {
    const Json& subFolder = Member(mod, "subFolder");
    WString folder = JsonToWString(subFolder);
    if (folder.empty() && !subFolder.is_string()) folder = JsonToWString(Member(mod, "modFolder"));
    if (folder.empty()) folder = defaultModFolder;
    return IsAllowedModName(folder) ? std::optional(folder) : std::nullopt;
}

bool GameManager::InstallMod(int id) {
    conflicts.clear();
    const ModFiles files(id);
    const WString game = FindGameFolder();
    if (game.empty() || FileType(game, false) != FILE_FOLDER) return false;

    const WorkFolder work(files.workFolder);
    if (!UnpackArchive(files.archive, work.path)) return false;
    const WString description = work.path + "/mod.json";
    Json record = LoadRecord(description);
    if (FileType(description, false) == FILE_FILE) DeleteFile(description);

    Json& mod = record["mod"];
    const auto folder = ChooseModFolder(mod);
    if (!folder) return false;
    const std::vector<ModItem> items = ListModItems(work.path, *folder);
    conflicts = FindConflictingFiles(items, game);
    if (!conflicts.empty()) return false;

    mod["maps"] = ListMaps(work.path);
    mod["installed"] = true;
    Json& created = mod["files"] = Json::array();
    if (CopyModFiles(items, game, created) && SaveJson(record, files.record)) return true;
    RemoveModFiles(created, game);
    return false;
}

bool GameManager::UninstallMod(int id) {
    const WString game = FindGameFolder(), recordPath = ModFiles(id).record;
    if (game.empty()) return false;

    Json record = LoadRecord(recordPath);
    Json& mod = record["mod"];
    if (const Json& created = Member(mod, "files"); created.is_array() && !RemoveModFiles(created, game)) return false;
    if (const WString folder = GetModFolder(mod); !folder.empty()) DeleteIfEmpty(game + "/" + folder);
    mod["installed"] = false;
    return SaveJson(record, recordPath);
}

} // namespace BrelkEngine::Hub
