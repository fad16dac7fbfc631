#pragma once

#include "PluginSDK/MemReader.h"
#include "PluginSDK/MemWriter.h"

#include <array>

// The GMF2 model container; Docs/GMF2.md gives the byte layout. Records refer to each other from 1, and 0 means none.

namespace BrelkEngine {

/// A texture or a material: a file to load, or the name and contents of an embedded one.
struct GMFResource {
    std::u16string path;
    std::span<const uint8_t> data; ///< Views the container's bytes, or memory of whoever writes it.
};

struct GMFVertex {
    std::array<float, 3> position{};
    std::array<float, 2> texCoords{};
    std::array<float, 3> normal{};
    std::array<uint8_t, 48> reserved{};
};
static_assert(sizeof(GMFVertex) == 80);

struct GMFBounds {
    std::array<float, 3> min{}, max{}, center{}, size{};
    float radius = 0;
};
static_assert(sizeof(GMFBounds) == 52);

struct GMFMesh {
    int32_t material = 0;
    GMFBounds bounds;
    std::vector<GMFVertex> vertices;
    std::vector<uint32_t> indices; ///< Three for each triangle.
};

enum GMFNodeKind : int32_t { GMF_NODE_PLAIN = 0, GMF_NODE_MODEL = 1 };

/// Which of a node's transform fields apply, in this order.
enum GMFNodeFlags : int32_t {
    GMF_POSITION = 1,
    GMF_ROTATION = 2,
    GMF_QUATERNION = 4,
    GMF_SCALE = 8,
    GMF_MATRIX = 16,
};

struct GMFNode {
    int32_t kind = GMF_NODE_PLAIN;
    int32_t flags = 0;
    int32_t parent = 0;
    std::array<double, 3> position{};
    std::array<float, 3> rotation{};
    std::array<float, 4> quaternion{0, 0, 0, 1};
    std::array<double, 3> scale{1, 1, 1};
    std::array<double, 16> matrix{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}; ///< Row by row.
    std::array<float, 4> color{1, 1, 1, 1};
    std::u16string name;
    std::string json;
    std::vector<std::vector<int32_t>> lods; ///< The meshes of each level of detail; stored for GMF_NODE_MODEL only.
};

class GMFFile {
public:
    static constexpr std::array<char, 5> MAGIC = {'G', 'M', 'F', '2', 0};
    static constexpr int32_t VERSION = 200;

    /// False, leaving this unchanged, for another format or version, cut-off data, a reference or vertex index out of
    /// range, or parents that form a cycle. The reader's bytes must outlive the embedded data.
    bool Read(MemReader& in) {
        try {
            if (in.Read<std::array<char, 5>>() != MAGIC || in.Read<int32_t>() != VERSION) return false;
            GMFFile file;
            Visit(file, Input{in});
            if (!file.HasValidReferences() || file.HasCycle()) return false;
            *this = std::move(file);
            return true;
        } catch (const FormatError&) {
            return false;
        }
    }

    void Write(MemWriter& out) const {
        out.Write(MAGIC);
        out.Write(VERSION);
        Visit(*this, Output{out});
    }

    std::string json; ///< A JSON document, or empty.
    std::vector<GMFResource> textures;
    std::vector<GMFResource> materials;
    std::vector<GMFMesh> meshes;
    std::vector<GMFNode> nodes;

private:
    struct Input {
        template <typename... T>
        void Values(T&... values) {
            ((values = in.Read<T>()), ...);
        }
        template <typename Container>
        void Array(Container& values) {
            constexpr size_t ELEMENT_SIZE = sizeof(typename Container::value_type);
            values.resize(in.CheckCount(in.Read<uint32_t>(), ELEMENT_SIZE));
            in.Read(values.data(), values.size() * ELEMENT_SIZE);
        }
        void Blob(std::span<const uint8_t>& data) { data = in.Bytes(in.Read<uint64_t>()); }
        template <typename T>
        void List(std::vector<T>& records, auto visit) {
            for (auto count = in.Read<uint32_t>(); count > 0; --count) visit(records.emplace_back());
        }
        MemReader& in;
    };

    struct Output {
        void Values(const auto&... values) { (out.Write(values), ...); }
        void Array(const auto& values) {
            out.Write(static_cast<uint32_t>(values.size()));
            out.Array(values);
        }
        void Blob(std::span<const uint8_t> data) {
            out.Write<uint64_t>(data.size());
            out.Array(data);
        }
        void List(const auto& records, auto visit) {
            out.Write(static_cast<uint32_t>(records.size()));
            for (const auto& record : records) visit(record);
        }
        MemWriter& out;
    };

    /// The layout, stated once for both directions.
    template <typename File, typename Io>
    static void Visit(File& file, Io io) {
        const auto resource = [&](auto& record) {
            io.Array(record.path);
            io.Blob(record.data);
        };
        io.Array(file.json);
        io.List(file.textures, resource);
        io.List(file.materials, resource);
        io.List(file.meshes, [&](auto& mesh) {
            io.Values(mesh.material, mesh.bounds);
            io.Array(mesh.vertices);
            io.Array(mesh.indices);
        });
        io.List(file.nodes, [&](auto& node) {
            io.Values(node.kind, node.flags, node.parent);
            io.Values(node.position, node.rotation, node.quaternion, node.scale, node.matrix, node.color);
            io.Array(node.name);
            io.Array(node.json);
            if (node.kind == GMF_NODE_MODEL) io.List(node.lods, [&](auto& lod) { io.Array(lod); });
        });
    }

    bool HasValidReferences() const {
        const auto refersTo = [](int32_t reference, const auto& records) {
            return reference >= 0 && static_cast<size_t>(reference) <= records.size();
        };
        for (const GMFMesh& mesh : meshes) {
            if (!refersTo(mesh.material, materials)) return false;
            for (const uint32_t index : mesh.indices)
                if (index >= mesh.vertices.size()) return false;
        }
        for (const GMFNode& node : nodes) {
            if (!refersTo(node.parent, nodes)) return false;
            for (const auto& lod : node.lods)
                for (const int32_t mesh : lod)
                    if (mesh == 0 || !refersTo(mesh, meshes)) return false;
        }
        return true;
    }

    bool HasCycle() const {
        std::vector<size_t> firstReachedFrom(nodes.size() + 1);
        for (size_t start = 1; start <= nodes.size(); ++start) {
            size_t node = start;
            for (; node != 0 && firstReachedFrom[node] == 0; node = nodes[node - 1].parent)
                firstReachedFrom[node] = start;
            if (firstReachedFrom[node] == start) return true;
        }
        return false;
    }
};

} // namespace BrelkEngine
