#pragma once

#include "Classes/Core/Statistics.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Rendering/GPURecords.h"
#include "Classes/Rendering/Mirror.h"
#include "Classes/Rendering/RenderHook.h"
#include "Classes/Rendering/TextureUser.h"

#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine::Culling {
class CullingWorld;
}

namespace BrelkEngine::Render {

class RenderMaterial;
class RenderMesh;
class RenderNode;
class RenderOctreeNode;
class RenderTexture;

/// The rendering thread's mirror of a world: its environment, its statistics and the clock by which its nodes glide
/// from one game update to the next. Made on the main thread, which afterwards only posts to it.
class RenderWorld : public Mirror, public TextureUser {
public:
    using EnvironmentMaps = std::array<std::shared_ptr<RenderTexture>, ENVIRONMENT_MAP_COUNT>;

    /// The environment map that is drawn with the sky mesh.
    static constexpr int BACKGROUND_MAP = 0;

    RenderWorld();

    void SetEnvironmentMap(const std::shared_ptr<RenderTexture>& texture, int index);
    bool OnNewPixels(const RenderTexture& texture) override;

    /// The mesh's material receives the background as its first texture.
    void SetSkyMesh(const std::shared_ptr<RenderMesh>& mesh);
    void SetAmbientLight(const Vec3& color);
    void SetRecordFactor(float value);

    /// The other world's cameras draw into this world's frames.
    void AddLinkedWorld(const std::shared_ptr<RenderWorld>& other);
    void SetOctree(const std::shared_ptr<RenderOctreeNode>& root);
    void RecordStats(bool value);

    void AddHook(RenderHook hook);

    /// In the order they were added. The frame that runs them removes those that have ended.
    std::vector<std::shared_ptr<RenderHook>>& GetHooks() { return hooks; }

    /// Lets go of the environment and the linked worlds, which may in turn be linked to this one.
    void Release();

    const EnvironmentMaps& GetEnvironmentMaps() const { return environmentMaps; }
    const std::shared_ptr<Culling::CullingWorld>& GetCullingWorld() const { return cullingWorld; }

    /// Announces the transforms that were sent at `now` milliseconds, after game updates that make up `gameTime`
    /// milliseconds, or 0 when there was none. Nodes glide to them in the time until the next ones are due.
    void BeginGlide(double now, double gameTime);

    /// Brings every moving node to its latest pose.
    void ClearMovingNodes();

    /// Poses the moving nodes for a frame drawn at `now` milliseconds.
    void UpdateInterpolation(double now);

    /// Names the way that the moving nodes are on. Another one begins when they have arrived.
    uint64_t GetWay() const { return way; }

    /// True while a later frame would show some node in another place.
    bool IsInterpolating() const;

    /// The first culling request that saw what the nodes glide to.
    uint64_t GetGlideSerial() const { return glideSerial; }

    /// Writes the records of all nodes that asked for it.
    void RefreshNodes();

    /// The record of the frame being drawn.
    WorldRecord GetShaderData();

    bool IsRecordingStats() const { return recordStats; }
    RenderStats& GetStats() { return stats; }

    /// Samples the frame rate over periods of at least a second.
    void CountFrame(double now);

private:
    friend class RenderNode;

    void UpdateSky();

    /// Calls `step` with this world, then with each linked one.
    template <class Step>
    void ForEachWorld(const Step& step);

    const std::shared_ptr<Culling::CullingWorld> cullingWorld;
    std::vector<std::shared_ptr<RenderWorld>> linkedWorlds;

    std::vector<std::shared_ptr<RenderHook>> hooks;
    EnvironmentMaps environmentMaps;
    std::shared_ptr<RenderMesh> skyMesh;
    Vec3 ambientLight{0.25f, 0.25f, 0.25f};
    float recordFactor = 1;
    uint32_t recordCounter = 0;

    std::vector<std::weak_ptr<RenderNode>> movingNodes;
    WeakList<RenderNode> refreshNodes;
    const double creationTime;
    double renderTime;

    double sendTime = 0;             // of the latest transforms
    double evenTime = 0;             // the same, but for what made them come early or late
    double gamePeriod = 1000.0 / 60; // between transforms, if the game keeps its pace
    double delay = 1;                // how many times as long it takes in truth
    double glideStart = 0, glideEnd = 0;
    uint64_t glideSerial = 0;
    bool glideShown = true;
    float interpolation = 1;
    uint64_t interpolationRound = 0;
    uint64_t way = 0;

    bool recordStats = false;
    RenderStats stats;
    std::optional<double> sampleTime;
    int sampledFrames = 0;
};

} // namespace BrelkEngine::Render
