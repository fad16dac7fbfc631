// Reads and writes models in the binary STL format, which 3-D printers use. Docs/Plugins.md tells how to build it.

#include "PluginSDK/GMFFile.h"
#include "PluginSDK/PluginInterface.h"

#include <nlohmann/json.hpp>

#include <bit>
#include <string>

using namespace BrelkEngine;
using Json = nlohmann::json;
using Point = std::array<float, 3>;

namespace {

constexpr uint64_t HEADER_SIZE = 80;

#pragma pack(push, 1)
struct Triangle {
    Point normal{};
    std::array<Point, 3> corners{};
    uint16_t attributes = 0;
};
#pragma pack(pop)
static_assert(sizeof(Triangle) == 50);

/// STL is right-handed with Z up, and the engine left-handed with Y up. This goes both ways, and mirrors, so the
/// corners of a triangle change their order as well.
Point SwapAxes(const Point& point) {
    return {point[0], point[2], point[1]};
}

/// A matrix is 16 floats, row by row: the X, Y and Z axes, then the position. Each is the hexadecimal text of its bits.
Point Transform(const Json& matrix, const Point& point) {
    const auto element = [&](int row, int column) {
        return std::bit_cast<float>(uint32_t(std::stoul(matrix[row * 4 + column].get<std::string>(), nullptr, 16)));
    };
    Point result;
    for (int i = 0; i < 3; ++i)
        result[i] = point[0] * element(0, i) + point[1] * element(1, i) + point[2] * element(2, i) + element(3, i);
    return result;
}

} // namespace

namespace PluginExports {

const char* GetPluginInfo() {
    return R"({
        "title": "STL",
        "description": "Reads and writes binary STL models.",
        "threadSafe": true,
        "loadModelExtensions": [{"extension": "stl", "description": "Stereolithography"}],
        "saveModelExtensions": [{"extension": "stl", "description": "Stereolithography"}],
        "collapseSavedModels": true
    })";
}

// The context is the memory for the answer.
void* CreateContext() {
    return new MemWriter;
}

void FreeContext(void* context) {
    delete static_cast<MemWriter*>(context);
}

const void* LoadModel(void* context, const void* data, uint64_t size, const char*, uint64_t* resultSize) try {
    MemReader in(std::span(static_cast<const uint8_t*>(data), size));
    in.Skip(HEADER_SIZE);
    const auto count = in.Read<uint32_t>();
    if (count == 0 || in.GetRemaining() != count * sizeof(Triangle)) return nullptr; // not an STL file

    GMFFile file;
    GMFMesh& mesh = file.meshes.emplace_back();
    for (const Triangle& triangle : in.Array<Triangle>(count)) {
        for (const int corner : {0, 2, 1}) {
            mesh.indices.push_back(static_cast<uint32_t>(mesh.vertices.size()));
            mesh.vertices.push_back(
                {.position = SwapAxes(triangle.corners[corner]), .normal = SwapAxes(triangle.normal)});
        }
    }
    GMFNode& node = file.nodes.emplace_back();
    node.kind = GMF_NODE_MODEL;
    node.lods = {{1}}; // the first mesh

    auto& out = *static_cast<MemWriter*>(context);
    file.Write(out);
    *resultSize = out.GetSize();
    return out.Data();
} catch (const FormatError&) { // shorter than the header
    return nullptr;
}

const void* SaveModel(void* context, const char* json, uint64_t, const void* binary, uint64_t binarySize, const char*,
                      uint64_t* resultSize, int32_t) try {
    const Json scene = Json::parse(json)["scene"];
    const Json& matrix = scene["entities"][0]["matrix"]; // of the only model, as the description asks for
    MemReader in(std::span(static_cast<const uint8_t*>(binary), binarySize));

    std::vector<Triangle> triangles;
    for (const Json& mesh : scene["meshes"]) {
        std::vector<Point> vertices;
        for (uint64_t i = 0; i < mesh["vertexCount"]; ++i) {
            in.Seek(mesh["vertices"].get<uint64_t>() + i * mesh["vertexStride"].get<uint64_t>());
            vertices.push_back(SwapAxes(Transform(matrix, in.Read<Point>())));
        }
        in.Seek(mesh["indices"]);
        const auto indices = in.Array<uint32_t>(mesh["indiceCount"]);

        const size_t points = mesh["polygonVertices"]; // 1 and 2 are points and lines, which STL lacks
        for (size_t first = 0; points >= 3 && first + points <= indices.size(); first += points) {
            const auto corner = [&](size_t i) { return vertices.at(indices[first + i]); };
            if (points == 3)
                triangles.push_back({.corners = {corner(0), corner(2), corner(1)}});
            else // a quad runs the other way round
                triangles.insert(triangles.end(), {{.corners = {corner(0), corner(1), corner(2)}},
                                                   {.corners = {corner(0), corner(2), corner(3)}}});
        }
    }

    auto& out = *static_cast<MemWriter*>(context);
    out.Write(std::array<char, HEADER_SIZE>{});
    out.Write(static_cast<uint32_t>(triangles.size()));
    out.Write(triangles.data(), triangles.size() * sizeof(Triangle));
    *resultSize = out.GetSize();
    return out.Data();
} catch (const std::exception&) { // none may leave a plug-in
    return nullptr;
}

} // namespace PluginExports
