#pragma once

#include "Classes/Rendering/Vulkan/FilterPasses.h"

namespace BrelkEngine::Render {

class RenderCamera;
struct CameraTargets;
struct PostEffectImages;
struct PostEffectSubpass;

/// The part of a camera's target that its picture takes.
VkRect2D GetPictureArea(const CameraTargets& targets, const Attachments& output);

/// Takes what a camera has drawn into its own buffers through its post effects to its real target.
class PostEffectPass {
public:
    /// The camera's targets must be active.
    PostEffectPass(GPUCommandBuffer& commands, RenderCamera& camera, int lightGridOffset);

    /// True when no effect has a subpass to draw, so that the scene is copied as it is.
    bool IsEmpty() const { return chain.empty(); }

    /// Has the scene start as the picture that `output` shows already.
    void DrawUnderlay(const Attachments& output, Attachments scene);

    /// Writes the part of `output` that the camera's picture takes.
    void DrawPostEffects(Attachments output);

private:
    struct Effect {
        const PostEffectImages* images;
        std::vector<const PostEffectSubpass*> subpasses; ///< those that have a shader
    };

    RenderShader* ChooseShader(const PostEffectSubpass& subpass) const;
    std::shared_ptr<RenderTexture> FindInput(const Effect& effect, int sampler, const RenderBuffer& scene) const;
    Attachments GetOwnOutputs(const Effect& effect, const PostEffectSubpass& subpass) const;
    bool DrawSubpass(const Effect& effect, const PostEffectSubpass& subpass, const Attachments& output,
                     const std::optional<VkRect2D>& finalArea);

    GPUCommandBuffer& commands;
    CameraTargets& targets;
    std::vector<Effect> chain;
    EffectConstants constants;
    std::shared_ptr<RenderTexture> previous; ///< the result of the effect before, at first the scene
};

} // namespace BrelkEngine::Render
