#include "Classes/Scene/World.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Animation/SkeletonBuffer.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/Clock.h"
#include "Classes/GUI/Interface.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/PostEffect.h"
#include "Classes/Materials/Shader.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Physics/PhysicsThreadManager.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderContext.h"
#include "Classes/Scene/DirectionalLight.h"

#include <utility>

namespace BrelkEngine {

using Render::GetRenderingThreadManager;
using Render::RenderingThreadManager;

namespace {

/// What the renderer's own passes need, loaded by the first frame of any world. A missing file only turns its pass off.
struct BuiltInPasses {
    BuiltInPasses() {
        const auto load = [](const char* path) {
            const auto shader = LoadFullScreenShader(path, LOAD_QUIET);
            return shader ? shader->GetRenderShader() : nullptr;
        };
        const auto& renderer = GetRenderingThreadManager();
        Post(&RenderingThreadManager::SetEnvironmentFilter, renderer, load("Shaders/IBLFilter.frag.spv"));
        Post(&RenderingThreadManager::SetUnderlayShader, renderer, load("Shaders/PostEffects/Underlay.frag.spv"));
        Post(&RenderingThreadManager::SetBlurShaders, renderer,
             RenderingThreadManager::BlurShaders{load("Shaders/PostEffects/BlurAcross.frag.spv"),
                                                 load("Shaders/PostEffects/BlurDown.frag.spv")});
        if (const auto refraction = LoadPostEffect("Shaders/PostEffects/Refraction.json", LOAD_QUIET))
            Post(&RenderingThreadManager::SetRefractionEffect, renderer, refraction->GetRenderEffect());
    }
};

std::shared_ptr<Texture> LoadBrdfTable() {
    const auto table = LoadPixmap("Materials/BRDF/lut_ggx.dds", 0, 0, LOAD_QUIET);
    if (!table) return nullptr;
    return CreateTexture(TEXTURE_2D, table->size.x, table->size.y, table->format, {table}, 1, TEXTURE_CLAMP_UV,
                         TEXTUREFILTER_LINEAR);
}

/// The renderer has no caller to throw to, and a window that stays empty explains nothing.
void TellFailure(const WString& reason) {
    Core::ReportExceptions([&] { RuntimeError("The picture cannot be drawn. " + reason); });
}

void UpdateCameraLights(const World& world, const std::shared_ptr<Framebuffer>& framebuffer) {
    for (const auto& light : world.directionalLights.Lock()) light->UpdateCameraLights(framebuffer);
}

/// False when no bone has moved.
bool SendSkeletons() {
    Skeleton::WriteChanged();
    auto bones = SkeletonBuffer::Get().TakeUpload();
    if (!bones) return false;
    Post(&RenderingThreadManager::SetSkeletonBuffer, GetRenderingThreadManager(), std::move(bones));
    return true;
}

} // namespace

void CollectRenderResults() {
    std::vector<std::shared_ptr<Object>> results;
    GetRenderingThreadManager()->GetResults(results);
    for (const auto& object : results) {
        const auto result = Cast<Render::RenderThreadResult>(object);
        if (!result) continue;
        result->releaseOnMain.clear();
        for (const Event& event : result->events) {
            EmitEvent(event);
            if (event.id == EVENT_STARTRENDERER && event.data == 0) TellFailure(event.text);
        }

        const auto world = result->world.lock();
        if (!world) continue;
        world->renderstats = world->recordStats ? result->stats : RenderStats();
        if (result->newVisibility || !result->visibleSkeletons.empty())
            world->animation.SetVisibleSkeletons({result->visibleSkeletons.begin(), result->visibleSkeletons.end()});
    }
}

namespace {

struct ResultListener {
    ResultListener() {
        ListenEvent(EVENT_RENDERRESULT, nullptr, [](const Event&) {
            CollectRenderResults();
            return true;
        });
    }
};

} // namespace

void World::AddHook(HookId id, Render::HookFunction function, const std::shared_ptr<Object>& object, bool repeat) {
    Assert(function);
    Post(&Render::RenderWorld::AddHook, renderWorld,
         Render::RenderHook{id, std::move(function), object, object != nullptr, repeat});
}

void World::Render(std::shared_ptr<Framebuffer> framebuffer, bool vsync, int framerate) {
    if (framebuffer && !framebuffer->TakeTurn()) return;
    bool changed = SendSkeletons();
    ReleaseRetained();
    InitEnvironment();
    StartActors();
    Texture::UpdateRequested();
    const auto forEachDrawn = [&](const auto& step) {
        step(*this);
        for (const auto& linked : linkedWorlds) step(*linked);
    };
    forEachDrawn([&](World& drawn) {
        for (const auto& interface : drawn.interfaces.Lock()) interface->UpdateSprites();
        UpdateCameraLights(drawn, framebuffer);
    });
    if (frameCounter++ == 0) {
        if (const auto table = LoadBrdfTable()) SetEnvironmentMap(table, ENVIRONMENTMAP_BRDF_LUT);
    }
    forEachDrawn([](World& drawn) {
        drawn.FlushTerrainEdits();
        drawn.FlushOctreeUpdates();

        // One that is paused, or only ever shown, would otherwise hoard its physics commands and all that they hold.
        drawn.physicsThread->Publish();
    });

    Core::Global<ResultListener>();
    const auto& renderer = GetRenderingThreadManager();
    const auto target = framebuffer ? framebuffer->GetContext() : nullptr;
    if (!target) {
        Post(&RenderingThreadManager::SetFrame, renderer, Render::Frame());
        renderer->Publish();
        CollectRenderResults();
        return;
    }

    Mesh::UploadPending();
    forEachDrawn([&](World& drawn) { changed |= !drawn.renderDirtyEntities.IsEmpty(); });
    const double gameTime = std::exchange(unsentTime, 0);
    if (changed) Post(&Render::RenderWorld::BeginGlide, renderWorld, double(Microsecs()) / 1000, gameTime);
    forEachDrawn([](World& drawn) { drawn.SyncRenderTransforms(); });
    Core::Global<BuiltInPasses>();

    Post(&RenderingThreadManager::SetFrame, renderer,
         Render::Frame{Self<World>(), renderWorld, target, framebuffer->GetSize(), framerate});
    renderer->Post(&Render::RenderContext::SetVSync, target, vsync);
    renderer->Publish();

    CollectRenderResults();
    if (clock->GetPaused())
        animation.Collect();
    else
        animation.Dispatch(clock->GetFrequency());
}

} // namespace BrelkEngine
