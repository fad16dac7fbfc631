#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Vector.h"

#include <array>

namespace BrelkEngine {

class Entity;

/// One contact between two shapes. A value, copied into lists.
class Collision : public Object {
public:
    std::array<std::shared_ptr<Entity>, 2> entities; ///< Empty in the results of collider queries.
    Vec3 position;
    Vec3 normal;                         ///< Points from the second shape towards the first.
    float speed = 0;                     ///< Collider queries store the depth of the overlap here.
    std::array<int, 2> faces = {-1, -1}; ///< The triangle touched on each shape; 0 unless it is a mesh.
    float time = 0;                      ///< Seconds until the impact, in a continuous query.
};

} // namespace BrelkEngine
