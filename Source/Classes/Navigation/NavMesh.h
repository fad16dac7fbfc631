#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Navigation/TileBuilder.h"

#include <deque>

namespace BrelkEngine {

class Material;
class NavAgent;
class World;

namespace Navigation {
struct Detour;
class NavTile;
} // namespace Navigation

/// Where agents can walk inside a box of one world, kept as a grid of tiles. It is made from the colliders of the
/// entities whose navigation mode is on, and rebuilds a tile in the background when one of them moves. Points are in
/// world space. Main thread only.
class NavMesh : public Object {
public:
    /// Use CreateNavMesh(). A mesh made directly stays empty.
    NavMesh();
    ~NavMesh() override;

    /// The mesh keeps it alive.
    const std::shared_ptr<World>& GetWorld() const { return world; }

    /// Builds every tile and waits for it. `maxEdgeLength` is in cells.
    void Build(float maxEdgeLength = 12);

    /// Empties every tile.
    void Clear();

    /// Has the tiles near an area rebuilt.
    void Invalidate(const Aabb& area);

    /// Starts and collects tile builds without waiting, and moves the agents by 1 / `frequency` seconds. The world
    /// calls it.
    void Update(int frequency);
    void UpdateAgents(float seconds);

    /// The corners of the shortest way, ends included. Empty when there is none.
    std::vector<Vec3> PlotPath(const Vec3& start, const Vec3& end);

    /// The origin when the mesh is empty.
    Vec3 RandomPoint();

    /// Whether the nearest point of the mesh, looked for within `radius` and `height`, is at most 1 cm away.
    bool IntersectsPoint(const Vec3& point, float radius = 0, float height = 0.35f);

    /// These carry the polygons and the agents along, without a rebuild.
    void SetPosition(const Vec3& position);
    void SetPosition(float x, float y, float z) { SetPosition(Vec3(x, y, z)); }
    void SetRotation(const Quat& rotation);
    void SetRotation(const Vec3& angles);
    void SetRotation(float pitch, float yaw, float roll) { SetRotation(Vec3(pitch, yaw, roll)); }
    const Mat4& GetMatrix() const { return matrix; }

    /// Shows the polygons in the world.
    void SetDebugging(bool on);

private:
    friend class NavAgent;
    friend std::shared_ptr<NavMesh> CreateNavMesh(const std::shared_ptr<World>&, float, float, float, int, int, float,
                                                  float, float, float, float);

    void StartBuilds();
    void AddTile(Navigation::NavTile& tile);
    void UpdateDebugModel(Navigation::NavTile& tile);
    void SetMatrix(const Mat4& value);

    std::shared_ptr<World> world;
    Mat4 matrix;
    Navigation::BuildSettings settings;
    float boxHeight = 0;
    bool empty = true;
    bool debugging = false;
    std::shared_ptr<Material> faceMaterial;
    std::shared_ptr<Material> edgeMaterial;
    WeakList<NavAgent> agents;
    iVec2 tileCount{0, 0};
    std::vector<std::shared_ptr<Navigation::NavTile>> tiles; ///< Column by column.
    std::deque<Navigation::NavTile*> waiting, building;      ///< For a build, and for its result to be added.
    std::unique_ptr<Navigation::Detour> detour;              // after the tiles, whose data it reads until it is gone
};

/// An empty mesh over a box around the origin. Slopes below 45 degrees are walkable. Null, with an error line, unless
/// the tiles are square and all sizes make sense. The last number is accepted and means nothing.
std::shared_ptr<NavMesh> CreateNavMesh(const std::shared_ptr<World>& world, float width, float height, float depth,
                                       int tilesX, int tilesZ, float cellSize = 0.25f, float agentRadius = 0.4f,
                                       float agentHeight = 1.8f, float maxClimb = 0.5f, float unused = 0);

} // namespace BrelkEngine
