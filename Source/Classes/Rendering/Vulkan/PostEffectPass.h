#pragma once

#include "Classes/Rendering/Vulkan/FilterPasses.h"

namespace BrelkEngine::Render {

class RenderCamera;
struct CameraTargets;
struct PostEffectImages;
struct PostEffectSubpass;

/// Takes what a camera has drawn into its own buffers through its post effects to its real target.
class PostEffectPass {
public:
    /// The camera's targets must be active.
    PostEffectPass(GPUCommandBuffer& commands, RenderCamera& camera, int lightGridOffset);

    /// True when no effect has a subpass to draw, so that the scene is copied as it is.
    bool IsEmpty() const { return chain.empty(); }

    /// Has the scene start as the picture that `output` shows already.
    void DrawUnderlay(const Attachments& output, Attachments scene, const Vec4& viewport);

    /// Only the part of `output` that lies in `viewport` is written.
    void DrawPostEffects(Attachments output, const Vec4& viewport);

private:
    struct Effect {
        const PostEffectImages* images;
        std::vector<const PostEffectSubpass*> subpasses; ///< those that have a shader
    };

    RenderShader* ChooseShader(const PostEffectSubpass& subpass) const;
    std::shared_ptr<RenderTexture> FindInput(const Effect& effect, int sampler, const RenderBuffer& scene) const;
    Attachments GetOwnOutputs(const Effect& effect, const PostEffectSubpass& subpass) const;
    bool DrawSubpass(const Effect& effect, const PostEffectSubpass& subpass, const Attachments& output,
                     const std::optional<Vec4>& finalViewport);

    GPUCommandBuffer& commands;
    CameraTargets& targets;
    std::vector<Effect> chain;
    EffectConstants constants;
    std::shared_ptr<RenderTexture> previous; ///< the result of the effect before, at first the scene
};

} // namespace BrelkEngine::Render
