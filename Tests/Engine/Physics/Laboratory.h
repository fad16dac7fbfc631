#pragma once

#include "Classes/Physics/Collider.h"
#include "Classes/Physics/PhysicsJoint.h"
#include "Classes/Physics/PhysicsNode.h"
#include "Classes/Physics/PhysicsWorld.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

using namespace Physics;

inline constexpr float G = 9.81f;

MATCHER_P2(IsWithin, tolerance, expected, "") {
    return (arg - expected).Length() <= tolerance;
}

/// A physics world that is stepped on the test's own thread, without a clock. Everything collides, and is not damped.
class Laboratory {
public:
    explicit Laboratory(Dimension dimension = Dimension::Three) : world(std::make_shared<PhysicsWorld>(dimension)) {
        world->SetCollisionResponse(COLLISION_PROP, COLLISION_PROP, RESPONSE_COLLIDE);
    }

    std::shared_ptr<PhysicsNode> Add(const std::shared_ptr<Collider>& collider, float mass, const Vec3& position,
                                     const Vec3& angles = {}) {
        const BodySettings settings{.mass = mass, .damping = {}, .collisionType = COLLISION_PROP};
        auto node =
            std::make_shared<PhysicsNode>(world, std::weak_ptr<Entity>(), settings, Mat4(position, Quat(angles)));
        node->SetShape(collider->GetShape());
        return nodes.emplace_back(std::move(node));
    }

    std::shared_ptr<PhysicsNode> AddCube(float mass, const Vec3& position) {
        return Add(CreateBoxCollider(1, 1, 1), mass, position);
    }

    /// Its top passes through the origin.
    std::shared_ptr<PhysicsNode> AddFloor(const Vec3& angles = {}) {
        return Add(CreateBoxCollider(60, 1, 60, 0, -0.5f, 0), 0, {}, angles);
    }

    std::shared_ptr<PhysicsJoint> Join(JointKind kind, const Vec3& pivot, const Vec3& axis,
                                       const std::shared_ptr<PhysicsNode>& child,
                                       const std::shared_ptr<PhysicsNode>& parent = {}) {
        auto joint = std::make_shared<PhysicsJoint>(kind, pivot, axis);
        joint->Build(parent, child);
        return joint;
    }

    std::shared_ptr<PhysicsThreadResult> Step() { return world->Step({.iterations = 10}); }

    void Run(float seconds) {
        for (int i = 0; i < Round(seconds * 60); ++i) Step();
    }

    std::shared_ptr<PhysicsWorld> world;
    std::vector<std::shared_ptr<PhysicsNode>> nodes;
};

inline Vec3 PositionOf(const std::shared_ptr<PhysicsNode>& node) {
    return node->GetMatrix().GetPosition();
}

template <class T>
void Set(const std::shared_ptr<PhysicsNode>& node, T BodySettings::* setting, std::type_identity_t<T> value) {
    BodySettings settings = node->GetSettings();
    settings.*setting = value;
    node->SetSettings(settings);
}

inline std::shared_ptr<Collider> MakeCollider(ShapeKind kind, std::vector<float> vertices, const Vec3& size = {},
                                              const Vec3& offset = {}) {
    auto shape = std::make_shared<PhysicsShape>(kind);
    shape->vertices = std::move(vertices);
    shape->size = size;
    shape->offset = offset;
    return std::make_shared<Collider>(shape);
}

/// A level square, of two triangles or of two for each cell.
inline std::shared_ptr<Collider> MakeMeshFloor(float half, int cells = 1) {
    std::vector<float> floats;
    for (int i = 0; i < cells * cells; ++i)
        for (const auto& [x, z] : {std::pair(0, 0), {0, 1}, {1, 1}, {1, 1}, {1, 0}, {0, 0}})
            for (const float value : {i % cells + x, -1, i / cells + z})
                floats.push_back(value < 0 ? 0 : (2 * value / cells - 1) * half);
    return MakeCollider(ShapeKind::Mesh, std::move(floats));
}

inline std::shared_ptr<Collider> MakeHull(const Aabb& box) {
    std::vector<Vec3> corners;
    for (int i = 0; i < 8; ++i) corners.push_back(box.GetCorner(i));
    return CreateConvexHullCollider(corners);
}

/// Every shape that can have a mass, about `size` across.
inline std::vector<std::shared_ptr<Collider>> MakeProps(float size) {
    const float half = size / 2;
    return {CreateBoxCollider(size, size, size),
            CreateBoxCollider(size, size / 4, size),
            CreateSphereCollider(half),
            CreateCylinderCollider(half, size),
            CreateConeCollider(half, size, 0, 0, 0, 180), // on its tip
            CreateConvexHullCollider({{0, -half, 0}, {half, half, 0}, {-half, half, half}, {-half, half, -half}}),
            CreateCompoundCollider(
                {CreateSphereCollider(half / 2, -half / 2), CreateBoxCollider(half, half, half, half / 2)})};
}

} // namespace BrelkEngine::Testing
