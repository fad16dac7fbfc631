#include "Classes/Scene/Pivot.h"

#include "Classes/Core/ObjectPool.h"

namespace BrelkEngine {

Pivot::Pivot() {
    SetCollisionType(COLLISION_NONE);
    CreateRenderNode();
}

std::shared_ptr<Entity> Pivot::CopyInto(std::shared_ptr<World> world, bool recursive, bool start) {
    const auto copy = CreatePivot(world);
    FinishCopy(copy, CopyMode::Copy, recursive, start);
    return copy;
}

std::shared_ptr<Entity> Pivot::InstantiateInto(std::shared_ptr<World> world, bool recursive, bool start) {
    const auto instance = CreatePivot(world);
    FinishCopy(instance, CopyMode::Instance, recursive, start);
    return instance;
}

std::shared_ptr<Pivot> CreatePivot(const std::shared_ptr<World>& world) {
    auto pivot = Core::MakePooled<Pivot>();
    pivot->JoinWorld(world);
    return pivot;
}

} // namespace BrelkEngine
