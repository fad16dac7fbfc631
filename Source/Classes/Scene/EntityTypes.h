#pragma once

namespace BrelkEngine {

/// The boxes that an entity keeps; combined with `|`.
enum EntityBounds {
    BOUNDS_LOCAL = 1,     ///< In the entity's own space.
    BOUNDS_GLOBAL = 2,    ///< In world space.
    BOUNDS_RECURSIVE = 4, ///< In world space, around the entity and all its descendants.
    BOUNDS_ALL = BOUNDS_LOCAL | BOUNDS_GLOBAL | BOUNDS_RECURSIVE,
};

enum PickMode : int {
    PICK_NONE = 0,
    PICK_SPHERE = 1, ///< Gives the entity the bounds of its pick radius.
    PICK_MESH = 2,
    PICK_BOX = 3,
};

enum PhysicsMode : int {
    PHYSICS_DISABLED = 0,
    PHYSICS_RIGIDBODY = 1,
    PHYSICS_PLAYER = 2,
    PHYSICS_SOFTBODY = 3,
    PHYSICS_KINEMATICBODY = 4,
    PHYSICS_2D = 6, ///< Chosen by a two-dimensional collider.
};

/// How far away an entity is still drawn. World::GetViewDistances() gives the limits of the first three. They skip
/// whole cells of the octree, so what shares a cell with something nearer is drawn a little farther out.
enum ViewDistanceClass : int {
    VIEWDISTANCE_NEAR = 0,
    VIEWDISTANCE_MEDIUM = 1,
    VIEWDISTANCE_FAR = 2,
    VIEWDISTANCE_MAX = 3,      ///< Up to the camera's far range.
    VIEWDISTANCE_INFINITE = 4, ///< At any distance; area queries leave these entities out.
};
inline constexpr int VIEWDISTANCE_CLASSES = VIEWDISTANCE_INFINITE + 1;

enum class CopyMode {
    Instance, ///< Shares the source's meshes and UUID.
    Copy,
};

/// What the closing Entity::EndUpdate() brings up to date.
enum UpdateKind : int {
    UPDATE_NOTHING = 0,
    UPDATE_TRANSFORM = 1, ///< Matrices, bounds and octree placement.
    UPDATE_MATRICES = 2,
};

} // namespace BrelkEngine
