#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/CollectErrors.h"
#include "Classes/Core/Json.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Stream.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/PropertyGroup.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureMeta.h"
#include "Classes/Loaders/SaveLosses.h"
#include "Classes/Loaders/WriterSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Editor/AssetEditor/DisplayNames.h"
#include "Editor/FileTypes.h"
#include "Editor/Program.h"
#include "Editor/Project.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {
namespace {

constexpr Orbit MATERIAL_ORBIT = {.center = {}, .rotation = {}, .distance = 1.15f};

/// The only format in which materials are written.
constexpr const char* MATERIAL_EXTENSION = "json";

/// A model from a package has no files of coarser levels beside it.
constexpr int LOAD_WITHOUT_LOD_FILES = 0x80;

const char* GetKindName(const Asset& asset) {
    return dynamic_cast<const ModelBase*>(&asset)  ? "Model"
           : dynamic_cast<const Material*>(&asset) ? "Material"
                                                   : "Texture";
}

/// The first entry of a filter list that names the extension, else the last entry.
int FindFilter(const WString& filters, const WString& extension) {
    const auto entries = filters.Split(";");
    for (int i = 0; i < std::ssize(entries); ++i)
        for (const WString& candidate : entries[i].Mid(entries[i].Find(":") + 1).Split(","))
            if (candidate.Trim().Lower() == extension) return i;
    return int(entries.size()) - 1;
}

/// Has the copy of a picture at `path` sampled as the picture is.
bool SaveSampling(const Texture& picture, const WString& path) {
    const std::string meta = DescribeTextureMeta(picture.GetFlags(), picture.GetFilter());
    const bool isNeeded = !meta.empty() && path != picture.GetPath() && FileType(path + ".meta", false) == FILE_NONE;
    return !isNeeded || SaveFile(path + ".meta", meta);
}

/// Whether an image file such as a PNG can hold all that there is.
bool IsPlainImage(const TextureInfo& info) {
    const auto image = info.GetTexturePixmap();
    return info.GetPixmaps().size() == 1 && (image->format == TEXTURE_RGBA || image->format == TEXTURE_RGB);
}

} // namespace

bool ModelEditor::OpenFile(const WString& path, const std::shared_ptr<Package>& package) {
    const WString extension = ExtractExt(path).Lower();
    const auto is = [&](AssetKind kind) { return GetSupportedExtensions(kind).contains(extension); };
    if (extension.empty() || is(ASSET_TEXTURE)) return OpenTexture(path, package);
    if (is(ASSET_MATERIAL)) return OpenMaterial(path, package);
    return is(ASSET_MODEL) && OpenModel(path, package);
}

bool ModelEditor::OpenModel(const WString& path, const std::shared_ptr<Package>& package) {
    const auto model = std::make_shared<ModelBase>();
    if (!ReadOwn(*model, path, package)) return false;
    BeginDocument(model, path, package);
    ShowAsset();
    FrameModel();
    ShowDocument();
    return true;
}

bool ModelEditor::OpenMaterial(const WString& path, const std::shared_ptr<Package>& package) {
    if (ExtractExt(path).Lower() == "json") {
        const auto stream = package ? package->ReadFile(path) : ReadFile(path);
        if (!stream || !Member(LoadJson(stream), "material").is_object()) return false;
    }
    const auto material = std::make_shared<Material>();
    if (!ReadOwn(*material, path, package)) return false;
    BeginDocument(material, path, package);
    orbit = initialOrbit = MATERIAL_ORBIT;
    ShowAsset();
    ShowDocument();
    return true;
}

bool ModelEditor::OpenTexture(const WString& path, const std::shared_ptr<Package>& package) {
    const auto texture = std::make_shared<Texture>();
    if (!ReadOwn(*texture, path, package)) return false;
    BeginDocument(texture, path, package);
    ShowAsset();
    ShowDocument();
    return true;
}

bool ModelEditor::ReadOwn(Asset& target, const WString& path, const std::shared_ptr<Package>& package) {
    const WString kind = GetKindName(target);
    const uint32_t start = Millisecs();
    const auto packed = package ? package->ReadFile(path) : nullptr;
    target.SetPath(packed ? packed->GetPath() : FindProgramData(path));
    const bool complete = package ? target.ReloadFrom(packed, LOAD_KEEP_PIXMAPS | LOAD_WITHOUT_LOD_FILES)
                                  : target.Reload(LOAD_KEEP_PIXMAPS);
    const auto texture = dynamic_cast<Texture*>(&target);
    if (!complete || (texture && texture->GetPixmaps().empty())) {
        Print("Error: Failed to load " + kind.Lower() + " " + ShownPath(target.GetPath()) + ".");
        target.SetPath({}); // so that its destructor announces nothing
        return false;
    }
    if (texture && packed) {
        packed->Seek(0);
        texture->SetEmbeddedFile(packed->ReadRemaining(), LOAD_UNMANAGED);
    }
    if (const auto* model = dynamic_cast<const ModelBase*>(&target))
        for (const auto& picture : model->GetEmbeddedTextures())
            if (picture) picture->isPrivate = true;
    Print(kind + " loaded in " + FormatTime(Millisecs() - start));
    return true;
}

