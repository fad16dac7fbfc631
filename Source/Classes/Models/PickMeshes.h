#pragma once

#include "Classes/Models/PickInfo.h"

#include <span>

namespace BrelkEngine {

/// Tests a segment in world space against meshes that lie in the space of `owner`, and fills `info` on a hit.
bool PickMeshes(Entity& owner, std::span<const std::shared_ptr<Mesh>> meshes, const Vec3& start, const Vec3& end,
                PickInfo& info, float radius, bool closest);

} // namespace BrelkEngine
