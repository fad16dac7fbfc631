#pragma once

#include "Classes/Core/Event.h"
#include "Classes/Core/Statistics.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Core/WeakList.h"

#include <array>
#include <optional>
#include <set>
#include <unordered_map>

namespace BrelkEngine {

class Buffer;
class IDSystem;
class World;

/// Data 1: the first frame has been shown, and the text names the GPU. Data 0: a window or all of them cannot be drawn,
/// or no longer; the text says why, and the user has been told.
inline constexpr int EVENT_STARTRENDERER = 42;

/// There are results that hold what the main thread must let go of. A program that draws no more would not look.
inline constexpr int EVENT_RENDERRESULT = 43;

namespace Core {
class Clock;
}

namespace Culling {
class VisibilityList;
}

namespace Render {

class RenderContext;
class RenderMaterial;
class RenderMesh;
class RenderPostEffect;
class RenderShader;
class RenderTexture;
class RenderWorld;

/// What the rendering thread draws, again and again, until it is told otherwise. Empty stops the drawing.
struct Frame {
    std::weak_ptr<World> world; ///< only handed back in the results
    std::shared_ptr<RenderWorld> renderWorld;
    std::shared_ptr<RenderContext> target;
    iVec2 size;             ///< of the window, as far as the main thread knows
    int frameRateLimit = 0; ///< 0 for none
};

/// What one pass hands back to the main thread, which takes it with GetResults().
struct RenderThreadResult : Object {
    std::weak_ptr<World> world;
    RenderStats stats; ///< zero unless the world records them

    /// Set when the pass took up a new visibility list, whose skeletons `visibleSkeletons` then names.
    bool newVisibility = false;
    std::set<uint16_t> visibleSkeletons;

    std::vector<Event> events;                        ///< to be emitted
    std::vector<std::shared_ptr<void>> releaseOnMain; ///< to be let go
};

/// The rendering thread. Each pass runs the published commands, asks the culling thread for the next visibility list
/// and draws the latest one. Apart from what ThreadManager offers and the allocators, it is for that thread only.
class RenderingThreadManager : public Core::ThreadManager {
public:
    RenderingThreadManager();
    ~RenderingThreadManager() override;

    /// For Post(), like any other object of this thread.
    Core::ThreadManager* GetThreadManager() { return this; }

    bool Update(bool wait) override;

    void SetFrame(Frame next);
    const Frame& GetFrame() const { return frame; }

    /// Replaces the bones of all skeletons: SKELETON_ROW_SIZE bytes for each id. The buffer must not change afterwards.
    void SetSkeletonBuffer(const std::shared_ptr<Buffer>& buffer) { newBones = buffer; }

    /// A skeleton that is new has nothing to glide from, though another may have left its bones there.
    void AddSkeleton(int id) { newSkeletons.push_back(id); }

    /// The latest bones, or with `previous` those from which they glide like the nodes: the same while they rest. Null
    /// until there are any.
    const std::shared_ptr<RenderTexture>& GetSkeletonTexture(bool previous = false) const {
        return skeletonTextures[previous && AreBonesMoving() ? 1 - skeletonIndex : skeletonIndex];
    }

    /// Draws every mesh that has no material, those made earlier included.
    void SetDefaultMaterial(const std::shared_ptr<RenderMaterial>& material);
    const std::shared_ptr<RenderMaterial>& GetDefaultMaterial() const { return defaultMaterial; }

    /// Without it, cameras draw no refraction.
    void SetRefractionEffect(const std::shared_ptr<RenderPostEffect>& effect) { refractionEffect = effect; }
    const std::shared_ptr<RenderPostEffect>& GetRefractionEffect() const { return refractionEffect; }

    /// Turns a probe's capture into its specular and diffuse cubes.
    void SetEnvironmentFilter(const std::shared_ptr<RenderShader>& shader) { environmentFilter = shader; }
    const std::shared_ptr<RenderShader>& GetEnvironmentFilter() const { return environmentFilter; }

    /// Begins the picture of a camera that draws over what its target shows.
    void SetUnderlayShader(const std::shared_ptr<RenderShader>& shader) { underlayShader = shader; }
    const std::shared_ptr<RenderShader>& GetUnderlayShader() const { return underlayShader; }

    /// They blur the scene behind refracting surfaces, first across and then down.
    using BlurShaders = std::array<std::shared_ptr<RenderShader>, 2>;
    void SetBlurShaders(const BlurShaders& shaders) { blurShaders = shaders; }
    const BlurShaders& GetBlurShaders() const { return blurShaders; }

