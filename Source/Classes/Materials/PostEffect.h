#pragma once

#include "Classes/Files/Asset.h"

#include <vector>

namespace BrelkEngine {

class Shader;

namespace Render {
class RenderPostEffect;
}

/// Full-screen passes that a camera runs over its image, read from a JSON file (see Docs/Shaders.md). Main thread only.
class PostEffect : public Asset {
public:
    PostEffect();
    ~PostEffect() override;

    /// Starts an empty effect. Cameras go on with the one that they were given.
    void Unload() override;

    /// Replaces the effect when the whole file is sound, and else keeps it.
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// Raises an error.
    std::shared_ptr<Asset> Copy() override;

    /// Its description never changes; the rest belongs to the rendering thread.
    const std::shared_ptr<Render::RenderPostEffect>& GetRenderEffect() const { return renderEffect; }

private:
    std::shared_ptr<Render::RenderPostEffect> renderEffect;
    std::vector<std::shared_ptr<Shader>> shaders; ///< keep their modules in the asset cache
};

std::shared_ptr<PostEffect> LoadPostEffect(const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
