#include "Classes/Navigation/Detour.h"

#include "Classes/Core/Report.h"

#include <recastnavigation/DetourCommon.h>

#include <bit>

namespace BrelkEngine::Navigation {

namespace {

constexpr int MAX_SEARCH_NODES = 2048;
constexpr int MAX_AGENTS = 1000;
constexpr int MAX_WAY_POLYGONS = 256; ///< That the crowd finds.

/// From coarse to fine.
constexpr struct {
    unsigned char divisions, rings, depth;
} AVOIDANCE_LEVELS[] = {{5, 2, 1}, {5, 2, 2}, {7, 2, 3}, {7, 3, 3}};

/// A polygon's name holds 32 bits: its number, that of its tile, and how often the tile was built, in 10 bits.
int GetMaxTilePolygons(int tileCount) {
    constexpr int SHARED_BITS = 22, MOST_BITS = 16;
    return 1 << Min(SHARED_BITS - std::bit_width(unsigned(tileCount - 1)), MOST_BITS);
}

/// Two agents always keep this share of the sum of their radii between them.
constexpr float MIN_SPACING = 0.75f;

/// Those that meet head on also step to the side, by this share of the way that they are pushed back.
constexpr float SIDESTEP = 0.3f;

/// Agents that were made in one place part without a leap: nobody moves faster than this many times its own speed,
/// which counts as some radii in a second for those that stand.
constexpr float MAX_PACE = 3, STANDING_SPEED = 2.5f;

Vec3 GetPlace(const dtCrowdAgent& agent) {
    return {agent.npos[0], agent.npos[1], agent.npos[2]};
}

struct Walker {
    dtCrowdAgent* agent;
    Vec3 start, place;

    Vec3 GetVelocity() const { return {agent->vel[0], 0, agent->vel[2]}; }

    /// Takes the part along `direction` out of the agent's velocity if it points that way.
    void StopTowards(const Vec3& direction) {
        const float speed = GetVelocity().Dot(direction);
        for (const int axis : {0, 2}) agent->vel[axis] -= direction[axis] * Max(speed, 0.0f);
    }
};

void Part(Walker& a, Walker& b) {
    const Vec3 between = b.place - a.place, level(between.x, 0, between.z);
    const float spacing = (a.agent->params.radius + b.agent->params.radius) * MIN_SPACING, distance = level.Length();
    if (distance >= spacing || Abs(between.y) >= (a.agent->params.height + b.agent->params.height) / 2) return;

    const Vec3 towards = distance > 0 ? level / distance : Vec3(1, 0, 0), aside(towards.z, 0, -towards.x);
    const bool closing = (a.GetVelocity() - b.GetVelocity()).Dot(towards) > 0;
    const Vec3 push = (towards / 2 + aside * (closing ? SIDESTEP : 0)) * (spacing - distance);
    a.place -= push;
    b.place += push;
    a.StopTowards(towards);
    b.StopTowards(-towards);
}

} // namespace

Detour::Detour(const BuildSettings& settings, const Vec3& origin, int tileCount) {
    filter.setIncludeFlags(POLYGON_WALKABLE);

    const dtNavMeshParams grid{{origin.x, origin.y, origin.z},
                               settings.GetTileSize(),
                               settings.GetTileSize(),
                               tileCount,
                               GetMaxTilePolygons(tileCount)};
    if (const dtStatus status = mesh.init(&grid); dtStatusFailed(status)) {
        if (dtStatusDetail(status, DT_OUT_OF_MEMORY)) Print("Error: Out of memory.");
        if (dtStatusDetail(status, DT_INVALID_PARAM)) Print("Error: Invalid parameter.");
        RuntimeError("Could not init navmesh.");
    }
    if (dtStatusFailed(query.init(&mesh, MAX_SEARCH_NODES))) RuntimeError("Could not init Detour navmesh query");
    if (!crowd.init(MAX_AGENTS, settings.agentRadius, &mesh)) RuntimeError("Could not allocate navmesh.");

    // The crowd finds ways that fill a corridor, which must keep one place free.
    for (int i = 0; i < MAX_AGENTS; ++i) {
        dtPathCorridor* const corridor = &crowd.getEditableAgent(i)->corridor;
        std::destroy_at(corridor);
        std::construct_at(corridor)->init(MAX_WAY_POLYGONS + 1);
    }

    dtObstacleAvoidanceParams avoidance = *crowd.getObstacleAvoidanceParams(0);
    avoidance.velBias = 0.5f;
    for (int level = 0; const auto& [divisions, rings, depth] : AVOIDANCE_LEVELS) {
        avoidance.adaptiveDivs = divisions;
        avoidance.adaptiveRings = rings;
        avoidance.adaptiveDepth = depth;
        crowd.setObstacleAvoidanceParams(level++, &avoidance);
    }
}

void Detour::UpdateCrowd(float seconds) {
    constexpr int PASSES = 4;
    std::vector<Vec3> starts;
    for (int i = 0; i < crowd.getAgentCount(); ++i) starts.push_back(GetPlace(*crowd.getAgent(i)));
    crowd.update(seconds, nullptr);
    unchangedFor += seconds;

    std::vector<Walker> walkers;
    float widest = 0;
    for (int i = 0; i < crowd.getAgentCount(); ++i) {
        dtCrowdAgent* const agent = crowd.getEditableAgent(i);
        if (!agent->active || agent->state != DT_CROWDAGENT_STATE_WALKING) continue;
        walkers.push_back({agent, starts[i], GetPlace(*agent)});
        widest = std::max(widest, 2 * agent->params.radius);
    }
    std::ranges::sort(walkers, {}, [](const Walker& walker) { return walker.start.x; });
    for (int pass = 0; pass < PASSES; ++pass)
        for (auto a = walkers.begin(); a != walkers.end(); ++a)
            for (auto b = a + 1; b != walkers.end() && b->start.x - a->start.x < widest; ++b) Part(*a, *b);

    for (const auto& [agent, start, place] : walkers) {
        const Vec3 step = place - start;
        const float speed = Max(agent->params.maxSpeed, STANDING_SPEED * agent->params.radius);
        const float reach = MAX_PACE * speed * seconds;
        const Vec3 end = step.Length() > reach ? start + step.Normalize() * reach : place;
        if (end != GetPlace(*agent)) {
            agent->corridor.movePosition(&end.x, &query, &filter);
            dtVcopy(agent->npos, agent->corridor.getPos());
        }

        // On the rim of a polygon the corridor finds no height, and keeps the last one.
        Vec3 floor;
        if (dtStatusSucceed(query.closestPointOnPoly(agent->corridor.getFirstPoly(), agent->npos, &floor.x, nullptr)))
            agent->npos[1] = floor.y;
    }
}

dtPolyRef Detour::FindPolygon(const Vec3& point, const Vec3& halfExtents, Vec3* nearest) const {
    // The search walks every tile coordinate in the box, also those beyond the grid.
    const float limit = mesh.getParams()->tileWidth * mesh.getMaxTiles();
    const Vec3 reach(std::min(halfExtents.x, limit), halfExtents.y, std::min(halfExtents.z, limit));
    dtPolyRef polygon = 0;
    const dtStatus status =
        query.findNearestPoly(&point.x, &reach.x, &filter, &polygon, nearest ? &nearest->x : nullptr);
    return dtStatusSucceed(status) ? polygon : 0;
}

} // namespace BrelkEngine::Navigation
