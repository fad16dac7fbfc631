#include "Classes/Rendering/Vulkan/FilterPasses.h"

#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderPipeline.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

namespace BrelkEngine::Render {

namespace {

/// See Data/Shaders/IBLFilter.frag.
struct EnvironmentConstants {
    float roughness = 0;
    std::array<int32_t, 3> reserved0{};
    int32_t sampleCount = 32;
    int32_t level = 0;
    int32_t width = 0; ///< of the destination's first level
    EnvironmentFilter mode{};
    int32_t source = 0;
    int32_t sourceIsLinear = 0;
    std::array<int32_t, 2> reserved1{};
};
static_assert(offsetof(EnvironmentConstants, source) == 32 && sizeof(EnvironmentConstants) == 48);

void FilterTexture(GPUCommandBuffer& commands, const RenderTexture& source,
                   const std::shared_ptr<RenderTexture>& destination, RenderShader& shader, int level) {
    Attachments target;
    target.colors.emplace_back(destination, level);
    EffectConstants constants;
    constants.outputSize = iVec2(destination->GetMipWidth(level), destination->GetMipHeight(level));
    constants.inputs[0] = source.GetSlot();
    constants.mipLevel = level;
    DrawFullScreen(commands, shader, target, AsBytes(constants));
}

} // namespace

bool HoldsLinearLight(const RenderTexture& texture) {
    switch (texture.GetFormat()) {
    case VK_FORMAT_R16G16B16_SFLOAT:
    case VK_FORMAT_R16G16B16A16_SFLOAT:
    case VK_FORMAT_R32G32B32_SFLOAT:
    case VK_FORMAT_R32G32B32A32_SFLOAT:
    case VK_FORMAT_B10G11R11_UFLOAT_PACK32:
    case VK_FORMAT_E5B9G9R9_UFLOAT_PACK32:
    case VK_FORMAT_BC6H_UFLOAT_BLOCK:
    case VK_FORMAT_BC6H_SFLOAT_BLOCK: return true;
    default: return false;
    }
}

bool DrawFullScreen(GPUCommandBuffer& commands, RenderShader& shader, const Attachments& target,
                    std::span<const std::byte> constants, const std::optional<VkRect2D>& region) {
    if (!target.IsDrawable()) return false;
    const VkRect2D area = region.value_or(VkRect2D{{}, target.GetSize()});

    RenderPipelineSettings settings;
    settings.cullBackFaces = false;
    target.FillPipelineFormats(settings);
    const auto pipeline = shader.GetPipeline(settings);
    if (!pipeline || area.extent.width == 0 || area.extent.height == 0) return false;

    // One triangle, whose corners the vertex shader derives from their index, covers the region.
    commands.SettleBarrier();
    target.Begin(commands, area,
                 Vec4(float(area.offset.x), float(area.offset.y), float(area.extent.width), float(area.extent.height)));
    commands.Bind(pipeline, constants);
    vkCmdDraw(commands.GetHandle(), 3, 1, 0, 0);
    Attachments::End(commands);
    return true;
}

void FilterEnvironmentMap(GPUCommandBuffer& commands, const RenderTexture& source, bool sourceIsLinear,
                          const std::shared_ptr<RenderTexture>& destination, EnvironmentFilter mode) {
    const auto& shader = GetRenderingThreadManager()->GetEnvironmentFilter();
    if (!shader || !destination || source.GetKind() != TEXTURE_KIND_CUBE || source.GetSlot() < 0) return;

    EnvironmentConstants constants;
    constants.width = destination->GetSize().x;
    constants.mode = mode;
    constants.source = source.GetSlot();
    constants.sourceIsLinear = sourceIsLinear;
    const int lastLevel = destination->GetMipCount() - 1;
    for (int level = 0; level <= lastLevel; ++level) {
        constants.level = level;
        constants.roughness = lastLevel > 0 ? float(level) / float(lastLevel) : 0;
        Attachments faces;
        for (int face = 0; face < CUBE_FACE_COUNT; ++face) faces.colors.emplace_back(destination, level, face);
        DrawFullScreen(commands, *shader, faces, AsBytes(constants));
    }
}

void BlurMipmaps(GPUCommandBuffer& commands, const std::shared_ptr<RenderTexture>& texture,
                 const std::shared_ptr<RenderTexture>& scratch) {
    const auto& [across, down] = GetRenderingThreadManager()->GetBlurShaders();
    if (!across || !down || !scratch) return;
    for (int level = 1; level < texture->GetMipCount(); ++level) {
        FilterTexture(commands, *texture, scratch, *across, level);
        FilterTexture(commands, *scratch, texture, *down, level);
    }
}

} // namespace BrelkEngine::Render
