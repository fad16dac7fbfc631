#include "Classes/Loaders/GLTFWriter.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Settings.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "PluginSDK/MemReader.h"

namespace BrelkEngine {

bool Entity::SaveGLTF(const WString& path, int) {
    return Core::GLTFWriter(path).Write(*this);
}

namespace Core {
namespace {

constexpr uint32_t GLB_MAGIC = 0x46546C67, GLB_VERSION = 2, CHUNK_JSON = 0x4E4F534A, CHUNK_BIN = 0x004E4942;
constexpr size_t GLB_HEADERS_SIZE = 28; // of the file and of its two chunks
constexpr size_t ALIGNMENT = 4;
constexpr int MODE_TRIANGLES = 4;
constexpr const char* QUADS_EXTENSION = "BRELK_primitive_quads";

size_t PaddingFor(size_t size) {
    return (ALIGNMENT - size % ALIGNMENT) % ALIGNMENT;
}

void Align(MemWriter& out) {
    out.Array(std::vector<uint8_t>(PaddingFor(out.GetSize())));
}

Vec3 Mirror(const Vec3& v) {
    return {-v.x, v.y, v.z};
}

Json ToJson(const Vec3& v) {
    return {v.x, v.y, v.z};
}

Json SaveGLTFNode(const Entity& entity) {
    Json node;
    if (!entity.name.empty()) node["name"] = ToValidUtf8(entity.name);
    if (entity.GetPosition() != Vec3()) node["translation"] = ToJson(Mirror(entity.GetPosition()));
    if (const Quat q = entity.GetQuaternion(); entity.GetRotation() != Vec3()) node["rotation"] = {-q.x, q.y, q.z, q.w};
    if (entity.GetScale() != Vec3(1, 1, 1)) node["scale"] = ToJson(entity.GetScale());
    if (entity.extras && entity.extras->is_object()) node["extras"] = *entity.extras;
    entity.SaveGLTFExtras(node["extras"]["brelk"]);
    return node;
}

/// The two triangles that each quad is drawn as. The first four indices are the quad again, which the loader turns so
/// that it starts where it did.
std::vector<uint32_t> SplitQuads(const std::vector<uint32_t>& corners) {
    std::vector<uint32_t> triangles;
    for (size_t first = 0; first < corners.size(); first += MESH_QUADS)
        for (const int corner : {1, 2, 3, 0, 1, 3}) triangles.push_back(corners[first + corner]);
    return triangles;
}

/// A material with textures asks for coordinates, even where they are all 0.
bool HasTextures(const Mesh& mesh) {
    return mesh.material && std::ranges::any_of(mesh.material->GetTextures(), [](const auto& slot) { return !!slot; });
}

/// Whether the loader takes a hierarchy of that depth.
bool FitsNesting(const Entity& entity, int depth = 0) {
    return depth <= MemReader::MAX_NESTING &&
           std::ranges::all_of(entity.GetKids(), [&](const auto& kid) { return FitsNesting(*kid, depth + 1); });
}

} // namespace

GLTFWriter::GLTFWriter(const WString& path)
    : path(path), binaryContainer(ExtractExt(path).Lower() == "glb"), companions(path) {}

bool GLTFWriter::Write(const Entity& root) {
    if (!WriteFiles(root)) return false;
    if (source) source->NoteNumbers(path, numbered);
    return true;
}

bool GLTFWriter::WriteFiles(const Entity& root) {
    if (!FitsNesting(root)) {
        Print("Error: The model's hierarchy is too deep to be loaded again.");
        return false;
    }
    const auto* model = dynamic_cast<const Model*>(&root);
    const auto file = model ? model->GetModelBase() : nullptr;
    source = file || !model ? file : model->copiedFrom;
    if (!source) source = Cast<ModelBase>(FindCachedAsset(path));

    document["asset"] = {{"generator", "Brelk Engine glTF Exporter"}, {"version", "2.0"}};
    document["scene"] = Add("scenes", {{"nodes", Json::array({SaveGLTFChildren(root)})}});
    if (file) {
        if (!file->copyright.empty()) document["asset"]["copyright"] = file->copyright;
        for (const auto& material : file->materials)
            if (file->IsSpare(material)) FindMaterial(material);
    }
    WriteMaterials();
    NumberTextures();
    if (!AddColliderFile(files, root, path)) return false;

    const WString bufferName = binaryContainer || buffer.GetSize() == 0 ? WString() : companions.ChoosePart("bin");
    if (buffer.GetSize() > 0) {
        Json record = {{"byteLength", buffer.GetSize()}};
        if (!binaryContainer) record["uri"] = EncodeUri(bufferName.ToUtf8());
        Add("buffers", record);
    }
    std::string json = document.dump(1, '\t', false, Json::error_handler_t::replace);
    if (binaryContainer) return WriteContainer(std::move(json));

    const std::span bytes(buffer.Data(), buffer.GetSize());
    return picturesComplete && files.Add(path, json) &&
           (bytes.empty() || files.Add(companions.GetPath(bufferName), bytes, SAVE_IN_FOLDER)) && files.Commit();
}

bool GLTFWriter::WriteContainer(std::string json) {
    json.insert(json.size() - 1, PaddingFor(json.size()), ' ');
    Align(buffer);
    const size_t total = GLB_HEADERS_SIZE + json.size() + buffer.GetSize();
    if (total > UINT32_MAX) return false;

    MemWriter head;
    head.Array(std::array{GLB_MAGIC, GLB_VERSION, uint32_t(total), uint32_t(json.size()), CHUNK_JSON});
    head.Array(json);
    head.Array(std::array{uint32_t(buffer.GetSize()), CHUNK_BIN});
    const auto write = [&](const std::shared_ptr<Stream>& out) {
        return out->Write(head.Data(), head.GetSize()) == head.GetSize() &&
               out->Write(buffer.Data(), buffer.GetSize()) == buffer.GetSize();
    };
    return files.Add(path, write) && files.Commit();
}

int GLTFWriter::Add(const char* array, Json record) {
    document[array].push_back(std::move(record));
    return static_cast<int>(document[array].size()) - 1;
}

void GLTFWriter::UseExtension(const char* name) {
    Json& used = document["extensionsUsed"];
    if (std::find(used.begin(), used.end(), name) == used.end()) used.push_back(name);
}

int GLTFWriter::SaveGLTFChildren(const Entity& entity) {
    Json node = SaveGLTFNode(entity);
    if (const auto* model = dynamic_cast<const Model*>(&entity))
        if (const auto mesh = AddMesh(*model)) node["mesh"] = *mesh;

    const int index = Add("nodes", std::move(node));
    for (const auto& kid : entity.GetKids()) {
        const int child = SaveGLTFChildren(*kid);
        document["nodes"][index]["children"].push_back(child);
    }
    return index;
}

int GLTFWriter::AddView(const void* data, size_t size) {
    Align(buffer);
    const int view = Add("bufferViews", {{"buffer", 0}, {"byteOffset", buffer.GetSize()}, {"byteLength", size}});
    buffer.Write(data, size);
    return view;
}

template <class T>
int GLTFWriter::AddAccessor(const std::vector<T>& elements, GLTFComponentType componentType, const char* type) {
    const int view = AddView(elements.data(), elements.size() * sizeof(T));
    return Add("accessors",
               {{"bufferView", view}, {"componentType", componentType}, {"count", elements.size()}, {"type", type}});
}

Json GLTFWriter::WriteAttributes(const Mesh& mesh) {
    std::vector<Vec3> positions, normals;
    std::vector<Vec2> texcoords;
    Vec3 low = Mirror(mesh.vertices[0].position), high = low;
    for (const Vertex& vertex : mesh.vertices) {
        positions.push_back(Mirror(vertex.position));
        normals.push_back(Mirror(vertex.normal.Normalize()));
        texcoords.push_back(vertex.texcoords.xy());
        low = Min(low, positions.back());
        high = Max(high, positions.back());
    }
    const auto isUsed = []<class T>(const std::vector<T>& values) {
        return std::ranges::count(values, T()) < std::ssize(values);
    };

    Json attributes = {{"POSITION", AddAccessor(positions, GLTF_FLOAT, "VEC3")}};
    document["accessors"].back().update({{"min", ToJson(low)}, {"max", ToJson(high)}});
    if (isUsed(normals)) {
        std::ranges::replace(normals, Vec3(), Vec3(0, 1, 0)); // all must have a length, even those of unused vertices
        attributes["NORMAL"] = AddAccessor(normals, GLTF_FLOAT, "VEC3");
    }
    if (isUsed(texcoords) || HasTextures(mesh)) attributes["TEXCOORD_0"] = AddAccessor(texcoords, GLTF_FLOAT, "VEC2");
    return attributes;
}

Json GLTFWriter::WritePrimitive(const Mesh& mesh, std::vector<uint32_t> corners) {
    Json primitive = {{"mode", MODE_TRIANGLES}, {"attributes", WriteAttributes(mesh)}};
    if (mesh.polygonPoints == MESH_QUADS) {
        corners = SplitQuads(corners);
        primitive["extensions"][QUADS_EXTENSION] = Json::object();
        UseExtension(QUADS_EXTENSION);
    }
    primitive["indices"] =
        mesh.vertices.size() > UINT16_MAX
            ? AddAccessor(corners, GLTF_UNSIGNED_INT, "SCALAR")
            : AddAccessor(std::vector<uint16_t>(corners.begin(), corners.end()), GLTF_UNSIGNED_SHORT, "SCALAR");

    Json settings = Json::object();
    Mesh::GetSettings().Write(mesh, settings);
    settings.erase("skinned"); // the file has no skin
    if (!settings.empty()) primitive["extras"]["brelk"] = std::move(settings);

    if (!mesh.material) return primitive;
    primitive["material"] = FindMaterial(mesh.material);
    for (int slot = 0; source && slot < TEXTURE_SLOT_COUNT; ++slot)
        if (const int number = source->FindNumber(mesh, slot); number >= 0)
            successors.emplace_back(mesh.material->GetTexture(slot), number);
    return primitive;
}

int GLTFWriter::FindMaterial(const std::shared_ptr<Material>& material) {
    const auto entry = std::ranges::find(materials, material);
    const auto index = entry - materials.begin();
    if (entry == materials.end()) materials.push_back(material);
    return int(index);
}

std::optional<int> GLTFWriter::AddMesh(const Model& model) {
    Json record;
    for (const auto& mesh : model.lods[0]->meshes)
        if (auto corners = GetMirroredCorners(*mesh); !corners.empty())
            record["primitives"].push_back(WritePrimitive(*mesh, std::move(corners)));
    if (record.is_null()) return std::nullopt;

    // The file has one name for all the meshes of a model.
    const WString& meshName = model.lods[0]->meshes.front()->name;
    if (const WString& name = meshName.empty() ? model.name : meshName; !name.empty())
        record["name"] = ToValidUtf8(name);
    return Add("meshes", std::move(record));
}

} // namespace Core
} // namespace BrelkEngine
