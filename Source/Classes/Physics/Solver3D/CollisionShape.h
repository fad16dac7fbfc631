#pragma once

#include "Classes/Math/Aabb.h"
#include "Classes/Physics/Solver3D/Conversions.h"

#include <memory>
#include <vector>

class btCollisionShape;
class btConvexShape;

namespace BrelkEngine::Physics {

class PhysicsShape;
struct FlatSides;
struct HeightSamples;

/// A PhysicsShape at one scale, as Bullet needs it. It never changes, so several worlds can use it at once.
class CollisionShape {
public:
    /// A convex shape, a triangle mesh or a height field.
    struct Part {
        std::unique_ptr<btCollisionShape> shape;
        btTransform placement;            ///< In the entity's space.
        std::unique_ptr<FlatSides> sides; ///< Of a convex shape, which points to them.
        float innerRadius = 0;            ///< Of a sphere around the middle of a convex shape that fits well inside.

        /// The attribute of a triangle of a mesh, and 0 for anything else.
        int GetFace(int triangle) const;
    };

    /// The skin in which the solver finds contacts cheaply. Cones grow by it, so queries use none.
    static constexpr float SOLVER_MARGIN = 0.005f;

    CollisionShape(PhysicsShape& source, const Vec3& scale, float margin);
    ~CollisionShape();

    /// Empty for a shape that collides with nothing.
    const std::vector<Part>& GetParts() const { return parts; }

    /// Whether a part is a mesh or a height field. These have no inside.
    bool HasSurface() const;

    /// Of the thinnest part: a body that goes farther in one step may miss an obstacle.
    float GetInnerRadius() const;

    /// All parts as one shape, in the space of GetMassFrame().
    btCollisionShape& GetRoot() const { return combined ? *combined : *parts.front().shape; }

    /// The centre of mass and the principal axes, in the entity's space.
    const btTransform& GetMassFrame() const { return massFrame; }

    /// For each kilogram, about the principal axes.
    const btVector3& GetInertia() const { return inertia; }

    /// In the entity's space.
    const Aabb& GetBounds() const { return bounds; }

    /// Null unless a part is a height field.
    const std::shared_ptr<HeightSamples>& GetSamples() const { return samples; }

private:
    struct MassSum;

    void Add(PhysicsShape& source, const Vec3& scale, MassSum& mass);
    void AddPrimitive(const PhysicsShape& source, const Vec3& scale, MassSum& mass);
    void AddHull(const PhysicsShape& source, const Vec3& scale, MassSum& mass);
    void AddMesh(const PhysicsShape& source, const Vec3& scale);
    void AddHeightfield(PhysicsShape& source, const Vec3& scale);
    void AddPart(std::unique_ptr<btCollisionShape> shape, const btTransform& placement);
    void AddPart(std::unique_ptr<btConvexShape> shape, const btTransform& placement, FlatSides sides);
    void FindBounds();
    void FindMassFrame(const MassSum& mass);
    void Combine();

    const float margin;
    std::shared_ptr<HeightSamples> samples;
    std::vector<Part> parts;
    std::unique_ptr<btCollisionShape> combined; ///< Null when the only part serves as it is.
    btTransform massFrame = btTransform::getIdentity();
    btVector3 inertia;
    Aabb bounds;
};

} // namespace BrelkEngine::Physics
