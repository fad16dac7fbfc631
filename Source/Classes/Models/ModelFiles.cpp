#include "Classes/Models/Model.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Loaders/OBJWriter.h"
#include "Classes/Loaders/WriterSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

#include <filesystem>
#include <functional>

namespace BrelkEngine {
namespace {

/// Finer than FileTime(), and the same for every missing file.
std::filesystem::file_time_type WriteTime(const WString& path) {
    std::error_code ignored;
    return std::filesystem::last_write_time(DiskPath(path), ignored);
}

/// Writes the pictures that came inside the model's file beside `path`, since materials name textures by their files.
bool SaveEmbeddedImages(const Entity& entity, const WString& path, Scene& scene, FileSet& files,
                        Companions& companions) {
    const auto* model = dynamic_cast<const Model*>(&entity);
    for (const auto& mesh : model ? model->lods[0]->meshes : std::vector<std::shared_ptr<Mesh>>()) {
        for (int slot = 0; mesh->material && slot < TEXTURE_SLOT_COUNT; ++slot) {
            const auto& texture = mesh->material->GetTexture(slot);
            const bool isOwn = texture && texture->GetEmbeddedFile() && mesh->material->GetMissingTexture(slot).empty();
            const int position = isOwn ? scene.AddMaterial(mesh->material) : 0;
            if (position == 0) continue;
            const auto image = Core::ReadImageFile(*texture, path);
            const WString name = Core::AddPicture(files, companions, *image, *texture);
            if (name.empty()) return false;
            scene.GetDocument()["scene"]["materials"][position - 1]["texture" + std::to_string(slot)] =
                WStringToJson(RelativePath(companions.GetPath(name)));
        }
    }
    return std::ranges::all_of(
        entity.GetKids(), [&](const auto& kid) { return SaveEmbeddedImages(*kid, path, scene, files, companions); });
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

    // The record of what comes from a file may name that in place of the geometry.
    const auto copy = model.CopyInto(nullptr, true, false)->Self<Model>();
    copy->copiedFrom = nullptr;
    copy->TakeSettings(model);
    if (ValueOr(Member((*plugin)->GetInfo(), "collapseSavedModels"), false)) copy->Collapse();
    Scene scene;
    scene.entities = {copy};
    const auto binary = CreateBufferStream();
    if (!scene.WriteEntities(binary, flags)) return false;

    // The plug-in may want to read them.
    FileSet images;
    Companions companions(path);
    if (!SaveEmbeddedImages(*copy, path, scene, images, companions) || !images.Commit())
        return fail("Error: Failed to write the textures of \"" + path + "\".");

    const auto before = WriteTime(path);
    const auto encoded = (*plugin)->SaveModel(scene.GetDocument().dump(), binary->GetBuffer()->Bytes(), path, flags);
    const bool written =
        encoded ? encoded->Save(path) : FileType(path, false) == FILE_FILE && WriteTime(path) != before;
    FileSet others;
    if (written && Core::AddColliderFile(others, model, path) && others.Commit()) return true;
    return fail("Error: Failed to write file \"" + path + "\".");
}

} // namespace

bool Model::Save(const WString& path, int flags) {
    if (!(flags & SAVE_QUIET)) Print("Saving model " + ShownPath(path));
    const std::function<bool(const Entity&)> lacksGeometry = [&](const Entity& entity) {
        const auto* model = dynamic_cast<const Model*>(&entity);
        return (model && model->lacksMeshes) ||
               std::ranges::any_of(entity.GetKids(), [&](const auto& kid) { return lacksGeometry(*kid); });
    };
    if (lacksGeometry(*this)) {
        Print("Error: Failed to save model " + ShownPath(path) +
              ". Its scene was loaded without all of its geometry. Load it again when its .bin file is complete.");
        return false;
    }
    const WString extension = ExtractExt(path).Lower();
    const bool saved = extension == "glb" || extension == "gltf" ? SaveGLTF(path, flags)
                       : extension == "obj"                      ? Core::WriteOBJ(*this, path)
                                                                 : SaveWithPlugin(*this, path, extension, flags);
    const auto& file = copiedFrom ? copiedFrom : modelBase;
    if (saved && file && file->IsAt(path)) file->NoteSave(*this);
    return saved;
}

} // namespace BrelkEngine