void ModelEditor::ShowAsset() {
    if (Cast<ModelBase>(asset)) return ShowModel();
    Cast<Material>(asset) ? ShowMaterial() : ShowTexture();
}

void ModelEditor::ShowModel() {
    if (modelInstance) modelInstance->SetHidden(true);
    modelInstance = Cast<ModelBase>(asset)->Instantiate(previewWorld);
    modelTextures.clear();
    textureInfos.clear();
    RebuildHierarchy();
}

void ModelEditor::ShowMaterial() {
    const auto material = Cast<Material>(asset);
    previewSphere->SetMaterial(material);
    previewSphere->SetHidden(false);
    UpdateMaterialProperties(material);
    ShowMenu(materialMenu);
    ShowTextureView(false);
}

void ModelEditor::ShowTexture() {
    textureInfos.clear();
    UpdateTextureProperties(Cast<Texture>(asset));
    ShowMenu(textureMenu);
    ShowTextureView(true);
}

ModelEditor::Document ModelEditor::Document::Locate(const WString& path, const std::shared_ptr<Package>& package) {
    if (package) return {JoinPath(ExtractDir(package->GetPath()), path), package};
    const WString absolute = AbsolutePath(path);
    if (FileType(absolute, false) == FILE_NONE)
        for (const auto& [mounted, inside] : LocateInPackages(absolute))
            if (mounted->FileType(inside) == FILE_FILE) return {absolute, mounted};
    return {absolute, nullptr};
}

bool ModelEditor::Shows(const WString& path, const std::shared_ptr<Package>& package) const {
    return asset && Document::Locate(path, package) == document;
}

WString ModelEditor::GetDiskPath() const {
    return document.package ? document.package->GetPath() : document.path;
}

void ModelEditor::BeginDocument(std::shared_ptr<Asset> opened, const WString& path,
                                const std::shared_ptr<Package>& package) {
    ClearAsset();
    asset = std::move(opened);
    document = Document::Locate(path, package);
    projectFolder = program && program->project ? program->project->path : ExtractDir(document.path);
    namingFolder = CurrentDir();
    WatchFiles(asset);
    baseFiles = watchedFiles;
}

void ModelEditor::ShowDocument() {
    const int kind = GetAssetKind();
    const std::pair<const char*, AssetKind> groups[] = {{"Model Summary", ASSET_MODEL},
                                                        {"Material", ASSET_MATERIAL},
                                                        {"Textures", ASSET_MATERIAL},
                                                        {"Texture", ASSET_TEXTURE}};
    for (const auto& [name, owner] : groups) propertiesGrid->FindGroup(name)->SetHidden(owner != kind);

    ShowTab(0);
    if (tabber->CountItems() > 1) tabber->RemoveItem(1);
    if (kind == ASSET_MODEL) tabber->AddItem("Hierarchy");

    NotePictures();
    UpdateTitle();
    UpdateFileInformation();
    CenterWindow();
    UpdateLayout();
    window->Show();
    window->Activate();
    RenderPreview();
}

bool ModelEditor::CloseFile() {
    if (window->GetHidden()) return true;
    FinishTyping();
    if (IsModified()) {
        const int answer =
            ConfirmOrCancel("Save changes to \"" + StripDir(document.path) + "\" before closing?", "Close File");
        if (answer == 0 || (answer > 0 && !Save())) return false;
    }
    ClearAsset();
    if (const auto parent = window->GetParent(); parent && ActiveWindow() == window) parent->Activate();
    window->Hide();
    viewportWindow->Hide();
    textureView->Hide();
    RenderPreview();
    return true;
}

// Whatever still held the asset would keep it, with its discarded edits, in the cache.
void ModelEditor::ClearAsset() {
    hierarchyTree->SelectNode(nullptr);
    hierarchyTree->GetRoot()->ClearNodes();
    meshGrid->FindGroup("Mesh")->FindProperty("Material")->ClearItems();
    for (const auto& grid : {propertiesGrid, materialGrid}) grid->FindGroup("Textures")->Clear();
    textureSlotBoxes.clear();
    textureSlotLabels.clear();
    textureView->SetPixmap(nullptr);
    previewSphere->SetMaterial(nullptr);
    previewSphere->SetHidden(true);
    SetWireframe(false);

    statistics = {};
    modelTextures.clear();
    textureInfos.clear();
    modelInstance = nullptr;
    asset = nullptr;
    document = {};
    modified = false;
    baseFiles = watchedFiles = usedFiles = {};
    editedAssets.clear();
    pictureNames.clear();
    copiedPictures.clear();
    outsideWatchers.clear();
}

