#include "Editor/Thumbnails/ModelInfo.h"

#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Editor/Thumbnails/MaterialThumbnailGenerator.h"
#include "PluginSDK/GMFFile.h"

namespace BrelkEngine::Editor {
namespace {

/// Nodes may list one mesh any number of times, so a small file could ask for any amount of memory.
constexpr size_t MAX_REPEATED_BYTES = 256 << 20;

std::shared_ptr<Stream> OpenResource(const GMFResource& resource, const WString& modelPath) {
    const WString name = CleanPath(resource.path);
    if (name.empty() || IsUrl(name)) return nullptr;
    if (resource.data.empty())
        return ReadFile(name.starts_with(u'.') ? Core::PathBeside(modelPath, name) : name, LOAD_QUIET);
    const auto bytes = CreateStaticBuffer(resource.data.data(), resource.data.size());
    return CreateBufferStream(bytes, Core::PathBeside(modelPath, name));
}

std::vector<MaterialInfo> ReadMaterials(const GMFFile& file, const WString& modelPath) {
    std::vector<MaterialInfo> materials;
    for (const GMFResource& resource : file.materials) {
        MaterialInfo info =
            MaterialThumbnailGenerator::ReadInfo(OpenResource(resource, modelPath)).value_or(MaterialInfo());
        if (size_t(info.diffuseIndex) < file.textures.size())
            info.diffuse = MaterialInfo::ReadTexture(OpenResource(file.textures[info.diffuseIndex], modelPath));
        materials.push_back(std::move(info));
    }
    return materials;
}

MeshInfo ReadMesh(const GMFMesh& source, const GMFNode& node, const std::vector<MaterialInfo>& materials) {
    const auto vector = [](const std::array<float, 3>& v) { return Vec3(v[0], v[1], v[2]); };
    MeshInfo mesh;
    if (!materials.empty()) mesh.material = materials[Max(source.material - 1, 0)];
    mesh.color = {node.color[0], node.color[1], node.color[2], node.color[3]};
    for (const GMFVertex& v : source.vertices)
        mesh.vertices.push_back({vector(v.position), vector(v.normal), {v.texCoords[0], v.texCoords[1]}});
    mesh.indices = source.indices;
    return mesh;
}

} // namespace

bool ModelInfo::Load(const std::shared_ptr<Stream>& stream) {
    if (!stream || !Core::HasSignature(*stream, GMFFile::MAGIC.data())) return false;
    BinaryReader in(*stream);
    GMFFile file; // checks every mesh number and vertex index
    if (!file.Read(in)) return false;

    const auto materials = ReadMaterials(file, stream->GetPath());
    std::vector<MeshInfo> read;
    size_t bytes = 0;
    for (const GMFNode& node : file.nodes) {
        if (node.kind != GMF_NODE_MODEL || node.lods.empty()) continue;
        for (const int32_t number : node.lods.front()) {
            const MeshInfo& mesh = read.emplace_back(ReadMesh(file.meshes[number - 1], node, materials));
            bytes += sizeof mesh + std::span(mesh.vertices).size_bytes() + std::span(mesh.indices).size_bytes();
            if (bytes > in.GetSize() + MAX_REPEATED_BYTES) return false;
        }
    }
    json = ParseJson(file.json);
    meshes = std::move(read);
    return true;
}

Aabb ModelInfo::GetBounds() const {
    Vec3 low(INFINITY), high(-INFINITY);
    for (const MeshInfo& mesh : meshes) {
        for (const softraster::RasterVertex& vertex : mesh.vertices) {
            low = Min(low, vertex.position);
            high = Max(high, vertex.position);
        }
    }
    return low.x <= high.x ? Aabb(low, high) : Aabb();
}

} // namespace BrelkEngine::Editor
