#pragma once

#include <BulletCollision/CollisionShapes/btConcaveShape.h>

#include <array>
#include <vector>

namespace BrelkEngine::Physics {

/// A triangle mesh for Bullet. Its own takes seconds to sort a million triangles, in which a game would stand still.
class TriangleTree : public btConcaveShape {
public:
    struct Triangle {
        std::array<std::array<float, 3>, 3> corners;
        int index; ///< For callbacks.
    };

    /// Tells these shapes from Bullet's, which has no use for the number.
    static constexpr int TYPE = FAST_CONCAVE_MESH_PROXYTYPE;

    explicit TriangleTree(std::vector<Triangle> triangles);

    void processAllTriangles(btTriangleCallback* callback, const btVector3& low, const btVector3& high) const override;

    /// Visits what may lie on the segment.
    void CastRay(btTriangleCallback& callback, const btVector3& from, const btVector3& to) const;

    void getAabb(const btTransform& pose, btVector3& low, btVector3& high) const override;
    void setLocalScaling(const btVector3&) override {}
    const btVector3& getLocalScaling() const override { return scaling; }
    void calculateLocalInertia(btScalar, btVector3& inertia) const override { inertia.setZero(); }
    const char* getName() const override { return "TriangleTree"; }

private:
    struct Box {
        btVector3 low{SIMD_INFINITY, SIMD_INFINITY, SIMD_INFINITY}, high = -low;

        void Add(const btVector3& lowest, const btVector3& highest) {
            low.setMin(lowest);
            high.setMax(highest);
        }
    };

    void Sort();
    template <class Reaches>
    void Visit(btTriangleCallback& callback, int level, size_t index, const Reaches& reaches) const;

    const btVector3 scaling{1, 1, 1};
    std::vector<Triangle> triangles;      ///< Neighbours lie near each other.
    std::vector<std::vector<Box>> levels; ///< The first has a box for each few triangles, and the last just one.
};

} // namespace BrelkEngine::Physics
