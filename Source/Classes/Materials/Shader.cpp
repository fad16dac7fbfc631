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

} // namespace BrelkEngine
