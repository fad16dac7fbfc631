#include "Hub/Install/Installation.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Hub/Archives.h"
#include "Hub/Client.h"
#include "Hub/Install/Channels.h"
#include "Hub/Style.h"

#include <filesystem>
#include <nlohmann/json.hpp>
#include <ranges>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* SHORTCUT_NAME = "/Brelk Engine.desktop";

/// The member of the record that InstalledRelease::times is kept in.
constexpr const char* RELEASE_TIMES = "releaseTimes";

/// The member of both lists that InstalledRelease::changed is kept in.
constexpr const char* CHANGED = "changed";

WString GetPendingListPath() {
    return GetUpdateFolder() + "/pending.json";
}

std::set<String> FileSet(const Json& list) {
    std::set<String> files;
    if (!list.is_array()) return files;
    for (const Json& file : list)
        if (file.is_string()) files.insert(file.get<std::string>());
    return files;
}

std::set<String> LoadPendingFiles() {
    return FileSet(Member(LoadJson(GetPendingListPath()), "files"));
}

/// A JSON file with a list "files". Its other members stay as they are.
Json LoadFileList(const WString& path) {
    Json list = LoadJson(path);
    return list.is_object() ? list : Json::object();
}

bool SaveFileList(Json list, const std::set<String>& files, const WString& path) {
    list["files"] = std::vector<std::string>(files.begin(), files.end());
    return SaveJson(list, path);
}

/// A link to a folder is removed like a file.
bool IsRealFolder(const WString& path) {
    std::error_code missing;
    return std::filesystem::is_directory(std::filesystem::symlink_status(DiskPath(path), missing));
}

bool MayRemove(const WString& path) {
    if (path.empty() || LeavesFolder(path)) return false;
    const auto illegal = FindIllegalCharacter(path);
    if (illegal) ShowError("Illegal character \"" + ChrW(*illegal) + "\" detected in uninstall file(" + path + ")");
    return !illegal;
}

} // namespace

WString GetInstallRecordPath() {
    return GetClientFolder() + "/uninstall.json";
}

WString GetUpdateFolder() {
    return GetClientFolder() + "/Temp/Update";
}

WString GetUpdateCacheFolder() {
    return GetUpdateFolder() + "/Files";
}

void ClearUpdateCache() {
    const WString cache = GetUpdateCacheFolder();
    if (FileType(cache, false) == FILE_FOLDER && DeleteDir(cache, true)) CreateDir(cache);
}

std::optional<char16_t> FindIllegalCharacter(const WString& path) {
    const auto illegal = std::ranges::find_if(path, [](char16_t unit) { return unit < u' ' || unit == u'\\'; });
    return illegal == path.end() ? std::nullopt : std::optional(*illegal);
}

InstalledRelease LoadInstalledRelease() {
    const Json record = LoadJson(GetInstallRecordPath());
    InstalledRelease release;
    for (const Json& list : {record, LoadJson(GetPendingListPath())}) {
        release.files.merge(FileSet(Member(list, "files")));
        release.changed.merge(FileSet(Member(list, CHANGED)));
    }
    if (const Json& times = Member(record, RELEASE_TIMES); times.is_object())
        for (const auto& [file, time] : times.items()) release.times[file] = JsonToUnsigned(time);

    std::error_code missing;
    const auto recorded = std::filesystem::last_write_time(DiskPath(GetInstallRecordPath()), missing);
    if (!missing) release.recorded = recorded;
    return release;
}

bool NotePendingFiles(const std::set<String>& files, const std::set<String>& changed) {
    Json list = LoadFileList(GetPendingListPath());
    list[CHANGED] = std::vector<std::string>(changed.begin(), changed.end());
    std::set<String> pending = files;
    pending.merge(FileSet(Member(list, "files")));
    return SaveFileList(std::move(list), pending, GetPendingListPath());
}

bool CommitInstalledFiles(const std::map<String, uint64_t>& times, const std::set<String>& deleted) {
    Json record = LoadFileList(GetInstallRecordPath());
    std::set<String> files = FileSet(Member(record, "files"));
    Json& releaseTimes = record[RELEASE_TIMES];
    if (!releaseTimes.is_object()) releaseTimes = Json::object();
    for (const String& file : LoadPendingFiles()) {
        files.insert(file);
        releaseTimes.erase(file);
    }
    for (const String& file : deleted) {
        files.erase(file);
        releaseTimes.erase(file);
    }
    for (const auto& [file, time] : times) releaseTimes[file] = time;
    record[CHANGED] = Member(LoadJson(GetPendingListPath()), CHANGED);

    if (!SaveFileList(std::move(record), files, GetInstallRecordPath())) return false;
    DeleteFile(GetPendingListPath());
    return true;
}

void ForgetInstalledFiles() {
    for (const WString& path : {GetInstallRecordPath(), GetPendingListPath()})
        if (FileType(path, false) == FILE_FILE) DeleteFile(path);
}

void CreateEditorShortcuts(bool onDesktop) {
    const WString editor = AppDir() + "/Editor", desktop = GetPath(PATH_DESKTOP), menu = GetProgramsFolder();

    // Not every desktop environment has a desktop folder.
    const bool desktopFailed =
        onDesktop && FileType(desktop, false) == FILE_FOLDER && !CreateShortcut(editor, desktop + SHORTCUT_NAME);
    const bool menuFailed = !CreateDir(menu, true) || !CreateShortcut(editor, menu + SHORTCUT_NAME);
    if (desktopFailed && menuFailed)
        ShowError("Failed to create shortcuts.");
    else if (desktopFailed)
        ShowError("Failed to create desktop shortcut.");
    else if (menuFailed)
        ShowError("Failed to create start menu shortcut.");
}

void AddRemoval(InstallScript& script, const WString& installFolder, const std::set<String>& paths) {
    std::set<String> folders;
    for (const String& path : paths) {
        if (IsRealFolder(installFolder + "/" + path))
            folders.insert(path);
        else
            script.AddBatched("rm -f", InstallScript::Below(InstallScript::INSTALL, path));
        for (size_t end = path.find('/', 1); end != String::npos; end = path.find('/', end + 1))
            folders.insert(path.substr(0, end));
    }

    script.AddSection("Remove the folders that this left empty");
    for (const String& folder : folders | std::views::reverse)
        if (folder.find_first_not_of('/') != String::npos)
            script.AddBatched("rmdir", InstallScript::Below(InstallScript::INSTALL, folder), " 2>/dev/null || true");
}

InstallScript ComposeRemovalScript(const WString& installFolder, const Json& recorded) {
    InstallScript script(installFolder);
    script.AddSection("Delete shortcuts");
    for (const WString& folder : {GetPath(PATH_DESKTOP), GetProgramsFolder()})
        if (FileType(folder + SHORTCUT_NAME, false) == FILE_FILE)
            script.AddLine("rm -f " + QuoteArgument(folder + SHORTCUT_NAME));

    script.AddSection("Delete installed files");
    std::set<String> paths = LoadPendingFiles();
    for (const Json& path : recorded) paths.insert(JsonToWString(path));
    std::erase_if(paths, [](const String& path) { return !MayRemove(path); });
    AddRemoval(script, installFolder, paths);
    return script;
}

} // namespace BrelkEngine::Hub
