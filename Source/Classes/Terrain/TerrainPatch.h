#pragma once

#include "Classes/Models/Model.h"

namespace BrelkEngine {

/// Draws 64 by 64 cells of its parent terrain. Its meshes are flat and only the terrain's shaders give them a shape,
/// so it takes no other material and offers no geometry to picks, colliders, merges or scene files.
class TerrainPatch : public Model {
public:
    TerrainPatch();

    /// The lowest and highest height under the patch, which must lie within the terrain's bounds.
    void SetHeightRange(const Vec2& range);

    /// Notes that a cell was cut out or restored. A patch of nothing but holes is hidden.
    void CountHole(bool cut);

    void SetMaterial(std::shared_ptr<Material>, bool) override {}
    bool Save(Json&, const std::shared_ptr<Stream>&, Scene&, int) override { return false; }
    void CollapseInto(std::shared_ptr<Model>) override {}
    void GatherMeshes(std::vector<std::shared_ptr<Mesh>>&, const std::shared_ptr<Entity>&, bool, bool) override {}
    bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest, bool recursive,
              const PickFilter& filter, const std::shared_ptr<Object>& extra) override {
        return Entity::Pick(start, end, info, radius, closest, recursive, filter, extra);
    }

protected:
    Aabb ComputeLocalBounds() override;

private:
    Vec2 heightRange;
    int holeCount = 0;
};

} // namespace BrelkEngine
