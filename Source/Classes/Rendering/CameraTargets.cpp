#include "Classes/Rendering/CameraTargets.h"

#include "Classes/Rendering/GPURecords.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

namespace BrelkEngine::Render {

namespace {

constexpr int COLOR_FORMAT = TEXTURE_RGBA16_SFLOAT;
constexpr int COLOR_MIP_COUNT = 5;
constexpr int FIRST_SHARED_ATTACHMENT = 2;

constexpr struct {
    PostEffectSampler sampler;
    RenderFlags flag;
    int format;
} GBUFFER_IMAGES[GBUFFER_COUNT] = {
    {SAMPLER_NORMAL, RENDER_NORMAL, TEXTURE_RGBA16_SNORM},
    {SAMPLER_METALLICROUGHNESS, RENDER_METALLIC_ROUGHNESS, TEXTURE_RGBA8},
    {SAMPLER_ALBEDO, RENDER_ALBEDO, TEXTURE_RGBA8},
    {SAMPLER_ZPOSITION, RENDER_VIEW_POSITION, TEXTURE_RGBA32_SFLOAT},
};

int GetRenderFlags(const RenderPostEffect& effect) {
    int flags = effect.deferIndirectLighting ? RENDER_DEFER_INDIRECT_LIGHTING : 0;
    if (effect.Reads(SAMPLER_TRANSPARENCY_NORMAL)) flags |= RENDER_NORMAL;
    for (const auto& image : GBUFFER_IMAGES)
        if (effect.Reads(image.sampler)) flags |= image.flag;
    return flags;
}

std::shared_ptr<RenderBuffer> MakeBuffer(const iVec2& size, int colorCount, bool withDepth) {
    auto buffer = std::make_shared<RenderBuffer>();
    buffer->Initialize(COLOR_FORMAT, size.x, size.y, 1, colorCount, withDepth);
    return buffer;
}

void MakeMainBuffer(CameraTargets& targets) {
    auto buffer = MakeBuffer(targets.size, 0, true);
    buffer->SetColorAttachment(CreateTargetTexture(targets.size, COLOR_FORMAT, COLOR_MIP_COUNT), 0);
    int attachment = 0;
    for (int image = 0; image < GBUFFER_COUNT; ++image) {
        if (!(targets.renderFlags & GBUFFER_IMAGES[image].flag)) continue;
        targets.gBuffer[image] = CreateTargetTexture(targets.size, GBUFFER_IMAGES[image].format);
        targets.gBufferAttachments[image] = ++attachment;
        buffer->SetColorAttachment(targets.gBuffer[image], attachment);
    }
    for (auto& pingPong : targets.pingPongBuffers) pingPong = MakeBuffer(targets.size, 1, false);
    targets.mainBuffer = std::move(buffer);
}

void MakeRefractionBuffer(CameraTargets& targets) {
    auto buffer = MakeBuffer(targets.size, 1, true);
    buffer->SetColorAttachment(CreateTargetTexture(targets.size, GBUFFER_IMAGES[GBUFFER_NORMAL].format), 1);
    for (int i = FIRST_SHARED_ATTACHMENT; i < targets.mainBuffer->CountColorAttachments(); ++i)
        buffer->SetColorAttachment(targets.mainBuffer->GetColorAttachment(i), i);
    targets.mipTexture = CreateTargetTexture(targets.size, COLOR_FORMAT, COLOR_MIP_COUNT);
    targets.refractionBuffer = std::move(buffer);
}

} // namespace

void CameraTargets::Update(const iVec2& pictureSize, int sampleCount,
                           const std::vector<std::shared_ptr<RenderPostEffect>>& chain, bool withRefraction,
                           bool keepPicture) {
    const int supportedSamples = sampleCount > 1 ? GPUDevice::Get().GetSupportedSamples(sampleCount) : 1;
    int flags = 0;
    for (const auto& effect : chain) flags |= GetRenderFlags(*effect);

    const bool needed =
        (keepPicture || !chain.empty() || supportedSamples > 1) && pictureSize.x > 0 && pictureSize.y > 0;
    if (!needed || !mainBuffer || pictureSize != size || flags != renderFlags) *this = {};
    if (!needed) return;

    size = pictureSize;
    samples = supportedSamples;
    refraction = withRefraction;
    renderFlags = flags;
    std::vector<std::shared_ptr<const PostEffectImages>> images;
    for (const auto& effect : chain) images.push_back(effect->GetImages(size));
    effects = chain;
    effectImages = std::move(images);
    if (!mainBuffer) MakeMainBuffer(*this);
    if (refraction && !refractionBuffer) MakeRefractionBuffer(*this);
    if (samples > 1) mainBuffer->GetMultisampled(samples);
}

} // namespace BrelkEngine::Render
