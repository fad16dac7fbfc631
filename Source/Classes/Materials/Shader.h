#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Rendering/Vulkan/RenderShaderModule.h"

#include <array>

namespace BrelkEngine {

class ShaderModule;

namespace Render {
class RenderShader;
}

/// Up to one module for each stage, which the renderer turns into pipelines. Main thread only.
class Shader : public Object {
public:
    Shader();
    ~Shader() override;

    /// `stage` is a Render::ShaderStage. Null empties it.
    void SetModule(std::shared_ptr<ShaderModule> module, int stage);
    const std::shared_ptr<ShaderModule>& GetModule(int stage) const { return modules.at(stage); }

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderShader>& GetRenderShader() const { return renderShader; }

private:
    std::array<std::shared_ptr<ShaderModule>, Render::SHADER_STAGE_COUNT> modules;
    std::shared_ptr<Render::RenderShader> renderShader;
};

std::shared_ptr<Shader> CreateShader();

/// A shader that runs a fragment module over its whole target. Null when a module does not load.
std::shared_ptr<Shader> LoadFullScreenShader(const WString& fragmentPath, int flags);

} // namespace BrelkEngine
