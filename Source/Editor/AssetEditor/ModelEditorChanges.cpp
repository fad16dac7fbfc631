#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/CollectErrors.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/CurrentDirGuard.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Editor/Program.h"
#include "Editor/Project.h"

#include <nlohmann/json.hpp>

// What other programs do to the document's files while it is open.

namespace BrelkEngine::Editor {
namespace {

std::vector<std::shared_ptr<Material>> ListMaterials(const std::shared_ptr<Asset>& asset) {
    if (const auto material = Cast<Material>(asset)) return {material};
    const auto model = Cast<ModelBase>(asset);
    return model ? model->materials : std::vector<std::shared_ptr<Material>>();
}

std::shared_ptr<Asset> CreateSameKind(const Asset& asset) {
    if (dynamic_cast<const ModelBase*>(&asset)) return std::make_shared<ModelBase>();
    if (dynamic_cast<const Material*>(&asset)) return std::make_shared<Material>();
    return std::make_shared<Texture>();
}

/// The file that holds a picture: its own, or the model around it.
WString FindPictureFile(const Texture& picture) {
    return picture.GetEmbeddedFile() ? picture.GetEmbeddingFile() : picture.GetPath();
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
    return ConfirmLoss("\"" + StripDir(path) +
                           "\" was changed by another program. Do you want to load it again and lose your changes?",
                       "File Changed");
}

/// The places where a file may lie that a document names, and that of the model for a picture inside one.
std::vector<WString> ListPlaces(const WString& reference, const WString& documentPath) {
    std::vector<WString> places = {reference};
    if (const size_t mark = reference.rfind(u'#'); mark != WString::npos) places.push_back(reference.Left(int(mark)));
    if (!IsAbsolutePath(reference))
        for (const WString& place : std::vector(places)) places.push_back(JoinPath(ExtractDir(documentPath), place));
    return places;
}

} // namespace

WString ModelEditor::GetNamingFolder() const {
    const WString current = CurrentDir();
    return IsInsideDir(document.path, current) ? current : namingFolder;
}

void ModelEditor::FollowFiles() {
    if (!asset) return;
    const bool isOwn = !watchedFiles.FindChanged().empty(), usesOthers = !usedFiles.FindChanged().empty();

    // Edits have nothing to do with the files of pictures. Without any, reading all again shows what the file means,
    // also where other pictures have taken the places of moved ones.
    const bool isEdited = IsModified() || IsTyping();
    if (isOwn || (!isEdited && (usesOthers || !ListFormerPlaces().empty())))
        ReadAgain();
    else if (usesOthers)
        ReadUsedFiles();
}

void ModelEditor::ReadUsedFiles() {
    usedFiles = {};
    WatchUsedFiles(asset);
    for (const auto& material : ListMaterials(asset)) FindPictures(*material);
    WatchUsedFiles(asset);
    ShowOtherTextures();
    RequestRender();
}

void ModelEditor::ReadAgain() {
    const auto shown = asset, again = CreateSameKind(*asset);
    const auto keepShown = [this, used = usedFiles] {
        usedFiles = used;
        usedFiles.FindChanged().empty() ? WatchFolders() : ReadUsedFiles();
    };
    bool complete = false;
    const auto errors = Core::CollectErrors([&] {
        const CurrentDirGuard guard(GetNamingFolder());
        complete = ReadOwn(*again, document.path);
    });
    WatchFiles(again);
    if (!complete) {
        Print("Warning: \"" + StripDir(document.path) + "\" has changed, and cannot be read so far.");
        return keepShown();
    }
    for (const WString& error : errors) Print("Warning: " + error); // a texture may follow

    FinishTyping();
    const bool yields = !modified || ConfirmReload(document.path);
    if (asset != shown) return;
    if (!yields) {
        watchedFiles.Refresh(); // they may have changed once more
        return keepShown();
    }
    asset = again;
    baseFiles = watchedFiles;
    modified = false;
    editedAssets.clear();
    copiedPictures.clear();
    WatchFolders();
    const bool isTurned = orbit != initialOrbit;
    const Orbit view = orbit;
    ShowAsset();
    if (modelInstance) FrameModel(); // which may have another size now
    if (isTurned) orbit = view;
    NotePictures();
    UpdateTitle();
    UpdateFileInformation();
}

void ModelEditor::FindPictures(Material& material) {
    const CurrentDirGuard guard(GetNamingFolder());
    for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
        const auto& texture = material.GetTexture(slot);
        WString reference = material.GetMissingTexture(slot);
        if (reference.empty() && texture && texture->GetEmbeddingFile() != asset->GetPath())
            reference = texture->embeddedPath;
        if (reference.empty()) continue;

        const auto reader = std::make_shared<Material>();
        reader->Load(Json{{"texture" + std::to_string(slot), WStringToJson(reference)}}, LOAD_QUIET | LOAD_KEEP_PIXMAPS,
                     document.path);
        if (reader->GetTexture(slot) && reader->GetMissingTexture(slot).empty())
            material.SetTexture(reader->GetTexture(slot), slot);
    }
}

