#include "Classes/Physics/Solver3D/FlatSides.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <LinearMath/btConvexHullComputer.h>
#include <btBulletCollisionCommon.h>

#include <algorithm>

namespace BrelkEngine::Physics {
namespace {

using HullEdge = btConvexHullComputer::Edge;

/// The share of a hull's size by which the corners of a face may lie off its plane.
constexpr float FLATNESS = 1e-4f;

/// Joins the pieces into which Bullet cuts a face when its corners are rounded.
class FaceJoiner {
public:
    FaceJoiner(const btConvexHullComputer& hull, FlatSides& sides)
        : hull(hull), sides(sides), pieces(hull.faces.size()), pieceOf(hull.edges.size()) {
        btVector3 low = sides.corners.front(), high = low;
        for (const btVector3& corner : sides.corners) {
            low.setMin(corner);
            high.setMax(corner);
        }
        tolerance = (high - low).length() * FLATNESS;
        for (int i = 0; i < std::ssize(pieces); ++i) {
            const btVector3& start = StartOf(hull.edges[hull.faces[i]]);
            btVector3 from(0, 0, 0);
            ForEachEdge(i, [&](const HullEdge& edge) {
                const btVector3 to = EndOf(edge) - start;
                pieces[i].area += from.cross(to);
                from = to;
                pieceOf[&edge - &hull.edges[0]] = i;
            });
        }
    }

    void Join() {
        // From the largest, whose normals are exact.
        std::vector<std::pair<float, int>> order;
        for (int i = 0; i < std::ssize(pieces); ++i) order.emplace_back(-pieces[i].area.length2(), i);
        std::ranges::sort(order);
        std::vector<int> found;
        for (const auto& [size, seed] : order) {
            if (pieces[seed].face >= 0 || pieces[seed].area.fuzzyZero()) continue;
            FlatSides::Face face{pieces[seed].area.normalized(), 0, int(sides.outlines.size()), 0};
            face.height = face.normal.dot(StartOf(hull.edges[hull.faces[seed]]));
            const int index = std::ssize(sides.faces);
            const HullEdge* border = nullptr;
            found.assign(1, seed);
            pieces[seed].face = index;
            for (size_t i = 0; i < found.size(); ++i) {
                ForEachEdge(found[i], [&](const HullEdge& edge) {
                    const int next = Across(edge);
                    if (pieces[next].face < 0 && LiesOn(face, next)) {
                        pieces[next].face = index;
                        found.push_back(next);
                    }
                    if (pieces[next].face != index) border = &edge;
                });
            }
            if (border) Outline(face, index, *border);
        }
    }

private:
    struct Piece {
        btVector3 area{0, 0, 0}; ///< Twice that, along the normal.
        int face = -1;
    };

    const btVector3& StartOf(const HullEdge& edge) const { return sides.corners[edge.getSourceVertex()]; }
    const btVector3& EndOf(const HullEdge& edge) const { return sides.corners[edge.getTargetVertex()]; }
    int Across(const HullEdge& edge) const { return pieceOf[edge.getReverseEdge() - &hull.edges[0]]; }

    template <class Visit>
    void ForEachEdge(int piece, Visit visit) const {
        const HullEdge *const first = &hull.edges[hull.faces[piece]], *edge = first;
        do visit(*edge);
        while ((edge = edge->getNextEdgeOfFace()) != first);
    }

    bool LiesOn(const FlatSides::Face& face, int piece) const {
        bool lies = face.normal.dot(pieces[piece].area) >= 0;
        ForEachEdge(piece, [&](const HullEdge& edge) {
            lies &= std::abs(face.normal.dot(EndOf(edge)) - face.height) <= tolerance;
        });
        return lies;
    }

    void Outline(FlatSides::Face& face, int index, const HullEdge& border) {
        const HullEdge* edge = &border;
        do {
            sides.outlines.push_back(edge->getSourceVertex());
            edge = edge->getNextEdgeOfFace();
            while (pieces[Across(*edge)].face == index) edge = edge->getReverseEdge()->getNextEdgeOfFace();
        } while (edge != &border);
        face.count = std::ssize(sides.outlines) - face.first;
        sides.faces.push_back(face);
    }

