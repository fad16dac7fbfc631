#include "Classes/Materials/Framebuffer.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Material.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderContext.h"

namespace BrelkEngine {

using namespace Render;

namespace {

/// The grey that meshes without a material are drawn with.
struct DefaultMaterial {
    DefaultMaterial() {
        material->SetColor(0.5f, 0.5f, 0.5f, 1);
        Post(&RenderingThreadManager::SetDefaultMaterial, GetRenderingThreadManager(), material->GetRenderMaterial());
    }

    std::shared_ptr<Material> material = CreateMaterial();
};

/// Whose frames the rendering thread draws, and whose frame came last.
struct Turns {
    std::weak_ptr<Framebuffer> drawn, latest;
};

} // namespace

Framebuffer::~Framebuffer() {
    const auto& renderer = GetRenderingThreadManager();
    renderer->Post(&RenderContext::Release, std::move(context));
    // The window would otherwise stay on the screen until the program draws again.
    if (window && !GetEngine()->IsShuttingDown()) renderer->Publish();
}

iVec2 Framebuffer::GetSize() const {
    return window ? window->ClientSize() : iVec2();
}

bool Framebuffer::TakeTurn() {
    if (!window || !GetEngine()->IsMultithreaded()) return true;
    const auto self = Self<Framebuffer>();
    auto& turns = Core::Global<Turns>();
    const auto drawn = turns.drawn.lock(), latest = std::exchange(turns.latest, self).lock();

    // A program that moves on to another window goes on drawing there, and does not come back after each frame.
    if (drawn && drawn != self && latest != self && !drawn->window->GetHidden()) return false;
    if (drawn == self && latest && latest != self)
        Warn("Error: Cannot draw into a second window when multithreading is enabled.");
    turns.drawn = self;
    return true;
}

std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window) {
    if (!window) {
        Print("Error: A framebuffer needs a window.");
        return nullptr;
    }
    if ((window->GetStyle() & WINDOW_RESIZABLE) && GetEngine()->IsMultithreaded()) {
        Print("Error: Cannot create a framebuffer on a resizable window when multithreading is enabled.");
        return nullptr;
    }
    auto framebuffer = std::make_shared<Framebuffer>();
    framebuffer->window = window;
    framebuffer->context = std::make_shared<RenderContext>();
    window->SetFramebuffer(framebuffer);

    const iVec2 size = window->ClientSize();
    GetRenderingThreadManager()->Post(&RenderContext::Initialize, framebuffer->context, window, size.x, size.y);
    Core::Global<DefaultMaterial>();
    return framebuffer;
}

} // namespace BrelkEngine
