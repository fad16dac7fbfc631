#pragma once

#include <BulletCollision/CollisionShapes/btConcaveShape.h>

#include <array>
#include <vector>
#include <xmmintrin.h>

namespace BrelkEngine::Physics {

/// A triangle mesh for Bullet. Its own takes seconds to sort a million triangles, in which a game would stand still.
class TriangleTree : public btConcaveShape {
public:
    struct Triangle {
        std::array<std::array<float, 3>, 3> corners;
        int face; ///< The attribute.
    };

    /// Tells these shapes from Bullet's, which has no use for the number.
    static constexpr int TYPE = FAST_CONCAVE_MESH_PROXYTYPE;

    explicit TriangleTree(std::vector<Triangle> triangles);

    // By the index that callbacks get. It follows an order of the tree's own.
    int GetFace(int triangle) const { return triangles[triangle].face; }
    std::array<btVector3, 3> GetCorners(int triangle) const;

    void processAllTriangles(btTriangleCallback* callback, const btVector3& low, const btVector3& high) const override;

    /// Visits what may lie within `reach` of the box. The callback may shorten that meanwhile.
    void FindNear(btTriangleCallback& callback, const btVector3& low, const btVector3& high, const float& reach) const;

    /// Visits what may lie on the segment.
    void CastRay(btTriangleCallback& callback, const btVector3& from, const btVector3& to) const;

    void getAabb(const btTransform& pose, btVector3& low, btVector3& high) const override;
    void setLocalScaling(const btVector3&) override {}
    const btVector3& getLocalScaling() const override { return scaling; }
    void calculateLocalInertia(btScalar, btVector3& inertia) const override { inertia.setZero(); }
    const char* getName() const override { return "TriangleTree"; }

private:
    struct Box;

    /// Four boxes side by side, so that one test serves them all. The last of a level may lack some.
    struct Quad {
        __m128 low[3], high[3]; ///< By axis.
    };

    void Sort();
    static std::vector<Quad> Pack(const std::vector<Box>& boxes);

    /// `reaches` gives a bit for each of the four boxes.
    template <class Reaches>
    void Visit(btTriangleCallback& callback, int level, size_t index, const Reaches& reaches) const;

    const btVector3 scaling{1, 1, 1};
    btVector3 wholeLow, wholeHigh;
    std::vector<Triangle> triangles;       ///< Neighbours lie near each other.
    std::vector<std::vector<Quad>> levels; ///< The first has a box for each triangle, and the last just one quad.
};

} // namespace BrelkEngine::Physics
