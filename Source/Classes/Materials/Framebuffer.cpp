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

} // namespace

Framebuffer::~Framebuffer() {
    GetRenderingThreadManager()->Post(&RenderContext::Release, std::move(context));
}

iVec2 Framebuffer::GetSize() const {
    return window ? window->ClientSize() : iVec2();
}

std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window) {
    if (!window) return nullptr;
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
