#pragma once

#include "Classes/Rendering/Mirror.h"

#include <array>
#include <memory>

namespace BrelkEngine::Render {

class RenderShader;
struct RenderPipelineSettings;

enum ShaderPass : int {
    SHADER_PASS_BASE,
    SHADER_PASS_DEPTH,
    SHADER_PASS_SHADOW,
    SHADER_PASS_TRANSPARENCY,
    SHADER_PASS_COUNT,
};

/// The shaders of one family, one for each way in which a surface can be drawn. Rendering thread only.
class RenderShaderFamily : public Mirror {
public:
    /// `primitive` is 1 for the "default" shaders, 3 for "triangles" and 4 for "quads"; a value outside 1 to 5 stores
    /// nothing. `pass` is a ShaderPass. `animation`, `transparency` and `dynamic` are 0 or 1.
    void SetShader(const std::shared_ptr<RenderShader>& shader, bool masked, int primitive, int pass, int animation,
                   int transparency, int dynamic);

    /// The shader for a batch, or null. `transparency` prefers the version for the refraction pass.
    std::shared_ptr<RenderShader> GetFamilyShader(const RenderPipelineSettings& settings, ShaderPass pass,
                                                  bool transparency) const;

private:
    static constexpr int PRIMITIVE_KINDS = 5;
    static constexpr int SHADERS_PER_KIND = 64;

    /// Opaque, then masked.
    std::array<std::array<std::shared_ptr<RenderShader>, PRIMITIVE_KINDS * SHADERS_PER_KIND>, 2> banks;
};

} // namespace BrelkEngine::Render
