#include "Hub/Mods/GameManager.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Plugin.h"
#include "Hub/Archives.h"
#include "Hub/Mods/ModFiles.h"

#include <map>
#include <nlohmann/json.hpp>
#include <set>

namespace BrelkEngine::Hub {

namespace {

/// A file or folder that a mod needs in the game folder.
struct ModItem {
    WString path;   // relative to the game folder
    WString source; // empty for a folder
};

/// Lists what a mod needs, every folder before its content. Mods come from systems where letter case does not count, so
/// each name is spelled as the game's files have it, or else as the mod does first.
class ModListing {
public:
    ModListing(const WString& unpacked, const WString& modFolder, const WString& game) : game(game) {
        for (const WString& name : SplitPath(modFolder)) items.push_back({folder = Spell(folder, name), {}});
        Add(unpacked, folder);
    }

    std::vector<ModItem> items;

    /// The mod's folder, relative to the game's.
    WString folder;

private:
    void Add(const WString& source, const WString& destination) {
        for (const WString& name : LoadDir(source, false)) {
            const WString from = source + "/" + name, to = Spell(destination, name);
            const bool isFolder = FileType(from, false) == FILE_FOLDER;
            items.push_back({to, isFolder ? WString() : from});
            if (isFolder) Add(from, to);
        }
    }

    WString Spell(const WString& parent, const WString& name) {
        if (FileType(game + "/" + JoinPath(parent, name), false) != FILE_NONE) return JoinPath(parent, name);
        const auto [known, isNew] = spellings.try_emplace(parent);
        if (isNew)
            for (const WString& present : LoadDir(game + "/" + parent, false)) known->second[present.Lower()] = present;
        return JoinPath(parent, known->second.try_emplace(name.Lower(), name).first->second);
    }

    const WString game;

    /// For each folder, the names in it by their lower-case form.
    std::map<WString, std::map<WString, WString>> spellings;
};

/// Only two folders may share a name.
std::vector<WString> FindConflictingFiles(const std::vector<ModItem>& items, const WString& game) {
    std::vector<WString> conflicts;
    for (const auto& [path, source] : items) {
        const int present = FileType(game + "/" + path, false);
        if (present == FILE_FILE || (present == FILE_FOLDER && !source.empty())) conflicts.push_back(path);
    }
    return conflicts;
}

/// What CopyModFiles() is going to make.
Json ListNewPaths(const std::vector<ModItem>& items, const WString& game) {
    Json paths = Json::array();
    for (const ModItem& item : items)
        if (FileType(game + "/" + item.path, false) == FILE_NONE) paths.push_back(WStringToJson(item.path));
    return paths;
}

/// Stops at the first failure.
bool CopyModFiles(const std::vector<ModItem>& items, const WString& game) {
    return std::ranges::all_of(items, [&](const ModItem& item) {
        const WString target = game + "/" + item.path;
        return item.source.empty() ? CreateDir(target) : CopyFile(item.source, target, SAVE_IN_FOLDER);
    });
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
    std::set<WString> parents;
    for (const Json& entry : created) {
        const WString relative = JsonToWString(entry), path = game + "/" + relative;
        if (PathInFolder(relative).value_or("").empty()) continue;
        if (FileType(path, false) == FILE_FILE)
            removedAll &= DeleteFile(path);
        else
            folders.push_back(path);
        parents.insert(ExtractDir(path));
    }

    // A launcher that was killed may have left a file half-copied.
    for (const WString& parent : parents)
        for (const WString& name : LoadDir(parent, false))
            if (IsTemporarySaveFile(name)) DeleteFile(parent + "/" + name);
    std::ranges::for_each(folders, DeleteIfEmpty);
    return removedAll;
}

Json ListMaps(const WString& unpacked) {
    std::set<std::string> maps;
    const WString mapFolder = FindDiskFolder(unpacked + "/maps").value_or("");
    const auto add = [&](const WString& file) {
        // Files named "b_..." are the models of items.
        if (!file.StartsWith("b_") && IsAllowedModName(file)) maps.insert(String(StripExt(file)));
    };
    if (!mapFolder.empty())
        for (const WString& file : LoadDir(mapFolder, false))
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

bool IsInterrupted(const Json& record) {
    return Member(Member(record, "mod"), "installing") == true;
}

/// Takes back what killed launchers have left half-installed. Their files would be in the way of every other install.
void RemoveInterruptedInstalls(const WString& records, const WString& game) {
    for (const WString& name : LoadDir(records, false)) {
        const WString path = records + "/" + name;
        Json record = ExtractExt(name) == "json" ? LoadRecord(path) : Json();
        if (IsInterrupted(record) && RemoveModFiles(record["mod"]["files"], game)) DeleteFile(path);
    }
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

bool GameManager::HasModFiles(int id) const {
    return IsModInstalled(id) || IsInterrupted(LoadJson(ModFiles(id).record));
}

bool GameManager::InstallMod(int id) {
    conflicts.clear();
    const ModFiles files(id);
    const WString game = FindGameFolder();
    if (game.empty() || FileType(game, false) != FILE_FOLDER) return false;
    RemoveInterruptedInstalls(ExtractDir(files.record), game);

    const WorkFolder work(files.workFolder);
    if (!UnpackArchive(files.archive, work.path)) {
        DeleteFile(files.archive); // so that it can be downloaded again; a gateway may have sent a page in its place
        return false;
    }
    const WString description = FromDiskPath(FindDiskFile(work.path + "/mod.json").value_or(""));
    Json record = LoadRecord(description);
    if (!description.empty()) DeleteFile(description);

    Json& mod = record["mod"];
    const auto folder = ChooseModFolder(mod);
    if (!folder) return false;
    const ModListing listing(work.path, *folder, game);
    conflicts = FindConflictingFiles(listing.items, game);
    if (!conflicts.empty()) return false;

    // The game is started with the folder's name.
    if (GetModFolder(mod) == *folder) mod["subFolder"] = WStringToJson(listing.folder);
    mod["maps"] = ListMaps(work.path);
    mod["files"] = ListNewPaths(listing.items, game);

    // The record comes first, so that a launcher that is killed now can still take the files back.
    mod["installed"] = false;
    mod["installing"] = true;
    if (!SaveJson(record, files.record)) return false;
    const bool copied = CopyModFiles(listing.items, game);
    mod["installed"] = true;
    mod.erase("installing");
    if (copied && SaveJson(record, files.record)) return true;
    if (RemoveModFiles(mod["files"], game)) DeleteFile(files.record);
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
    mod.erase("installing");
    return SaveJson(record, recordPath);
}

} // namespace BrelkEngine::Hub
