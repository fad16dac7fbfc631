#pragma once

#include "Classes/Core/ThreadManager.h"

namespace BrelkEngine::Culling {

class CullingBuffer;
class CullingWorld;
struct CullingMaterial;

/// The culling thread. Only the rendering thread feeds it, and gets one VisibilityList for each pass. With a thread of
/// its own it makes one pass every 30 ms, unless hurried, while the rendering thread goes on drawing the list before.
class CullingThreadManager : public Core::ThreadManager {
public:
    CullingThreadManager() = default;
    ~CullingThreadManager() override;

    Core::ThreadManager* GetThreadManager() { return this; }

    bool Update(bool wait) override;

    /// Has a world culled for a window once the published commands have run. Of several requests the last wins.
    void Request(uint64_t serial, std::shared_ptr<CullingWorld> world, std::shared_ptr<CullingBuffer> context);

    /// Has the next pass begin at once, and sleeps until one has posted its list. False when none comes. For the
    /// rendering thread, when it has nothing to draw.
    bool AwaitPass();

    void SetDefaultMaterial(std::shared_ptr<CullingMaterial> material) { defaultMaterial = std::move(material); }

protected:
    void OnFinish() override { passEnded.Signal(); }

private:
    void Cull();

    Semaphore hurry, passEnded;
    uint64_t serial = 0;
    std::shared_ptr<CullingWorld> world;
    std::shared_ptr<CullingBuffer> context;
    std::shared_ptr<CullingMaterial> defaultMaterial;
};

/// The one manager, made on first use and never destroyed. Any thread.
const std::shared_ptr<CullingThreadManager>& GetCullingThreadManager();

} // namespace BrelkEngine::Culling
