#pragma once

#include "Classes/Culling/VisibilityList.h"
#include "Classes/Rendering/GPURecords.h"
#include "Classes/Rendering/Vulkan/Attachments.h"

namespace BrelkEngine::Render {

/// Records the draws of what one camera or light sees.
class ScenePass {
public:
    /// The images that are drawn into may be a part of the camera's target, which starts at `targetCorner`.
    ScenePass(GPUCommandBuffer& commands, const Culling::VisibilityList& list,
              const Culling::CameraVisibilityList& cameraList, const RenderCamera& camera, VkExtent2D targetSize,
              const iVec2& targetCorner = {});

    /// RenderFlags; RENDER_FINAL at first.
    void SetRenderFlags(int flags) { constants.renderFlags = flags; }

    /// The depth pre-pass, when the camera has one, and the main pass. With `opaqueOnly`, transparent surfaces are
    /// left to DrawRefraction.
    void DrawScene(Attachments target, bool opaqueOnly);

    /// Draws the transparent surfaces into a target of their own, whose depth holds the opaque scene.
    void DrawRefraction(Attachments target, int opaqueDepthTexture);

    void DrawShadows(Attachments target, std::initializer_list<Culling::BatchGroup> groups, bool clear);

private:
    enum class Kind { Depth, Main, MainAfterDepth, Refraction, Shadow };

    void DrawPass(const Attachments& target, Kind kind, std::initializer_list<Culling::BatchGroup> groups);
    bool IsDrawnIn(Kind kind, const RenderPipelineSettings& settings) const;
    void DrawBatch(const Attachments& target, Kind kind, const Culling::ShaderBatch& batch);
    void IssueCommands(Culling::CommandRange range);

    GPUCommandBuffer& commands;
    const Culling::VisibilityList& list;
    const Culling::CameraVisibilityList& cameraList;
    const RenderCamera& camera;
    DrawConstants constants;
    VkRect2D area;
    bool refracting = false;
};

} // namespace BrelkEngine::Render
