#include "Classes/Loaders/GLTFModelLoader.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Settings.h"
#include "Classes/Loaders/GLTFMaterials.h"
#include "Classes/Loaders/GLTFRig.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"

namespace BrelkEngine::Core {

namespace {

/// Roughly what a mesh costs apart from its geometry, and what one more use of it costs.
constexpr size_t BYTES_PER_MESH = 1024, BYTES_PER_MESH_USE = 128;

/// Detaches the descendants that have neither meshes nor children with meshes.
void PruneEmptyNodes(Model& model) {
    for (const auto& entity : std::vector(model.GetKids())) {
        const auto kid = entity->Self<Model>();
        PruneEmptyNodes(*kid);
        if (kid->GetKids().empty() && kid->lods[0]->meshes.empty()) kid->SetParent(nullptr);
    }
}

/// The engine's settings take effect, and the rest is kept.
void ReadExtras(const Json& extras, Model& model) {
    model.LoadGLTFExtras(Member(extras, "brelk"));
    model.extras = std::make_shared<Json>(extras);
    if (extras.is_object()) model.extras->erase("brelk");
}

/// Turns the default scene of a document into a tree of models.
class SceneBuilder {
public:
    SceneBuilder(GLTFDocument& document, int flags)
        : document(document), flags(flags), placements(document.PlaceNodes()), materials(document, flags) {}

    bool Build(ModelBase& asset) {
        if (placements.empty()) return false;
        NoteUnusedRecords();
        if (!document.skins.empty() || !document.animations.empty()) rig.emplace(document, placements);
        if (std::ranges::count(placements, -1, &GLTFPlacement::parent) > 1) root = CreateModel();
        for (int i = 0; i < std::ssize(placements); ++i) LoadNode(i);

        if (rig) {
            root->SetSkeleton(rig->skeleton);
            PruneEmptyNodes(*root);
            if (!document.skins.empty()) root->Collapse();
            NoteLostProperties();
        }
        asset.SetRoot(root);
        asset.materials = std::move(materials.materials);
        asset.loaderObjects = std::move(materials.embeddedTextures);
        asset.numberedTextures = std::move(materials.numberedTextures);
        return true;
    }

private:
    void NoteUnusedRecords() {
        std::set<int> placed, meshes = {-1};
        for (const GLTFPlacement& placement : placements) placed.insert(placement.node);
        for (const GLTFNode& node : document.nodes) meshes.insert(node.mesh);
        if (placed.size() < document.nodes.size() && document.scenes.size() == 1)
            document.quietOmissions.insert("nodes outside the scene");
        if (meshes.size() <= document.meshes.size()) document.quietOmissions.insert("unused meshes");
    }

    /// A file with animations keeps only the nodes that have meshes, and one with skins only the topmost.
    void NoteLostProperties() {
        const auto isLost = [&](std::shared_ptr<Entity> entity) {
            if (!entity->extras || entity->extras->empty()) return false;
            while (entity->GetParent()) entity = entity->GetParent();
            return entity != root;
        };
        if (std::ranges::any_of(models, isLost)) document.quietOmissions.insert("custom properties of bones");
    }

    void LoadNode(int index) {
        const GLTFPlacement& placement = placements[index];
        const GLTFNode& node = document.nodes[placement.node];
        document.Claim(node.name.size() * sizeof(char16_t));
        const auto model = models.emplace_back(CreateModel());
        model->name = node.name;
        if (node.extras) ReadExtras(*node.extras, *model);
        model->SetRotation(node.rotation);
        model->SetPosition(node.position);
        model->SetScale(node.scale);
        if (root)
            model->SetParent(placement.parent < 0 ? root : models[placement.parent], false);
        else
            root = model;

        Dump(placement.depth, "Node: \"" + node.name + "\"");
        if (node.mesh >= 0) AddMeshes(GLTFAt(document.meshes, node.mesh), index);
    }

