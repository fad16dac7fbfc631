#pragma once

#include "Classes/Math/Aabb.h"

#include <functional>
#include <vector>

namespace BrelkEngine::Navigation {

/// What navigation meshes see of an entity, in the entity's space.
struct Surface {
    /// Gives the triangles that may reach into a box, three corners each, clockwise from the front. It holds all that
    /// it reads, so that a build can call it on a thread of its own while the scene changes. Null for no surface.
    std::function<std::vector<Vec3>(const Aabb& area)> findTriangles;

    Aabb bounds;
};

} // namespace BrelkEngine::Navigation
