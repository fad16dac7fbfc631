#include "Classes/Rendering/RenderingThreadManager.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/IDSystem.h"
#include "Classes/Core/Time.h"
#include "Classes/Culling/CullingThreadManager.h"
#include "Classes/Culling/VisibilityList.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Clock.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Rendering/RenderMaterial.h"
#include "Classes/Rendering/RenderMesh.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Rendering/VoxelCascades.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderContext.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <algorithm>
#include <utility>

namespace BrelkEngine::Render {

using Culling::CullingThreadManager;
using Culling::GetCullingThreadManager;

namespace {

constexpr int BONE_TEXEL_SIZE = 8;

// Milliseconds to wait for commands before a frame that has nothing new to show.
constexpr int AWAITING_LIST_TIME = 5;
constexpr int MIN_IDLE_TIME = 16;
constexpr int IDLE_TIME_PER_PASS_TIME = 3;

struct Instance {
    Instance() { manager->SetSynchronous(GetCullingThreadManager()->IsSynchronous()); }

    const std::shared_ptr<RenderingThreadManager> manager = std::make_shared<RenderingThreadManager>();
};

double Now() {
    return double(Microsecs()) / 1000;
}

template <class Element>
void Upload(DeviceBuffer buffer, const std::vector<Element>& elements) {
    if (!elements.empty())
        GPUDevice::Get().GetBuffer(buffer).Write(elements.data(), 0, elements.size() * sizeof(Element));
}

template <class Uploadable>
void UploadAll(std::vector<std::weak_ptr<Uploadable>>& queue) {
    for (const auto& entry : std::exchange(queue, {}))
        if (const auto object = entry.lock()) object->Upload();
}

} // namespace

const std::shared_ptr<RenderingThreadManager>& GetRenderingThreadManager() {
    return Core::Global<Instance>().manager;
}

Core::ThreadManager* Mirror::GetThreadManager() {
    return GetRenderingThreadManager().get();
}

RenderingThreadManager::RenderingThreadManager()
    : nodeIds(CreateIDSystem(MAX_NODE_IDS)), materialIds(CreateIDSystem(MAX_MATERIALS)), vertexSlots(CreateIDSystem()),
      indexSlots(CreateIDSystem()), primitiveSlots(CreateIDSystem()), clock(CreateClock()) {
    for (const auto& ids : {nodeIds, materialIds, primitiveSlots}) ids->AllocateRange(1);
}

RenderingThreadManager::~RenderingThreadManager() {
    Finish();
}

void RenderingThreadManager::OnFinish() {
    GPUDevice::Get().WaitIdle();
    DropVisibilityList();
    frame = {};
    skeletonTextures = {};
    defaultMaterial.reset();
    refractionEffect.reset();
    environmentFilter.reset();
    underlayShader.reset();
    blurShaders = {};
    retired.clear();
    for (const auto& parcel : parcels.Lock()) parcel->reset(); // the main thread waits for this one, and takes no more
    GPUDevice::Get().Shutdown();
}

void RenderingThreadManager::SetFrame(Frame next) {
    if (next.renderWorld != frame.renderWorld || next.target != frame.target) DropVisibilityList();
    if (next.renderWorld != frame.renderWorld) bonesWay.reset();
    if (next.target != frame.target) GPUDevice::Get().WaitIdle();
    frame = std::move(next);
}

// Bones set out and arrive together with the nodes, which may be attached to them. While they are on their way, only
// where they go changes.
void RenderingThreadManager::UpdateBones() {
    const auto bones = std::exchange(newBones, nullptr);
    const int rows = bones ? int(bones->GetSize() / SKELETON_ROW_SIZE) : 0;
    if (rows == 0) return;
    for (auto& texture : skeletonTextures)
        if (texture && texture->GetSize().y != rows) texture.reset();

    if (!AreBonesMoving()) skeletonIndex = 1 - skeletonIndex;
    auto& texture = skeletonTextures[skeletonIndex];
    constexpr int WIDTH = SKELETON_ROW_SIZE / BONE_TEXEL_SIZE;
    if (!texture) {
        texture = std::make_shared<RenderTexture>();
        texture->Initialize(TEXTURE_2D, TEXTURE_RGBA16_SFLOAT, WIDTH, rows, 1, 1, false, 1, TEXTURE_DEFAULT,
                            TEXTUREFILTER_NEAREST, 1);
    }
    texture->SetPixels(bones, 0, 0);

    const auto& former = skeletonTextures[1 - skeletonIndex];
    bonesWay.reset();
    if (former && frame.renderWorld) bonesWay = frame.renderWorld->GetWay();
    const auto image = CreatePixmap(WIDTH, rows, TEXTURE_RGBA16_SFLOAT, bones);
    for (const int id : std::exchange(newSkeletons, {}))
        if (former && id < rows) former->SetSubPixels(image, 0, id, WIDTH, 1, 0, id, 0, 0);
}

bool RenderingThreadManager::AreBonesMoving() const {
    return frame.renderWorld && bonesWay == frame.renderWorld->GetWay();
}

bool RenderingThreadManager::IsGliding() const {
    return frame.renderWorld->IsInterpolating() || AreBonesMoving();
}

void RenderingThreadManager::SetDefaultMaterial(const std::shared_ptr<RenderMaterial>& material) {
    defaultMaterial = material;
    BrelkEngine::Post(&CullingThreadManager::SetDefaultMaterial, GetCullingThreadManager(),
                      material ? material->GetCullingMaterial() : nullptr);
}

void RenderingThreadManager::Retire(std::shared_ptr<Object> object) {
    retired.push_back({GetNextCullingSerial(), std::move(object)});
}

// All frames share one reference to the object, so whatever it has beyond that is the game's.
std::shared_ptr<Object> RenderingThreadManager::Borrow(const std::shared_ptr<Object>& object) {
    constexpr int OWN_REFERENCES = 2; // the caller's and the loan's
    auto& entry = loans[object.get()];
    if (const auto loan = entry.lock()) return object.use_count() > OWN_REFERENCES ? loan : nullptr;
    std::shared_ptr<Object> loan(object.get(), [this, held = object](Object* lent) mutable {
        loans.erase(lent);
        SendToMain(std::move(held));
    });
    entry = loan;
    return loan;
}

void RenderingThreadManager::SendToMain(std::shared_ptr<void> object) {
    if (IsStopping()) return; // nobody would take it
    auto parcel = std::make_shared<std::shared_ptr<void>>(std::move(object));
    parcels.Add(parcel);
    ReleaseOnMain(std::move(parcel));
}

void RenderingThreadManager::Fail(const WString& message) {
    if (!std::exchange(failed, true)) ReportFailure(message);
}

void RenderingThreadManager::ReportFailure(const WString& message) {
    const auto result = MakeResult();
    result->events.emplace_back(EVENT_STARTRENDERER).text = message;
    PostResult(result);
}

void RenderingThreadManager::EndUpdate() {
    UpdateBones();
    changedSerial = GetNextCullingSerial();
}

bool RenderingThreadManager::Update(bool) {
    if (!IsSynchronous()) WaitForWork();
    if (!ThreadManager::Update(false)) return false;

    if (!CanDraw()) {
        Rest();
        return true;
    }
    // What a frame can do without is left out where it fails, so that whatever arrives here would fail again.
    try {
        RunPass();
    } catch (const std::exception& error) {
        Fail(error.what());
    }
    if (frame.frameRateLimit > 0) clock->Update(frame.frameRateLimit);
    return true;
}

// Without news, frames go on so that shaders animate and uncovered windows repaint, but leave the processor to others.
void RenderingThreadManager::WaitForWork() {
    if (!CanDraw())
        WaitForCommands();
    else if (visibilityList && IsGliding())
        return;
    else if (!visibilityList || visibilityList->serial < changedSerial)
        WaitForCommands(AWAITING_LIST_TIME);
    else
        WaitForCommands(Max(MIN_IDLE_TIME, frame.frameRateLimit > 0 ? 0 : int(passDuration * IDLE_TIME_PER_PASS_TIME)));
}

// With nothing to draw, whatever the commands have queued must still not pile up.
void RenderingThreadManager::Rest() {
    GPUDevice::Get().GetTextureSlots().ServeWaiting();
    if (frame.renderWorld) frame.renderWorld->RefreshNodes();
    UploadAll(pendingMeshes);
    UploadAll(materialUploads);
    retired.clear();
    GetCullingThreadManager()->Publish();
    if (!releaseOnMain.empty()) PostPassResult(MakeResult());
}

void RenderingThreadManager::PostPassResult(const std::shared_ptr<RenderThreadResult>& result) {
    const bool isAwaited = !result->releaseOnMain.empty();
    PostResult(result);
    if (isAwaited) EmitEvent(Event(EVENT_RENDERRESULT), false);
}

std::shared_ptr<RenderThreadResult> RenderingThreadManager::MakeResult() {
    auto result = std::make_shared<RenderThreadResult>();
    result->releaseOnMain = std::exchange(releaseOnMain, {});
    return result;
}

void RenderingThreadManager::RunPass() {
    const double start = Now();
    RenderWorld& world = *frame.renderWorld;
    GPUDevice::Get().GetTextureSlots().ServeWaiting();
    UploadAll(pendingMeshes);
    const bool resized = frame.target->UpdateSize(frame.size);

    // Without a rendering thread there is one frame for each update, and nothing to show in between.
    if (IsSynchronous()) world.ClearMovingNodes();
    world.UpdateInterpolation(start);

    // With a culling thread, the list asked for here is culled while this pass draws an earlier one.
    if (IsSynchronous()) SendCullingData();
    bool newList = TakeVisibilityList();
    if (!IsSynchronous()) SendCullingData();

    // The old picture stays until there is a list for the new one. After a cut, nothing glides from one to the other.
    if (!IsSynchronous() && visibilityList && !IsListComplete()) {
        newList |= AwaitVisibilityList();
        if (!IsListComplete()) world.ClearMovingNodes();
    }

    rebuildSwapchain |= resized;
    const bool drawn = visibilityList && DrawFrame();
    passDuration = Now() - start;
    if (drawn && world.IsRecordingStats()) world.CountFrame(start);
    ReportPass(newList, drawn);
}

void RenderingThreadManager::ReportPass(bool newList, bool drawn) {
    // Idle passes report nothing new, and nobody may be collecting results while they go on.
    const bool news = reportedSerial < changedSerial, starts = drawn && !std::exchange(started, true);
    if (!news && !starts && releaseOnMain.empty()) return;
    if (newList) reportedSerial = visibilityList->serial;

    const auto result = MakeResult();
    result->world = frame.world;
    result->newVisibility = newList;
    if (newList) result->visibleSkeletons = visibilityList->skeletonIds;
    if (frame.renderWorld->IsRecordingStats()) {
        result->stats = frame.renderWorld->GetStats();
        result->stats.vram = GPUDevice::Get().GetDeviceLocalMemory();
    }
    if (starts) result->events.emplace_back(EVENT_STARTRENDERER, nullptr, 1).text = WString(GPUDevice::Get().GetName());
    PostPassResult(result);
}

void RenderingThreadManager::SendCullingData() {
    if (visibilityList)
        for (const auto& list : visibilityList->cameraLists)
            if (const auto camera = list.lens ? list.camera.lock() : nullptr) camera->SendShownMatrix();
    const auto& culling = GetCullingThreadManager();
    BrelkEngine::Post(&CullingThreadManager::Request, culling, ++cullingSerial, frame.renderWorld->GetCullingWorld(),
                      frame.target->GetCullingBuffer());
    culling->Publish();
}

bool RenderingThreadManager::TakeVisibilityList() {
    auto list = Cast<Culling::VisibilityList>(GetCullingThreadManager()->GetResult());
    if (!list) return false;
    if (list->world != frame.renderWorld->GetCullingWorld() || list->context != frame.target->GetCullingBuffer())
        return false;
    DropVisibilityList();
    visibilityList = std::move(list);
    frame.target->SetVisibilityList(visibilityList);

    UploadAll(materialUploads);
    Upload(BUFFER_DRAW_DATA, visibilityList->drawData);
    Upload(BUFFER_LIGHT_GRID, visibilityList->lightGrid);
    while (!retired.empty() && retired.front().serial <= visibilityList->serial) retired.pop_front();

    RenderStats& stats = frame.renderWorld->GetStats();
    stats.Reset();
    stats.Accumulate(visibilityList->stats);
    return true;
}

// Waits for the answer to the latest request, which sees exactly what this pass draws.
bool RenderingThreadManager::AwaitVisibilityList() {
    const auto& culling = GetCullingThreadManager();
    bool newList = false;
    while (visibilityList->serial < cullingSerial) {
        if (TakeVisibilityList())
            newList = true;
        else if (!culling->AwaitPass())
            break;
    }
    return newList;
}

bool RenderingThreadManager::IsListComplete() const {
    return std::ranges::all_of(visibilityList->cameraLists, [&](const Culling::CameraVisibilityList& list) {
        if (!list.lens) return true;
        const auto camera = list.camera.lock();
        return camera && camera->IsServedBy(list, *frame.target);
    });
}

void RenderingThreadManager::DropVisibilityList() {
    if (!visibilityList) return;
    listDrawn = false;
    visibilityList.reset();
    frame.target->SetVisibilityList(nullptr);
}

bool RenderingThreadManager::DrawFrame() {
    const double start = Now();
    RenderWorld& world = *frame.renderWorld;
    RenderContext& context = *frame.target;

    std::vector<std::shared_ptr<RenderCamera>> cameras;
    for (const auto& cameraList : visibilityList->cameraLists) {
        const auto camera = cameraList.camera.lock();
        if (!camera) continue;
        camera->Render(context, cameraList);
        if (camera->NeedsRender()) cameras.push_back(camera);
    }
    for (const auto& camera : cameras)
        if (visibilityList->stats.shadows > 0 && camera->GetVoxelCascades())
            camera->GetVoxelCascades()->InvalidateCascades();

    world.RefreshNodes();
    const WorldRecord record = world.GetShaderData();
    GPUDevice::Get().GetBuffer(BUFFER_NODES).Write(&record, 0, sizeof record);

    if (!context.SubmitFrame(std::exchange(rebuildSwapchain, false))) return false;
    world.GetStats().rendertime = int(Now() - start);
    context.Present();

    // What the latest update has moved may still glide. Shadows are drawn again where it arrives, and a camera that was
    // asked for one picture shows no other.
    const uint64_t shown =
        IsGliding() ? Min(visibilityList->serial, world.GetGlideSerial() - 1) : visibilityList->serial;
    if (!std::exchange(listDrawn, true))
        for (const auto& cameraList : visibilityList->cameraLists)
            if (const auto light = Cast<RenderLight>(cameraList.camera.lock())) light->ReportDrawn(shown);
    for (const auto& camera : cameras) camera->FinishRender(shown);
    return true;
}

} // namespace BrelkEngine::Render
