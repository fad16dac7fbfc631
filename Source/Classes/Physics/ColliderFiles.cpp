#include "Classes/Physics/Collider.h"

#include "Classes/Files/AssetJson.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/FileSystem.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

using Physics::PhysicsShape;

constexpr char BINARY_MAGIC[] = "PHY";
constexpr int BINARY_VERSION = 2;
constexpr size_t POINT_FLOATS = 3, TRIANGLE_FLOATS = 9;

constexpr std::pair<ShapeKind, const char*> KIND_NAMES[] = {
    {ShapeKind::Box, "BOX"},       {ShapeKind::Cylinder, "CYLINDER"},     {ShapeKind::Cone, "CONE"},
    {ShapeKind::Sphere, "SPHERE"}, {ShapeKind::ConvexHull, "CONVEXHULL"}, {ShapeKind::Mesh, "MESH"},
};

bool IsPrimitive(ShapeKind kind) {
    return kind >= ShapeKind::Box && kind <= ShapeKind::Sphere;
}

bool HasVertices(ShapeKind kind) {
    return kind == ShapeKind::ConvexHull || kind == ShapeKind::Mesh;
}

std::shared_ptr<Collider> FinishShape(std::shared_ptr<PhysicsShape> shape) {
    if (!shape->HasUsableNumbers()) throw FormatError("number out of range");
    return std::make_shared<Collider>(std::move(shape));
}

std::vector<float> ReadTriangles(BinaryReader& in) {
    const auto vertexCount = in.Read<uint32_t>(), triangleCount = in.Read<uint32_t>();
    const auto vertices = in.Array<Vec3>(vertexCount);
    std::vector<float> floats;
    for (const auto& [a, b, c] : in.Array<std::array<uint32_t, 3>>(triangleCount)) {
        if (std::max({a, b, c}) >= vertexCount) throw FormatError("index out of range");
        if (a == b || b == c || c == a) continue;
        for (const Vec3& corner : {vertices[a], vertices[b], vertices[c]})
            floats.insert(floats.end(), {corner.x, corner.y, corner.z});
    }
    return floats;
}

/// Null for a record that makes no shape.
std::shared_ptr<Collider> ReadBinaryShape(BinaryReader& in) {
    auto shape = std::make_shared<PhysicsShape>(in.Read<ShapeKind>());
    if (IsPrimitive(shape->kind)) {
        shape->offset = in.Read<Vec3>();
        shape->rotation = in.Read<Vec3>();
        shape->size = in.Read<Vec3>();
    } else if (shape->kind == ShapeKind::ConvexHull) {
        shape->vertices = in.Array<float>(in.Read<uint32_t>() * POINT_FLOATS);
        if (shape->vertices.size() <= TRIANGLE_FLOATS) return nullptr;
    } else if (shape->kind == ShapeKind::Mesh) {
        shape->vertices = ReadTriangles(in);
        if (shape->vertices.empty()) return nullptr;
    } else {
        return nullptr;
    }
    return FinishShape(std::move(shape));
}

Vec3 ReadVector(const Json& array, Vec3 value) {
    for (size_t i = 0; array.is_array() && i < Min(array.size(), 3u); ++i)
        if (array[i].is_number()) value[i] = array[i].get<float>();
    return value;
}

std::vector<float> ReadSideFloats(Stream* side, const Json& position, const Json& count) {
    if (!side || !count.is_number_integer() || count.get<int64_t>() < 3 || position.get<uint64_t>() > side->GetSize())
        throw FormatError("bad vertex list");
    side->Seek(position.get<uint64_t>());
    if (count.get<uint64_t>() > side->GetRemaining() / sizeof(Vec3)) throw FormatError("unexpected end of the data");

    std::vector<float> floats(count.get<uint64_t>() * POINT_FLOATS);
    side->Read(floats.data(), floats.size() * sizeof(float));
    return floats;
}

/// Null for an object that makes no shape.
std::shared_ptr<Collider> ReadJsonShape(const Json& object, Stream* side) {
    const Json& name = Member(object, "shape");
    const auto entry = std::ranges::find_if(KIND_NAMES, [&](const auto& named) { return name == named.second; });
    if (entry == std::end(KIND_NAMES)) return nullptr;

    auto shape = std::make_shared<PhysicsShape>(entry->first);
    if (IsPrimitive(shape->kind)) {
        shape->size = ReadVector(Member(object, "size"), Vec3(1));
        shape->offset = ReadVector(Member(object, "offset"), {});
        if (shape->kind != ShapeKind::Box) shape->size.z = shape->size.x;
        if (shape->kind == ShapeKind::Sphere)
            shape->size.y = shape->size.x;
        else
            shape->rotation = ReadVector(Member(object, "rotation"), {});
        return FinishShape(std::move(shape));
    }

    const Json& vertices = Member(object, "vertices");
    auto& floats = shape->vertices;
    if (vertices.is_number_integer()) {
        floats = ReadSideFloats(side, vertices, Member(object, "vertexCount"));
    } else if (vertices.is_array()) {
        for (const Json& value : vertices)
            if (value.is_number()) floats.push_back(value.get<float>());
    } else {
        return nullptr;
    }
    floats.resize(floats.size() - floats.size() % (shape->kind == ShapeKind::Mesh ? TRIANGLE_FLOATS : POINT_FLOATS));
    return FinishShape(std::move(shape));
}

