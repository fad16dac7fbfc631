#include "Classes/Scene/World.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Core/LateError.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/Clock.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/OctreeNode.h"
#include "Classes/Scripting/GarbageCollection.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Terrain/Terrain.h"

#include <utility>

namespace BrelkEngine {
namespace {

constexpr int MAX_SOLVER_PASSES = 1000;

// Milliseconds. A program that draws as rarely as that has no pace to keep.
constexpr double MAX_UNSENT_TIME = 250;

void CheckUpdateArguments(int frequency, int threads, int iterations, int substeps) {
    Assert(threads >= 0, "Threads must be zero or greater.");
    Assert(iterations >= 0, "Iterations must be zero or greater.");
    Assert(substeps >= 1, "Substeps must be one or greater.");
    Assert(iterations <= MAX_SOLVER_PASSES && substeps <= MAX_SOLVER_PASSES, "Too many iterations or substeps.");
    Assert(frequency >= 1, "Frequency must be greater than zero.");
}

/// An object whose visit fails goes on waiting, since a game may catch the error.
template <class T, class Visitor>
void VisitWaiting(PendingList<T>& waiting, Visitor visit) {
    Core::LateError error;
    waiting.Visit([&](T& item) {
        bool staysWaiting = true;
        error.Catch([&] { staysWaiting = visit(item); });
        return staysWaiting;
    });
    error.Rethrow();
}

} // namespace

void World::Update(int frequency, int threads, int iterations, int substeps) {
    const auto self = Self<World>(); // a script may let go of the world
    for (const auto& terrain : terrainsToCollide.Take()) terrain->UpdateCollision();
    ReleaseRetained();
    Lua::CollectGarbageWhenDue();
    StartActors();
    Lua::FlushDebuggerPrints();
    CheckUpdateArguments(frequency, threads, iterations, substeps);
    if (clock->GetPaused()) return clock->Update(frequency);

    const double period = 1000.0 / frequency;
    unsentTime = Max(period, Min(unsentTime + period, MAX_UNSENT_TIME));
    UpdateNavigation(frequency);
    UpdateAudioListener(self);
    Core::LateError error; // of a script
    error.Catch([&] {
        UpdatePhysics({.frequency = frequency, .iterations = iterations, .substeps = substeps, .threads = threads});
    });
    error.Catch([&] { UpdateEntities(); });
    CollectAnimationResults();
    UpdateClock(frequency);
    error.Rethrow();
}

void World::UpdateClock(int frequency) {
    const uint64_t before = GetTime();
    clock->Update(frequency);
    animation.AddStep(frequency, GetTime() - before);

    // One that is only ever shown, and never updated, goes with the world that shows it.
    for (const auto& linked : linkedWorlds)
        if (linked->GetTime() == 0 && !linked->clock->GetPaused())
            linked->animation.AddStep(frequency, GetTime() - before);
}

void World::UpdateNavigation(int frequency) {
    InvalidateNavigation();
    for (const auto& navMesh : navMeshes.Lock()) navMesh->Update(frequency);
}

void World::InvalidateNavigation() {
    PlacePendingEntities();
    const auto meshes = navMeshes.Lock();
    for (const auto& obstacle : movedObstacles.Take()) {
        if (!obstacle->navigationMode) continue;
        for (const auto& mesh : meshes) mesh->Invalidate(obstacle->GetBounds(BOUNDS_GLOBAL));
    }
}

void World::StartActors() {
    VisitWaiting(actorsToStart, [](ActorBase& actor) {
        actor.Start();
        return false;
    });
}

void World::UpdateEntities() {
    VisitWaiting(updatedEntities, [](Entity& entity) {
        if (Lua::IsDropped(entity, 1)) return true;
        const bool scripted = entity.CallScriptMethod("Update");
        const auto actor = entity.GetActor();
        return (actor && actor->Update()) || scripted;
    });
}

void World::CollectAnimationResults() {
    animation.Collect();
    animationstats.Reset();
    animationstats.time = animation.GetTime();
    if (recordStats) animationstats.threads = animation.CountThreads();
    animationstats.Smooth();
}

void World::PlacePendingEntities() {
    for (const auto& entity : unplacedEntities.Take()) {
        entity->GetBounds(BOUNDS_GLOBAL);
        entity->UpdateOctree(true);
    }
}

void World::FlushTerrainEdits() {
    for (const auto& terrain : terrainsToRender.Take()) terrain->UpdateRender();
}

void World::FlushOctreeUpdates() {
    PlacePendingEntities();
    for (const auto& node : std::exchange(changedNodes, {})) node->SendContents();
}

void World::SyncRenderTransforms() {
    for (const auto& entity : renderDirtyEntities.Take()) entity->SendRenderChanges();
}

} // namespace BrelkEngine
