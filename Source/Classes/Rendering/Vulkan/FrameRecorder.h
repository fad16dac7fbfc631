#pragma once

#include "Classes/Culling/VisibilityList.h"
#include "Classes/Rendering/RenderHook.h"
#include "Classes/Rendering/Vulkan/Attachments.h"

namespace BrelkEngine::Render {

class RenderLight;

/// Records one frame of a window: shadow maps, probes, the cameras that draw into textures, then those of the window.
class FrameRecorder {
public:
    FrameRecorder(GPUCommandBuffer& commands, const Culling::VisibilityList& list,
                  std::shared_ptr<RenderBuffer> window);

    /// Lets the hooks of that id of the frame's world record into `target`.
    void RunHooks(HookId id, GPUCommandBuffer& target);

    /// Fills the command buffer from its beginning to its end, and leaves the window's image ready to present.
    void RecordFrame();

private:
    /// In drawing order.
    enum class Stage { Shadow, Probe, Texture, Window };

    struct View {
        Stage stage;
        std::shared_ptr<RenderCamera> camera;
        const Culling::CameraVisibilityList* list;
    };

    void BindSharedData();
    bool IsWindowOverwritten() const;
    void DrawShadowMap(const RenderLight& light, const Culling::CameraVisibilityList& cameraList);
    void DrawProbe(const RenderLight& probe, const Culling::CameraVisibilityList& cameraList);
    void DrawCamera(const View& view);

    /// Whether a later camera that draws into the same target goes on with this one's depth.
    bool IsDepthReused(const View& view) const;

    GPUCommandBuffer& commands;
    const Culling::VisibilityList& list;
    std::shared_ptr<RenderBuffer> window;
    std::vector<View> views;
};

} // namespace BrelkEngine::Render
