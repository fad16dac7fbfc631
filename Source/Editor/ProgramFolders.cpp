#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Classes/GUI/Widget.h"
#include "Editor/Converter.h"
#include "Editor/Project.h"
#include "Editor/Windows/Statusbar.h"

#include <filesystem>

namespace BrelkEngine::Editor {
namespace {

/// `visited` holds the real paths of the folders seen, which ends the walk where links form a cycle.
void ConvertTree(const WString& folder, Project& project, std::set<std::filesystem::path>& visited) {
    std::error_code notOnDisk;
    const auto realPath = std::filesystem::canonical(String(folder).c_str(), notOnDisk);
    if (!notOnDisk && !visited.insert(realPath).second) return;

    for (const WString& name : LoadDir(folder)) {
        const WString path = folder + "/" + name;
        if (FileType(path) == FILE_FOLDER) {
            ConvertTree(path, project, visited);
            continue;
        }
        if (project.HasFailedConversion(path)) continue;
        for (const auto& converter : project.converters)
            if (converter->IsDue(path)) RunConverter(*converter, path, project);
    }
}

} // namespace

WString RecentEntryText(size_t index, const WString& path) {
    return WString(index + 1) + " " + path;
}

bool Program::OpenFolder(const WString& folder) {
    const WString path = CleanPath(AbsolutePath(folder));
    std::erase(recentFolders, path);
    recentFolders.insert(recentFolders.begin(), path);
    UpdateRecentFoldersMenu();

    Print("Loading folder \"" + StripDir(path) + "\"");
    if (FileType(path, false) != FILE_FOLDER || !ChangeDir(path)) {
        Print("Warning: Failed to open folder \"" + path + "\"");
        return false;
    }

    // The old project writes its file first, since it may be the same one.
    project = nullptr;
    folderWatcher = CreateFileSystemWatcher(path, true);
    if (FileType(path + "/" + Project::FILE_NAME, false) != FILE_FILE) Print("Warning: No \"Brelk.json\" file found");
    project = std::make_shared<Project>(path);
    project->Load();
    ConvertFolder(path);

    settings["openFolderPath"] = WStringToJson(path);
    SaveSettings();
    UpdateStatus();
    return true;
}

bool Program::CloseFolder() {
    folderWatcher = nullptr;
    settings["openFolderPath"] = nullptr;
    SaveSettings();
    project = nullptr;
    UpdateStatus();
    return true;
}

void Program::ConvertFolder(const WString& folder) {
    if (!project || project->converters.empty()) return;
    std::set<std::filesystem::path> visited;
    ConvertTree(folder.empty() ? CurrentDir() : AbsolutePath(folder), *project, visited);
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
