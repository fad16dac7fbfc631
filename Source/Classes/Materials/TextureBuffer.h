#pragma once

#include "Classes/Materials/Framebuffer.h"

#include <array>

namespace BrelkEngine {

class Texture;

namespace Render {
class RenderBuffer;
}

/// An off-screen target for Camera::SetRenderTarget, whose textures materials can show. Main thread only.
class TextureBuffer : public Framebuffer {
public:
    static constexpr int MAX_COLOR_ATTACHMENTS = 4;

    /// Use CreateTextureBuffer().
    explicit TextureBuffer(const iVec2& size);
    ~TextureBuffer() override;

    iVec2 GetSize() const override { return size; }

    /// Null detaches. False, and no change, unless the texture has this size and the flag TEXTURE_BUFFER.
    bool SetColorAttachment(std::shared_ptr<Texture> texture, int index = 0);
    bool SetDepthAttachment(std::shared_ptr<Texture> texture);

    const std::shared_ptr<Texture>& GetColorAttachment(int index = 0) const;
    const std::shared_ptr<Texture>& GetDepthAttachment() const { return depthAttachment; }

    /// The number of slots, filled or not.
    int CountColorAttachments() const { return MAX_COLOR_ATTACHMENTS; }

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderBuffer>& GetRenderBuffer() const { return buffer; }

private:
    bool Accepts(const Texture* texture) const;

    const iVec2 size;
    std::array<std::shared_ptr<Texture>, MAX_COLOR_ATTACHMENTS> colorAttachments;
    std::shared_ptr<Texture> depthAttachment;
    std::shared_ptr<Render::RenderBuffer> buffer;
};

/// The colour textures hold half floats. Null without any attachment, with more than four, or with a side below 1.
std::shared_ptr<TextureBuffer> CreateTextureBuffer(int width, int height, int colorAttachments = 1,
                                                   bool depthAttachment = true);

} // namespace BrelkEngine
