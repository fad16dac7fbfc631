#include "Hub/Install/Installation.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Hub/Archives.h"
#include "Hub/Client.h"
#include "Hub/Style.h"

#include <filesystem>
#include <nlohmann/json.hpp>
#include <ranges>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* SHORTCUT_NAME = "/Brelk Engine.desktop";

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

/// Merges paths into the "files" of a JSON file, whose other members stay.
bool AddFiles(const WString& path, std::set<String> files) {
    Json record = LoadJson(path);
    if (!record.is_object()) record = Json::object();
    files.merge(FileSet(record["files"]));
    record["files"] = std::vector<std::string>(files.begin(), files.end());
    return SaveJson(record, path);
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

std::set<String> LoadInstalledFiles() {
    std::set<String> files = LoadPendingFiles();
    files.merge(FileSet(Member(LoadJson(GetInstallRecordPath()), "files")));
    return files;
}

bool NotePendingFiles(const std::set<String>& files) {
    return AddFiles(GetPendingListPath(), files);
}

bool CommitInstalledFiles() {
    if (!AddFiles(GetInstallRecordPath(), LoadPendingFiles())) return false;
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

InstallScript ComposeRemovalScript(const WString& installFolder, const Json& recorded) {
    InstallScript script(installFolder);
    script.AddSection("Delete shortcuts");
    for (const WString& folder : {GetPath(PATH_DESKTOP), GetProgramsFolder()})
        if (FileType(folder + SHORTCUT_NAME, false) == FILE_FILE)
            script.AddLine("rm -f " + QuoteArgument(folder + SHORTCUT_NAME));

    script.AddSection("Delete installed files");
    std::set<String> paths = LoadPendingFiles(), folders;
    for (const Json& path : recorded) paths.insert(JsonToWString(path));
    for (const String& path : paths) {
        if (!MayRemove(path)) continue;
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
    return script;
}

} // namespace BrelkEngine::Hub
