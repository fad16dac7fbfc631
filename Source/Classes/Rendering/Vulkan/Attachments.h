#pragma once

#include "Classes/Math/Vector.h"
#include "Classes/Rendering/Vulkan/GPUCommandBuffer.h"

#include <optional>

namespace BrelkEngine::Render {

class RenderBuffer;
class RenderTexture;
struct RenderPipelineSettings;

/// What depth is cleared to.
inline constexpr Vec4 FAR_PLANE(1, 0, 0, 0);

/// The images that one rendering draws into, and how it starts and ends.
struct Attachments {
    struct Image {
        Image() = default;
        Image(const std::shared_ptr<RenderTexture>& texture, int level = 0, int layer = 0);

        std::shared_ptr<RenderTextureCore> core; ///< null when the GPU could not make it
        int level = 0;
        int layer = 0;
        std::shared_ptr<RenderTextureCore> resolveInto;
        std::optional<Vec4> clear; ///< else the contents are kept; depth takes x
    };

    Attachments() = default;

    /// With more than one sample, the buffer's multisampled twin is drawn into and resolved into the buffer.
    explicit Attachments(RenderBuffer& buffer, int samples = 1);

    /// False when there is no image, or the images cannot be drawn into together.
    bool IsDrawable() const;

    /// Of the first image.
    VkExtent2D GetSize() const;

    /// Writes the formats and the counts of samples and views.
    void FillPipelineFormats(RenderPipelineSettings& settings) const;

    /// Starts rendering into `area`, which also becomes the scissor.
    void Begin(GPUCommandBuffer& commands, VkRect2D area, const Vec4& viewport) const;

    /// Ends the rendering, after which every later command sees its result; with `deferred`, only once the barrier is
    /// settled.
    static void End(GPUCommandBuffer& commands, bool deferred = false);

    std::vector<Image> colors;
    std::optional<Image> depth;
    int viewCount = 1; ///< layers that are drawn at once
};

/// The part of a rectangle, given as x, y, width and height, that lies inside an image.
VkRect2D Clip(const Vec4& rectangle, VkExtent2D size);

} // namespace BrelkEngine::Render
