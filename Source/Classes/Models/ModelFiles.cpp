#include "Classes/Models/Model.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Loaders/OBJWriter.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

#include <filesystem>

namespace BrelkEngine {
namespace {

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

} // namespace BrelkEngine
