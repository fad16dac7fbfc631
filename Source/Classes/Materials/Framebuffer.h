#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Vector.h"

namespace BrelkEngine {

class Window;

namespace Render {
class RenderContext;
}

/// What World::Render draws into: the client area of a window, which it keeps alive. Main thread only.
class Framebuffer : public Object {
public:
    ~Framebuffer() override;

    /// In pixels. Follows the window.
    virtual iVec2 GetSize() const;

    /// Null for a texture buffer.
    const std::shared_ptr<Window>& GetWindow() const { return window; }

    /// A rendering thread draws one window at a time. Called for every frame, this is false for those of a second
    /// window that take turns with the first's, after an error.
    bool TakeTurn();

    /// Only for handing to commands: the mirror belongs to the rendering thread. Null for a texture buffer.
    const std::shared_ptr<Render::RenderContext>& GetContext() const { return context; }

private:
    friend std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window);

    std::shared_ptr<Window> window;
    std::shared_ptr<Render::RenderContext> context;
};

/// Null for a null window, and for a resizable one unless multithreading is off.
std::shared_ptr<Framebuffer> CreateFramebuffer(const std::shared_ptr<Window>& window);

} // namespace BrelkEngine
