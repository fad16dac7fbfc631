#include "Classes/Loaders/GMFModelLoader.h"

#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "PluginSDK/GMFFile.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {

namespace {

template <class T>
Vec3 ToVec3(const std::array<T, 3>& values) {
    return Vec3(Vector<T, 3>(values[0], values[1], values[2]));
}

std::shared_ptr<Stream> OpenEmbedded(const GMFResource& record, const WString& path = {}) {
    return CreateBufferStream(CreateStaticBuffer(record.data.data(), record.data.size()), path);
}

void CheckDepth(const std::vector<GMFNode>& nodes) {
    for (const GMFNode& node : nodes) {
        int depth = 0;
        for (int parent = node.parent; parent != 0; parent = nodes[parent - 1].parent) MemReader::CheckNesting(++depth);
    }
}

void ApplyTransform(const GMFNode& node, Entity& entity) {
    if (node.flags & GMF_POSITION) entity.SetPosition(ToVec3(node.position));
    if (node.flags & GMF_ROTATION) entity.SetRotation(ToVec3(node.rotation));
    if (node.flags & GMF_QUATERNION) entity.SetQuaternion(std::make_from_tuple<Quat>(node.quaternion));
    if (node.flags & GMF_SCALE) entity.SetScale(ToVec3(node.scale));
    if (node.flags & GMF_MATRIX) entity.SetMatrix(Mat4(std::make_from_tuple<dMat4>(node.matrix)), false);
}

/// Builds one object for each record of a container whose references have been checked.
class ContainerBuilder {
public:
    ContainerBuilder(ModelBase& asset, const WString& path, int flags) : asset(asset), path(path), flags(flags) {}

    void Build(const GMFFile& file) {
        for (const GMFResource& record : file.textures) textures.push_back(BuildTexture(record));
        for (const GMFResource& record : file.materials)
            materials.push_back(record.data.empty() ? FindMaterial(record.path) : BuildMaterial(record));
        for (const GMFMesh& record : file.meshes) meshes.push_back(BuildMesh(record));
        for (const GMFNode& record : file.nodes) models.push_back(BuildNode(record));
        asset.SetRoot(LinkNodes(file.nodes));
        ReportOmissions(omissions, asset, flags);
    }

private:
    /// A name that begins with a dot and a separator means a file beside the model.
    WString Resolve(const WString& name) const {
        const bool isBeside = name.size() > 2 && (name.StartsWith("./") || name.StartsWith(".\\"));
        return isBeside ? PathBeside(path, name.Mid(2)) : name;
    }

    std::shared_ptr<Texture> BuildTexture(const GMFResource& record) {
        const WString name = record.path;
        if (name.empty()) return nullptr;
        if (record.data.empty()) return LoadTexture(Resolve(name), flags);
        auto texture = LoadTexture(OpenEmbedded(record, path.empty() ? WString("/") : path + "//"), flags);
        if (!texture) return nullptr;
        texture->SetPath(name);
        texture->SetEmbeddedFile(CreateBuffer(record.data.data(), record.data.size()), flags);
        asset.loaderObjects.push_back(texture);
        return texture;
    }

    std::shared_ptr<Material> FindMaterial(const WString& name) const {
        if (name.empty()) return nullptr;
        for (const WString& file : {Resolve(name), name})
            if (CanReadFile(file)) return LoadMaterial(file, flags);
        const auto standIn = LoadMaterial(FindFile(StripDir(name)), flags);
        if (standIn) asset.standIns.insert(standIn);
        return standIn;
    }

    std::shared_ptr<Material> BuildMaterial(const GMFResource& record) {
        auto material = asset.materials.emplace_back(CreateMaterial());
        const Json document = LoadJson(OpenEmbedded(record));
        const Json& slots = Member(Member(document, "material"), "textures");
        for (int slot = 0; slots.is_array() && slot < Min<int>(slots.size(), TEXTURE_SLOT_COUNT); ++slot) {
            const auto texture = static_cast<size_t>(ValueOr(slots[slot], -1));
            if (texture < textures.size()) material->SetTexture(textures[texture], slot);
        }
        return material;
    }

    std::shared_ptr<Mesh> BuildMesh(const GMFMesh& record) {
        std::vector<Vertex> vertices;
        vertices.reserve(record.vertices.size());
        bool hasInfinities = false;
        for (const GMFVertex& vertex : record.vertices)
            vertices.emplace_back(MakeFinite(ToVec3(vertex.position), hasInfinities), ToVec3(vertex.normal),
                                  std::make_from_tuple<Vec2>(vertex.texCoords));
        if (hasInfinities) omissions.try_emplace(INFINITE_POSITIONS);
        const auto wholeTriangles = record.indices.end() - record.indices.size() % MESH_TRIANGLES;

        auto mesh = CreateMesh(MESH_TRIANGLES, std::move(vertices), {record.indices.begin(), wholeTriangles});
        if (record.material != 0) mesh->SetMaterial(materials[record.material - 1]);
        mesh->UpdateTangents();
        return mesh;
    }

    std::shared_ptr<Model> BuildNode(const GMFNode& record) const {
        auto model = CreateModel();
        model->name = record.name;
        ApplyTransform(record, *model);
        model->SetColor(std::make_from_tuple<Vec4>(record.color));
        for (int lod = 0; lod < std::ssize(record.lods); ++lod)
            for (const int mesh : record.lods[lod]) model->AddMesh(meshes[mesh - 1], lod);
        return model;
    }

    /// Returns the root: the only node without a parent, or else a new model above them all.
    std::shared_ptr<Model> LinkNodes(const std::vector<GMFNode>& nodes) const {
        const bool single = std::ranges::count(nodes, 0, &GMFNode::parent) == 1;
        auto root = single ? models[std::ranges::find(nodes, 0, &GMFNode::parent) - nodes.begin()] : CreateModel();
        for (size_t i = 0; i < nodes.size(); ++i)
            if (models[i] != root) models[i]->SetParent(nodes[i].parent ? models[nodes[i].parent - 1] : root, false);
        return root;
    }

    ModelBase& asset;
    const WString path;
    const int flags;
    std::vector<std::shared_ptr<Texture>> textures;
    std::vector<std::shared_ptr<Material>> materials;
    std::vector<std::shared_ptr<Mesh>> meshes;
    std::vector<std::shared_ptr<Model>> models;
    Omissions omissions;
};

} // namespace

bool GMFModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto model = asset->As<ModelBase>();
    if (!model || !HasSignature(*stream, GMFFile::MAGIC.data())) return false;
    return ReadOrReport(*stream, flags, [&] {
        BinaryReader in(*stream);
        GMFFile file;
        if (!file.Read(in) || file.nodes.empty()) return false;
        CheckDepth(file.nodes);
        ContainerBuilder(*model, stream->GetPath(), flags).Build(file);
        return true;
    });
}

} // namespace BrelkEngine::Core
