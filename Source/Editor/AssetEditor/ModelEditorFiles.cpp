#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/CollectErrors.h"
#include "Classes/Core/Json.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/PropertyGroup.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Loaders/SaveLosses.h"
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

void PrintLoadTime(const char* kind, uint32_t start) {
    Print(String(kind) + " loaded in " + FormatTime(Millisecs() - start));
}

std::shared_ptr<Texture> LoadTextureWithImages(const WString& path) {
    const auto cached = FindCachedAsset(path);
    if (const auto texture = Cast<Texture>(cached); texture && !texture->GetPixmaps().empty()) return texture;
    return LoadTexture(path, LOAD_KEEP_PIXMAPS | (cached ? LOAD_UNMANAGED : 0));
}

/// The first entry of a filter list that names the extension, else the last entry.
int FindFilter(const WString& filters, const WString& extension) {
    const auto entries = filters.Split(";");
    for (int i = 0; i < std::ssize(entries); ++i)
        for (const WString& candidate : entries[i].Mid(entries[i].Find(":") + 1).Split(","))
            if (candidate.Trim().Lower() == extension) return i;
    return int(entries.size()) - 1;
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
    const uint32_t start = Millisecs();
    // A model that somebody else loaded may lack the images that saving it needs.
    const auto model =
        package ? LoadModel(previewWorld, package->ReadFile(path), LOAD_KEEP_PIXMAPS | LOAD_WITHOUT_LOD_FILES)
                : LoadModel(previewWorld, path, LOAD_KEEP_PIXMAPS | (FindCachedAsset(path) ? LOAD_UNMANAGED : 0));
    if (!model) return false;
    PrintLoadTime("Model", start);

    BeginDocument(model->GetModelBase(), path, package);
    modelInstance = model;
    FrameModel();
    RebuildHierarchy();
    ShowDocument();
    return true;
}

bool ModelEditor::OpenMaterial(const WString& path, const std::shared_ptr<Package>& package) {
    if (ExtractExt(path).Lower() == "json") {
        const auto stream = package ? package->ReadFile(path) : ReadFile(path);
        if (!stream || !Member(LoadJson(stream), "material").is_object()) return false;
    }
    const uint32_t start = Millisecs();
    // A material of its own, since edits must not show in a model that uses the file until they are saved.
    constexpr int flags = LOAD_KEEP_PIXMAPS | LOAD_UNMANAGED;
    const auto material = package ? LoadMaterial(package->ReadFile(path), flags) : LoadMaterial(path, flags);
    if (!material) return false;
    PrintLoadTime("Material", start);

    BeginDocument(material, path, package);
    orbit = initialOrbit = MATERIAL_ORBIT;
    previewSphere->SetMaterial(material);
    previewSphere->SetHidden(false);
    UpdateMaterialProperties(material);
    ShowMenu(materialMenu);
    ShowTextureView(false);
    ShowDocument();
    return true;
}

bool ModelEditor::OpenTexture(const WString& path, const std::shared_ptr<Package>& package) {
    const uint32_t start = Millisecs();
    const auto texture =
        package ? LoadTexture(package->ReadFile(path), LOAD_KEEP_PIXMAPS) : LoadTextureWithImages(path);
    if (!texture || texture->GetPixmaps().empty()) return false;
    PrintLoadTime("Texture", start);

    BeginDocument(texture, path, package);
    UpdateTextureProperties(texture);
    ShowMenu(textureMenu);
    ShowTextureView(true);
    ShowDocument();
    return true;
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
    knownTime = ExactFileTime(document.path);
    projectFolder = program && program->project ? program->project->path : ExtractDir(document.path);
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

    UpdateTitle();
    UpdateFileInformation();
    CenterWindow();
    UpdateLayout();
    window->Show();
    window->Activate();
    RenderPreview();
}

bool ModelEditor::YieldsToFile(const std::shared_ptr<Asset>& changed) {
    const bool isDocument = changed == asset;
    if (!isDocument && std::ranges::count(statistics.materials, changed) == 0) return true;
    const int64_t time = ExactFileTime(document.path);
    if (isDocument && std::exchange(knownTime, time) == time) return false;
    FinishTyping();
    if (modified &&
        !Confirm("\"" + StripDir(changed->GetPath()) +
                     "\" was changed by another program. Do you want to load it again and lose your changes?",
                 "File Changed"))
        return false;
    if (isDocument) modified = false;
    UpdateTitle();
    return true;
}

