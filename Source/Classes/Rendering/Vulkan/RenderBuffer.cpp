#include "Classes/Rendering/Vulkan/RenderBuffer.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Culling/CullingBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <algorithm>

namespace BrelkEngine::Render {

RenderBuffer::RenderBuffer() : cullingBuffer(std::make_shared<Culling::CullingBuffer>()) {}

void RenderBuffer::SetSize(iVec2 newSize) {
    size = newSize;
    Post(&Culling::CullingBuffer::SetSize, cullingBuffer, size.x, size.y);
}

bool RenderBuffer::Initialize(int format, int width, int height, int depth, int colorCount, bool withDepth,
                              int depthSamples, bool shadowDepth, int layers, int firstLayer, bool colorMipmaps) {
    SetSize(iVec2(width, height));
    face = firstLayer;
    multisampled.reset();

    const TextureType type = depth > 1 ? TEXTURE_3D : layers == CUBE_FACE_COUNT ? TEXTURE_CUBE : TEXTURE_2D;
    const TextureFlags clamp = type == TEXTURE_CUBE ? TEXTURE_CLAMP_UV : TEXTURE_CLAMP_UVW; // cubes stay seamless
    const auto create = [&](int textureFormat, int samples, bool mipmaps, int extraFlags) {
        auto texture = std::make_shared<RenderTexture>();
        texture->Initialize(type, textureFormat, width, height, 1, samples, mipmaps, layers,
                            (TEXTURE_BUFFER | clamp) | extraFlags, TEXTUREFILTER_LINEAR, 0);
        return texture;
    };
    for (int i = 0; i < colorCount; ++i)
        if (!colorAttachments.at(i)) colorAttachments[i] = create(format, 1, colorMipmaps, 0);
    if (withDepth && !depthAttachment)
        depthAttachment = create(TEXTURE_DEPTH, depthSamples, false, shadowDepth ? TEXTURE_SHADOW : 0);
    return true;
}

bool RenderBuffer::SetColorAttachment(const std::shared_ptr<RenderTexture>& texture, int index, int level) {
    if (texture == colorAttachments.at(index) && level == colorLevels[index]) return true;
    if (texture) {
        if (level < 0 || level >= texture->GetMipCount()) return false;
        if (iVec2(texture->GetMipWidth(level), texture->GetMipHeight(level)) != size) return false;
        Assert(texture->GetFlags() & TEXTURE_BUFFER);
    }
    colorAttachments[index] = texture;
    colorLevels[index] = level;
    multisampled.reset();
    return true;
}

bool RenderBuffer::SetDepthAttachment(const std::shared_ptr<RenderTexture>& texture) {
    if (texture) {
        if (texture->GetSize() != size) return false;
        Assert(texture->GetFlags() & TEXTURE_BUFFER);
    }
    depthAttachment = texture;
    multisampled.reset();
    return true;
}

void RenderBuffer::Release() {
    colorAttachments = {};
    depthAttachment.reset();
    multisampled.reset();
}

int RenderBuffer::CountColorAttachments() const {
    return int(std::ranges::find(colorAttachments, nullptr) - colorAttachments.begin());
}

const std::shared_ptr<RenderBuffer>& RenderBuffer::GetMultisampled(int samples) {
    if (multisampled && samples == multisampledCount) return multisampled;

    multisampled.reset();
    auto twin = std::make_shared<RenderBuffer>();
    twin->size = size;
    for (int i = 0; i < CountColorAttachments(); ++i)
        twin->colorAttachments[i] = CreateTargetTexture(size, colorAttachments[i]->GetFormat(), 1, samples);
    if (depthAttachment) twin->depthAttachment = CreateTargetTexture(size, depthAttachment->GetFormat(), 1, samples);
    multisampledCount = samples;
    return multisampled = std::move(twin);
}

} // namespace BrelkEngine::Render
