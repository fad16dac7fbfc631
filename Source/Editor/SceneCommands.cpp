#include "Editor/SceneCommands.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Plugin.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/Scene.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/FileTypes.h"
#include "Editor/Panels/SceneObject.h"
#include "Editor/Program.h"
#include "Editor/Project.h"

namespace BrelkEngine::Editor {
namespace {

constexpr const char* GLTF_FILTER = "glTF (*.gltf):gltf;glTF Binary (*.glb):glb";

/// A folder of the open project; the user's documents without one.
WString StartFolder(const Program& editor, const WString& subfolder) {
    return (editor.project ? CleanPath(editor.project->path + "/" + subfolder) : GetPath(PATH_DOCUMENTS)) + "/";
}

/// An empty path, from a cancelled dialog, does nothing. The loaders report their own failures.
void AddFileToScene(Program& editor, const WString& path) {
    if (path.empty()) return;
    const uint32_t startTime = Millisecs();
    if (ExtractExt(path).Lower() == "json") {
        const auto loaded = editor.LoadScene(path);
        if (!loaded) return;
        if (!Member(loaded->GetDocument(), "scene").is_object())
            return Print("Error: " + ShownPath(path) + " holds no scene.");
        editor.scene->Absorb(*loaded);
    } else {
        const auto model = LoadModel(editor.world, path);
        if (!model) return;
        CreateSceneObject(model);
        editor.scene->entities.push_back(model);

        // Without views of the scene, the model shows in a window of its own.
        if (!editor.viewpanel) editor.assetbrowser->OpenAssetEditor(path, nullptr);
    }
    Print("File loaded in " + FormatTime(Millisecs() - startTime));
    editor.InvalidateViews();
}

/// What is opened is a change only where it joins something else.
void OpenFile(Program& editor, const WString& path) {
    const bool isFirst = editor.HashScene() == 0;
    AddFileToScene(editor, path);
    if (isFirst) editor.savedScene = editor.HashScene();
}

} // namespace

void OpenModelOrScene(Program& editor) {
    std::vector<FileFormat> formats{{"json", "Brelk Engine Scene (*.json)"}, {"gltf,glb", "glTF File (*.gltf, *.glb)"}};
    std::set<WString> extensions{"json", "gltf", "glb"};
    for (const auto& plugin : GetPlugins())
        for (const FileFormat& format : GetPluginFormats(*plugin, "loadModelExtensions")) {
            if (format.description.empty()) continue;
            formats.push_back(format);
            extensions.insert(format.extension);
        }
    const WString filter = MakeFileFilter(formats, extensions);
    OpenFile(editor, RequestFile("Open File", StartFolder(editor, ""), filter, int(formats.size())));
}

void OpenScene(Program& editor) {
    const WString folder = StartFolder(editor, Project::SCENE_FOLDER);
    OpenFile(editor, RequestFile("Open Scene", folder, "JSON Scene (*.json):json"));
}

void ImportModel(Program& editor) {
    AddFileToScene(editor, RequestFile("Import", StartFolder(editor, Project::SCENE_FOLDER), GLTF_FILTER));
}

bool SaveScene(Program& editor) {
    const WString folder = StartFolder(editor, Project::SCENE_FOLDER);
    const WString path = RequestFile("Save File", folder, "Scene (*.json):json", 0, true);
    if (path.empty()) return false;
    if (editor.SaveScene(path)) return true;
    const WString message = "Failed to save file \"" + path + "\"";
    Print(message);
    Notify(message, "Error", true);
    return false;
}

bool OfferToSaveScene(Program& editor) {
    if (!editor.IsSceneModified()) return true;
    const int answer = ConfirmOrCancel("Save changes to the scene before closing it?", "Close Scene");
    return answer < 0 || (answer > 0 && SaveScene(editor));
}

void ExportScene(Program& editor) {
    const WString path = RequestFile("Export", StartFolder(editor, Project::SCENE_FOLDER), GLTF_FILTER, 0, true);
    if (!path.empty()) Print("Warning: Scenes cannot be exported, so \"" + path + "\" was not written");
}

} // namespace BrelkEngine::Editor