    /// The mesh or material is uploaded by a coming pass, if it still lives then.
    void QueueUpload(const std::shared_ptr<RenderMesh>& mesh) { pendingMeshes.push_back(mesh); }
    void QueueUpload(const std::shared_ptr<RenderMaterial>& material) { materialUploads.push_back(material); }

    /// Keeps an object until no visibility list that was culled before now can be drawn any more.
    void Retire(std::shared_ptr<Object> object);

    /// Hands a reference to the main thread with the next result.
    void ReleaseOnMain(std::shared_ptr<void> object) { releaseOnMain.push_back(std::move(object)); }

    /// A reference whose end hands the object back to the main thread.
    template <class T>
    std::shared_ptr<T> EndOnMain(std::shared_ptr<T> object) {
        T* const pointer = object.get();
        return {pointer, [this, object = std::move(object)](T*) mutable { SendToMain(std::move(object)); }};
    }

    /// What frames keep an object of the game with until the GPU has drawn them. Null once nothing but frames holds it.
    std::shared_ptr<Object> Borrow(const std::shared_ptr<Object>& object);

    /// Has the main thread tell the user why a window shows nothing.
    void ReportFailure(const WString& message);

    /// The same when nothing can be drawn any more. The program goes on without pictures.
    void Fail(const WString& message);

    /// The number of the culling request that will be the first to see what is changed now.
    uint64_t GetNextCullingSerial() const { return cullingSerial + 1; }

    /// Allocators for any thread. None hands out node id, material index or primitive slot 0.
    const std::shared_ptr<IDSystem> nodeIds, materialIds, vertexSlots, indexSlots, primitiveSlots;

protected:
    void EndUpdate() override;
    void OnFinish() override;

private:
    struct RetiredObject {
        uint64_t serial;
        std::shared_ptr<Object> object;
    };

    void UpdateBones();
    bool AreBonesMoving() const;
    /// True while a later frame would show something in another place.
    bool IsGliding() const;

    bool CanDraw() const { return frame.renderWorld && frame.target && !failed; }
    void WaitForWork();
    void Rest();
    void RunPass();
    void SendCullingData();
    bool TakeVisibilityList();
    bool AwaitVisibilityList();
    bool IsListComplete() const;
    void DropVisibilityList();
    bool DrawFrame();
    void ReportPass(bool newList, bool drawn);
    void SendToMain(std::shared_ptr<void> object);
    void PostPassResult(const std::shared_ptr<RenderThreadResult>& result);
    std::shared_ptr<RenderThreadResult> MakeResult();

    Frame frame;
    std::shared_ptr<Core::Clock> clock;
    bool started = false; // a frame has been shown
    bool failed = false;
    bool rebuildSwapchain = false;
    double passDuration = 0;

    std::shared_ptr<Culling::VisibilityList> visibilityList;
    bool listDrawn = false;
    uint64_t cullingSerial = 0;  // of the latest request
    uint64_t changedSerial = 0;  // of the first request that sees the latest commands
    uint64_t reportedSerial = 0; // of the latest list that a result told of

    std::array<std::shared_ptr<RenderTexture>, 2> skeletonTextures;
    int skeletonIndex = 1;
    std::optional<uint64_t> bonesWay; // the way of the frame's world that they are on, or were
    std::shared_ptr<Buffer> newBones;
    std::vector<int> newSkeletons;
    std::shared_ptr<RenderMaterial> defaultMaterial;
    std::shared_ptr<RenderPostEffect> refractionEffect;
    std::shared_ptr<RenderShader> environmentFilter, underlayShader;
    BlurShaders blurShaders;

    std::vector<std::weak_ptr<RenderMesh>> pendingMeshes;
    std::vector<std::weak_ptr<RenderMaterial>> materialUploads;
    std::deque<RetiredObject> retired;
    std::vector<std::shared_ptr<void>> releaseOnMain;
    std::unordered_map<const Object*, std::weak_ptr<Object>> loans; // what Borrow() has given
    WeakList<std::shared_ptr<void>> parcels; // what is on its way to the main thread, and may own Vulkan objects
};

/// The one manager, made on first use and never destroyed. Any thread.
const std::shared_ptr<RenderingThreadManager>& GetRenderingThreadManager();

} // namespace Render
} // namespace BrelkEngine