void ModelEditor::FollowMove(const WString& from, const WString& to) {
    if (!asset) return;

    // What this window loaded for itself alone is not in the cache.
    std::vector<std::shared_ptr<Asset>> own = {asset};
    for (const auto& material : statistics.materials) own.push_back(material);
    for (const auto& texture : statistics.textures) own.push_back(texture);
    if (const auto material = Cast<Material>(asset))
        for (const auto& texture : material->GetTextures()) own.push_back(texture);
    for (const auto& used : own)
        if (const auto path = used ? BrelkEngine::FollowMove(used->GetPath(), from, to) : std::nullopt)
            used->SetPath(*path);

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

void ModelEditor::RefreshAsset() {
    if (!asset) return;
    if (const auto texture = Cast<Texture>(asset)) {
        // A file that is damaged, or only half written, leaves the last good images.
        if (!texture->GetPixmaps().empty()) textureInfos.clear();
        UpdateTextureProperties(texture);
    } else if (const auto material = Cast<Material>(asset)) {
        UpdateMaterialProperties(material);
    } else if (auto instance = Cast<ModelBase>(asset)->Instantiate(previewWorld)) {
        modelInstance->SetHidden(true);
        modelInstance = std::move(instance);
        modelTextures.clear();
        textureInfos.clear();
        RebuildHierarchy();
    }
    UpdateFileInformation();
    RequestRender();
}

bool ModelEditor::CloseFile() {
    if (window->GetHidden()) return true;
    FinishTyping();
    if (modified) {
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
    knownTime = 0;
}

void ModelEditor::SetModified() {
    modified = true;
    UpdateTitle();
    RequestRender();
}

void ModelEditor::UpdateTitle() {
    window->SetText(StripDir(document.path) + (modified ? "*" : ""));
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
    const int64_t time = ExactFileTime(document.path);
    if (time != 0 && time != knownTime &&
        !Confirm("\"" + StripDir(document.path) +
                     "\" was changed by another program since it was opened. Do you want to replace it?",
                 "Save File"))
        return false;
    return ConfirmLosses(document.path) && SaveFile(document.path);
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

std::vector<WString> ModelEditor::FindForeignFiles(const WString& target) const {
    std::vector<WString> files = modelInstance->GetModelBase()->geometryFiles;
    for (const auto& texture : statistics.textures) files.push_back(texture->GetPath());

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
    const auto losses = Core::FindSaveLosses(*modelInstance, ExtractExt(path));
    for (size_t i = 0; i < losses.size(); ++i)
        question += (i == 0 ? "This model contains " : i + 1 < losses.size() ? ", " : " and ") + losses[i];
    if (!losses.empty()) question += " that will not be saved. ";

    const auto foreign = FindForeignFiles(path);
    if (!foreign.empty()) question += "These files from outside the project folder will be copied into it:\n\n";
    for (const WString& file : foreign) question += file + "\n";
    if (!foreign.empty()) question += "\n";
    if (!question.empty() && !Confirm(question + "Do you want to continue?", "Save File")) return false;

    // A model file holds plain images, and only refers to the files of other textures.
    WString names;
    for (const auto& texture : statistics.textures) {
        const auto entry = textureInfos.find(texture);
        if (entry == textureInfos.end() || !entry->second.edited) continue;
        if (!texture->GetPath().empty() || !IsPlainImage(entry->second)) names += "\n" + AssetDisplayName(*texture);
    }
    return names.empty() || Confirm("The mipmaps and formats of these textures will not be saved, unless the textures "
                                    "are converted to DDS first. Do you want to continue?\n" +
                                        names,
                                    "Save File");
}

bool ModelEditor::SaveFile(const WString& path) {
    if (!asset) return false;
    TakeSaveError();
    bool saved = false;
    const auto errors = Core::CollectErrors([&] { saved = WriteAsset(path); });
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
    modified = false;
    knownTime = ExactFileTime(path);
    UpdateTitle();
    UpdateFileInformation();
    return true;
}

bool ModelEditor::WriteAsset(const WString& path) {
    if (const auto texture = Cast<Texture>(asset)) return GetTextureInfo(texture).Save(path);
    if (!modelInstance) return asset->Save(path);
    for (const auto& [texture, info] : textureInfos)
        if (info.edited && texture->GetPath().empty() && IsPlainImage(info)) texture->SetPixmaps(info.GetPixmaps());
    return modelInstance->Save(path);
}

void ModelEditor::AdoptPath(const WString& path) {
    document = {path, nullptr};
    if (const auto texture = Cast<Texture>(asset)) {
        // Materials may be using the old texture, which has to go on naming its own file.
        const auto saved = LoadTexture(path, LOAD_KEEP_PIXMAPS | (FindCachedAsset(path) ? LOAD_UNMANAGED : 0));
        if (!saved) return;
        textureInfos.clear();
        asset = saved;
        UpdateTextureProperties(saved);
    } else {
        asset->RemoveFromCache();
        asset->SetPath(path);
        if (modelInstance && !FindCachedAsset(path)) asset->AddToCache();
    }
}

} // namespace BrelkEngine::Editor
