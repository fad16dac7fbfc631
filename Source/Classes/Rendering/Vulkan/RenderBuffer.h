#pragma once

#include "Classes/Math/Vector.h"
#include "Classes/Rendering/Mirror.h"

#include <array>
#include <memory>

namespace BrelkEngine::Culling {
class CullingBuffer;
}

namespace BrelkEngine::Render {

class RenderTexture;

constexpr int MAX_COLOR_ATTACHMENTS = 8;

/// A render target: up to eight colour attachments and a depth attachment. Constructed on any thread, then used on
/// the rendering thread only.
class RenderBuffer : public Mirror {
public:
    RenderBuffer();

    /// Sets the size and makes `colorCount` colour textures of `format` (0: the format of windows) and, with
    /// `withDepth`, a depth texture, which `shadowDepth` has sampled with comparison. Six `layers` make cubes and a
    /// `depth` above 1 volumes. `face` is the first layer that is drawn into.
    bool Initialize(int format, int width, int height, int depth = 1, int colorCount = 0, bool withDepth = false,
                    int depthSamples = 0, bool shadowDepth = false, int layers = 1, int face = 0,
                    bool colorMipmaps = false);

    /// Null empties the place. False, and no change, when the texture's size at `level` is not the buffer's.
    bool SetColorAttachment(const std::shared_ptr<RenderTexture>& texture, int index, int level = 0);

    /// Null removes it. False, and no change, when the texture's size is not the buffer's.
    bool SetDepthAttachment(const std::shared_ptr<RenderTexture>& texture);

    /// Drops the attachments.
    virtual void Release();

    /// The number of leading places that hold a texture.
    virtual int CountColorAttachments() const;

    const std::shared_ptr<RenderTexture>& GetColorAttachment(int index) const { return colorAttachments.at(index); }
    const std::shared_ptr<RenderTexture>& GetDepthAttachment() const { return depthAttachment; }

    /// The mip level of colour attachment `index` that is drawn into.
    int GetColorLevel(int index) const { return colorLevels.at(index); }

    int GetFace() const { return face; }

    /// In pixels.
    iVec2 GetSize() const { return size; }

    /// Belongs to the culling thread; the pointer never changes.
    const std::shared_ptr<Culling::CullingBuffer>& GetCullingBuffer() const { return cullingBuffer; }

    /// A twin with multisampled attachments of the same formats, which passes draw into and resolve into this buffer.
    /// It is kept until the attachments or the count change.
    const std::shared_ptr<RenderBuffer>& GetMultisampled(int samples);

protected:
    /// Also tells the culling thread.
    void SetSize(iVec2 newSize);

private:
    iVec2 size;
    int face = 0;
    std::array<std::shared_ptr<RenderTexture>, MAX_COLOR_ATTACHMENTS> colorAttachments;
    std::array<int, MAX_COLOR_ATTACHMENTS> colorLevels{};
    std::shared_ptr<RenderTexture> depthAttachment;
    std::shared_ptr<Culling::CullingBuffer> cullingBuffer;
    std::shared_ptr<RenderBuffer> multisampled;
    int multisampledCount = 0;
};

} // namespace BrelkEngine::Render
