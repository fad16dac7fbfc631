// The model's part of an entity's record in a scene file. Docs/SceneFiles.md gives the format.

#include "Classes/Models/Model.h"

#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

#include <set>

namespace BrelkEngine {
namespace {

/// Whether the model still shows what that part of a file does. A copy has the same meshes if they look the same.
bool HasMeshesOf(const Model& model, const Model& part) {
    return std::ranges::equal(model.lods[0]->meshes, part.lods[0]->meshes, [&](const auto& mesh, const auto& original) {
        return &mesh->GetOriginal() == &original->GetOriginal() ||
               (model.copiedFrom && mesh->CountVertices() == original->CountVertices() &&
                mesh->CountPrimitives() == original->CountPrimitives());
    });
}

/// Whether a scene file could not hold what the model shows.
bool NeedsItsFile(const Model& model) {
    return model.skeleton != nullptr;
}

bool AnyNeedsItsFile(const Model& model) {
    return NeedsItsFile(model) || std::ranges::any_of(model.GetKids(), [](const auto& kid) {
               const auto part = Cast<Model>(kid);
               return part && part->partNumber > 0 && AnyNeedsItsFile(*part);
           });
}

/// The file by whose path the model is saved, or null. A copy has its geometry in the scene file if that will do.
std::shared_ptr<ModelBase> FindFile(const Model& model) {
    const auto& file = model.copiedFrom ? model.copiedFrom : model.GetModelBase();
    if (!file || file->GetPath().empty() || file->GetParts().empty()) return nullptr;
    if (model.copiedFrom) return model.partNumber == 0 && AnyNeedsItsFile(model) ? file : nullptr;
    return HasMeshesOf(model, *file->GetParts()[0]) || NeedsItsFile(model) ? file : nullptr;
}

/// The model in the same save whose loading brings this one along, or null. A copy of a part comes with no instance.
std::shared_ptr<Model> FindInstance(Model& model, Scene& scene) {
    const auto root = model.isPartOfAsset && model.partNumber > 0 ? Cast<Model>(model.GetAssetRoot()) : nullptr;
    const auto file = root && root->copiedFrom == model.copiedFrom ? scene.modelParts.GetFile(*root) : nullptr;
    if (!file || model.partNumber >= std::ssize(file->GetParts())) return nullptr;
    const auto& parts = file->GetParts();
    const bool belongs = HasMeshesOf(model, *parts[model.partNumber]) || NeedsItsFile(model);
    return belongs || !HasMeshesOf(*root, *parts[0]) ? root : nullptr;
}

void FindParts(const Entity& entity, const std::shared_ptr<Model>& root, Scene& scene, std::set<int>& found) {
    for (const auto& kid : entity.GetKids()) {
        const auto model = Cast<Model>(kid);
        if (model && FindInstance(*model, scene) == root) found.insert(model->partNumber);
        FindParts(*kid, root, scene, found);
    }
}

/// Describes the parts that the game has taken away, as the records of the others do.
Json DescribeMissingParts(const std::shared_ptr<Model>& root, const ModelBase& file, Scene& scene) {
    Json missing = Json::array();
    const auto& parts = file.GetParts();
    if (!HasMeshesOf(*root, *parts[0])) return missing; // they may have been merged into it
    std::set<int> found;
    FindParts(*root, root, scene, found);
    for (int part = 1; part < std::ssize(parts); ++part)
        if (!found.contains(part))
            missing.push_back(
                {{"name", WStringToJson(parts[part]->name)}, {"model", {{"isLimb", true}, {"part", part}}}});
    return missing;
}

/// What a new instance has brought, by part number.
void CollectParts(const Entity& entity, std::vector<std::shared_ptr<Model>>& parts) {
    for (const auto& kid : entity.GetKids()) {
        const auto model = Cast<Model>(kid);
        if (model && model->partNumber >= 0 && model->partNumber < std::ssize(parts)) parts[model->partNumber] = model;
        CollectParts(*kid, parts);
    }
}

/// Null where the part has no such mesh.
const Mesh* MeshAt(const Model* part, size_t lod, size_t index) {
    const bool exists = part && lod < part->lods.size() && index < part->lods[lod]->meshes.size();
    return exists ? part->lods[lod]->meshes[index].get() : nullptr;
}

/// Null when the value is no list, or a shorter one.
const Json& At(const Json& list, size_t place) {
    static const Json NONE;
    return list.is_array() && place < list.size() ? list[place] : NONE;
}

/// The material of a mesh that comes from a model file, where it is the mesh `original`.
Json DescribeMaterial(const std::shared_ptr<Material>& material, const ModelBase* file, const Mesh* original,
                      Scene& scene) {
    if (file && file->standIns.contains(material)) return {{"material", nullptr}};
    Json record = {{"material", material ? scene.ReferTo(material) : Json()}};
    const bool isReplaced = file && !(original && file->GetSupplied(*original) == material);
    if (isReplaced && (!material || record["material"].is_number())) record["isReplaced"] = true;
    return record;
}

} // namespace

bool Model::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    Json& settings = record["model"];
    const auto file = FindFile(*this);
    scene.modelParts.NoteFile(*this, file);
    if (file) {
        settings["path"] = Core::ScenePathToJson(file->GetPath());
        if (copiedFrom) settings["isCopy"] = true;
        if (Json missing = DescribeMissingParts(Self<Model>(), *file, scene); !missing.empty())
            settings["missing"] = std::move(missing);
    }
    const auto root = FindInstance(*this, scene);
    const bool limb = root && scene.modelParts.Claim(*root, partNumber);
    const auto source = file || !limb ? file : scene.modelParts.GetFile(*root);
    const auto part = source ? source->GetParts().at(partNumber) : nullptr;
    settings["isLimb"] = limb;
    if (limb) settings["part"] = partNumber;
    if (limb && part->name != name) settings["partName"] = WStringToJson(part->name);

