#pragma once

#include "Classes/Animation/AnimationScheduler.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/Statistics.h"
#include "Classes/Core/String.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Vector.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Physics/CollisionResponses.h"
#include "Classes/Rendering/RenderHook.h"
#include "Classes/Scene/EntityTypes.h"
#include "Classes/Scene/PendingList.h"

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

namespace BrelkEngine {

class ActorBase;
class Camera;
class DirectionalLight;
class Entity;
class Framebuffer;
class Interface;
class Mesh;
class NavMesh;
class Terrain;
class Texture;

namespace Core {
class Clock;
class OctreeNode;
} // namespace Core
namespace Physics {
class PhysicsThreadManager;
struct StepSettings;
} // namespace Physics
namespace Render {
class RenderWorld;
}

/// Slots of a world's environment maps. The first three take cube maps.
enum EnvironmentMap : int {
    ENVIRONMENTMAP_BACKGROUND = 0,
    ENVIRONMENTMAP_DIFFUSE = 1,
    ENVIRONMENTMAP_SPECULAR = 2,
    ENVIRONMENTMAP_BRDF_LUT = 3,
};
inline constexpr int ENVIRONMENTMAP_COUNT = 7;

struct FogSettings {
    bool enabled = false;
    Vec4 color = Vec4(1, 1, 1, 1);
    Vec2 angles = Vec2(0, 35); ///< Degrees above the horizon between which the fog fades out.
    Vec2 range = Vec2(0, 100); ///< Distances between which the fog thickens.
};

/// One scene: its entities, the octree that sorts them, its clock and its environment. Main thread only.
///
/// A world does not own its entities. They enter themselves into its pending lists when they change, and Update(),
/// Render() and the queries work those lists off.
class World : public Object {
public:
    using EntityCallback = std::function<void(std::shared_ptr<Entity> entity, std::shared_ptr<Object> extra)>;

    /// Use CreateWorld().
    World();
    ~World() override;

    /// Advances the simulation by one step and sleeps out the rest of 1 / `frequency` seconds. The rest is for the
    /// physics solver: 0 threads are as many as it had, at first a quarter of the machine's.
    void Update(int frequency = 60, int threads = 0, int iterations = 1, int substeps = 1);

    /// Hands a frame to the rendering thread without waiting for it. `framerate` 0 sets no limit.
    void Render(std::shared_ptr<Framebuffer> framebuffer, bool vsync = true, int framerate = 0);

    /// Milliseconds on the world's clock, which stands still while paused.
    uint64_t GetTime() const;
    void Pause();
    void Resume();

    // Queries (WorldQueries.cpp)

    /// Every live entity, in order of creation.
    std::vector<std::shared_ptr<Entity>> GetEntities() const { return entities.Lock(); }

    /// Writes every entity, and the gravity, as a scene file. Takes SaveFlags.
    bool Save(const WString& path, int flags = 0) const;

    /// The shown root entities whose recursive bounds touch `area`.
    std::vector<std::shared_ptr<Entity>> GetEntitiesInArea(const Aabb& area);
    void ForEachEntityInArea(const Aabb& area, const EntityCallback& callback,
                             const std::shared_ptr<Object>& extra = {});

    /// The entities with that tag in any letter case, in no particular order.
    std::vector<std::shared_ptr<Entity>> GetTaggedEntities(const WString& tag);

    /// What the segment, thickened by `radius`, hits: the nearest entity with `closest`, otherwise any.
    PickInfo Pick(const Vec3& start, const Vec3& end, float radius = 0, bool closest = false,
                  const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {});
    PickInfo Pick(float x0, float y0, float z0, float x1, float y1, float z1, float radius = 0, bool closest = false,
                  const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {}) {
        return Pick(Vec3(x0, y0, z0), Vec3(x1, y1, z1), radius, closest, filter, extra);
    }

    // Settings (World.cpp)

    /// Metres per second squared.
    void SetGravity(float x, float y, float z);
    Vec3 GetGravity() const { return gravity; }

    /// The CollisionResponse between two collision types, in either order; RESPONSE_NONE unless set.
    void SetCollisionResponse(int typeA, int typeB, int response);
    int GetCollisionResponse(int typeA, int typeB) const;
    void ClearCollisionResponses();

    void SetAmbientLight(const Vec3& color);
    void SetAmbientLight(float r, float g, float b) { SetAmbientLight(Vec3(r, g, b)); }
    Vec3 GetAmbientLight() const { return ambientLight; }

    /// Null clears the slot.
    void SetEnvironmentMap(std::shared_ptr<Texture> texture, EnvironmentMap index);
    std::shared_ptr<Texture> GetEnvironmentMap(EnvironmentMap index) const;

    /// Has the rendering thread call the function in the next frame or, with `repeat`, in every frame. A hook that
    /// was given an object ends with it.
    void AddHook(HookId id, Render::HookFunction function, const std::shared_ptr<Object>& object = nullptr,
                 bool repeat = true);

