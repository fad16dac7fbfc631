#pragma once

#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

/// An entity without geometry, for grouping others and for carrying scripts.
class Pivot : public Entity {
public:
    Pivot();

    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;
};

/// `world` may be null.
std::shared_ptr<Pivot> CreatePivot(const std::shared_ptr<World>& world);

} // namespace BrelkEngine