bool WriteJsonShape(Json& object, const PhysicsShape& shape, Stream* side) {
    for (const auto& [kind, name] : KIND_NAMES)
        if (kind == shape.kind) object["shape"] = name;

    if (!HasVertices(shape.kind)) {
        for (const auto& [key, value] :
             {std::pair("size", shape.size), {"offset", shape.offset}, {"rotation", shape.rotation}})
            object[key] = {value.x, value.y, value.z};
        return true;
    }

    // Readers refuse a side list of fewer than three points.
    if (!side || shape.vertices.size() < TRIANGLE_FLOATS) {
        object["vertices"] = shape.vertices;
        return true;
    }
    object["vertexCount"] = shape.vertices.size() / POINT_FLOATS;
    object["vertices"] = side->GetPosition();
    const uint64_t bytes = shape.vertices.size() * sizeof(float);
    return side->Write(shape.vertices.data(), bytes) == bytes;
}

} // namespace

std::shared_ptr<Collider> LoadCollider(const WString& path, int flags) {
    return LoadCachedAsset<Collider>(path, flags, [&](Collider& collider) {
        if (collider.Reload(flags)) return true;
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load collider \"" + collider.GetPath() + "\"");
        return false;
    });
}

bool Collider::Reload(int flags) {
    if (path.empty()) return false;
    if (!(flags & LOAD_QUIET)) Print("Loading collider " + ShownPath(path));
    const auto stream = OpenSource(flags);
    if (!stream && !(flags & LOAD_QUIET)) Print("Error: Failed to read file " + ShownPath(path) + ".");
    return Load(stream, flags);
}

bool Collider::Load(const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return false;
    const uint64_t start = stream->GetPosition();
    if (stream->ReadString(sizeof BINARY_MAGIC) == BINARY_MAGIC) return LoadBinary(*stream, flags);

    stream->Seek(start);
    return ReadJson(Member(LoadAssetJson(stream, flags), "collider"), nullptr, flags);
}

bool Collider::LoadBinary(Stream& stream, int flags) {
    std::vector<std::shared_ptr<Collider>> members;
    try {
        BinaryReader in(stream);
        if (in.Read<int32_t>() != BINARY_VERSION) {
            Print("Error: Unsupported shape file version.");
            return false;
        }
        for (uint64_t left = in.CheckCount(in.Read<uint32_t>(), sizeof(ShapeKind)); left > 0; --left)
            if (auto member = ReadBinaryShape(in)) members.push_back(std::move(member));
    } catch (const FormatError& error) {
        if (!(flags & LOAD_QUIET)) Print(std::string("Error: Damaged collider: ") + error.what() + ".");
        return false;
    }

    if (members.size() == 1) {
        Unload();
        shape = members.front()->shape;
    } else {
        SetMembers(members);
    }
    return true;
}

bool Collider::ReadJson(const Json& object, const std::shared_ptr<Stream>& side, int) {
    if (!object.is_object()) return false;
    std::vector<std::shared_ptr<Collider>> members;
    try {
        if (const Json& list = Member(object, "subShapes"); list.is_array())
            for (const Json& element : list) members.push_back(ReadJsonShape(element, side.get()));
    } catch (const FormatError&) {
        return false;
    }
    SetMembers(members);
    return true;
}

bool Collider::WriteJson(Json& object, const std::shared_ptr<Stream>& side, int flags) const {
    Json& list = object["subShapes"] = Json::array();
    for (const auto& member : GetKind() == ShapeKind::Compound ? shape->subShapes : std::vector{shape})
        if (!WriteJsonShape(list.emplace_back(), *member, flags & SAVE_ASCII ? nullptr : side.get())) return false;
    return true;
}

bool Collider::Save(const WString& target, int flags) {
    Json document;
    return WriteJson(document["collider"], nullptr, flags) && SaveJson(document, target);
}

} // namespace BrelkEngine