    void AddMeshes(const GLTFMesh& source, int placement) {
        if (!source.primitives.empty())
            Dump(placements[placement].depth + 1, String(source.primitives.size()) + " meshes");
        for (const GLTFPrimitive& primitive : source.primitives) {
            if (primitive.mode < GLTF_TRIANGLES) continue;
            document.Claim(BYTES_PER_MESH_USE);
            if (rig && rig->Moves(placement)) {
                root->AddMesh(BuildMesh(source, primitive, placement));
            } else {
                auto& mesh = sharedMeshes[&primitive];
                if (!mesh) mesh = BuildMesh(source, primitive, std::nullopt);
                models[placement]->AddMesh(mesh);
            }
        }
    }

    std::shared_ptr<Mesh> BuildMesh(const GLTFMesh& source, const GLTFPrimitive& primitive,
                                    std::optional<int> boundPlacement) {
        document.Claim(BYTES_PER_MESH + source.name.size() * sizeof(char16_t));
        GLTFGeometry geometry = document.ReadGeometry(primitive);
        NoteWrapping(primitive, geometry);
        if (boundPlacement) rig->Bind(geometry, *boundPlacement);

        auto mesh = CreateMesh(geometry.polygonPoints, std::move(geometry.vertices), std::move(geometry.indices));
        mesh->name = source.name;
        if (primitive.settings) Mesh::GetSettings().Read(*mesh, *primitive.settings);
        if (static_cast<size_t>(primitive.material) < materials.materials.size())
            mesh->SetMaterial(materials.materials[primitive.material]);
        mesh->SetSkinned(boundPlacement || (!rig && !geometry.joints.empty()));
        if (mesh->indices.empty()) return mesh;

        if (!geometry.hasNormals) mesh->UpdateNormals();
        if (geometry.hasTexCoords) mesh->UpdateTangents();
        return mesh;
    }

    /// A texture that repeats against the file's wish shows it only where the coordinates leave the image.
    void NoteWrapping(const GLTFPrimitive& primitive, const GLTFGeometry& geometry) {
        if (static_cast<size_t>(primitive.material) >= document.materials.size()) return;
        const GLTFTextureInfo& info = document.materials[primitive.material].baseColorTexture;
        if (static_cast<size_t>(info.index) >= document.textures.size()) return;
        const GLTFTexture& record = document.textures[info.index];
        const auto& texture = materials.materials[primitive.material]->GetTexture(TEXTURE_BASE);
        const int clamp = texture ? texture->GetFlags() & record.clamp : TEXTURE_DEFAULT;
        if (!record.isMirrored && clamp == record.clamp) return;
        constexpr float TOLERANCE = 0.01f;
        if (std::ranges::any_of(geometry.vertices, [&](const Vertex& vertex) {
                const Vec2 place = vertex.texcoords.xy() * info.scale + info.offset - 0.5f;
                return std::max(std::abs(place.x), std::abs(place.y)) > 0.5f + TOLERANCE;
            }))
            document.Omit("clamped or mirrored textures");
    }

    void Dump(int depth, const std::string& text) const {
        if (flags & LOAD_DUMP_INFO) Print(std::string(2 * depth, ' ') + text);
    }

    GLTFDocument& document;
    const int flags;
    const std::vector<GLTFPlacement> placements;
    GLTFMaterials materials;
    std::optional<GLTFRig> rig;
    std::shared_ptr<Model> root;
    std::vector<std::shared_ptr<Model>> models; // by placement
    std::map<const GLTFPrimitive*, std::shared_ptr<Mesh>> sharedMeshes;
};

} // namespace

bool GLTFModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto model = asset->As<ModelBase>();
    if (!model) return false;
    std::optional<GLTFDocument> document;
    const bool complete = ReadOrReport(*stream, flags, [&] {
        document = GLTFDocument::Read(*stream);
        return document && SceneBuilder(*document, flags).Build(*model);
    });
    if (document) model->sideFiles = document->GetBufferFiles();
    if (!complete) return false;
    model->copyright = document->copyright;
    ReportOmissions(document->omissions, *model, flags);
    model->missing.merge(document->quietOmissions);
    return true;
}

} // namespace BrelkEngine::Core
