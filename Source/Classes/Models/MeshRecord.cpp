#include "Classes/Models/Mesh.h"

#include "Classes/Core/Settings.h"
#include "Classes/Files/Stream.h"
#include "Classes/Scene/Scene.h"

#include <nlohmann/json.hpp>

#include <cmath>

namespace BrelkEngine {
namespace {

/// The members that say where an array lies in the side file.
struct ArrayKeys {
    const char* offset;
    const char* count;
    const char* stride;
};
constexpr ArrayKeys VERTEX_KEYS = {"vertices", "vertexCount", "vertexStride"};
constexpr ArrayKeys INDEX_KEYS = {"indices", "indiceCount", "indiceSize"};
constexpr ArrayKeys PRIMITIVE_KEYS = {"primitives", "primitiveCount", "primitiveSize"};

constexpr std::pair<const char*, Vec3 Vertex::*> VECTOR_KEYS[] = {{"position", &Vertex::position},
                                                                  {"normal", &Vertex::normal},
                                                                  {"tangent", &Vertex::tangent},
                                                                  {"bitangent", &Vertex::bitangent}};

template <class T>
bool WriteArray(const std::vector<T>& values, const ArrayKeys& keys, Json& record, Stream& side) {
    record[keys.offset] = side.GetPosition();
    record[keys.count] = values.size();
    record[keys.stride] = sizeof(T);
    return side.Write(values.data(), values.size() * sizeof(T)) == values.size() * sizeof(T);
}

/// Reads the side file's array, or converts each element of one that stands in the record.
template <class T, class Convert>
bool ReadArray(std::vector<T>& values, const ArrayKeys& keys, const Json& record, Stream* side, Convert convert) {
    const Json& offset = Member(record, keys.offset);
    if (offset.is_array()) {
        for (const Json& element : offset) values.push_back(convert(element));
        return true;
    }
    if (!offset.is_number()) return true;

    const Json &count = Member(record, keys.count), &stride = Member(record, keys.stride);
    if (!offset.is_number_unsigned() || !count.is_number_unsigned()) return false;
    if (stride.is_number() && stride != sizeof(T)) return false;
    if (count == 0) return true;
    if (!side) return false;
    const uint64_t start = offset, size = side->GetSize();
    if (start > size || count.get<uint64_t>() > (size - start) / sizeof(T)) return false;

    values.resize(count.get<size_t>());
    side->Seek(start);
    return side->Read(values.data(), values.size() * sizeof(T)) == values.size() * sizeof(T);
}

Json VertexToJson(const Vertex& vertex) {
    Json record;
    for (const auto& [key, field] : VECTOR_KEYS)
        record[key] = {(vertex.*field).x, (vertex.*field).y, (vertex.*field).z};
    record["texCoords"] = {vertex.texcoords.x, vertex.texcoords.y};
    if (vertex.boneindices != Vertex().boneindices) record["boneIndices"] = vertex.boneindices;
    if (const Vec4& w = vertex.boneweights; w != Vertex().boneweights) record["boneWeights"] = {w.x, w.y, w.z, w.w};
    return record;
}

Vertex JsonToVertex(const Json& record) {
    const auto read = [&](const char* key, auto& field, size_t size) {
        const auto values = JsonToFloats(Member(record, key));
        for (size_t i = 0; i < std::min(size, values.size()); ++i) field[i] = values[i];
    };
    Vertex vertex;
    read("tangents", vertex.tangent, 3);
    for (const auto& [key, field] : VECTOR_KEYS) read(key, vertex.*field, 3);
    read("texCoords", vertex.texcoords, 2);
    read("boneWeights", vertex.boneweights, 4);
    Vec4 bones(0, 0, 0, 0);
    read("boneIndices", bones, 4);
    for (int i = 0; i < 4; ++i) vertex.boneindices[i] = static_cast<uint8_t>(std::clamp<float>(bones[i], 0, UINT8_MAX));
    vertex.displacement = ValueOr(Member(record, "displacement"), vertex.displacement);
    return vertex;
}

Json PrimitiveToJson(const PrimitiveInfo& primitive) {
    const auto& [flags, param] = primitive;
    return {{"flags", flags}, {"param", {param.x, param.y, param.z, param.w}}};
}

PrimitiveInfo JsonToPrimitive(const Json& record) {
    PrimitiveInfo primitive = {.flags = ValueOr(Member(record, "flags"), 0)};
    if (const auto param = JsonToFloats(Member(record, "param")); param.size() == 4)
        primitive.param = {param[0], param[1], param[2], param[3]};
    return primitive;
}

bool IsPlain(const PrimitiveInfo& primitive) {
    return primitive.flags == 0 && primitive.param == Vec4();
}

/// What is no number gives an index that no vertex has.
uint32_t JsonToIndex(const Json& value) {
    return value.is_boolean() ? value.get<bool>() : ValueOr(value, -1);
}

bool HasFinitePosition(const Vertex& vertex) {
    return std::isfinite(vertex.position.x + vertex.position.y + vertex.position.z);
}

} // namespace

const Core::SettingTable<Mesh>& Mesh::GetSettings() {
    static const Core::SettingTable<Mesh> settings(
        {{"name", &Mesh::name, [](Mesh& mesh, const WString& value) { mesh.name = value; }},
         {"surfaceValue", &Mesh::GetSurfaceValue, &Mesh::SetSurfaceValue},
         {"skinned", &Mesh::GetSkinned, &Mesh::SetSkinned}},
        *CreateMesh());
    return settings;
}

bool Mesh::Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene) const {
    record["material"] = scene.ReferTo(material);
    record["polygonVertices"] = polygonPoints;
    GetSettings().Write(*this, record);
    const bool isPlain = std::ranges::all_of(primitives, IsPlain);
    if (isPlain && !primitives.empty()) record[PRIMITIVE_KEYS.count] = primitives.size();
    if (side)
        return WriteArray(vertices, VERTEX_KEYS, record, *side) && WriteArray(indices, INDEX_KEYS, record, *side) &&
               (isPlain || WriteArray(primitives, PRIMITIVE_KEYS, record, *side));

    Json& list = record["vertices"] = Json::array();
    for (const Vertex& vertex : vertices) list.push_back(VertexToJson(vertex));
    record["indices"] = indices;
    if (!isPlain)
        for (const PrimitiveInfo& primitive : primitives) record["primitives"].push_back(PrimitiveToJson(primitive));
    return true;
}

