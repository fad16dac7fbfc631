#include "Classes/Culling/CullingThreadManager.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Time.h"
#include "Classes/Culling/CullingBuffer.h"
#include "Classes/Culling/CullingView.h"
#include "Classes/Culling/CullingWorld.h"

namespace BrelkEngine::Culling {

namespace {

constexpr int MIN_PASS_MILLISECONDS = 30;
constexpr int MAX_AWAITED_MILLISECONDS = 1000;

struct Instance {
    Instance() { manager->SetSynchronous(!GetEngine()->IsMultithreaded()); }

    const std::shared_ptr<CullingThreadManager> manager = std::make_shared<CullingThreadManager>();
};

} // namespace

const std::shared_ptr<CullingThreadManager>& GetCullingThreadManager() {
    return Core::Global<Instance>().manager;
}

Core::ThreadManager* Mirror::GetThreadManager() {
    return GetCullingThreadManager().get();
}

CullingThreadManager::~CullingThreadManager() {
    Finish();
}

void CullingThreadManager::Request(uint64_t number, std::shared_ptr<CullingWorld> worldToCull,
                                   std::shared_ptr<CullingBuffer> window) {
    serial = number;
    world = std::move(worldToCull);
    context = std::move(window);
}

bool CullingThreadManager::Update(bool wait) {
    if (!ThreadManager::Update(wait)) return false;
    if (!world || !context) return true;

    const uint32_t start = Millisecs();
    Cull();
    const int pause = MIN_PASS_MILLISECONDS - int(Millisecs() - start);
    if (!IsSynchronous() && pause > 0) hurry.Wait(pause);
    return true;
}

bool CullingThreadManager::AwaitPass() {
    hurry.Signal();
    return passEnded.Wait(MAX_AWAITED_MILLISECONDS) && !IsStopping();
}

void CullingThreadManager::Cull() {
    const uint32_t start = Millisecs();
    const auto culled = std::move(world);
    auto list = std::make_shared<VisibilityList>();
    list->serial = serial;
    list->world = culled;
    list->context = std::move(context);

    const CullingPass pass{*list, defaultMaterial.get()};
    for (const auto& linked : culled->GetLinkedWorlds()) linked->Cull(pass);
    culled->Cull(pass);

    list->stats.cullingtime = int(Millisecs() - start);
    PostResult(std::move(list));
    passEnded.Signal();
}

} // namespace BrelkEngine::Culling
