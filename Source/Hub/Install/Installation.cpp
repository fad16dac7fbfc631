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

constexpr const char *INSTALLED_LIST = "/.installed", *RELEASE_NOTE = "release ";

/// A file is noted before it is moved, so a script that is killed leaves none that would pass for the user's.
constexpr const char* FILE_COMMANDS = R"(NOTE='file %s %.9Y %n'
export LC_ALL=C # other languages write the times with a comma
if [ -d "$INSTALLPATH" ]; then echo >>"$LISTPATH"; fi # ends a line that was cut off

keep() {
    for file do
        case /$file/ in //* | */../*) echo "\"$file\" is not in the install folder" >&2 && exit 1 ;; esac
    done
    found=$(cd "$INSTALLPATH" && stat -c "$NOTE" -- "$@" 2>/dev/null) || [ $? -eq 1 ] # some are not there
    users=$(printf '%s\n' "$found" | grep -avxF -f "$LISTPATH") || [ $? -eq 1 ] # none
    if [ -z "$users" ]; then return; fi
    printf '%s\n' "$users" | while IFS= read -r line; do
        file=${line#file * * } number=1
        place=$INSTALLPATH/$file copy=$INSTALLPATH/backup/$file.bak
        if [ ! -L "$place" ] && { [ -d "$place" ] || cmp -s "$place" "$STAGEPATH/$file"; }; then continue; fi
        while [ -e "$copy$number" ] || [ -L "$copy$number" ]; do number=$((number + 1)); done
        mkdir -p "${copy%/*}"
        mv "$place" "$copy$number"
    done
}

claim() {
    keep "$@"
    (cd "$STAGEPATH" && stat -c "$NOTE" -- "$@" >>"$LISTPATH")
}

remove() {
    if [ ! -d "$INSTALLPATH" ]; then return; fi
    keep "$@"
    (cd "$INSTALLPATH" && rm -f -- "$@")
})";

/// Of the notes on files, only those that still hold are kept.
constexpr const char* BEGIN_RELEASE_NOTES = R"({
    sed -n 's/^file [^ ]* [^ ]* //p' "$LISTPATH" | tr '\n' '\0' |
        (cd "$INSTALLPATH" && xargs -0 -r stat -c "$NOTE" -- 2>/dev/null) |
        grep -axF -f "$LISTPATH" | sort -u
    cat <<'END')";
constexpr const char* END_RELEASE_NOTES = R"(END
} >"$STAGEPATH/.installed"
mv -f "$STAGEPATH/.installed" "$LISTPATH")";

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

/// The other members of `list` stay as they are.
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
    if (PathInFolder(path).value_or("").empty()) return false;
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

bool MayInstall(const WString& path) {
    const WString top = WString("/") + path.substr(0, path.find(u'/'));
    return !path.empty() && PathInFolder(path) == path && top != INSTALLED_LIST && top != InstallScript::STAGE_FOLDER;
}

std::set<String> LoadInstalledFiles() {
    std::set<String> files = FileSet(Member(LoadJson(GetInstallRecordPath()), "files"));
    files.merge(LoadPendingFiles());
    return files;
}

bool NotePendingFiles(const std::set<String>& files) {
    std::set<String> pending = files;
    pending.merge(LoadPendingFiles());
    return SaveFileList(Json::object(), pending, GetPendingListPath());
}

bool CommitInstalledFiles(const std::set<String>& deleted) {
    std::set<String> files = LoadInstalledFiles();
    for (const String& file : deleted) files.erase(file);
    const Json record = LoadJson(GetInstallRecordPath());
    if (!SaveFileList(record.is_object() ? record : Json::object(), files, GetInstallRecordPath())) return false;
    DeleteFile(GetPendingListPath());
    return true;
}

void ForgetInstalledFiles(bool removedByHand) {
    const auto forget = [](const WString& path) {
        if (FileType(path, false) == FILE_FILE) DeleteFile(path);
    };
    if (removedByHand)
        NotePendingFiles(LoadInstalledFiles());
    else
        forget(GetPendingListPath());
    forget(GetInstallRecordPath());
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

std::set<String> LoadReleaseNotes(const WString& installFolder) {
    std::set<String> notes;
    const WString list = installFolder + INSTALLED_LIST;
    if (FileType(list, false) != FILE_FILE) return notes;
    for (const String line : LoadWString(list).Split("\n"))
        if (line.StartsWith(RELEASE_NOTE)) notes.insert(line);
    return notes;
}

String ReleaseNote(const WString& path, uint64_t size, uint64_t time) {
    return RELEASE_NOTE + String(size) + " " + String(time) + " " + String(path);
}

void AddFileCommands(InstallScript& script) {
    script.AddSection("What is not exactly as a script has put it there is the user's, and goes to \"backup/\"");
    script.AddLine(String("LISTPATH=\"$INSTALLPATH\"") + INSTALLED_LIST);
    script.AddLine(FILE_COMMANDS);
}

void AddReleaseNotes(InstallScript& script, const std::set<String>& notes) {
    script.AddSection("Note what is of this release");
    script.AddLine(BEGIN_RELEASE_NOTES);
    for (const String& note : notes) script.AddLine(note);
    script.AddLine(END_RELEASE_NOTES);
}

void AddRemoval(InstallScript& script, const WString& installFolder, const std::set<String>& paths) {
    std::set<String> folders;
    for (const String& path : paths) {
        if (IsRealFolder(installFolder + "/" + path))
            folders.insert(path);
        else
            script.AddBatched("remove", QuoteArgument(path));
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

    AddFileCommands(script);
    script.AddLine("if [ -d \"$INSTALLPATH\" ]; then sed -i '/^release /d' \"$LISTPATH\"; fi");

    script.AddSection("Delete installed files");
    std::set<String> paths = LoadPendingFiles();
    for (const Json& path : recorded) paths.insert(JsonToWString(path));
    std::erase_if(paths, [](const String& path) { return !MayRemove(path); });
    AddRemoval(script, installFolder, paths);
    script.AddLine("rm -f \"$LISTPATH\"");
    return script;
}

} // namespace BrelkEngine::Hub
