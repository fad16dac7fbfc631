#include "Editor/AssetEditor/DisplayNames.h"

#include "Classes/Files/Path.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"

namespace BrelkEngine::Editor {
namespace {

WString OrUnnamed(const WString& name) {
    return name.empty() ? "<unnamed>" : name;
}

WString GetName(const Asset& asset) {
    if (!asset.name.empty()) return asset.name;
    return dynamic_cast<const Material*>(&asset) ? StripAll(asset.GetPath()) : StripDir(asset.GetPath());
}

} // namespace

WString AssetDisplayName(const Asset& asset) {
    return OrUnnamed(GetName(asset));
}

WString EntityDisplayName(const Entity& entity) {
    return OrUnnamed(entity.name);
}

WString MeshDisplayName(const Model& model, const Mesh& mesh) {
    WString text = mesh.name;
    if (text.empty()) {
        const auto& meshes = model.lods[0]->meshes;
        const auto place = std::ranges::find(meshes, &mesh, &std::shared_ptr<Mesh>::get);
        text = place == meshes.end() ? "Mesh" : "Mesh " + WString(place - meshes.begin() + 1);
    }
    const WString material = mesh.material ? GetName(*mesh.material) : WString();
    return material.empty() ? text : text + ": " + material;
}

} // namespace BrelkEngine::Editor
