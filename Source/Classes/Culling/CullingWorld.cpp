#include "Classes/Culling/CullingWorld.h"

#include "Classes/Culling/CullingCamera.h"
#include "Classes/Culling/CullingOctreeNode.h"
#include "Classes/Culling/CullingView.h"

namespace BrelkEngine::Culling {

void CullingWorld::Cull(const CullingPass& pass) {
    std::erase_if(cameras, [](const auto& camera) { return camera.expired(); });
    for (const auto& entry : cameras)
        if (const auto camera = entry.lock()) camera->Cull(*this, pass);
}

void CullingWorld::Walk(CullingView& view) const {
    if (octree && view.GetRenderMask() != 0) octree->Walk(view);
}

} // namespace BrelkEngine::Culling