bool Mesh::Load(const Json& record, const std::shared_ptr<Stream>& side, const Scene& scene) {
    std::vector<Vertex> newVertices;
    std::vector<uint32_t> newIndices;
    std::vector<PrimitiveInfo> newPrimitives;
    if (!ReadArray(newIndices, INDEX_KEYS, record, side.get(), JsonToIndex) ||
        !ReadArray(newVertices, VERTEX_KEYS, record, side.get(), JsonToVertex) ||
        !ReadArray(newPrimitives, PRIMITIVE_KEYS, record, side.get(), JsonToPrimitive) ||
        !std::ranges::all_of(newVertices, HasFinitePosition))
        return false;
    if (newPrimitives.empty()) // the file may only have their number
        newPrimitives.resize(std::clamp<int64_t>(ValueOr(Member(record, PRIMITIVE_KEYS.count), 0), 0,
                                                 std::max(newIndices.size(), newVertices.size())));
    if (!SetGeometry(std::move(newVertices), std::move(newIndices), std::move(newPrimitives))) return false;
    GetSettings().Read(*this, record);

    if (auto found = scene.ResolveMaterial(Member(record, "material"))) SetMaterial(std::move(found));
    UpdateBounds();
    Finalize();
    return true;
}

} // namespace BrelkEngine
