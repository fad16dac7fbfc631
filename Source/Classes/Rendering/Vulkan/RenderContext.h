#pragma once

#include "Classes/Rendering/Vulkan/RenderBuffer.h"

#include <memory>

namespace BrelkEngine {
class Window;
}

namespace BrelkEngine::Culling {
class VisibilityList;
}

namespace BrelkEngine::Render {

class Swapchain;
class VulkanSurface;

/// The render target of one window: it records, submits and presents the window's frames. Constructed on any thread,
/// then used on the rendering thread only.
class RenderContext : public RenderBuffer {
public:
    RenderContext();
    ~RenderContext() override;

    /// Makes the window's surface; the first context also sets up the GPU device. The size is the window's client size.
    void Initialize(const std::shared_ptr<Window>& window, int width, int height);

    /// Gives up the swapchain and the surface, and hands the window back to the main thread.
    void Release() override;

    int CountColorAttachments() const override { return 1; }

    /// Takes effect with the next frame.
    void SetVSync(bool vsync);

    /// What the frames draw from now on. Its draw commands are sent to the GPU by the context.
    void SetVisibilityList(std::shared_ptr<Culling::VisibilityList> list);

    /// Adopts the window's present size, for the culling thread too. True when it differs from the last one. Only the
    /// display server knows it and may be busy, so it is asked when `expected` or the last frame hint at a change.
    bool UpdateSize(const iVec2& expected);

    /// Sends pending uploads and the frame to the GPU; `resized` rebuilds the swapchain first. False when there is
    /// nothing to present, as for a minimised window.
    bool SubmitFrame(bool resized);

    /// Shows the frame that SubmitFrame sent, if there is one.
    void Present();

private:
    bool CreateSwapchain();
    void Refuse(const std::string& reason);

    std::shared_ptr<Window> window;
    std::shared_ptr<VulkanSurface> surface;
    std::unique_ptr<Swapchain> swapchain;
    std::shared_ptr<Culling::VisibilityList> visibilityList;
    bool vsync = false;
    bool framePending = false; ///< submitted, and still to be presented
    bool refused = false;      ///< there is no swapchain to be had until the window changes
    bool refusalReported = false;
};

} // namespace BrelkEngine::Render
