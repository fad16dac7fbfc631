#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

/// Where scripts see a statistic: as a member, in the `debug` table, or both.
enum Visibility { AS_MEMBER = 1, IN_DEBUG = 2, BOTH = AS_MEMBER | IN_DEBUG };

template <class Record>
struct Statistic {
    const char* name;
    int Record::* member;
    Visibility visibility = BOTH;
};

constexpr Statistic<AnimationStats> ANIMATION_STATISTICS[] = {
    {"time", &AnimationStats::time},
    {"threads", &AnimationStats::threads},
    {"bones", &AnimationStats::bones, IN_DEBUG},
    {"skeletons", &AnimationStats::skeletons, IN_DEBUG},
};

constexpr Statistic<PhysicsStats> PHYSICS_STATISTICS[] = {
    {"physicstime", &PhysicsStats::physicstime},   {"substeps", &PhysicsStats::substeps},
    {"iterations", &PhysicsStats::iterations},     {"collisions", &PhysicsStats::collisions},
    {"activebodies", &PhysicsStats::activebodies}, {"activejoints", &PhysicsStats::activejoints},
    {"particletime", &PhysicsStats::particletime}, {"particles", &PhysicsStats::particles, AS_MEMBER},
    {"threads", &PhysicsStats::threads},
};

constexpr Statistic<RenderStats> RENDER_STATISTICS[] = {
    {"meshbatches", &RenderStats::meshbatches},
    {"pipelines", &RenderStats::pipelines, IN_DEBUG},
    {"polygons", &RenderStats::polygons},
    {"vertices", &RenderStats::vertices, IN_DEBUG},
    {"instances", &RenderStats::instances},
    {"shadows", &RenderStats::shadows},
    {"shadowpolygons", &RenderStats::shadowpolygons},
    {"cullingtime", &RenderStats::cullingtime},
    {"rendertime", &RenderStats::rendertime},
};

template <class Record, const auto& STATISTICS>
Class<Record> BindStatistics(const char* className) {
    Class<Record> bound(className);
    for (const auto& [name, member, visibility] : STATISTICS)
        if (visibility & AS_MEMBER) bound.Field(name, member);
    return bound.Debug([](Record& record, const Table& table) {
        for (const auto& [name, member, visibility] : STATISTICS)
            if (visibility & IN_DEBUG) table.Set(name, record.*member);
    });
}

void BindPickInfo() {
    const auto setTexCoords = [](PickInfo& info, std::vector<Vec2> sets) {
        sets.resize(info.texcoords.size());
        std::ranges::copy(sets, info.texcoords.begin());
    };
    Class<PickInfo>("PickInfoClass")
        .Owns<&PickInfo::entity, &PickInfo::mesh>()
        .Field("entity", &PickInfo::entity)
        .Field("position", &PickInfo::position)
        .Field("normal", &PickInfo::normal)
        .Property("texcoords", [](PickInfo& info) { return info.texcoords; }, setTexCoords);
    Function("PickInfo", [] { return PickInfo(); });
}

void Describe(World& world, const Table& table) {
    std::map<int, std::shared_ptr<Texture>> skybox;
    for (const auto index : {ENVIRONMENTMAP_BACKGROUND, ENVIRONMENTMAP_DIFFUSE})
        skybox[index] = world.GetEnvironmentMap(index);

    table.Set("skybox", skybox)
        .Set("gravity", world.GetGravity())
        .Set("renderstats", world.renderstats)
        .Set("physicsstats", world.physicsstats)
        .Set("animationstats", world.animationstats);
}

} // namespace

void BindWorlds() {
    BindStatistics<AnimationStats, ANIMATION_STATISTICS>("AnimationStatsClass");
    BindStatistics<PhysicsStats, PHYSICS_STATISTICS>("PhysicsStatsClass");
    BindStatistics<RenderStats, RENDER_STATISTICS>("RenderStatsClass").Field("framerate", &RenderStats::framerate);
    BindPickInfo();

    Class<World>("World")
        .Method("Update", &World::Update, 60, 0, 1, 1)
        .Method("Render", &World::Render, true, 0)
        .Method("GetTime", &World::GetTime)
        .Method("Pause", &World::Pause)
        .Method("Resume", &World::Resume)
        .Method("GetGravity", &World::GetGravity)
        .Method("SetGravity", &World::SetGravity)
        .Method("SetAmbientLight", Overload<const Vec3&>(&World::SetAmbientLight))
        .Method("SetAmbientLight", Overload<float, float, float>(&World::SetAmbientLight))
        .Method("GetEntitiesInArea", &World::GetEntitiesInArea)
        .Method(
            "ForEachEntityInArea",
            [](World& world, const Aabb& area, const Callback& visit, const std::shared_ptr<Object>& extra) {
                world.ForEachEntityInArea(area, visit, extra);
            },
            nullptr)
        .Method("RecordStats", &World::RecordStats)
        .ReadOnlyField("renderstats", &World::renderstats)
        .ReadOnlyField("physicsstats", &World::physicsstats)
        .ReadOnlyField("animationstats", &World::animationstats)
        .Debug(Describe);
    Function("CreateWorld", &CreateWorld);
}

} // namespace BrelkEngine::Lua