void ModelEditor::NotePictures() {
    pictureNames.clear();
    if (document.package) return;

    // Models name pictures from their own folder. Materials may also do so from the project.
    const WString home = ExtractDir(document.path);
    const Json file = Cast<Material>(asset) ? LoadJson(document.path) : Json();
    for (const auto& material : modelInstance ? statistics.materials : ListMaterials(asset)) {
        if (FindCachedAsset(material->GetPath()) == material) continue; // whose own file names them
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            const auto& texture = material->GetTexture(slot);
            if (!texture || (modelInstance && texture->GetEmbeddedFile())) continue;
            const WString place = FindPictureFile(*texture);
            if (place.empty() || !material->GetMissingTexture(slot).empty()) continue;
            const Json& written = Member(Member(file, "material"), "texture" + std::to_string(slot));
            const WString name = written.is_string() ? JsonToWString(written) : StripDir(place);
            const bool isBeside = modelInstance || AbsolutePath(JoinPath(home, name)).StartsWith(place);
            pictureNames[texture] = isBeside ? Core::NameBeside(document.path, place) : place;
        }
    }
    for (const auto& copied : copiedPictures) pictureNames.erase(copied);
}

std::vector<WString> ModelEditor::ListFormerPlaces() const {
    std::vector<WString> places;
    for (const auto& [picture, name] : pictureNames) {
        const WString place = IsAbsolutePath(name) ? name : AbsolutePath(JoinPath(ExtractDir(document.path), name));
        if (place != FindPictureFile(*picture)) places.push_back(place);
    }
    return places;
}

bool ModelEditor::IsModified() const {
    const auto isEmpty = [](const WString& place) { return FileType(place, false) == FILE_NONE; };
    return modified || std::ranges::any_of(ListFormerPlaces(), isEmpty);
}

void ModelEditor::NoteEdit(const std::shared_ptr<Asset>& edited) {
    if (edited->GetPath().empty() || FindCachedAsset(edited->GetPath()) != edited) return;
    const auto [entry, isNew] = editedAssets.try_emplace(edited);
    if (!isNew) return;
    entry->second.Note(edited->GetPath(), edited->GetExactFileTime());
    if (Cast<Texture>(edited)) entry->second.Note(edited->GetPath() + ".meta");
    entry->second.RememberContents();
}

bool ModelEditor::Edits(const std::shared_ptr<Asset>& shared) const {
    return editedAssets.contains(shared) || (shared == GetSelectedObject() && IsTyping());
}

bool ModelEditor::YieldsToFile(const std::shared_ptr<Asset>& changed) {
    if (changed == GetSelectedObject()) FinishTyping();
    const auto edit = editedAssets.find(changed);
    if (edit == editedAssets.end()) return true;

    const auto material = Cast<Material>(changed);
    if (edit->second.FindChanged().empty()) { // but for the model that holds a picture of it
        if (material) FindPictures(*material);
        return false;
    }
    if (!ConfirmReload(changed->GetPath())) {
        if (editedAssets.contains(changed)) editedAssets[changed].Refresh();
        return !material; // the edited images of a texture are kept apart from it
    }
    editedAssets.erase(changed);
    return true;
}

