#include "Classes/Models/ModelBase.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Loader.h"
#include "Classes/Files/Stream.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Physics/Collider.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

namespace {

/// Marks the load of a level-of-detail sibling, which has no siblings of its own.
constexpr int LOAD_LOD_SIBLING = 0x80;
constexpr int MAX_LOD_SIBLINGS = 3;

void PrintPath(const char* text, const WString& path) {
    Print(WString(text) + " " + ShownPath(path));
}

/// Loaders may change into the model's folder to find its textures.
class CurrentDirGuard {
public:
    ~CurrentDirGuard() {
        if (CurrentDir() != saved) ChangeDir(saved);
    }

private:
    WString saved = CurrentDir();
};

void AdoptTree(const std::shared_ptr<Model>& model, std::vector<std::shared_ptr<Model>>& parts) {
    model->isAssetRoot = parts.empty();
    model->isPartOfAsset = !parts.empty();
    model->partNumber = static_cast<int>(parts.size());
    parts.push_back(model);
    for (const auto& kid : model->GetKids())
        if (const auto part = Cast<Model>(kid)) AdoptTree(part, parts);
    model->FitClips();
    model->UpdateBounds();
}

/// Runs `load` on a new asset; null when it fails.
template <class Load>
std::shared_ptr<ModelBase> LoadAsset(const WString& path, int flags, Load load) {
    auto asset = std::make_shared<ModelBase>();
    asset->SetPath(path);
    if (load(*asset)) return asset;

    asset->SetPath({});
    if (!(flags & LOAD_QUIET) && !path.empty()) PrintPath("Error: Failed to load model", path);
    return nullptr;
}

} // namespace

ModelBase::~ModelBase() {
    if (!path.empty()) PrintPath("Deleting model", path);
}

void ModelBase::FollowMove(const WString& from, const WString& to) {
    sideFiles.FollowMove(from, to);
    lodFiles.FollowMove(from, to);
    for (const auto& texture : embeddedTextures) {
        const WString file = texture->GetEmbeddingFile();
        if (const auto moved = BrelkEngine::FollowMove(file, from, to))
            texture->embeddedPath = *moved + texture->embeddedPath.Mid(file.GetSize());
    }
}

void ModelBase::Unload() {
    root.reset();
    parts.clear();
    materials.clear();
    suppliedMaterials.clear();
    standIns.clear();
    loaderObjects.clear();
    embeddedTextures.clear();
    missing.clear();
    meshCollider.reset();
    convexCollider.reset();
    occlusionCulling = false;
}

bool ModelBase::Reload(int flags) {
    Unload();
    const auto stream = OpenSource(flags);
    if (!stream || !Load(stream, flags)) return false;
    if (const WString colliderPath = StripExt(path) + ".phy"; !path.empty() && CanReadFile(colliderPath)) {
        sideFiles.Note(colliderPath);
        if (auto collider = LoadCollider(colliderPath, flags & LOAD_QUIET)) root->SetCollider(std::move(collider));
    } else if (!path.empty()) {
        sideFiles.Note(colliderPath, 0); // it may come later
    }
    if (!(flags & LOAD_LOD_SIBLING) && !path.empty()) LoadLodSiblings(flags);
    return true;
}

bool ModelBase::Load(const std::shared_ptr<Stream>& stream, int flags) {
    Unload();
    sideFiles = lodFiles = {};
    loadedLods = 0;
    if (!(flags & LOAD_QUIET)) PrintPath("Loading model", stream->GetPath());
    const CurrentDirGuard guard;
    if (!RunLoaders(Core::LoaderKind::Model, stream, flags) || !root) {
        Unload();
        return false;
    }
    SetSource(*stream);
    if (!stream->GetPath().empty()) path = stream->GetPath();
    if (!path.empty()) NumberEmbeddedTextures();
    return true;
}

void ModelBase::NumberEmbeddedTextures() {
    // Scenes refer to these numbers, so textures that only sample an image in another way come after all others.
    std::set<const Buffer*> images;
    for (const bool takesAll : {false, true}) {
        for (const auto& material : materials) {
            for (const auto& texture : material->GetTextures()) {
                if (!texture || !texture->GetEmbeddedFile() || !texture->embeddedPath.empty()) continue;
                if (!takesAll && !images.insert(texture->GetEmbeddedFile().get()).second) continue;
                texture->embeddedPath = path + "#" + WString(embeddedTextures.size());
                embeddedTextures.push_back(texture);
            }
        }
    }
}

