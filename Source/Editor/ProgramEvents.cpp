#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Asset.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/CachedAssets.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/Converter.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Project.h"

namespace BrelkEngine::Editor {
namespace {

bool UsesPicturesOf(const Material& material, const WString& model) {
    return std::ranges::any_of(material.GetTextures(), [&](const auto& texture) {
        return texture && !model.empty() && texture->GetEmbeddingFile() == model;
    });
}

/// The shared assets that were read from a file, perhaps through a link to a folder that holds it.
std::vector<std::shared_ptr<Asset>> FindReaders(const WString& path) {
    auto readers = GetCachedAssets();
    std::erase_if(readers, [name = StripDir(path).Lower(), real = RealPath(path)](const auto& asset) {
        return StripDir(asset->GetPath()).Lower() != name || RealPath(asset->GetPath()) != real;
    });
    return readers;
}

/// The shared assets that were read from that file, if it has changed since.
std::vector<std::shared_ptr<Asset>> FindOutdatedAssets(const WString& path) {
    auto outdated = FindReaders(path);
    const int64_t time = ExactFileTime(path);
    std::erase_if(outdated, [&](const auto& asset) { return time == 0 || time == asset->GetExactFileTime(); });

    // A texture may have its settings in a file beside it, and a model its geometry.
    if (ExtractExt(path).Lower() == "meta")
        for (const auto& texture : FindReaders(StripExt(path))) outdated.push_back(texture);
    for (const auto& asset : GetCachedAssets())
        if (const auto model = Cast<ModelBase>(asset))
            for (FileTimes* files : {&model->sideFiles, &model->lodFiles})
                if (files->Contains(path) && !files->FindChanged().empty()) AddOnce(outdated, asset);

    // Other materials may use the pictures inside a model's file.
    for (const auto& model : std::vector(outdated))
        for (const auto& asset : GetCachedAssets())
            if (const auto material = Cast<Material>(asset); material && UsesPicturesOf(*material, model->GetPath()))
                outdated.push_back(material);
    return outdated;
}

} // namespace

bool Program::ProcessEvent(const Event& event) {
    if (event.source && (event.source == mainsplitter || event.source == subsplitter)) ProcessSplitterEvent(event);

    switch (event.id) {
    case EVENT_WINDOWCLOSE:
        if (event.source == window) EmitEvent(EVENT_QUIT);
        break;
    case EVENT_WINDOWSIZE:
        if (event.source != window) break;
        UpdatePanels();
        RememberPlacement("size", event.size);
        break;
    case EVENT_WINDOWMOVE:
        // The event may name the corner of the client area, but a window is placed by its frame.
        if (event.source == window) RememberPlacement("position", window->GetPosition());
        break;
    case EVENT_COPYDATA: return event.data != OPEN_FOLDER_REQUEST || ProcessOpenFolderRequest(event);
    case EVENT_FILECREATE:
        // After the folder was deleted and made again, the process is still in the deleted one.
        if (project && event.text == project->path) ChangeDir(project->path);
        [[fallthrough]];
    case EVENT_FILECHANGE:
        ConvertChangedFile(event.text);
        ReloadChangedAssets(event.text);
        break;
    case EVENT_FILEDELETE:
        ClearFileIndex();
        if (const auto step = passingMoves.extract(event.text)) FollowMove(event.text, step.mapped());
        break;
    case EVENT_FILERENAME: {
        ClearFileIndex();
        const WString from = event.text.Mid(event.data), to = event.text.Left(event.data);
        const auto step = passingMoves.extract(from);
        if (FileType(to, false) == FILE_NONE) passingMoves[to] = step ? step.mapped() : from;
        FollowMove(from, to);
        ReloadChangedAssets(to); // a save may end by renaming a temporary file
        break;
    }
    }
    return true;
}

void Program::ProcessSplitterEvent(const Event& event) {
    const bool suspends = viewpanel && event.source == mainsplitter;
    if (suspends && event.id == EVENT_SIZEMOVEBEGIN) viewpanel->SetSuspended(true);
    if (event.id == EVENT_WINDOWSIZE || event.id == EVENT_SIZEMOVEEND) UpdatePanels();
    if (suspends && event.id == EVENT_SIZEMOVEEND) viewpanel->SetSuspended(false);
}

void Program::RememberPlacement(const char* name, const iVec2& value) {
    if (window->Maximized() || window->Minimized()) return;
    SettingsGroup("mainWindow")[name] = {{"x", value.x}, {"y", value.y}};
}

bool Program::ProcessOpenFolderRequest(const Event& event) {
    const auto bytes = Cast<Buffer>(event.extra);
    const WString path = bytes ? bytes->PeekWString(0) : WString();
    if (path.empty() || FileType(path, false) != FILE_FOLDER) {
        Print("Error: File path \"" + path + "\" is not a folder.");
        return false;
    }
    if (!CloseAssetEditors()) return false;
    OpenFolder(path);
    return true;
}

bool Program::CloseAssetEditors() {
    return std::ranges::all_of(std::vector(assetEditors), [](const auto& editor) { return editor->CloseFile(); });
}

void Program::ConvertChangedFile(const WString& path) {
    if (!project || !IsInsideDir(path, project->path)) return; // asset editors watch further folders
    if (!ValueOr(Member(settings, "hotReloadAssets"), true)) return;
    for (const auto& converter : project->converters)
        if (converter->IsDue(path) && RunConverter(*converter, path, *project)) return;
}

void Program::ReloadChangedAssets(const WString& path) {
    for (const auto& asset : FindOutdatedAssets(path)) {
        const bool isEdited =
            std::ranges::any_of(assetEditors, [&](const auto& editor) { return editor->Edits(asset); });
        isEdited ? AddOnce(contestedAssets, asset) : ReloadAsset(asset);
    }
    RequestFollowing(); // since documents may have further files, or wait for one that was missing
}

void Program::ReloadAsset(const std::shared_ptr<Asset>& asset) {
    if (Cast<ModelBase>(asset))
        asset->RemoveFromCache(); // since a scene knows its instances by the old meshes. Later loads read the file.
    else
        asset->Reload(LOAD_KEEP_PIXMAPS);
    RepaintWindows(window);
    for (const auto& editor : std::vector(assetEditors)) {
        if (editor->window->GetHidden()) continue;
        editor->RefreshAsset(asset);
        editor->RequestRender();
    }
}

void Program::RequestFollowing() {
    if (!std::exchange(hasChangedFiles, true)) EmitEvent(EVENT_FILESCHANGED);
}

void Program::FollowChanges() {
    if (!std::exchange(hasChangedFiles, false)) return;
    for (const auto& asset : std::exchange(contestedAssets, {})) {
        const auto keepsEdits = [&](const auto& editor) { return !editor->YieldsToFile(asset); };
        if (std::ranges::none_of(std::vector(assetEditors), keepsEdits)) ReloadAsset(asset);
    }
    for (const auto& editor : std::vector(assetEditors)) editor->FollowFiles();
}

void RepaintWindows(const std::shared_ptr<Window>& window) {
    if (!window->GetHidden() && window->GetFramebuffer()) EmitEvent(EVENT_WINDOWPAINT, window);
    for (const auto& kid : std::vector(window->GetKids())) RepaintWindows(kid);
}

} // namespace BrelkEngine::Editor