    const btConvexHullComputer& hull;
    FlatSides& sides;
    std::vector<Piece> pieces;
    std::vector<int> pieceOf; ///< By edge.
    float tolerance;
};

/// Shapes that only differ in size, each between -1 and 1.
enum { CUBE, CYLINDER, CONE };

FlatSides MakeUnitShape(int kind) {
    const int corners = kind == CUBE ? 4 : 16;
    std::vector<btVector3> points;
    for (int i = 0; i < corners; ++i) {
        const float angle = SIMD_2_PI * (i + 0.5f) / corners, radius = kind == CUBE ? std::sqrt(2.0f) : 1;
        for (const int end : {-1, 1}) points.emplace_back(radius * std::cos(angle), end, radius * std::sin(angle));
    }
    FlatSides sides = FindHull(points);
    if (kind == CUBE) return sides;
    std::erase_if(sides.faces, [&](const FlatSides::Face& face) {
        return std::abs(face.normal.y()) < 0.5f || (kind == CONE && face.normal.y() > 0);
    });
    return sides;
}

FlatSides Scale(int kind, const btVector3& half) {
    static const std::array units{MakeUnitShape(CUBE), MakeUnitShape(CYLINDER), MakeUnitShape(CONE)};
    FlatSides sides = units[kind];
    for (btVector3& corner : sides.corners) corner *= half;
    for (FlatSides::Face& face : sides.faces)
        face.height = face.normal.dot(sides.corners[sides.GetOutline(face).front()]);
    return sides;
}

const FlatSides& GetTriangle(const btVector3* corners, const btVector3& viewer, int slot) {
    static const FlatSides unit{std::vector<btVector3>(3), {{{}, 0, 0, 3}}, {0, 1, 2}};
    static thread_local std::array triangles{unit, unit};
    FlatSides& triangle = triangles[slot];
    btVector3& normal = triangle.faces.front().normal;
    normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).safeNormalize();
    const bool isBehind = normal.dot(viewer - corners[0]) < 0;
    if (isBehind) normal = -normal;
    for (int i = 0; i < 3; ++i) triangle.corners[isBehind ? 2 - i : i] = corners[i];
    return triangle;
}

} // namespace

FlatSides FindHull(const std::vector<btVector3>& points) {
    FlatSides sides;
    if (points.size() < 4) return sides;
    btConvexHullComputer hull;
    hull.compute(points.front().m_floats, sizeof(btVector3), points.size(), 0, 0);
    if (hull.vertices.size() == 0) return sides;

    // The hull's own vertices are rounded to a grid.
    for (int i = 0; i < hull.vertices.size(); ++i) sides.corners.push_back(points[hull.original_vertex_index[i]]);
    FaceJoiner(hull, sides).Join();
    return sides;
}

FlatSides FindFlatSides(const btConvexShape& shape) {
    switch (shape.getShapeType()) {
    case BOX_SHAPE_PROXYTYPE: return Scale(CUBE, static_cast<const btBoxShape&>(shape).getHalfExtentsWithMargin());
    case CYLINDER_SHAPE_PROXYTYPE:
        return Scale(CYLINDER, static_cast<const btCylinderShape&>(shape).getHalfExtentsWithMargin());
    case CONE_SHAPE_PROXYTYPE: {
        const auto& cone = static_cast<const btConeShape&>(shape);
        const float radius = cone.getRadius();
        return Scale(CONE, {radius, cone.getHeight() / 2 + cone.getMargin(), radius});
    }
    default: return {};
    }
}

const FlatSides& GetFlatSides(const btConvexShape& shape, const btVector3& viewer, int slot) {
    if (shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE)
        return GetTriangle(static_cast<const btTriangleShape&>(shape).m_vertices1, viewer, slot);
    return *static_cast<const FlatSides*>(shape.getUserPointer());
}

} // namespace BrelkEngine::Physics
