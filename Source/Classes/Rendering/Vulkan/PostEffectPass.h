#pragma once

#include "Classes/Rendering/Vulkan/FilterPasses.h"

namespace BrelkEngine::Render {

class RenderCamera;
class RenderPostEffect;
struct CameraTargets;
struct PostEffectSubpass;

/// Takes what a camera has drawn into its own buffers through its post effects to its real target.
class PostEffectPass {
public:
    /// The camera's targets must be active.
    PostEffectPass(GPUCommandBuffer& commands, RenderCamera& camera, int lightGridOffset);

    /// True when no effect has a subpass to draw, so that the scene is copied as it is.
    bool IsEmpty() const { return chain.empty(); }

    /// Only the part of `output` that lies in `viewport` is written.
    void Draw(Attachments output, const Vec4& viewport);

private:
    struct Effect {
        RenderPostEffect* effect;
        std::vector<const PostEffectSubpass*> subpasses; ///< those that have a shader
    };

    RenderShader* ChooseShader(const PostEffectSubpass& subpass) const;
    std::shared_ptr<RenderTexture> FindInput(RenderPostEffect& effect, int sampler, const RenderBuffer& scene) const;
    Attachments GetOwnOutputs(RenderPostEffect& effect, const PostEffectSubpass& subpass) const;
    bool DrawSubpass(RenderPostEffect& effect, const PostEffectSubpass& subpass, const Attachments& output,
                     const std::optional<Vec4>& finalViewport);

    GPUCommandBuffer& commands;
    CameraTargets& targets;
    std::vector<Effect> chain;
    EffectConstants constants;
    std::shared_ptr<RenderTexture> previous; ///< the result of the effect before, at first the scene
};

} // namespace BrelkEngine::Render
