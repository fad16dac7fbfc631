#include "Classes/Rendering/Vulkan/RenderShaderFamily.h"

#include "Classes/Culling/RenderPipelineSettings.h"

namespace BrelkEngine::Render {

namespace {

constexpr int DEFAULT_PRIMITIVE = 1;
constexpr int QUAD_PRIMITIVE = 4;

int GetVariant(int pass, int animation, int transparency, int dynamic) {
    return 16 * pass + 4 * animation + 2 * transparency + dynamic;
}

} // namespace

void RenderShaderFamily::SetShader(const std::shared_ptr<RenderShader>& shader, bool masked, int primitive, int pass,
                                   int animation, int transparency, int dynamic) {
    if (primitive < 1 || primitive > PRIMITIVE_KINDS) return;
    banks[masked].at((primitive - 1) * SHADERS_PER_KIND + GetVariant(pass, animation, transparency, dynamic)) = shader;
}

std::shared_ptr<RenderShader> RenderShaderFamily::GetFamilyShader(const RenderPipelineSettings& settings,
                                                                  ShaderPass pass, bool transparency) const {
    const bool patches = settings.tessellation || settings.primitive == QUAD_PRIMITIVE;
    const int primitive = patches ? settings.primitive : DEFAULT_PRIMITIVE;
    if (primitive < 1 || primitive > PRIMITIVE_KINDS) return nullptr;

    const auto* variants = &banks[settings.IsMasked()][(primitive - 1) * SHADERS_PER_KIND];
    // A family file cannot name a version that is both animated and transparent.
    if (const auto& special = variants[GetVariant(pass, settings.skinned, transparency, 0)]) return special;
    return variants[GetVariant(pass, settings.skinned, false, 0)];
}

} // namespace BrelkEngine::Render
