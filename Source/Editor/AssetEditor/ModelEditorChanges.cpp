#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/CollectErrors.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Editor/Program.h"
#include "Editor/Project.h"

// What other programs do to the document's files while it is open.

namespace BrelkEngine::Editor {
namespace {

std::vector<const Material*> ListMaterials(const Asset& asset) {
    if (const auto* material = dynamic_cast<const Material*>(&asset)) return {material};
    std::vector<const Material*> materials;
    if (const auto* model = dynamic_cast<const ModelBase*>(&asset))
        for (const auto& material : model->materials) materials.push_back(material.get());
    return materials;
}

std::shared_ptr<Asset> CreateSameKind(const Asset& asset) {
    if (dynamic_cast<const ModelBase*>(&asset)) return std::make_shared<ModelBase>();
    if (dynamic_cast<const Material*>(&asset)) return std::make_shared<Material>();
    return std::make_shared<Texture>();
}

/// What a save writes beside a model: the geometry of a glTF file or the materials of an OBJ file. Empty if nothing.
WString FindSavedPart(const WString& path) {
    const WString kind = ExtractExt(path).Lower();
    if (kind != "gltf" && kind != "obj") return {};
    const Companions companions(path);
    const WString part = companions.GetPath(companions.ChoosePart(kind == "gltf" ? "bin" : "mtl"));
    return FileType(part, false) == FILE_FILE ? part : WString();
}

bool ConfirmReload(const WString& path) {
    return Confirm("\"" + StripDir(path) +
                       "\" was changed by another program. Do you want to load it again and lose your changes?",
                   "File Changed");
}

} // namespace

void ModelEditor::FollowFiles() {
    if (!asset || watchedFiles.FindChanged().empty()) return;
    const auto shown = asset, again = CreateSameKind(*asset);
    bool complete = false;
    const auto errors = Core::CollectErrors([&] { complete = ReadOwn(*again, document.path); });
    WatchFiles(*again);
    if (!complete) return Print("Warning: \"" + StripDir(document.path) + "\" has changed, and cannot be read so far.");
    for (const WString& error : errors) Print("Warning: " + error); // a texture may follow

    FinishTyping();
    if ((modified && !ConfirmReload(document.path)) || asset != shown) return;
    asset = again;
    baseFiles = ListFiles(*asset);
    modified = false;
    const bool isTurned = orbit != initialOrbit;
    const Orbit view = orbit;
    ShowAsset();
    if (modelInstance) FrameModel(); // which may have another size now
    if (isTurned) orbit = view;
    UpdateTitle();
    UpdateFileInformation();
}

bool ModelEditor::YieldsToFile(const std::shared_ptr<Asset>& changed) {
    if (std::ranges::count(statistics.materials, changed) == 0) return true;
    FinishTyping();
    return !modified || ConfirmReload(changed->GetPath());
}

void ModelEditor::RefreshAsset(const std::shared_ptr<Asset>& changed) {
    const auto texture = Cast<Texture>(changed);
    const auto images = textureInfos.find(texture);
    const bool isEdited = images != textureInfos.end() && images->second.edited;

    // A file that is damaged, or only half written, leaves the last good images.
    if (texture && !texture->GetPixmaps().empty() && (!isEdited || ConfirmReload(texture->GetPath())))
        textureInfos.erase(texture);
    if (changed == GetSelectedObject()) ShowSelection(hierarchyTree->GetSelectedNode());
}

void ModelEditor::FollowMove(const WString& from, const WString& to) {
    if (!asset) return;

    // What this window loaded for itself alone is not in the cache.
    std::vector<std::shared_ptr<Asset>> own(statistics.materials.begin(), statistics.materials.end());
    own.push_back(asset);
    for (const auto& used : own)
        if (const auto path = BrelkEngine::FollowMove(used->GetPath(), from, to)) used->SetPath(*path);
    baseFiles.FollowMove(from, to);
    watchedFiles.FollowMove(from, to);

    auto path = BrelkEngine::FollowMove(document.path, from, to);
    if (const auto& package = document.package) {
        const auto earlier = BrelkEngine::FollowMove(package->GetPath(), to, from);
        if (earlier)
            path = BrelkEngine::FollowMove(document.path, ExtractDir(*earlier), ExtractDir(package->GetPath()));
    }
    if (!path) return;
    document.path = *path;
    UpdateTitle();
    UpdateFileInformation();
}

void ModelEditor::NoteSavedFiles() {
    if (const auto model = Cast<ModelBase>(asset)) {
        model->sideFiles = {};
        model->sideFiles.Note(StripExt(document.path) + ".phy"); // which a reload looks for
        if (const WString part = FindSavedPart(document.path); !part.empty()) model->sideFiles.Note(part);
    }
    baseFiles = ListFiles(*asset);
    baseFiles.Note(document.path);
    WatchFiles(*asset);
    watchedFiles.Note(document.path);
}

FileTimes ModelEditor::ListFiles(const Asset& read) const {
    const auto* model = dynamic_cast<const ModelBase*>(&read);
    FileTimes list = model ? model->sideFiles : FileTimes();
    list.Note(document.path, read.GetExactFileTime());
    return list;
}

void ModelEditor::WatchFiles(const Asset& read) {
    watchedFiles = ListFiles(read);
    if (dynamic_cast<const Texture*>(&read))
        watchedFiles.Note(document.path + ".meta"); // which only some textures have
    for (const Material* material : ListMaterials(read)) {
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            if (const WString missing = material->GetMissingTexture(slot); !missing.empty()) watchedFiles.Note(missing);
            const auto& texture = material->GetTexture(slot);
            const WString model = texture ? texture->GetEmbeddingFile() : WString();
            if (!model.empty() && !watchedFiles.Contains(model)) watchedFiles.Note(model);
        }
    }
    WatchFolders(read);
}

void ModelEditor::WatchFolders(const Asset& read) {
    std::vector<WString> paths = watchedFiles.GetPaths();
    for (const Material* material : ListMaterials(read))
        for (const auto& texture : material->GetTextures())
            if (texture && !texture->GetPath().empty()) paths.push_back(texture->GetPath());

    const WString project = program && program->project ? RealPath(program->project->path) : WString();
    const auto previous = std::exchange(outsideWatchers, {});
    for (const WString& path : paths) {
        const WString folder = ExtractDir(RealPath(path));
        const bool isWatched = outsideWatchers.contains(folder) || (!project.empty() && IsInsideDir(folder, project));
        if (isWatched || IsUrl(path)) continue;
        const auto known = previous.find(folder);
        outsideWatchers[folder] = known == previous.end() ? CreateFileSystemWatcher(folder, false) : known->second;
    }
}

} // namespace BrelkEngine::Editor
