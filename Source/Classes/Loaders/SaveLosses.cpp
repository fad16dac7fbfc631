#include "Classes/Loaders/SaveLosses.h"

#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"

#include <algorithm>
#include <set>

namespace BrelkEngine::Core {

namespace {

/// Which formats a loss concerns. A plug-in gets all that a scene file holds.
enum Formats : int { GLTF = 1, OBJ = 2, PLUGIN = 4, EXCHANGE = GLTF | OBJ, ALL = EXCHANGE | PLUGIN };

class LossFinder {
public:
    explicit LossFinder(Formats format) : format(format) {}

    void Visit(const Entity& entity) {
        if (const auto* model = dynamic_cast<const Model*>(&entity)) VisitModel(*model);
        Note(entity.GetKids().empty(), "a hierarchy of parts", OBJ);
        for (const auto& kid : entity.GetKids()) Visit(*kid);
    }

    std::set<String> losses;

private:
    void Note(bool isKept, const char* what, int formats) {
        if (!isKept && (formats & format)) losses.insert(what);
    }

    void VisitModel(const Model& model) {
        Note(model.CountAnimations() == 0, "animations", ALL);
        Note(model.lods.size() == 1, "coarser levels of detail", EXCHANGE);
        for (const auto& mesh : model.lods[0]->meshes) VisitMesh(*mesh, model.skeleton != nullptr);
    }

    void VisitMesh(const Mesh& mesh, bool hasSkeleton) {
        const auto none = [&](auto test) { return std::ranges::none_of(mesh.vertices, test); };
        Note(!hasSkeleton || !mesh.GetSkinned(), "bone weights", ALL);
        Note(mesh.polygonPoints >= MESH_TRIANGLES, "points and lines", EXCHANGE);
        Note(none([](const Vertex& v) { return v.color != Vec4(1); }), "vertex colours", EXCHANGE);
        Note(none([](const Vertex& v) { return Vec2(v.texcoords.z, v.texcoords.w) != Vec2(); }),
             "a second set of texture coordinates", EXCHANGE);
        if (!mesh.material) return;
        Note(!mesh.material->GetTexture(TEXTURE_DISPLACEMENT) ||
                 none([](const Vertex& v) { return v.displacement != 1 || v.displacementNormal != Vec3(); }),
             "limits to the displacement of vertices", EXCHANGE);
        VisitMaterial(*mesh.material);
    }

    void VisitMaterial(const Material& material) {
        const auto isPlain = [&](int slot) {
            return slot == TEXTURE_BASE || slot == TEXTURE_NORMAL || slot == TEXTURE_EMISSION ||
                   !material.GetTexture(slot);
        };
        bool fitsLibrary = material.GetMetalness() == 0 && material.GetRoughness() == 1 && !material.GetTransparent() &&
                           !material.GetAlphaMask() && material.GetBackfaceCulling() && material.GetShaderFamily() &&
                           material.GetShaderFamily()->GetPath().EndsWith(DEFAULT_SHADER_FAMILY);
        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            fitsLibrary &= isPlain(slot);
            Note(!material.GetTexture(slot) || material.GetMissingTexture(slot).empty(),
                 "textures that stand in for missing files", ALL);
        }
        Note(fitsLibrary, "material settings beyond colours", OBJ);
    }

    const Formats format;
};

} // namespace

std::vector<String> FindSaveLosses(const Model& model, const WString& extension) {
    const WString kind = extension.Lower();
    LossFinder finder(kind == "gltf" || kind == "glb" ? GLTF : kind == "obj" ? OBJ : PLUGIN);
    finder.Visit(model);
    if (model.GetModelBase())
        finder.losses.insert(model.GetModelBase()->missing.begin(), model.GetModelBase()->missing.end());
    return {finder.losses.begin(), finder.losses.end()};
}

} // namespace BrelkEngine::Core
