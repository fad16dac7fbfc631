#pragma once

#include "Classes/Rendering/Vulkan/Attachments.h"

#include <array>

namespace BrelkEngine::Render {

class RenderShader;

/// The push constants of post effects and texture filters; see Data/Shaders/Include/PostEffect.glsl.
struct EffectConstants {
    int32_t camera = 0; ///< node id
    int32_t reserved0 = 0;
    int32_t lightGridOffset = 0;
    int32_t reserved1 = 0;
    int32_t renderFlags = 0; ///< RENDER_FINAL in the subpass that writes the camera's target
    std::array<int32_t, 3> reserved2{};
    iVec2 outputSize;
    int32_t reserved3 = 0;
    int32_t projectionMode = 0;
    std::array<int32_t, 4> sceneTextures{}; ///< slots of the images that the scene was drawn into
    std::array<int32_t, 4> reserved4{};
    std::array<int32_t, 8> inputs{}; ///< texture slots, -1 for none
    int32_t mipLevel = 0;
    std::array<int32_t, 3> reserved5{};
};
static_assert(offsetof(EffectConstants, outputSize) == 32 && offsetof(EffectConstants, inputs) == 80);
static_assert(sizeof(EffectConstants) == PUSH_CONSTANT_SIZE);

enum class EnvironmentFilter : int32_t { Diffuse, Specular };

/// True for floating-point formats. All other colour textures hold sRGB values.
bool HoldsLinearLight(const RenderTexture& texture);

/// Runs a fragment shader over `region` of the target, or over all of it. False when nothing could be drawn.
bool DrawFullScreen(GPUCommandBuffer& commands, RenderShader& shader, const Attachments& target,
                    std::span<const std::byte> constants, const std::optional<VkRect2D>& region = {});

/// Convolves a cube into every level of another, which then holds linear light. Its levels run from smooth to rough.
void FilterEnvironmentMap(GPUCommandBuffer& commands, const RenderTexture& source, bool sourceIsLinear,
                          const std::shared_ptr<RenderTexture>& destination, EnvironmentFilter mode);

/// Fills the lower levels of `texture` with ever more blurred copies of the first. `scratch` has the same levels.
void BlurMipmaps(GPUCommandBuffer& commands, const std::shared_ptr<RenderTexture>& texture,
                 const std::shared_ptr<RenderTexture>& scratch);

} // namespace BrelkEngine::Render
