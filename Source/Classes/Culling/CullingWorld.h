#pragma once

#include "Classes/Culling/Mirror.h"
#include "Classes/Culling/ShadowState.h"

#include <memory>
#include <vector>

namespace BrelkEngine::Culling {

class CullingCamera;
class CullingOctreeNode;
class CullingView;
struct CullingPass;
struct CullingSurface;

/// The culling thread's mirror of a world.
class CullingWorld : public Mirror {
public:
    void SetOctree(std::shared_ptr<CullingOctreeNode> root) { octree = std::move(root); }
    void AddLinkedWorld(std::shared_ptr<CullingWorld> other) { linkedWorlds.push_back(std::move(other)); }
    void AddCamera(std::weak_ptr<CullingCamera> camera) { cameras.push_back(std::move(camera)); }

    /// The ambient light or an environment map has changed.
    void InvalidateLight() { lightStamp.Renew(); }
    const ColorStamp& GetLightStamp() const { return lightStamp; }

    /// Null for a world without a background.
    void SetSky(std::shared_ptr<CullingSurface> surface) { sky = std::move(surface); }
    void Release() { *this = {}; }

    const std::vector<std::shared_ptr<CullingWorld>>& GetLinkedWorlds() const { return linkedWorlds; }
    const CullingSurface* GetSky() const { return sky.get(); }

    /// Adds what each active camera of this world sees to the pass's list.
    void Cull(const CullingPass& pass);

    /// Offers a view the nodes that it may see.
    void Walk(CullingView& view) const;

private:
    std::shared_ptr<CullingOctreeNode> octree;
    std::shared_ptr<CullingSurface> sky;
    ColorStamp lightStamp;
    std::vector<std::weak_ptr<CullingCamera>> cameras;
    std::vector<std::shared_ptr<CullingWorld>> linkedWorlds;
};

} // namespace BrelkEngine::Culling
