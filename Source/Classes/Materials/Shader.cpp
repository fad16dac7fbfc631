#include "Classes/Materials/Shader.h"

#include "Classes/Core/Report.h"
#include "Classes/Materials/ShaderModule.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderShader.h"

namespace BrelkEngine {

Shader::Shader() : renderShader(std::make_shared<Render::RenderShader>()) {}

Shader::~Shader() {
    Render::GetRenderingThreadManager()->Release(std::move(renderShader));
}

void Shader::SetModule(std::shared_ptr<ShaderModule> module, int stage) {
    Assert(stage >= 0 && stage < Render::SHADER_STAGE_COUNT);
    if (module == modules[stage]) return;
    modules[stage] = module;
    Render::GetRenderingThreadManager()->Post(&Render::RenderShader::SetModule, renderShader,
                                              module ? module->GetRenderModule() : nullptr, stage);
}

std::shared_ptr<Shader> CreateShader() {
    return std::make_shared<Shader>();
}

std::shared_ptr<Shader> LoadFullScreenShader(const WString& fragmentPath, int flags) {
    const auto vertex = LoadShaderModule("Shaders/PostEffect.vert.spv", flags);
    const auto fragment = vertex ? LoadShaderModule(fragmentPath, flags) : nullptr;
    if (!fragment) return nullptr;
    auto shader = CreateShader();
    shader->SetModule(vertex, Render::SHADER_STAGE_VERTEX);
    shader->SetModule(fragment, Render::SHADER_STAGE_FRAGMENT);
    return shader;
}

} // namespace BrelkEngine
