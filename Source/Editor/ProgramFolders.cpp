#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Asset.h"
#include "Classes/Files/CachedAssets.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Classes/GUI/Widget.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/Browser/FileOperations.h"
#include "Editor/Converter.h"
#include "Editor/Project.h"
#include "Editor/Thumbnails/ThumbnailManager.h"
#include "Editor/Windows/Statusbar.h"

namespace BrelkEngine::Editor {
namespace {

void DropThumbnails(ThumbnailManager& thumbnails) {
    thumbnails.CancelPending();
    thumbnails.ClearCompleted();
}

} // namespace

WString RecentEntryText(size_t index, const WString& path) {
    // The last folders tell long paths apart, and a menu may not be wider than the screen.
    constexpr int LONGEST = 80;
    int start = 0;
    while (path.GetSize() - start > LONGEST && path.Find("/", start + 1) > 0) start = path.Find("/", start + 1);
    return WString(index + 1) + (start > 0 ? " ..." : " ") + path.Mid(start);
}

bool Program::OpenFolder(const WString& folder) {
    const WString path = CleanPath(AbsolutePath(folder));
    std::erase(recentFolders, path);
    recentFolders.insert(recentFolders.begin(), path);
    UpdateRecentFoldersMenu();

    Print("Loading folder \"" + StripDir(path) + "\"");
    const bool isSceneModified = IsSceneModified();
    if (FileType(path, false) != FILE_FOLDER || !ChangeDir(path)) {
        Print("Warning: Failed to open folder \"" + path + "\"");
        return false;
    }
    if (!isSceneModified) savedScene = HashScene(); // the paths in it are relative to the current folder

    DropThumbnails(*thumbnailManager);
    assetbrowser->Clear();

    // The old project writes its file first, since it may be the same one.
    project = nullptr;
    folderWatcher = CreateFileSystemWatcher(path, true);
    // Called after the listeners of the program and its panels, which deal with each change. Thousands of copied files
    // would push the user's commands out of the queue.
    if (folderWatcher) ListenEvent(EVENT_NONE, folderWatcher, [](const Event&) { return false; });
    if (FileType(path + "/" + Project::FILE_NAME, false) != FILE_FILE) Print("Warning: No \"Brelk.json\" file found");
    project = std::make_shared<Project>(path);
    project->Load();
    WatchDocuments();
    ConvertFolder(path);

    assetbrowser->SetRootFolder(path);
    if (!assetbrowser->SelectFolder(JsonToWString(Member(project->document, "currentPath"))))
        assetbrowser->SelectFolder({});
    assetbrowser->ShowContents();

    settings["openFolderPath"] = WStringToJson(path);
    SaveSettings();
    UpdateStatus();
    return true;
}

bool Program::CloseFolder() {
    folderWatcher = nullptr;
    assetbrowser->Clear();
    assetbrowser->HideContents();
    DropThumbnails(*thumbnailManager);
    settings["openFolderPath"] = nullptr;
    SaveSettings();
    project = nullptr;
    WatchDocuments();
    UpdateStatus();
    return true;
}

void Program::WatchDocuments() {
    for (const auto& editor : assetEditors) editor->WatchFolders();
    RequestFollowing(); // of what has changed meanwhile
}

void Program::FollowMove(const WString& from, const WString& to) {
    // The browser tells of its moves at once, and the watcher of all a little later. By then it may have moved on.
    if (FileType(from, false) != FILE_NONE) return;

    // A slow export sets the old file aside, and writes the new one later.
    if (to.StartsWith(from) && FileType(to, false) == FILE_FILE) return;
    MoveCachedAssets(from, to);
    for (const auto& asset : GetCachedAssets()) asset->FollowMove(from, to);
    for (const auto& entity : world->GetEntities()) entity->FollowMove(from, to);
    scene->FollowMove(from, to);
    for (const auto& editor : assetEditors) editor->FollowMove(from, to);

    // What is named from the current folder is known by its place without links.
    const auto resolve = [](const WString& path) { return JoinPath(RealPath(ExtractDir(path)), StripDir(path)); };
    if (resolve(from) != from || resolve(to) != to) FollowMove(resolve(from), resolve(to));
}

void Program::ConvertFolder(const WString& folder) {
    if (!project || project->converters.empty()) return;
    WalkFiles(folder.empty() ? CurrentDir() : AbsolutePath(folder), nullptr, true, [&](const WString& path) {
        if (project->HasFailedConversion(path)) return;
        for (const auto& converter : project->converters)
            if (converter->IsDue(path)) RunConverter(*converter, path, *project);
    });
}

void Program::UpdateRecentFoldersMenu() {
    const auto list = menu ? menu->FindChild("Recent Folders") : nullptr;
    if (!list) return;
    for (size_t i = 0; const auto& item : list->GetKids()) {
        const bool used = i < recentFolders.size();
        item->SetText(RecentEntryText(i, used ? recentFolders[i] : WString("<empty>")));
        used ? item->Enable() : item->Disable();
        ++i;
    }
}

void Program::UpdateStatus() {
    if (statusbar) statusbar->labels[0]->SetText(project ? project->path : WString("No folder is open"));
}

} // namespace BrelkEngine::Editor
