#include "Classes/Physics/Solver3D/FlatSides.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <LinearMath/btConvexHullComputer.h>
#include <btBulletCollisionCommon.h>

#include <algorithm>
#include <array>
#include <numeric>

namespace BrelkEngine::Physics {
namespace {

using HullEdge = btConvexHullComputer::Edge;

/// The share of a hull's size by which the corners of a face may lie off its plane.
constexpr float FLATNESS = 1e-4f;

/// Directions of edges. Those of two hulls are tried in pairs.
constexpr int MAX_EDGES = 24;

/// The cosine between edges that count as parallel.
constexpr float PARALLEL = 0.99999f;

template <class Visit>
void ForEachEdge(const btConvexHullComputer& hull, int piece, Visit visit) {
    const HullEdge *const first = &hull.edges[hull.faces[piece]], *edge = first;
    do visit(*edge);
    while ((edge = edge->getNextEdgeOfFace()) != first);
}

/// Joins the pieces into which Bullet cuts a face when its corners are rounded.
void JoinFaces(const btConvexHullComputer& hull, btConvexPolyhedron& solid) {
    const auto& corners = solid.m_vertices;
    std::vector<btVector3> normals(hull.faces.size(), btVector3(0, 0, 0)); // as long as the piece is large
    std::vector<int> pieceOf(hull.edges.size()), faceOf(normals.size(), -1), order(normals.size());
    btVector3 low = corners[0], high = low;
    for (int piece = 0; piece < std::ssize(normals); ++piece) {
        const btVector3& start = corners[hull.edges[hull.faces[piece]].getSourceVertex()];
        ForEachEdge(hull, piece, [&](const HullEdge& edge) {
            const btVector3 &from = corners[edge.getSourceVertex()], &to = corners[edge.getTargetVertex()];
            normals[piece] += (from - start).cross(to - start);
            pieceOf[&edge - &hull.edges[0]] = piece;
            low.setMin(from);
            high.setMax(from);
        });
    }
    const float tolerance = (high - low).length() * FLATNESS;

    // From the largest, whose normals are exact.
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, std::ranges::greater(), [&](int piece) { return normals[piece].length2(); });
    for (const int seed : order) {
        if (faceOf[seed] >= 0 || normals[seed].fuzzyZero()) continue;
        const int index = solid.m_faces.size();
        const btVector3 normal = normals[seed].normalized();
        const float height = normal.dot(corners[hull.edges[hull.faces[seed]].getSourceVertex()]);
        const auto isFlat = [&](int piece) {
            bool flat = normal.dot(normals[piece]) >= 0;
            ForEachEdge(hull, piece, [&](const HullEdge& edge) {
                flat &= std::abs(normal.dot(corners[edge.getSourceVertex()]) - height) <= tolerance;
            });
            return flat;
        };
        const HullEdge* border = nullptr;
        std::vector<int> pieces{seed};
        faceOf[seed] = index;
        for (size_t i = 0; i < pieces.size(); ++i) {
            ForEachEdge(hull, pieces[i], [&](const HullEdge& edge) {
                const int next = pieceOf[edge.getReverseEdge() - &hull.edges[0]];
                if (faceOf[next] < 0 && isFlat(next)) {
                    faceOf[next] = index;
                    pieces.push_back(next);
                }
                if (faceOf[next] != index) border = &edge;
            });
        }
        if (!border) continue;

        btFace& face = solid.m_faces.expand();
        const HullEdge* edge = border;
        do {
            face.m_indices.push_back(edge->getSourceVertex());
            edge = edge->getNextEdgeOfFace();
            while (faceOf[pieceOf[edge->getReverseEdge() - &hull.edges[0]]] == index)
                edge = edge->getReverseEdge()->getNextEdgeOfFace();
        } while (edge != border);
        std::copy_n(normal.m_floats, 3, face.m_plane);
        face.m_plane[3] = -height;
    }
}

void ListEdges(btConvexPolyhedron& solid) {
    auto& edges = solid.m_uniqueEdges;
    for (int i = 0; i < solid.m_faces.size(); ++i) {
        const auto& outline = solid.m_faces[i].m_indices;
        for (int k = 0; k < outline.size(); ++k) {
            const int from = outline[k], to = outline[(k + 1) % outline.size()];
            const btVector3 way = (solid.m_vertices[to] - solid.m_vertices[from]).normalized();
            bool isNew = from < to; // another face has it the other way round
            for (int other = 0; other < edges.size() && isNew; ++other)
                isNew = std::abs(edges[other].dot(way)) < PARALLEL;
            if (isNew) edges.push_back(way);
        }
        if (edges.size() > MAX_EDGES) return edges.clear();
    }
}

/// Shapes that only differ in size, each between -1 and 1.
enum { CUBE, CYLINDER, CONE };

btConvexPolyhedron MakeUnitShape(int kind) {
    const int corners = kind == CUBE ? 4 : 16;
    std::vector<btVector3> points;
    for (int i = 0; i < corners; ++i) {
        const float angle = SIMD_2_PI * (i + 0.5f) / corners, radius = kind == CUBE ? std::sqrt(2.0f) : 1;
        for (const int end : {-1, 1}) points.emplace_back(radius * std::cos(angle), end, radius * std::sin(angle));
    }
    btConvexPolyhedron solid = FindHull(points);
    for (int i = solid.m_faces.size() - 1; i >= 0 && kind != CUBE; --i) {
        const float up = solid.m_faces[i].m_plane[1];
        if (std::abs(up) > 0.5f && (up < 0 || kind == CYLINDER)) continue;
        solid.m_faces.swap(i, solid.m_faces.size() - 1);
        solid.m_faces.pop_back();
    }
    if (kind != CUBE) solid.m_uniqueEdges.clear();
    return solid;
}

const btConvexPolyhedron& Scale(int kind, const btVector3& half, int slot) {
    static const std::array units{MakeUnitShape(CUBE), MakeUnitShape(CYLINDER), MakeUnitShape(CONE)};
    static thread_local std::array solids{units, units};
    btConvexPolyhedron& solid = solids[slot][kind];
    for (int i = 0; i < solid.m_vertices.size(); ++i) solid.m_vertices[i] = units[kind].m_vertices[i] * half;
    return solid;
}

const btConvexPolyhedron& GetTriangle(const btVector3* corners, const btVector3& viewer, int slot) {
    static thread_local std::array<btConvexPolyhedron, 2> triangles;
    btConvexPolyhedron& triangle = triangles[slot];
    triangle.m_vertices.resize(3);
    triangle.m_uniqueEdges.resize(3);
    triangle.m_faces.resize(1);
    btFace& face = triangle.m_faces[0];
    face.m_indices.resize(3);

    const btVector3 normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).safeNormalize();
    const float side = normal.dot(viewer - corners[0]) < 0 ? -1 : 1;
    for (int i = 0; i < 3; ++i) {
        triangle.m_vertices[i] = corners[i];
        triangle.m_uniqueEdges[i] = (corners[(i + 1) % 3] - corners[i]).safeNormalize();
        face.m_plane[i] = normal[i] * side;
        face.m_indices[i] = side < 0 ? 2 - i : i;
    }
    return triangle;
}

} // namespace

