#pragma once

#include "Classes/Core/Report.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/Raises.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// Lets World::Update() return without sleeping to speak of.
inline constexpr int FAST = 100'000;

class SceneTest : public testing::Test {
protected:
    std::shared_ptr<Entity> At(const Vec3& position, const std::shared_ptr<Entity>& parent = {}) {
        auto pivot = CreatePivot(world);
        pivot->SetParent(parent);
        pivot->SetPosition(position);
        return pivot;
    }

    /// A pivot that picks as a cube.
    std::shared_ptr<Entity> CubeAt(const Vec3& position, float half = 0.5f,
                                   const std::shared_ptr<Entity>& parent = {}) {
        auto cube = At(position, parent);
        cube->SetPickMode(PICK_BOX);
        cube->SetPickBox(-half, -half, -half, half, half, half);
        return cube;
    }

    std::vector<std::shared_ptr<Entity>> Near(const Vec3& point) {
        return world->GetEntitiesInArea(Aabb(point - 1.0f, point + 1.0f));
    }

    std::shared_ptr<World> world = CreateWorld();
};

} // namespace BrelkEngine::Testing
