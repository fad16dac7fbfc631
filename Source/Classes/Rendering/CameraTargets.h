#pragma once

#include "Classes/Math/Vector.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine::Render {

class RenderBuffer;
class RenderTexture;
class RenderPostEffect;
struct PostEffectImages;

/// Images besides colour and depth that the scene pass writes when a post effect samples them.
enum GBufferImage : int { GBUFFER_NORMAL, GBUFFER_METALLIC_ROUGHNESS, GBUFFER_ALBEDO, GBUFFER_POSITION, GBUFFER_COUNT };

/// The off-screen images of a camera that cannot draw straight into its target. Update() brings the fields up to date
/// for a frame, keeping the images that still fit; the device layer reads them.
struct CameraTargets {
    /// The images are as large as the camera's picture, so that effects find nothing beside it. `chain` is the whole
    /// list of effects to run. `sampleCount` is lowered to what the device supports. With `keepPicture` there are
    /// images even when no effect needs them.
    void Update(const iVec2& pictureSize, int sampleCount, const std::vector<std::shared_ptr<RenderPostEffect>>& chain,
                bool withRefraction, bool keepPicture = false);

    /// Whether the frame draws into these images. If not, they are all null.
    bool IsActive() const { return mainBuffer != nullptr; }

    iVec2 size;
    iVec2 corner;            ///< where the picture belongs in the camera's target
    int samples = 1;         ///< the scene is drawn with this many and resolved into these images
    bool refraction = false; ///< the frame has a refraction pass, and `effects` starts with the effect for it
    int renderFlags = 0;     ///< the RenderFlags that the effects ask for
    std::vector<std::shared_ptr<RenderPostEffect>> effects;
    std::vector<std::shared_ptr<const PostEffectImages>> effectImages; ///< one for each of `effects`

    /// Single-sampled: depth, mipmapped RGBA16F colour at attachment 0, then the G-buffer images in use.
    std::shared_ptr<RenderBuffer> mainBuffer;

    /// Per GBufferImage: its texture in `mainBuffer` and its attachment index, or null and -1.
    std::array<std::shared_ptr<RenderTexture>, GBUFFER_COUNT> gBuffer;
    std::array<int, GBUFFER_COUNT> gBufferAttachments{-1, -1, -1, -1};

    /// Colour only; post effects alternate between them.
    std::array<std::shared_ptr<RenderBuffer>, 2> pingPongBuffers;

    /// Transparent surfaces' colour at 0 and normals at 1, then the main buffer's further attachments; its own depth.
    std::shared_ptr<RenderBuffer> refractionBuffer;

    /// Like the main colour texture; holds the half-blurred levels that refraction needs.
    std::shared_ptr<RenderTexture> mipTexture;
};

} // namespace BrelkEngine::Render