    const bool materialsOnly = file || limb || (flags & SAVE_SKIP_MESHES);
    for (size_t lod = 0; lod < lods.size(); ++lod) {
        Json& level = settings["lods"].emplace_back(Json::object());
        for (size_t i = 0; i < lods[lod]->meshes.size(); ++i) {
            const auto& mesh = lods[lod]->meshes[i];
            if (materialsOnly)
                level["meshes"].push_back(
                    DescribeMaterial(mesh->material, source.get(), MeshAt(part.get(), lod, i), scene));
            else if (const int position = scene.AddMesh(mesh, side, flags))
                level["meshes"].push_back(position);
            else
                return false;
        }
    }
    if (lacksMeshes) scene.Refuse("The geometry of \"" + name + "\"");
    if (!Entity::Save(record, side, scene, flags)) return false;
    if (!part) return true;
    GetSettings().WriteChanges(*this, *part, record);
    if (extras && part->extras && *extras == *part->extras) record.erase("extras");
    return true;
}

void Model::FollowMove(const WString& from, const WString& to) {
    Entity::FollowMove(from, to);
    for (const auto& file : {modelBase, copiedFrom}) // which the cache lacks once a newer one has taken its place
        if (file && BrelkEngine::FollowMove(file->GetPath(), from, to)) file->FollowMove(from, to);
    for (const auto& lod : lods)
        for (const auto& mesh : lod->meshes)
            if (mesh->material) mesh->material->FollowMove(from, to);
}

void Model::LoadMaterials(const Json& levelRecords, const Scene& scene) {
    ExchangeMeshes([&](const std::shared_ptr<Mesh>& mesh, size_t lod, size_t place) {
        const Json& entry = At(Member(At(levelRecords, lod), "meshes"), place);

        // A material without a file of its own is the one that the model file supplies, unless the game changed it.
        const Json& material = Member(entry, "material");
        const bool isReplaced = ValueOr(Member(entry, "isReplaced"), false);
        if (material.is_number() && !isReplaced) return mesh;
        auto found = scene.ResolveMaterial(material);
        if (!found && !(isReplaced && material.is_null())) return mesh;
        if (!copiedFrom) return mesh->GetTwin(found);
        mesh->SetMaterial(std::move(found));
        return mesh;
    });
}

bool Model::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    const Json& settings = Member(record, "model");
    const Json& list = Member(settings, "lods");
    for (size_t lod = 0; list.is_array() && !(flags & LOAD_REUSE_ENTITIES) && lod < list.size(); ++lod) {
        if (lod == lods.size()) AddLod();
        const Json& entries = Member(list[lod], "meshes");
        for (size_t i = 0; entries.is_array() && i < entries.size(); ++i) {
            const int position = ValueOr(entries[i], 0);
            if (auto mesh = scene.GetMeshes().Get(position)) AddMesh(std::move(mesh), int(lod));
            lacksMeshes |= scene.GetMeshes().Lacks(position);
        }
    }
    if (!(flags & LOAD_REUSE_ENTITIES)) LoadMaterials(list, scene);
    const auto& file = copiedFrom && partNumber == 0 ? copiedFrom : modelBase;
    if (!file || (flags & LOAD_REUSE_ENTITIES)) return Entity::Load(record, side, scene, flags);

    // The records of the file's parts take them out of this list, wherever they stand now.
    std::vector<std::shared_ptr<Model>> parts(file->GetParts().size());
    CollectParts(*this, parts);
    auto outer = scene.modelParts.Offer({std::move(parts), &record});
    const bool loaded = Entity::Load(record, side, scene, flags);
    for (const Json& missing : Member(settings, "missing")) // last, as the file may have lost them too
        if (const auto part = scene.modelParts.Take(missing, Self<Entity>())) part->SetParent(nullptr);
    scene.modelParts.Offer(std::move(outer));
    return loaded;
}

} // namespace BrelkEngine
