#include "Classes/Rendering/RenderPostEffect.h"

#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <algorithm>
#include <cmath>

namespace BrelkEngine::Render {

namespace {

/// Cameras of several sizes can share an effect, while a window that is being resized leaves little behind.
constexpr size_t MAX_TEXTURE_SETS = 4;

/// What every GPU supports.
constexpr float MAX_TEXTURE_SIZE = 8192;

int Scale(int pixels, float factor) {
    return int(std::clamp(std::round(float(pixels) * factor), 1.0f, MAX_TEXTURE_SIZE));
}

} // namespace

bool RenderPostEffect::Reads(PostEffectSampler sampler) const {
    return std::ranges::any_of(
        subpasses, [&](const PostEffectSubpass& subpass) { return std::ranges::count(subpass.samplers, sampler) > 0; });
}

const std::vector<std::shared_ptr<RenderTexture>>& RenderPostEffect::GetTextures(iVec2 targetSize) {
    const auto found = std::ranges::find(textureSets, targetSize, &TextureSet::targetSize);
    if (found != textureSets.end()) {
        std::rotate(textureSets.begin(), found, found + 1);
        return textureSets.front().textures;
    }

    TextureSet set{targetSize, {}};
    for (const PostEffectTexture& texture : textures) {
        const iVec2 size(Scale(targetSize.x, texture.size.x), Scale(targetSize.y, texture.size.y));
        set.textures.push_back(CreateRenderTarget(size, texture.format, std::max(texture.miplevels, 1)));
    }
    if (textureSets.size() == MAX_TEXTURE_SETS) textureSets.pop_back();
    return textureSets.insert(textureSets.begin(), std::move(set))->textures;
}

} // namespace BrelkEngine::Render
