#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Navigation/TileBuilder.h"

#include <deque>

namespace BrelkEngine {

class Entity;
class Material;
class Model;
class Thread;
class World;

namespace Navigation {

struct Detour;

/// One cell of a navigation mesh's grid. Main thread only; its build runs on a thread of its own, which releasing the
/// tile waits for.
class NavTile : public Object {
public:
    /// `waiting` is the mesh's list of tiles to rebuild.
    NavTile(std::deque<NavTile*>& waiting, const iVec2& index, const Aabb& bounds)
        : waiting(waiting), index(index), bounds(bounds) {}

    /// In the mesh's space.
    const Aabb& GetBounds() const { return bounds; }

    /// Has the mesh's next update rebuild the tile.
    void Invalidate() {
        if (!std::exchange(queued, true)) waiting.push_back(this);
    }

    /// Notes what stands in the tile and starts to build from it. `placement` is the mesh's matrix.
    void StartBuild(World* world, const BuildSettings& settings, const Mat4& placement);
    bool IsBuilding() const { return thread != nullptr; }
    bool IsBuildDone() const;

    /// Waits for the build and puts its result in place of the tile's old polygons. False when there are none.
    bool AddTile(Detour& detour);

    /// Abandons a running build and takes the tile's polygons out of the mesh.
    void Clear(Detour& detour);

    /// Brings the model that shows the polygons up to date, or drops it when `world` is null.
    void BuildDebugModel(const std::shared_ptr<World>& world, const Mat4& placement,
                         const std::shared_ptr<Material>& edges, const std::shared_ptr<Material>& faces);

private:
    void Gather(Entity& entity, const Mat4& toMesh, TileInput& input);

    std::deque<NavTile*>& waiting;
    const iVec2 index;
    const Aabb bounds;
    bool queued = false;
    unsigned reference = 0; // of the tile in the Detour mesh, which reads `current.data`
    TileOutput current;
    std::shared_ptr<Model> debugModel;
    std::shared_ptr<TileOutput> next;
    std::shared_ptr<Thread> thread;
};

} // namespace Navigation

} // namespace BrelkEngine
