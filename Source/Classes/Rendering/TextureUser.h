#pragma once

namespace BrelkEngine::Render {

class RenderTexture;

/// What keeps something that depends on the pixels of textures, such as a picture for reflections. Rendering thread
/// only.
class TextureUser {
public:
    virtual ~TextureUser() = default;

    /// False when it does not use the texture any more.
    virtual bool OnNewPixels(const RenderTexture& texture) = 0;
};

} // namespace BrelkEngine::Render
