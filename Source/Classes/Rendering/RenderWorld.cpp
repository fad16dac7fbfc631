#include "Classes/Rendering/RenderWorld.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Core/Time.h"
#include "Classes/Culling/CullingWorld.h"
#include "Classes/Rendering/RenderMaterial.h"
#include "Classes/Rendering/RenderMesh.h"
#include "Classes/Rendering/RenderNode.h"
#include "Classes/Rendering/RenderOctreeNode.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <algorithm>
#include <utility>

namespace BrelkEngine::Render {

using Culling::CullingWorld;

namespace {

constexpr double FRAME_RATE_SAMPLE_TIME = 1000;

constexpr double MAX_DELAY = 8, MAX_DELAY_CHANGE = 0.25;

} // namespace

RenderWorld::RenderWorld()
    : cullingWorld(std::make_shared<CullingWorld>()), creationTime(double(Microsecs()) / 1000),
      renderTime(creationTime) {}

void RenderWorld::Release() {
    linkedWorlds.clear();
    environmentMaps = {};
    skyMesh.reset();
    Post(&CullingWorld::Release, cullingWorld);
}

void RenderWorld::SetEnvironmentMap(const std::shared_ptr<RenderTexture>& texture, int index) {
    if (std::exchange(environmentMaps.at(index), texture) == texture) return;
    if (texture) texture->AddUser(Self<RenderWorld>());
    if (index == BACKGROUND_MAP)
        UpdateSky();
    else
        Post(&CullingWorld::InvalidateLight, cullingWorld);
}

bool RenderWorld::OnNewPixels(const RenderTexture& texture) {
    const auto get = &std::shared_ptr<RenderTexture>::get;
    if (std::ranges::find(environmentMaps, &texture, get) == environmentMaps.end()) return false;
    Post(&CullingWorld::InvalidateLight, cullingWorld);
    return true;
}

void RenderWorld::SetSkyMesh(const std::shared_ptr<RenderMesh>& mesh) {
    skyMesh = mesh;
    UpdateSky();
}

void RenderWorld::UpdateSky() {
    const auto material = skyMesh ? skyMesh->GetMaterial() : nullptr;
    const auto& background = environmentMaps[BACKGROUND_MAP];
    if (material) {
        material->SetTexture(background, 0);
        material->SetDepthTest(false);
    }
    Post(&CullingWorld::SetSky, cullingWorld, material && background ? skyMesh->GetCullingSurface() : nullptr);
}

void RenderWorld::SetAmbientLight(const Vec3& color) {
    ambientLight = color;
    Post(&CullingWorld::InvalidateLight, cullingWorld);
}
void RenderWorld::SetRecordFactor(float value) {
    recordFactor = value;
}

void RenderWorld::AddLinkedWorld(const std::shared_ptr<RenderWorld>& other) {
    if (!other || other.get() == this || std::ranges::count(linkedWorlds, other) > 0) return;
    linkedWorlds.push_back(other);
    Post(&CullingWorld::AddLinkedWorld, cullingWorld, other->cullingWorld);
}

void RenderWorld::SetOctree(const std::shared_ptr<RenderOctreeNode>& root) {
    Post(&CullingWorld::SetOctree, cullingWorld, root ? root->GetCullingCell() : nullptr);
}

void RenderWorld::RecordStats(bool value) {
    if (std::exchange(recordStats, value) == value) return;
    stats = {};
    sampleTime.reset();
}

void RenderWorld::AddHook(RenderHook hook) {
    hooks.push_back(GetRenderingThreadManager()->EndOnMain(std::make_shared<RenderHook>(std::move(hook))));
}

template <class Step>
void RenderWorld::ForEachWorld(const Step& step) {
    step(*this);
    for (const auto& linked : linkedWorlds) step(*linked);
}

void RenderWorld::ClearMovingNodes() {
    ++way;
    ForEachWorld([](RenderWorld& world) {
        for (const auto& entry : world.movingNodes)
            if (const auto node = entry.lock()) node->FinishInterpolation();
        world.movingNodes.clear();
    });
}

void RenderWorld::BeginGlide(double now, double gameTime) {
    if (gameTime > 0) gamePeriod = gameTime;
    const double newDelay = (now - std::exchange(sendTime, now)) / gamePeriod;
    // A longer rest tells nothing of the pace, and a single hitch little.
    if (newDelay < MAX_DELAY) delay += Clamp((newDelay - delay) / 2, -MAX_DELAY_CHANGE, MAX_DELAY_CHANGE);

    const double period = gamePeriod * delay, lateness = now - (evenTime + period);
    const bool steady = Abs(lateness) < period;
    evenTime = steady ? now - lateness / 2 : now;
    // Transforms that no frame has shown yet are passed on the way to these.
    if (std::exchange(glideShown, false)) {
        ClearMovingNodes();
        glideStart = steady ? glideEnd : now;
    }
    glideEnd = evenTime + period;
    glideSerial = GetRenderingThreadManager()->GetNextCullingSerial();
}

void RenderWorld::UpdateInterpolation(double now) {
    renderTime = now;
    glideShown = true;
    interpolation = now < glideEnd ? float(Max((now - glideStart) / (glideEnd - glideStart), 0)) : 1;

    ForEachWorld([this](RenderWorld& world) {
        ++world.interpolationRound;
        for (const auto& entry : world.movingNodes)
            if (const auto node = entry.lock()) node->UpdateInterpolation(interpolation, world.interpolationRound);
    });
    if (interpolation >= 1) ClearMovingNodes();
}

bool RenderWorld::IsInterpolating() const {
    return !movingNodes.empty() ||
           std::ranges::any_of(linkedWorlds, [](const auto& linked) { return !linked->movingNodes.empty(); });
}

void RenderWorld::RefreshNodes() {
    ForEachWorld([](RenderWorld& world) {
        for (const auto& node : world.refreshNodes.Take()) node->Refresh();
    });
}

WorldRecord RenderWorld::GetShaderData() {
    WorldRecord record{.time = int32_t(int64_t(renderTime - creationTime)),
                       .interpolation = interpolation,
                       .ambientLight = ambientLight,
                       .counter = int32_t(recordCounter++),
                       .factor = recordFactor};
    for (int i = 0; i < ENVIRONMENT_MAP_COUNT; ++i)
        record.environmentMaps[i] = environmentMaps[i] ? environmentMaps[i]->GetSlot() : -1;
    return record;
}

void RenderWorld::CountFrame(double now) {
    if (sampleTime) {
        ++sampledFrames;
        const double elapsed = now - *sampleTime;
        if (elapsed < FRAME_RATE_SAMPLE_TIME) return;
        stats.framerate = unsigned(Round(sampledFrames * 1000 / elapsed));
    }
    sampleTime = now;
    sampledFrames = 0;
}

} // namespace BrelkEngine::Render