btConvexPolyhedron FindHull(const std::vector<btVector3>& points) {
    btConvexPolyhedron solid;
    if (points.size() < 4) return solid;
    btConvexHullComputer hull;
    hull.compute(points.front().m_floats, sizeof(btVector3), points.size(), 0, 0);

    // The hull's own vertices are rounded to a grid.
    solid.m_vertices.reserve(hull.vertices.size());
    for (int i = 0; i < hull.vertices.size(); ++i) solid.m_vertices.push_back(points[hull.original_vertex_index[i]]);
    if (hull.faces.size() == 0) return solid;
    JoinFaces(hull, solid);
    ListEdges(solid);
    return solid;
}

const btConvexPolyhedron& GetFlatSides(const btConvexShape& shape, const btVector3& viewer, int slot) {
    static const btConvexPolyhedron none;
    switch (shape.getShapeType()) {
    case CONVEX_HULL_SHAPE_PROXYTYPE: return *static_cast<const btConvexHullShape&>(shape).getConvexPolyhedron();
    case TRIANGLE_SHAPE_PROXYTYPE:
        return GetTriangle(static_cast<const btTriangleShape&>(shape).m_vertices1, viewer, slot);
    case BOX_SHAPE_PROXYTYPE:
        return Scale(CUBE, static_cast<const btBoxShape&>(shape).getHalfExtentsWithMargin(), slot);
    case CYLINDER_SHAPE_PROXYTYPE:
        return Scale(CYLINDER, static_cast<const btCylinderShape&>(shape).getHalfExtentsWithMargin(), slot);
    case CONE_SHAPE_PROXYTYPE: {
        const auto& cone = static_cast<const btConeShape&>(shape);
        return Scale(CONE, btVector3(cone.getRadius(), cone.getHeight() / 2 + cone.getMargin(), cone.getRadius()),
                     slot);
    }
    default: return none;
    }
}

} // namespace BrelkEngine::Physics