void ModelEditor::SetModified() {
    modified = true;
    UpdateTitle();
    RequestRender();
}

void ModelEditor::UpdateTitle() {
    window->SetText(StripDir(document.path) + (IsModified() ? "*" : ""));
}

int ModelEditor::GetAssetKind() const {
    return modelInstance ? ASSET_MODEL : Cast<Material>(asset) ? ASSET_MATERIAL : ASSET_TEXTURE;
}

WString ModelEditor::BrowseFor(int kind, const std::shared_ptr<Asset>& current) const {
    const WString filters = GetFileTypeDescriptions(kind);
    const bool hasFile = current && !current->GetPath().empty();
    const WString folder = kind == ASSET_MODEL ? CurrentDir() : ExtractDir(document.path);
    return RequestFile("Open File", hasFile ? current->GetPath() : folder + "/", filters,
                       int(filters.Split(";").size()) - 1);
}

bool ModelEditor::Save() {
    if (!asset) return false;
    if (!CanSaveInPlace()) return SaveAs();
    if (!ConfirmLosses(document.path)) return false;
    WString newer; // also what was written during that question
    for (const WString& file : baseFiles.FindChanged())
        newer += (newer.empty() ? "\"" : ", \"") + StripDir(file) + "\"";
    if (!newer.empty() && !ConfirmLoss("Another program has changed " + newer +
                                           " since this file was opened. Do you want to save without those changes?",
                                       "Save File"))
        return false;
    return SaveFile(document.path);
}

bool ModelEditor::CanSaveInPlace() {
    const WString extension = ExtractExt(document.path).Lower();
    if (document.package || !GetSupportedExtensions(GetAssetKind(), true).contains(extension)) return false;
    if (GetAssetKind() == ASSET_MATERIAL) return extension == MATERIAL_EXTENSION;
    const auto texture = Cast<Texture>(asset);
    return !texture || extension == "dds" || !GetTextureInfo(texture).edited || IsPlainImage(GetTextureInfo(texture));
}

bool ModelEditor::SaveAs() {
    if (!asset) return false;
    const WString filters = GetFileTypeDescriptions(GetAssetKind(), true);
    const auto texture = Cast<Texture>(asset);
    const bool needsDDS = texture && GetTextureInfo(texture).edited && !IsPlainImage(GetTextureInfo(texture));
    const WString extension = needsDDS                           ? "dds"
                              : GetAssetKind() == ASSET_MATERIAL ? MATERIAL_EXTENSION
                                                                 : ExtractExt(document.path).Lower();
    const WString path =
        RequestFile("Save File", StripExt(document.path), filters, FindFilter(filters, extension), true);
    return !path.empty() && ConfirmLosses(path) && SaveFile(path);
}

std::vector<std::shared_ptr<Texture>> ModelEditor::ListSavedTextures() const {
    std::vector<std::shared_ptr<Texture>> textures;
    for (const auto& material : statistics.materials)
        for (const auto& texture : material->GetTextures()) AddOnce(textures, texture);
    return textures;
}

std::vector<WString> ModelEditor::FindForeignFiles(const WString& target) const {
    std::vector<WString> files = modelInstance->GetModelBase()->sideFiles.GetPaths();
    for (const auto& texture : ListSavedTextures()) files.push_back(texture->GetPath());

    const bool isInOpenProject = program->project && IsInsideDir(target, program->project->path);
    const WString project = RealPath(isInOpenProject ? program->project->path : projectFolder);
    std::erase_if(files, [&](const WString& file) {
        const WString real = RealPath(AbsolutePath(file));
        return IsUrl(file) || FileType(file, false) != FILE_FILE || IsInsideDir(real, project) ||
               IsInsideDir(real, AppDir()) || ExtractDir(real) == RealPath(ExtractDir(target));
    });
    return files;
}

