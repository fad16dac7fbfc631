#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Models/Vertex.h"

#include <array>
#include <span>
#include <vector>

namespace BrelkEngine {

class BinaryReader;
class Stream;
struct PickInfo;

/// A bounding-volume tree over triangles, for picks. It is independent of the physics engine and never changes once
/// built or loaded, so any number of threads may query it.
class MeshCollider : public Object {
public:
    /// Only for an empty collider. False for empty arrays, an index out of range, or a polygon size other than 3 or 4.
    /// The quad (a, b, c, d) becomes the triangles (a, b, c) and (c, d, a).
    bool Build(const std::vector<Vertex>& vertices, const std::vector<uint32_t>& indices, int polygonPoints);

    /// Sweeps a sphere against the triangles' fronts and fills `pick` with the sphere's centre at the touch, the
    /// normal and the triangle. Without `closest` any touch will do. The collider must not be empty. `placement` brings
    /// the triangles into the space of the sphere; one that mirrors them leaves their fronts outside.
    bool Pick(const Vec3& start, const Vec3& end, float radius, bool closest, PickInfo& pick,
              const Mat4& placement = {}) const;

    /// With `flip`, each group of three triangle numbers in a leaf is reversed. False when writing fails.
    bool Save(Stream& stream, bool flip = false) const;
    /// False, with the collider left empty, for truncated or inconsistent data.
    bool Load(Stream& stream, bool flip = false);

    size_t CountTriangles() const { return triangles.size(); }

    /// Whether an edge of either mesh pierces the other, with `a` placed in the space of `b` by `transform`.
    friend bool MeshesIntersect(const MeshCollider& a, const MeshCollider& b, const Mat4& transform);

private:
    struct Box {
        Vec3 min, max;

        static Box Around(const std::array<Vec3, 3>& corners);
        Box Join(const Box& other) const;
        bool Overlaps(const Box& other) const;
    };

    /// Nodes are stored depth first, so an inner node's left child follows it.
    struct Node {
        Box bounds;
        uint32_t first = 0; // of a leaf: its start in leafTriangles; of an inner node: its right child
        uint32_t count = 0; // 0 for an inner node
    };

    struct Centroid;
    struct Query;
    using Corners = std::array<Vec3, 3>;

    Corners GetCorners(uint32_t triangle) const;
    Box BuildNode(std::span<Centroid> centroids);
    bool SaveNode(const Node& node, Stream& stream, bool flip) const;
    void Read(BinaryReader& in, bool flip);
    void LoadNode(BinaryReader& in, bool flip, int depth);
    bool Visit(uint32_t node, Query& query) const;
    bool Pierces(uint32_t node, const Box& bounds, const Corners& triangle) const;

    std::vector<Vec3> positions;
    std::vector<std::array<uint32_t, 3>> triangles;
    std::vector<uint32_t> leafTriangles;
    std::vector<Node> nodes;
};

} // namespace BrelkEngine
