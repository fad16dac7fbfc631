#pragma once

#include "Classes/Files/Asset.h"

#include <set>

namespace BrelkEngine {

class Shader;
class ShaderModule;

namespace Render {
class RenderShaderFamily;
}

/// The shaders that a material draws with: one for each alpha mode, primitive and pass. See Docs/Shaders.md for the
/// file. GetMetaData() holds the file's own "shaderFamily" object. Main thread only.
class ShaderFamily : public Asset {
public:
    ShaderFamily();
    ~ShaderFamily() override;

    void Unload() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// Raises an error.
    std::shared_ptr<Asset> Copy() override;

    /// The "shaderFamily" object, merged over that of its root family.
    const Json& GetDescription() const { return *description; }

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderShaderFamily>& GetRenderFamily() const { return renderFamily; }

private:
    bool MergeRoot(const WString& filePath);
    void BuildPasses(const Json& passes, bool masked, int primitive, int bank);

    /// From the module paths under the stage keys of `stages`. Null when a module does not load.
    std::shared_ptr<Shader> MakeShader(const Json& stages);

    std::unique_ptr<Json> description;
    std::shared_ptr<ShaderFamily> rootFamily;
    std::set<std::shared_ptr<ShaderModule>> modules;
    std::shared_ptr<Render::RenderShaderFamily> renderFamily;
};

std::shared_ptr<ShaderFamily> LoadShaderFamily(const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