    /// Has every light redraw its shadows. Changes of the scene do that by themselves where it is needed.
    void InvalidateShadows();

    /// 0 to 2; other levels are ignored.
    void SetShadowQuality(int level);
    int GetShadowQuality() const { return shadowQuality; }

    /// A free value that shaders find in the world's record.
    void SetRenderParameter(float value);

    /// Has `other` drawn together with this world, and keeps it alive.
    void AddLinkedWorld(const std::shared_ptr<World>& other);

    /// Edge length of the cube around the origin that is subdivided. Entities outside it work, but are found slowly.
    void SetOctreeSize(float size);
    const std::shared_ptr<Core::OctreeNode>& GetOctree() const { return octree; }

    /// Beyond these, whole cells of the octree leave out the view-distance classes NEAR, MEDIUM and FAR.
    const std::array<float, 3>& GetViewDistances() const { return viewDistances; }

    void RecordStats(bool enable);
    bool GetRecordStats() const { return recordStats; }

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderWorld>& GetRenderWorld() const { return renderWorld; }

    /// Takes the commands for this world's physics mirrors. They run before the step of the next Update().
    const std::shared_ptr<Physics::PhysicsThreadManager>& GetPhysicsThread() const { return physicsThread; }

    /// The entity that places the audio listener, or null.
    std::shared_ptr<Entity> GetListener() const { return listener.lock(); }

    /// By which the skeletons of this world's models move.
    std::shared_ptr<const Animation::WorldTime> GetAnimationTime() const { return animation.GetWorldTime(); }

    // Passes over the pending lists (WorldUpdate.cpp)

    void StartActors();

    /// Has the navigation meshes rebuild their tiles wherever an obstacle has moved to.
    void InvalidateNavigation();

    /// Files the entities that moved, and sends the octree nodes that changed to their mirrors.
    void FlushOctreeUpdates();

    /// Sends the transforms, colours and bounds that changed to the render mirrors.
    void SyncRenderTransforms();

    RenderStats renderstats;
    PhysicsStats physicsstats;
    AnimationStats animationstats;
    FogSettings fog;

    // What Update() and Render() visit; the factories of these classes add to the lists.
    WeakList<Camera> cameras;
    WeakList<NavMesh> navMeshes;
    WeakList<DirectionalLight> directionalLights;
    WeakList<Interface> interfaces;

private:
    friend class ActorBase;
    friend class Entity;
    friend class Terrain;
    friend class Core::OctreeNode;
    friend std::shared_ptr<World> CreateWorld();
    friend void CollectRenderResults();

    void Initialize();
    void BuildOctree(float size);
    void PlacePendingEntities();

    /// Makes the sky's mesh and material on first use.
    void InitEnvironment();

    void FlushTerrainEdits();
    void UpdateNavigation(int frequency);
    void UpdatePhysics(const Physics::StepSettings& step);
    void UpdateEntities();
    void CollectAnimationResults();
    void UpdateClock(int frequency);

    std::shared_ptr<Core::Clock> clock;
    uint64_t frameCounter = 0;
    bool recordStats = false;

    WeakList<Entity> entities;
    std::map<WString, std::set<std::weak_ptr<Entity>, std::owner_less<>>> tagIndex; ///< By lower-cased tag.
    std::weak_ptr<Entity> listener;
    std::vector<std::shared_ptr<World>> linkedWorlds;

    float octreeSize = 0;
    std::shared_ptr<Core::OctreeNode> octree;
    std::array<float, 3> viewDistances = {15, 30, 100};

    PendingList<Entity> updatedEntities;
    PendingList<Entity> unplacedEntities;
    PendingList<Entity> movedObstacles;
    PendingList<Entity> movedBodies;
    PendingList<ActorBase> actorsToStart;
    PendingList<Terrain> terrainsToRender;
    PendingList<Terrain> terrainsToCollide;
    WeakList<Entity> renderDirtyEntities;
    std::vector<std::shared_ptr<Core::OctreeNode>> changedNodes;

    Vec3 gravity = Vec3(0, -9.81f, 0);
    CollisionResponses collisionResponses;
    std::shared_ptr<Physics::PhysicsThreadManager> physicsThread;

    std::shared_ptr<Render::RenderWorld> renderWorld;
    double unsentTime = 0; ///< The milliseconds of game time since the renderer was last told of any.
    Vec3 ambientLight;
    std::array<std::shared_ptr<Texture>, ENVIRONMENTMAP_COUNT> environmentMaps;
    std::shared_ptr<Mesh> skyMesh;
    int shadowQuality = 1;
    float renderParameter = 0.5f;

    Animation::AnimationScheduler animation;
};

std::shared_ptr<World> CreateWorld();

} // namespace BrelkEngine