void ModelEditor::RefreshAsset(const std::shared_ptr<Asset>& changed) {
    const auto texture = Cast<Texture>(changed);

    // A file that is damaged, or only half written, leaves the last good images.
    if (texture && !texture->GetPixmaps().empty() && !editedAssets.contains(texture)) textureInfos.erase(texture);
    if (changed == GetSelectedObject()) ShowSelection(hierarchyTree->GetSelectedNode());

    if (std::ranges::count(copiedPictures, texture) > 0) SetModified(); // the document's file has the old one
}

void ModelEditor::FollowMove(const WString& from, const WString& to) {
    if (!asset) return;

    // What this window loaded for itself alone is not in the cache.
    std::vector<std::shared_ptr<Asset>> own(statistics.materials.begin(), statistics.materials.end());
    own.push_back(asset);
    for (const auto& used : own) used->FollowMove(from, to);
    for (FileTimes* files : {&baseFiles, &watchedFiles, &usedFiles}) files->FollowMove(from, to);
    for (auto& [edited, file] : editedAssets) file.FollowMove(from, to);
    if (const auto moved = BrelkEngine::FollowMove(namingFolder, from, to)) namingFolder = *moved;

    auto path = BrelkEngine::FollowMove(document.path, from, to);
    if (const auto& package = document.package) {
        const auto earlier = BrelkEngine::FollowMove(package->GetPath(), to, from);
        if (earlier)
            path = BrelkEngine::FollowMove(document.path, ExtractDir(*earlier), ExtractDir(package->GetPath()));
    }
    if (path) document.path = *path;
    UpdateTitle();
    if (path) UpdateFileInformation();
}

void ModelEditor::NoteSavedFiles() {
    if (const auto model = Cast<ModelBase>(asset)) {
        model->sideFiles = {};
        model->sideFiles.Note(StripExt(document.path) + ".phy"); // which a reload looks for
        if (const WString part = FindSavedPart(document.path); !part.empty()) model->sideFiles.Note(part);
    }
    watchedFiles = ListFiles(*asset);
    watchedFiles.Note(document.path);
    watchedFiles.RememberContents();
    baseFiles = watchedFiles;
    copiedPictures = ExtractExt(document.path).Lower() == "glb" ? statistics.textures : decltype(copiedPictures)();
    std::erase_if(editedAssets,
                  [](const auto& edit) { return !Cast<Texture>(edit.first); }); // whose images are not saved
    NotePictures();
    WatchUsedFiles(asset);
}

FileTimes ModelEditor::ListFiles(const Asset& read) const {
    const auto* model = dynamic_cast<const ModelBase*>(&read);
    FileTimes list = model ? model->sideFiles : FileTimes();
    if (model) list.Add(model->lodFiles);
    list.Note(document.path, read.GetExactFileTime());
    return list;
}

void ModelEditor::WatchFiles(const std::shared_ptr<Asset>& read) {
    watchedFiles = ListFiles(*read);
    watchedFiles.RememberContents();
    usedFiles = {};
    WatchUsedFiles(read);
}

void ModelEditor::WatchUsedFiles(const std::shared_ptr<Asset>& read) {
    const CurrentDirGuard guard(GetNamingFolder());
    const auto watch = [this](const WString& path) {
        if (usedFiles.Contains(path)) return; // and may have changed since it was read
        const auto lender = Cast<ModelBase>(FindCachedAsset(path));
        lender ? usedFiles.Note(path, lender->GetExactFileTime()) : usedFiles.Note(path);
    };
    if (Cast<Texture>(read)) watch(document.path + ".meta"); // which only some textures have
    for (const auto& material : ListMaterials(read)) {
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            if (const WString missing = material->GetMissingTexture(slot); !missing.empty())
                for (const WString& place : ListPlaces(missing, document.path)) watch(place);
            const auto& texture = material->GetTexture(slot);
            const WString model = texture ? texture->GetEmbeddingFile() : WString();
            if (!model.empty() && model != read->GetPath()) watch(model);
        }
    }
    WatchFolders();
}

void ModelEditor::WatchFolders() {
    if (!asset) return;
    std::vector<WString> paths = watchedFiles.GetPaths();
    for (const WString& path : usedFiles.GetPaths()) paths.push_back(path);
    for (const auto& material : ListMaterials(asset))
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
