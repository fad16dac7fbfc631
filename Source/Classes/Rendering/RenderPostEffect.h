#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Images/TextureFormat.h"
#include "Classes/Math/Vector.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine::Render {

class RenderShader;
class RenderTexture;

/// What a subpass reads, besides the effect's own textures, which go by their index.
enum PostEffectSampler : int {
    SAMPLER_NONE = -1,
    SAMPLER_PREVPASS = -2,
    SAMPLER_NORMAL = -3,
    SAMPLER_DEPTH = -4,
    SAMPLER_METALLICROUGHNESS = -5,
    SAMPLER_ALBEDO = -6,
    SAMPLER_TRANSPARENCY = -7,
    SAMPLER_TRANSPARENCY_NORMAL = -8,
    SAMPLER_ZPOSITION = -9,
};

/// A texture through which the subpasses of one effect hand on their results.
struct PostEffectTexture {
    Vec2 size{1, 1}; ///< as a fraction of the camera's picture
    int miplevels = 1;
    int format = TEXTURE_RGBA16_SFLOAT;
};

struct PostEffectImages {
    iVec2 targetSize;
    std::vector<std::shared_ptr<RenderTexture>> textures;
};

/// One full-screen draw.
struct PostEffectSubpass {
    std::shared_ptr<RenderShader> shader;
    std::shared_ptr<RenderShader> multisampleShader; ///< when set, replaces `shader` for a multisampled camera
    int mipLevel = 0;                                ///< of the colour attachments
    std::array<int, 4> colorAttachments{-1, -1, -1, -1};
    std::array<int, 8> samplers{-1, -1, -1, -1, -1, -1, -1, -1};
};

/// The description of a post effect. It is filled on the main thread and never changes once a camera holds it.
class RenderPostEffect : public Object {
public:
    /// True when a subpass reads `sampler`.
    bool Reads(PostEffectSampler sampler) const;

    /// The images of `textures` for a target of that size. Cameras of one size share them for as long as any holds
    /// them. Rendering thread only.
    std::shared_ptr<const PostEffectImages> GetImages(iVec2 targetSize);

    bool deferIndirectLighting = false;
    std::vector<PostEffectTexture> textures;
    std::vector<PostEffectSubpass> subpasses;

private:
    std::vector<std::weak_ptr<const PostEffectImages>> imageSets;
};

} // namespace BrelkEngine::Render
