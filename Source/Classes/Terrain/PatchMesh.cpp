#include "Classes/Terrain/PatchMesh.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/BuiltinFiles.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"

#include <map>

namespace BrelkEngine {
namespace {

constexpr const char* INDEX_EXTENSION = ".indicearray";
constexpr const char* VERTEX_EXTENSION = ".vertexarray";

/// X and Z, as a vertex file holds them.
using PatchPoint = std::array<uint8_t, 2>;

String PatchPath(int level, const char* extension) {
    return "Source/patch" + std::to_string(level + 1) + extension;
}

/// A level is an inner grid that is set in from the border by half its spacing, and a ring of fans around that.
class PatchGeometry {
public:
    explicit PatchGeometry(int level) : spacing(1 << level), inset(spacing / 2) {
        for (int z = inset; z + spacing <= PATCH_SIZE; z += spacing) {
            for (int x = inset; x + spacing <= PATCH_SIZE; x += spacing) {
                AddTriangle({x, z}, {x, z + spacing}, {x + spacing, z + spacing});
                AddTriangle({x, z}, {x + spacing, z + spacing}, {x + spacing, z});
            }
        }
        if (inset > 0)
            for (int side = 0; side < 4; ++side) AddRingSide(side);
    }

    std::vector<PatchPoint> points;
    std::vector<uint16_t> indices;

private:
    void AddRingSide(int quarterTurns) {
        const auto at = [&](int along, int inwards) {
            iVec2 point(along, inwards);
            for (int turn = 0; turn < quarterTurns; ++turn) point = iVec2(PATCH_SIZE - point.y, point.x);
            return point;
        };
        for (int first = 0; first < PATCH_SIZE; first += spacing) {
            const iVec2 hub = at(first + inset, inset);
            for (int step = first; step < first + spacing; ++step) AddTriangle(at(step, 0), hub, at(step + 1, 0));
            if (first > 0) AddTriangle(at(first - inset, inset), hub, at(first, 0));
        }
    }

    void AddTriangle(const iVec2& a, const iVec2& b, const iVec2& c) {
        for (const iVec2& corner : {a, b, c}) {
            const PatchPoint point{uint8_t(corner.x), uint8_t(corner.y)};
            const auto [entry, isNew] = indexOf.try_emplace(point, uint16_t(points.size()));
            if (isNew) points.push_back(point);
            indices.push_back(entry->second);
        }
    }

    int spacing, inset;
    std::map<PatchPoint, uint16_t> indexOf;
};

template <class T>
std::shared_ptr<Buffer> ToBuffer(const std::vector<T>& values) {
    return CreateBuffer(values.data(), values.size() * sizeof(T));
}

template <class T>
std::vector<T> ReadArray(const String& path) {
    const auto file = LoadBuffer(path, LOAD_QUIET);
    Assert(file);
    return BinaryReader(file).Array<T>(file->GetSize() / sizeof(T));
}

} // namespace

void AddPatchFiles() {
    for (int level = 0; level < PATCH_LEVELS; ++level) {
        AddGeneratedFile(PatchPath(level, INDEX_EXTENSION), [=] { return ToBuffer(PatchGeometry(level).indices); });
        AddGeneratedFile(PatchPath(level, VERTEX_EXTENSION), [=] { return ToBuffer(PatchGeometry(level).points); });
    }
}

std::shared_ptr<Mesh> LoadPatchMesh(int level) {
    std::vector<Vertex> vertices;
    for (const auto& [x, z] : ReadArray<PatchPoint>(PatchPath(level, VERTEX_EXTENSION))) {
        Vertex& vertex = vertices.emplace_back(Vec3(x, 0, z), Vec3(0, 1, 0), Vec2());
        vertex.tangent = Vec3(1, 0, 0);
        vertex.bitangent = Vec3(0, 0, -1);
    }
    const auto indices = ReadArray<uint16_t>(PatchPath(level, INDEX_EXTENSION));
    auto mesh = CreateMesh(MESH_TRIANGLES, std::move(vertices), {indices.begin(), indices.end()});
    if (!mesh) RuntimeError("Invalid terrain patch file \"" + PatchPath(level, INDEX_EXTENSION) + "\".");
    return mesh;
}

std::shared_ptr<Mesh> CreateQuadPatchMesh(int level) {
    const int segments = PATCH_SIZE >> level;
    auto mesh = CreatePlane(nullptr, PATCH_SIZE, PATCH_SIZE, segments, segments, MESH_QUADS)->lods[0]->meshes[0];
    for (Vertex& vertex : mesh->EditVertices()) {
        vertex.position += Vec3(PATCH_SIZE / 2, 0, PATCH_SIZE / 2);
        vertex.displacement = 1;
    }
    return mesh;
}

} // namespace BrelkEngine
