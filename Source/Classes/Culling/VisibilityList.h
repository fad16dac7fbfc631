#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/Statistics.h"
#include "Classes/Culling/DrawBatch.h"
#include "Classes/Culling/DrawRecords.h"
#include "Classes/Culling/Lens.h"

#include <deque>
#include <optional>
#include <set>

namespace BrelkEngine::Render {
class RenderCamera;
}

namespace BrelkEngine::Culling {

class CullingBuffer;
class CullingWorld;

/// A light keeps the static shadow casters apart, so that a static light can cache them. A camera has only the first.
enum BatchGroup : int { BATCHES_MAIN, BATCHES_STATIC, BATCH_GROUP_COUNT };

/// What one camera or light has to draw.
struct CameraVisibilityList {
    /// Lock it on the rendering thread only; it may have gone since the culling pass.
    std::weak_ptr<Render::RenderCamera> camera;

    /// Per BatchGroup, in drawing order.
    std::array<std::vector<ShaderBatch>, BATCH_GROUP_COUNT> shaderBatches;

    /// What a camera's list and light grid hold: all that the lens shows of the space to which `inverseView` leads from
    /// the world. A light has neither.
    std::optional<Lens> lens;
    Mat4 inverseView;

    int lightGridOffset = -1;   ///< into VisibilityList::lightGrid; -1 for a light
    float tessellation = 0;     ///< the camera's factor when some batch is tessellated, else 0
    bool refraction = false;    ///< some visible surface refracts
    uint64_t staticCasters = 0; ///< a digest of the static group, which tells when a cache of it is out of date
};

/// The result of one culling pass. The rendering thread draws it, unchanged, until the next one arrives; the three
/// arrays go to the device as they are.
class VisibilityList : public Object {
public:
    /// In no particular order. A light is listed only when its shadow map must be drawn again.
    std::deque<CameraVisibilityList> cameraLists;

    std::vector<uint16_t> drawData;
    std::vector<Render::DrawCommand> drawCommands;

    /// Per camera: a header of one entry for the directional lights and one for each cell, at 1 + x + X * (y + Y * z).
    /// An entry is -1, or the position, from the start of the header, of a count followed by that many node ids.
    std::vector<int32_t> lightGrid;

    std::set<uint16_t> skeletonIds; ///< of the visible models
    RenderStats stats;

    /// The request that the list answers.
    uint64_t serial = 0;
    std::shared_ptr<const CullingWorld> world;
    std::shared_ptr<const CullingBuffer> context;

    /// Keeps the node ids, material indices and mesh runs that the arrays name from being given to others.
    std::vector<std::shared_ptr<const void>> reservations;
};

} // namespace BrelkEngine::Culling
