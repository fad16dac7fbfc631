#include "Classes/Rendering/RenderPostEffect.h"

#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <algorithm>
#include <cmath>

namespace BrelkEngine::Render {

namespace {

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

std::shared_ptr<const PostEffectImages> RenderPostEffect::GetImages(iVec2 targetSize) {
    std::erase_if(imageSets, [](const auto& entry) { return entry.expired(); });
    for (const auto& entry : imageSets)
        if (auto images = entry.lock(); images && images->targetSize == targetSize) return images;

    const auto images = std::make_shared<PostEffectImages>();
    images->targetSize = targetSize;
    for (const PostEffectTexture& texture : textures) {
        const iVec2 size(Scale(targetSize.x, texture.size.x), Scale(targetSize.y, texture.size.y));
        images->textures.push_back(CreateTargetTexture(size, texture.format, std::max(texture.miplevels, 1)));
    }
    imageSets.push_back(images);
    return images;
}

} // namespace BrelkEngine::Render
