#include "Editor/Thumbnails/ModelInfo.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Loaders/GLTFDocument.h"

namespace BrelkEngine::Editor {
namespace {

using namespace Core;

/// Quads run the other way round than triangles.
std::vector<uint32_t> Triangulate(const GLTFGeometry& geometry) {
    if (geometry.polygonPoints == 3) return geometry.indices;
    std::vector<uint32_t> indices;
    for (size_t first = 0; first + 4 <= geometry.indices.size(); first += 4)
        for (const int corner : {2, 1, 0, 0, 3, 2}) indices.push_back(geometry.indices[first + corner]);
    return indices;
}

void ComputeNormals(MeshInfo& mesh) {
    for (size_t first = 0; first + 3 <= mesh.indices.size(); first += 3) {
        const auto corner = [&](int i) -> auto& { return mesh.vertices[mesh.indices[first + i]]; };
        const Vec3 normal = (corner(1).position - corner(0).position).Cross(corner(2).position - corner(0).position);
        for (int i = 0; i < 3; ++i) corner(i).normal += normal;
    }
    for (auto& vertex : mesh.vertices) vertex.normal = vertex.normal.Normalize();
}

MeshInfo BackOf(MeshInfo mesh) {
    std::ranges::reverse(mesh.indices);
    for (auto& vertex : mesh.vertices) vertex.normal = -vertex.normal;
    return mesh;
}

class SceneReader {
public:
    explicit SceneReader(GLTFDocument& document) : document(document) {}

    std::vector<MeshInfo> Read() {
        for (const GLTFPlacement& placement : document.PlaceNodes()) {
            const GLTFNode& node = document.nodes[placement.node];
            if (node.mesh < 0) continue;
            for (const GLTFPrimitive& primitive : GLTFAt(document.meshes, node.mesh).primitives)
                AddPrimitive(primitive, placement.matrix);
        }
        return std::move(meshes);
    }

private:
    void AddPrimitive(const GLTFPrimitive& primitive, const Mat4& matrix) {
        document.Claim(sizeof(MeshInfo));
        const GLTFGeometry geometry = document.ReadGeometry(primitive);
        if (geometry.indices.empty()) return;

        MeshInfo mesh;
        for (const Vertex& v : geometry.vertices)
            mesh.vertices.push_back({matrix * v.position, matrix.TransformVector(v.normal), v.texcoords.xy()});
        mesh.indices = Triangulate(geometry);
        if (matrix.GetDeterminant() < 0) std::ranges::reverse(mesh.indices);
        if (!geometry.hasNormals) ComputeNormals(mesh);

        if (size_t(primitive.material) < document.materials.size()) {
            const GLTFMaterial& material = document.materials[primitive.material];
            mesh.material.color = material.color.xyz();
            mesh.material.diffuse = GetTexture(material.baseColorTexture.index, material.alphaMode == "OPAQUE");
            mesh.material.emissionMap = GetTexture(material.emissiveTexture.index, true);
            const bool lostEmission = material.emissiveTexture.index >= 0 && !mesh.material.emissionMap;
            if (!lostEmission) mesh.material.emission = material.emission;
            if (material.doubleSided) meshes.push_back(BackOf(mesh));
        }
        meshes.push_back(std::move(mesh));
    }

    std::shared_ptr<Pixmap> GetTexture(int texture, bool opaque) {
        if (size_t(texture) >= document.textures.size()) return nullptr;
        const int source = document.textures[texture].source;
        if (size_t(source) >= document.images.size()) return nullptr;
        const auto [entry, added] = images.try_emplace({source, opaque});
        if (added) entry->second = ReadImage(document.images[source], opaque);
        return entry->second;
    }

    std::shared_ptr<Pixmap> ReadImage(const GLTFImage& image, bool opaque) {
        const WString path = document.GetImagePath(image);
        const auto pixmap = path.empty() ? MaterialInfo::ReadTexture(document.OpenEmbeddedImage(image))
                                         : MaterialInfo::ReadTexture(path);
        if (!pixmap) return nullptr;
        const auto bytes = pixmap->pixels->Bytes();
        document.Claim(bytes.size());
        for (size_t alpha = 3; opaque && alpha < bytes.size(); alpha += 4) bytes[alpha] = 255;
        return pixmap;
    }

    GLTFDocument& document;
    std::map<std::pair<int, bool>, std::shared_ptr<Pixmap>> images;
    std::vector<MeshInfo> meshes;
};

} // namespace

bool ModelInfo::LoadGLTF(Stream& stream) {
    try {
        auto document = GLTFDocument::Read(stream);
        if (document) meshes = SceneReader(*document).Read();
        return document.has_value();
    } catch (const FormatError&) {
        return false;
    }
}

} // namespace BrelkEngine::Editor
