#pragma once

#include <array>
#include <memory>

namespace BrelkEngine::Render {

class RenderShaderFamily;

/// Numbered as Vulkan numbers them.
enum DepthCompare : int {
    DEPTH_COMPARE_EQUAL = 2,
    DEPTH_COMPARE_LESS_OR_EQUAL = 3,
    DEPTH_COMPARE_ALWAYS = 7,
};

/// The fixed-function state of a pipeline. It is also the key by which the culling thread groups surfaces into
/// batches, and its order is the order in which they are drawn.
struct RenderPipelineSettings {
    std::weak_ptr<RenderShaderFamily> shaderFamily;

    int order = 0;            ///< lower values are drawn first
    bool depthSorted = false; ///< belongs to the list that is drawn from far to near
    float sortDistance = 0;

    int primitive = 3; ///< corners of a polygon: 1 points, 2 lines, 3 triangles, 4 quads (as patches)
    bool skinned = false;
    bool tessellation = false;
    bool transparent = false; ///< blends, with premultiplied alpha
    float alphaCutoff = 1;    ///< below 1 selects the family's masked shaders
    bool cullBackFaces = true;
    bool mirrored = false; ///< the view shows the polygons' corners running the other way
    bool depthWrite = true;
    bool depthTest = true;

    // Set by the draw passes.
    DepthCompare depthCompareOp = DEPTH_COMPARE_LESS_OR_EQUAL;
    bool wireframe = false;
    int samples = 1;
    int viewCount = 1; ///< 2 and 6 draw that many layers at once
    int colorAttachmentCount = 1;
    std::array<int, 8> colorFormats{};
    int depthFormat = 0;

    bool IsMasked() const { return alphaCutoff < 1; }
};

/// The drawing order: by `order`, then unsorted before sorted, and by distance (far to near when sorted). The remaining
/// state only keeps unlike batches apart.
bool operator<(const RenderPipelineSettings& a, const RenderPipelineSettings& b);

/// Orders by just what is built into a pipeline.
struct PipelineStateLess {
    bool operator()(const RenderPipelineSettings& a, const RenderPipelineSettings& b) const;
};

} // namespace BrelkEngine::Render