bool ModelEditor::ConfirmLosses(const WString& path) {
    if (!modelInstance) return true;
    WString question;
    const auto losses = Core::FindSaveLosses(*modelInstance, ExtractExt(path), Shows(path));
    for (size_t i = 0; i < losses.size(); ++i)
        question += (i == 0 ? "This model contains " : i + 1 < losses.size() ? ", " : " and ") + losses[i];
    if (!losses.empty()) question += " that will not be saved. ";

    const auto foreign = FindForeignFiles(path);
    if (!foreign.empty()) question += "These files from outside the project folder will be copied into it:\n\n";
    for (const WString& file : foreign) question += file + "\n";
    if (!foreign.empty()) question += "\n";
    if (!question.empty() && !ConfirmLoss(question + "Do you want to continue?", "Save File")) return false;

    // A model file holds plain images, and only refers to the files of other textures.
    WString names;
    for (const auto& texture : ListSavedTextures()) {
        const auto entry = textureInfos.find(texture);
        if (entry == textureInfos.end() || !entry->second.edited) continue;
        if (!texture->GetPath().empty() || !IsPlainImage(entry->second)) names += "\n" + AssetDisplayName(*texture);
    }
    return names.empty() ||
           ConfirmLoss("The mipmaps and formats of these textures will not be saved, unless the textures "
                       "are converted to DDS first. Do you want to continue?\n" +
                           names,
                       "Save File");
}

bool ModelEditor::SaveFile(const WString& path) {
    if (!asset) return false;
    TakeSaveError();
    bool saved = false;
    std::map<const Texture*, WString> pictures;
    const auto errors =
        Core::CollectErrors([&] { pictures = Core::CollectPictures([&] { saved = WriteAsset(path); }); });
    if (!saved) {
        // In one line, since the console counts several and shows none.
        WString reason = TakeSaveError();
        if (reason.empty())
            for (const WString& error : errors) reason += (reason.empty() ? "" : " ") + error;
        Print("Error: Failed to save file \"" + path + "\"" + (reason.empty() ? reason : ": " + reason));
        return false;
    }
    for (const WString& error : errors) Print("Error: " + error);

    if (!Shows(path)) AdoptPath(AbsolutePath(path));
    AdoptPictures(pictures);
    modified = false;
    NoteSavedFiles();
    UpdateTitle();
    UpdateFileInformation();
    return true;
}

bool ModelEditor::WriteAsset(const WString& path) {
    if (const auto texture = Cast<Texture>(asset)) return WriteTexture(texture, path);
    if (!modelInstance) return asset->Save(path);
    for (const auto& [texture, info] : textureInfos)
        if (info.edited && texture->GetPath().empty() && IsPlainImage(info)) texture->SetPixmaps(info.GetPixmaps());
    return modelInstance->Save(path);
}

bool ModelEditor::WriteTexture(const std::shared_ptr<Texture>& texture, const WString& path) {
    // What was not edited keeps its bytes, since a JPEG file loses a little each time that it is encoded.
    const WString& source = texture->GetPath();
    std::shared_ptr<Buffer> file;
    if (!GetTextureInfo(texture).edited && baseFiles.FindChanged().empty() &&
        ExtractExt(source).Lower() == ExtractExt(path).Lower())
        file = texture->GetEmbeddedFile() ? texture->GetEmbeddedFile() : LoadBuffer(source, LOAD_QUIET);
    const bool saved =
        file ? BrelkEngine::SaveFile(path, file->Data(), file->GetSize()) : GetTextureInfo(texture).Save(path);
    return saved && SaveSampling(*texture, path);
}

void ModelEditor::AdoptPath(const WString& path) {
    document = {path, nullptr};
    namingFolder = CurrentDir();
    if (const auto texture = Cast<Texture>(asset)) {
        // The file may hold less, such as fewer mipmaps.
        const auto saved = std::make_shared<Texture>();
        if (!ReadOwn(*saved, path)) return;
        asset = saved;
        ShowTexture();
        return;
    }
    if (const auto model = Cast<ModelBase>(asset)) {
        model->FollowMove(model->GetPath(), path);
        model->lodFiles = {}; // which stay with the original
        model->lodFiles.Note(GetLodFile(path, 1));
        model->loadedLods = 0;
        TakeMaterials();
    }
    asset->SetPath(path);
}

void ModelEditor::AdoptPictures(const std::map<const Texture*, WString>& saved) {
    bool isMoved = false;
    for (const auto& material : statistics.materials) {
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            const auto picture = saved.find(material->GetTexture(slot).get());
            if (picture == saved.end() || !material->GetMissingTexture(slot).empty()) continue;
            if (picture->first->GetPath() == picture->second) continue;
            const auto texture = LoadTexture(picture->second, LOAD_KEEP_PIXMAPS);
            if (!texture) continue;
            material->SetTexture(texture, slot);
            isMoved = true;
        }
    }
    if (isMoved) ShowOtherTextures();
}

} // namespace BrelkEngine::Editor
