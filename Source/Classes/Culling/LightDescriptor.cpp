#include "Classes/Culling/LightDescriptor.h"

namespace BrelkEngine::Core {

bool LightDescriptor::IsOrthographic() const {
    if (IsCube()) return false;
    return projectionMode == PROJECTION_NONE ? kind == LIGHT_BOX : projectionMode == PROJECTION_ORTHOGRAPHIC;
}

Vec2 LightDescriptor::GetViewReach() const {
    return kind == LIGHT_SPOT || IsOrthographic() ? GetLocalBounds().max.xy() : Vec2(range.y);
}

// A cone of 0 or 90 degrees has no projection.
float LightDescriptor::GetConeSlope() const {
    constexpr float MIN_ANGLE = 0.01f, MAX_ANGLE = 89.5f;
    return Tan(Clamp(shape.x, MIN_ANGLE, MAX_ANGLE));
}

Mat4 LightDescriptor::GetSpace(const Mat4& global) const {
    if (kind == LIGHT_PROBE || kind == LIGHT_BOX) return global;
    Mat4 space;
    space.SetPosition(global.GetPosition());
    const Vec3 forward = global.k.xyz().Normalize(), up = global.j.xyz();
    if (kind == LIGHT_POINT || forward == Vec3()) return space;

    const Vec3 right = up.Cross(forward).Normalize();
    if (right == Vec3()) {
        space.AlignToVector(forward);
    } else {
        space.i = Vec4(right, 0);
        space.j = Vec4(forward.Cross(right), 0);
        space.k = Vec4(forward, 0);
    }
    return space;
}

Aabb LightDescriptor::GetLocalBounds() const {
    const auto column = [](const Vec2& half, float near, float far) {
        return Aabb(-half.x, -half.y, near, half.x, half.y, far);
    };
    switch (kind) {
    case LIGHT_PROBE: return column(Vec2(0.5f), -0.5f, 0.5f);
    case LIGHT_SPOT: return column(Vec2(GetConeSlope() * range.y), 0, range.y);
    case LIGHT_BOX: return column(shape / 2.0f, range.x, range.y);
    case LIGHT_POINT: return column(Vec2(range.y), -range.y, range.y);
    case LIGHT_DIRECTIONAL: break;
    }
    return {};
}

} // namespace BrelkEngine::Core
