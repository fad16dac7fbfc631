#pragma once

#include "Classes/Culling/CullingNode.h"

namespace BrelkEngine::Culling {

struct CullingSurface;

/// A node with surfaces for each level of detail.
class CullingModel : public CullingNode {
public:
    CullingModel() : CullingNode(true) {}

    void Release() override;
    void AddSurface(std::shared_ptr<CullingSurface> surface, int lod);
    void ClearSurfaces();

    /// Level 1 is drawn beyond this distance, and each further level beyond twice the distance of the one before.
    void SetLodDistance(float distance);

protected:
    void Visit(CullingView& view) override;

private:
    size_t ChooseLod(float distance) const;

    std::vector<std::vector<std::shared_ptr<CullingSurface>>> lods{1};
    float lodDistance = 10;
};

} // namespace BrelkEngine::Culling
