#include "Classes/Loaders/SaveLosses.h"

#include "Classes/Core/Settings.h"
#include "Classes/Files/Path.h"
#include "Classes/Loaders/GLTFMaterials.h"
#include "Classes/Loaders/OBJWriter.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Pivot.h"

#include <algorithm>
#include <set>

namespace BrelkEngine::Core {

namespace {

/// Which formats a loss concerns. A plug-in gets all that a scene file holds.
enum Formats : int { GLTF = 1, OBJ = 2, PLUGIN = 4, EXCHANGE = GLTF | OBJ, ALL = EXCHANGE | PLUGIN };

class LossFinder {
public:
    LossFinder(Formats format, const Model& root) : format(format), root(root) {
        if (root.GetCollider() && HasColliderFile(root)) withCollider->SetCollider(root.GetCollider());
    }

    void Visit(const Entity& entity) {
        const auto* model = dynamic_cast<const Model*>(&entity);
        if (model) VisitModel(*model);
        Note(model || dynamic_cast<const Pivot*>(&entity), "cameras and lights", EXCHANGE);
        Note(!entity.GetCollider() || HasColliderFile(entity), "colliders", EXCHANGE);
        Note(!entity.FindLeaningMatrix(), "slanted shapes of turned parts", GLTF);
        if (format == OBJ) NoteSettings(entity, FindOriginal(model));
        Note(!entity.extras || entity.extras->empty(), "custom properties", OBJ);
        Note(entity.GetKids().empty(), "a hierarchy of parts", OBJ);
        for (const auto& kid : entity.GetKids()) Visit(*kid);
    }

    void VisitFile(const ModelBase& file) {
        losses.insert(file.missing.begin(), file.missing.end());
        const auto isLost = [&](const auto& material) {
            return file.IsSpare(material) && !usedMaterials.contains(material);
        };
        Note(std::ranges::none_of(file.materials, isLost), "unused materials", OBJ | PLUGIN);
    }

    std::set<String> losses;

    /// What a file of the same format has given to the instances of that asset need not be in it, as the mass of a body
    /// whose collider lies beside it.
    std::shared_ptr<ModelBase> source;

    /// How many levels of the root have files of their own, which stay.
    size_t keptLevels = 0;

private:
    /// Only that of the root is saved along.
    bool HasColliderFile(const Entity& entity) const {
        return &entity == &root && !entity.GetCollider()->GetPath().empty() &&
               (format != OBJ || FitsColliderInOBJ(entity));
    }

    const Entity* FindOriginal(const Model* model) const {
        if (source && model && size_t(model->partNumber) < source->GetParts().size())
            return source->GetParts()[model->partNumber].get();
        return model == &root ? withCollider.get() : nullptr;
    }

    void NoteSettings(const Entity& entity, const Entity* original) {
        for (const auto* settings : {&entity.GetSettings().common, &entity.GetSettings().own})
            for (const auto& setting : *settings)
                if (setting.get(entity) != (original ? setting.get(*original) : setting.standard))
                    losses.insert(setting.label);
    }

    void Note(bool isKept, const char* what, int formats) {
        if (!isKept && (formats & format)) losses.insert(what);
    }

    void VisitModel(const Model& model) {
        Note(model.CountAnimations() == 0, "animations", ALL);
        Note(model.lods.size() <= 1 + (&model == &root ? keptLevels : 0), "coarser levels of detail", EXCHANGE);
        for (const auto& mesh : model.lods[0]->meshes) VisitMesh(*mesh, model.skeleton != nullptr);
    }

    void VisitMesh(const Mesh& mesh, bool hasSkeleton) {
        const auto none = [&](auto test) { return std::ranges::none_of(mesh.vertices, test); };
        Note(!mesh.GetSkinned(), "bone weights", hasSkeleton ? ALL : EXCHANGE);
        Note(mesh.polygonPoints >= MESH_TRIANGLES, "points and lines", EXCHANGE);
        Note(std::ranges::none_of(mesh.primitives, &PrimitiveInfo::flags), "creases", EXCHANGE);
        constexpr std::string_view NAMED_ABOVE[] = {"name", "skinned"};
        if (format == OBJ)
            for (const String& label : Mesh::GetSettings().FindLosses(mesh, NAMED_ABOVE)) losses.insert(label);
        Note(none([](const Vertex& v) { return v.color != Vec4(1); }), "vertex colours", EXCHANGE);
        Note(none([](const Vertex& v) { return Vec2(v.texcoords.z, v.texcoords.w) != Vec2(); }),
             "a second set of texture coordinates", EXCHANGE);
        if (!mesh.material) return;
        usedMaterials.insert(mesh.material);
        Note(!mesh.material->GetTexture(TEXTURE_DISPLACEMENT) ||
                 none([](const Vertex& v) { return v.displacement != 1 || v.displacementNormal != Vec3(); }),
             "limits to the displacement of vertices", EXCHANGE);
        VisitMaterial(*mesh.material);
    }

    void VisitMaterial(const Material& material) {
        constexpr std::string_view KEPT_BY_OBJ[] = {"name", "color", "emission"};
        if (format == OBJ)
            for (const String& label : Material::GetSettings().FindLosses(material, KEPT_BY_OBJ)) losses.insert(label);
        Note(!material.extras || material.extras->empty(), "custom properties of materials", OBJ);

        const auto& family = material.GetShaderFamily();
        Note(family && family->GetPath().EndsWith(DEFAULT_SHADER_FAMILY), "shader families", OBJ);
        const WString familyPath = material.GetShaderFamilyPath();
        Note((!family && familyPath.empty()) || IsStandardFamily(String(StripAll(familyPath))),
             "shader families of your own", GLTF);

        for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot) {
            const bool isMissing = !material.GetMissingTexture(slot).empty();
            Note(!material.GetTexture(slot) || !isMissing, "textures that stand in for missing files", ALL);
            if (!material.GetTexture(slot) && !isMissing) continue;
            const bool isPlain = slot == TEXTURE_BASE || slot == TEXTURE_NORMAL || slot == TEXTURE_EMISSION;
            Note(isPlain, "textures beyond colour, normals and emission", OBJ);
            Note(slot <= TEXTURE_OCCLUSION && slot != TEXTURE_BRDF, "textures for shaders of your own", GLTF);
        }
    }

    const Formats format;
    const Model& root;
    const std::shared_ptr<Model> withCollider = CreateModel(); ///< What the file of its collider makes of a new root.
    std::set<std::shared_ptr<Material>> usedMaterials;
};

} // namespace

std::vector<String> FindSaveLosses(const Model& model, const WString& extension, bool isInPlace) {
    const WString kind = extension.Lower();
    LossFinder finder(kind == "gltf" || kind == "glb" ? GLTF : kind == "obj" ? OBJ : PLUGIN, model);
    const auto& asset = model.GetModelBase();
    if (asset && ExtractExt(asset->GetPath()).Lower() == kind) finder.source = asset;
    if (asset && isInPlace) finder.keptLevels = asset->loadedLods;
    finder.Visit(model);
    if (asset) finder.VisitFile(*asset);
    return {finder.losses.begin(), finder.losses.end()};
}

} // namespace BrelkEngine::Core
