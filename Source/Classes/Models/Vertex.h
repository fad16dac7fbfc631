#pragma once

#include "Classes/Math/Vector.h"

#include <array>
#include <cstdint>
#include <type_traits>

namespace BrelkEngine {

/// One corner of a mesh. Scene files store these records byte for byte, so the layout is fixed.
struct Vertex {
    Vec3 position;
    Vec4 color = Vec4(1, 1, 1, 1);
    Vec4 texcoords = Vec4(0, 0, 0, 0); ///< x, y: first set; z, w: second set
    Vec3 normal;                       ///< unit length, or zero for none
    float displacement = 1;            ///< weight of displacement mapping, 0 to 1
    Vec3 tangent;
    Vec3 bitangent;
    Vec4 boneweights = Vec4(0, 0, 0, 0);
    std::array<uint8_t, 4> boneindices{};
    Vec3 displacementNormal; ///< displacement direction along seams; unset while shorter than 0.01

    Vertex() = default;
    Vertex(const Vec3& position, const Vec3& normal, const Vec2& texcoords, float displacement = 1)
        : position(position), texcoords(texcoords.x, texcoords.y, 0, 0), normal(normal), displacement(displacement) {}

    /// An order for welding vertices. It ignores `color` and `displacementNormal`.
    bool operator<(const Vertex& other) const;
};

static_assert(sizeof(Vertex) == 116 && std::is_trivially_copyable_v<Vertex>);

} // namespace BrelkEngine