void ModelBase::SetRoot(std::shared_ptr<Model> model) {
    root = std::move(model);
    parts.clear();
    AdoptTree(root, parts);
    for (const auto& part : parts)
        for (const auto& lod : part->lods)
            for (const auto& mesh : lod->meshes)
                if (mesh->material && std::ranges::find(materials, mesh->material) == materials.end())
                    materials.push_back(mesh->material);
    NoteMaterials();
}

void ModelBase::NoteMaterials() {
    for (const auto& part : parts)
        for (const auto& lod : part->lods)
            for (const auto& mesh : lod->meshes) suppliedMaterials.try_emplace(mesh.get(), mesh->material);
}

bool ModelBase::HasSupplied(const Mesh& mesh, const std::shared_ptr<Material>& material) const {
    const auto entry = suppliedMaterials.find(&mesh);
    return entry != suppliedMaterials.end() && entry->second == material;
}

void ModelBase::LoadLodSiblings(int flags) {
    for (int level = 1; level <= MAX_LOD_SIBLINGS; ++level) {
        const WString siblingPath = GetLodFile(path, level);
        if (!CanReadFile(siblingPath)) return lodFiles.Note(siblingPath, 0); // it may come later
        lodFiles.Note(siblingPath);
        const auto sibling = LoadModel(nullptr, siblingPath, flags | LOAD_LOD_SIBLING);
        if (!sibling || root->AddLod(sibling) < 0) return;
        lodFiles.Add(sibling->GetModelBase()->sideFiles);
        ++loadedLods;
        NoteMaterials();
    }
}

WString GetLodFile(const WString& modelPath, int level) {
    return StripExt(modelPath) + "_LOD" + WString(level) + "." + ExtractExt(modelPath);
}

std::shared_ptr<Collider> ModelBase::GetCollider(bool convex) {
    auto& collider = convex ? convexCollider : meshCollider;
    if (!collider && root) {
        const auto own = root->GetCollider();
        if (root->BuildCollider(convex)) collider = root->GetCollider();
        root->SetCollider(own);
    }
    return collider;
}

std::shared_ptr<Model> ModelBase::Instantiate(std::shared_ptr<World> world) {
    if (!root) return nullptr;
    if (occlusionCulling) root->SetOcclusionCulling(true);
    auto instance = root->InstantiateInto(std::move(world))->Self<Model>();
    instance->modelBase = Self<ModelBase>();
    instance->TakeSettings(*root);
    return instance;
}

std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const WString& path, int flags) {
    const bool managed = !(flags & LOAD_UNMANAGED);
    if (const auto cached = managed ? FindCachedAsset(path) : nullptr) {
        const auto asset = CastCachedAsset<ModelBase>(cached, flags);
        return asset ? asset->Instantiate(std::move(world)) : nullptr;
    }

    const WString file = FindProgramData(path);
    const auto asset = LoadAsset(file, flags, [&](ModelBase& target) { return target.Reload(flags); });
    if (!asset) return nullptr;
    if (managed) asset->AddToCache(file);
    return asset->Instantiate(std::move(world));
}

std::shared_ptr<Texture> LoadEmbeddedTexture(const WString& modelPath, int number, int flags) {
    thread_local bool isLoading = false;
    if (isLoading) return nullptr; // the model's own materials name the model
    const ScopedFlag guard(isLoading);
    const auto model = LoadModel(nullptr, modelPath, flags);
    if (!model || static_cast<size_t>(number) >= model->GetModelBase()->GetEmbeddedTextures().size()) return nullptr;

    const auto& texture = model->GetModelBase()->GetEmbeddedTextures()[number];
    return {std::make_shared<std::pair<std::shared_ptr<Model>, std::shared_ptr<Texture>>>(model, texture),
            texture.get()};
}

std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return nullptr;
    const auto asset =
        LoadAsset(stream->GetPath(), flags, [&](ModelBase& target) { return target.Load(stream, flags); });
    return asset ? asset->Instantiate(std::move(world)) : nullptr;
}

} // namespace BrelkEngine
