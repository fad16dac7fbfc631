#pragma once

#include "Classes/Files/Asset.h"

namespace BrelkEngine {

namespace Render {
class RenderShaderModule;
}

/// One compiled SPIR-V stage. The file name tells which: it ends in "vert.spv", "frag.spv" and so on. Main thread only.
class ShaderModule : public Asset {
public:
    ShaderModule();
    ~ShaderModule() override;

    void Unload() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// Raises an error.
    std::shared_ptr<Asset> Copy() override;

    /// The VkShaderModule as a number; 0 until the rendering thread has made it, which this asks for.
    uint64_t GetHandle() const;

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderShaderModule>& GetRenderModule() const { return renderModule; }

private:
    std::shared_ptr<Render::RenderShaderModule> renderModule;
};

std::shared_ptr<ShaderModule> LoadShaderModule(const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
