#include "Classes/Models/ModelBase.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/CurrentDirGuard.h"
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
        const WString file = texture ? texture->GetEmbeddingFile() : WString();
        if (const auto moved = BrelkEngine::FollowMove(file, from, to))
            texture->embeddedPath = *moved + texture->embeddedPath.Mid(file.GetSize());
    }
    Asset::FollowMove(from, to); // last, as `from` may be the model's own path
}

void ModelBase::Unload() {
    root.reset();
    parts.clear();
    materials.clear();
    looks.clear();
    spareMaterials.clear();
    standIns.clear();
    numberedTextures.clear();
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
    const CurrentDirGuard guard; // loaders may change into the model's folder to find its textures
    if (!RunLoaders(Core::LoaderKind::Model, stream, flags) || !root) {
        Unload();
        return false;
    }
    SetSource(*stream);
    if (!stream->GetPath().empty()) path = stream->GetPath();
    if (!path.empty()) NumberEmbeddedTextures();
    NoteSpares();
    return true;
}

void ModelBase::NumberEmbeddedTextures() {
    for (const auto& [number, texture] : numberedTextures) {
        embeddedTextures.resize(number + 1);
        embeddedTextures[number] = texture;
        if (texture && texture->GetEmbeddedFile()) texture->embeddedPath = path + "#" + WString(number);
    }

    // Scenes refer to these numbers, so textures that only sample an image in another way come after all others.
    std::set<const Buffer*> images;
    for (const bool takesAll : {false, true}) {
        for (const auto& material : materials) {
            for (const auto& texture : material->GetTextures()) {
                if (!texture || !texture->GetEmbeddedFile() || FindNumber(texture) >= 0) continue;
                if (!texture->embeddedPath.empty() && texture->GetEmbeddingFile() != path) continue;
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
    NoteLooks();
}

ModelBase::Look::Look(const Mesh& mesh) : material(mesh.material) {
    if (material) textures.assign(material->GetTextures().begin(), material->GetTextures().end());
}

void ModelBase::NoteLooks() {
    for (const auto& part : parts)
        for (const auto& lod : part->lods)
            for (const auto& mesh : lod->meshes) looks.try_emplace(mesh.get(), *mesh);
}

void ModelBase::NoteSpares() {
    spareMaterials = {materials.begin(), materials.end()};
    for (const auto& [mesh, look] : looks) spareMaterials.erase(look.material);
    std::set<std::shared_ptr<Texture>> spareTextures(embeddedTextures.begin(), embeddedTextures.end());
    for (const auto& material : materials)
        for (const auto& texture : material->GetTextures()) spareTextures.erase(texture);
    for (const auto& texture : spareTextures)
        if (texture) texture->isNamedElsewhere = true; // by whatever an earlier save kept it for
}

std::optional<std::shared_ptr<Material>> ModelBase::GetSupplied(const Mesh& mesh) const {
    const auto look = looks.find(&mesh.GetOriginal());
    return look == looks.end() ? std::nullopt : std::optional(look->second.material);
}

int ModelBase::FindNumber(const std::shared_ptr<Texture>& texture) const {
    const auto entry = texture ? std::ranges::find(embeddedTextures, texture) : embeddedTextures.end();
    return entry == embeddedTextures.end() ? -1 : static_cast<int>(entry - embeddedTextures.begin());
}

int ModelBase::FindNumber(const Mesh& mesh, int slot) const {
    const auto look = looks.find(&mesh.GetOriginal());
    const bool hasSlot = look != looks.end() && slot < std::ssize(look->second.textures);
    return hasSlot ? FindNumber(look->second.textures[slot]) : -1;
}

bool ModelBase::IsAt(const WString& target) const {
    return AbsolutePath(target) == AbsolutePath(path);
}

void ModelBase::NoteNumbers(const WString& target, const std::vector<std::shared_ptr<Texture>>& textures) {
    embeddedTextures.resize(std::max(embeddedTextures.size(), textures.size()));
    for (size_t i = 0; i < textures.size(); ++i)
        if (IsAt(target) || !embeddedTextures[i]) embeddedTextures[i] = textures[i];
}

void ModelBase::NoteSave(const Entity& root) {
    const auto* model = dynamic_cast<const Model*>(&root);
    if (model && model->partNumber >= 0 && model->partNumber < std::ssize(parts)) {
        const auto& saved = model->lods[0]->meshes;
        parts[model->partNumber]->ExchangeMeshes([&](const auto& mesh, size_t lod, size_t place) {
            const bool isSaved = lod == 0 && place < saved.size() &&
                                 (model->copiedFrom || &saved[place]->GetOriginal() == &mesh->GetOriginal());
            if (!isSaved) return mesh;
            looks.insert_or_assign(&mesh->GetOriginal(), Look(*saved[place]));
            return mesh->GetTwin(saved[place]->material);
        });
    }
    for (const auto& kid : root.GetKids()) NoteSave(*kid);
}

void ModelBase::RestoreLook(Entity& instance) const {
    if (auto* model = dynamic_cast<Model*>(&instance))
        model->ExchangeMeshes([this](const auto& mesh, size_t, size_t) {
            const auto material = GetSupplied(*mesh);
            return material ? mesh->GetTwin(*material) : mesh;
        });
    for (const auto& kid : instance.GetKids()) RestoreLook(*kid);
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
        NoteLooks();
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
    hasInstances = true;
    if (const auto hold = lendersHold.lock()) hold->reset(); // the instance is there to keep the file loaded
    return instance;
}

std::shared_ptr<Texture> ModelBase::LendTexture(int number) {
    const auto texture = static_cast<size_t>(number) < embeddedTextures.size() ? embeddedTextures[number] : nullptr;
    if (texture) texture->isNamedElsewhere = true;
    if (!texture || hasInstances) return texture;
    auto hold = lendersHold.lock();
    if (!hold) lendersHold = hold = std::make_shared<std::shared_ptr<ModelBase>>(Self<ModelBase>());
    return {std::make_shared<std::pair<decltype(hold), decltype(texture)>>(hold, texture), texture.get()};
}

/// The asset itself, from the cache or the file.
static std::shared_ptr<ModelBase> LoadModelFile(const WString& path, int flags) {
    const bool managed = !(flags & LOAD_UNMANAGED);
    if (const auto cached = managed ? FindCachedAsset(path) : nullptr) return CastCachedAsset<ModelBase>(cached, flags);
    const WString file = FindProgramData(path);
    const auto asset = LoadAsset(file, flags, [&](ModelBase& target) { return target.Reload(flags); });
    if (asset && managed) asset->AddToCache(file);
    return asset;
}

std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const WString& path, int flags) {
    const auto asset = LoadModelFile(path, flags);
    return asset ? asset->Instantiate(std::move(world)) : nullptr;
}

std::shared_ptr<Texture> LoadEmbeddedTexture(const WString& modelPath, int number, int flags) {
    thread_local bool isLoading = false;
    if (isLoading) return nullptr; // the model's own materials name the model
    const ScopedFlag guard(isLoading);
    const auto model = LoadModelFile(modelPath, flags);
    return model ? model->LendTexture(number) : nullptr;
}

std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return nullptr;
    const auto asset =
        LoadAsset(stream->GetPath(), flags, [&](ModelBase& target) { return target.Load(stream, flags); });
    return asset ? asset->Instantiate(std::move(world)) : nullptr;
}

} // namespace BrelkEngine
