#include "Classes/Models/Model.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Loaders/OBJWriter.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

#include <filesystem>

namespace BrelkEngine {
namespace {

/// Empty unless the model is an instance of a file.
WString SourcePath(const Model& model) {
    return model.GetModelBase() ? model.GetModelBase()->GetPath() : WString();
}

/// Whether loading a model file brings this entity along. Not so below a copy, which has no link to the file.
bool IsLimb(Model& model) {
    const auto root = model.isPartOfAsset ? Cast<Model>(model.GetAssetRoot()) : nullptr;
    return root && !SourcePath(*root).empty();
}

/// Finer than FileTime(), and the same for every missing file.
std::filesystem::file_time_type WriteTime(const WString& path) {
    std::error_code ignored;
    return std::filesystem::last_write_time(DiskPath(path), ignored);
}

bool SaveWithPlugin(Model& model, const WString& path, const WString& extension, int flags) {
    const auto fail = [&](const WString& line) {
        if (!(flags & SAVE_QUIET)) Print(line);
        return false;
    };
    const auto plugins = GetPlugins();
    const auto plugin = std::ranges::find_if(plugins, [&](const auto& candidate) {
        return candidate->GetEntryPoints().saveModel && candidate->ListsExtension("saveModelExtensions", extension);
    });
    if (plugin == plugins.end()) return fail("Error: No plugin found for file extension " + extension + ".");

    // The record of an instance would name its file in place of the geometry, and that of a copy does not.
    const auto copy = model.CopyInto(nullptr, true, false)->Self<Model>();
    if (ValueOr(Member((*plugin)->GetInfo(), "collapseSavedModels"), false)) copy->Collapse();
    Scene scene;
    scene.entities = {copy};
    const auto binary = CreateBufferStream();
    if (!scene.WriteEntities(binary, flags)) return false;

    const auto before = WriteTime(path);
    const auto encoded = (*plugin)->SaveModel(scene.GetDocument().dump(), binary->GetBuffer()->Bytes(), path, flags);
    if (encoded ? encoded->Save(path) : FileType(path, false) == FILE_FILE && WriteTime(path) != before) return true;
    return fail("Error: Failed to write file \"" + path + "\".");
}

} // namespace

bool Model::Save(const WString& path, int flags) {
    if (!(flags & SAVE_QUIET)) Print("Saving model " + ShownPath(path));
    const WString extension = ExtractExt(path).Lower();
    if (extension == "glb" || extension == "gltf") return SaveGLTF(path, flags);
    if (extension == "obj") return Core::WriteOBJ(*this, path);
    return SaveWithPlugin(*this, path, extension, flags);
}

bool Model::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    Json& settings = record["model"];
    const WString source = SourcePath(*this);
    if (!source.empty()) settings["path"] = Core::ScenePathToJson(source);
    const bool limb = IsLimb(*this);
    settings["isLimb"] = limb;

    const bool materialsOnly = !source.empty() || limb || (flags & SAVE_SKIP_MESHES);
    for (const auto& lod : lods) {
        Json& level = settings["lods"].emplace_back(Json::object());
        for (const auto& mesh : lod->meshes) {
            if (materialsOnly)
                level["meshes"].push_back({{"material", mesh->material ? scene.ReferTo(mesh->material) : Json()}});
            else if (const int position = scene.AddMesh(mesh, side, flags))
                level["meshes"].push_back(position);
            else
                return false;
        }
    }
    return Entity::Save(record, side, scene, flags);
}

bool Model::Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) {
    const Json& settings = Member(record, "model");
    if (!settings.is_object()) return false;

    const Json& list = Member(settings, "lods");
    for (size_t lod = 0; list.is_array() && !(flags & LOAD_REUSE_ENTITIES) && lod < list.size(); ++lod) {
        if (lod == lods.size()) AddLod();
        const Json& entries = Member(list[lod], "meshes");
        for (size_t i = 0; entries.is_array() && i < entries.size(); ++i) {
            if (auto mesh = scene.GetMeshes().Get(ValueOr(entries[i], 0))) AddMesh(std::move(mesh), int(lod));

            // A material without a file of its own is taken to be the one that the model file supplies.
            const Json& material = Member(entries[i], "material");
            if (material.is_number() || i >= lods[lod]->meshes.size()) continue;
            if (auto found = scene.ResolveMaterial(material)) lods[lod]->meshes[i]->SetMaterial(std::move(found));
        }
    }
    return Entity::Load(record, side, scene, flags);
}

} // namespace BrelkEngine
