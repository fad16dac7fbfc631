#pragma once

#include "Classes/Culling/MeshGeometry.h"
#include "Classes/Culling/Mirror.h"
#include "Classes/Culling/RenderTypes.h"

namespace BrelkEngine::Culling {

struct CullingMaterial;

/// The culling thread's mirror of a mesh. All its visible instances become one draw.
struct CullingSurface : Mirror {
    void SetGeometry(std::shared_ptr<const Render::MeshGeometry> value);
    void SetMaterial(std::shared_ptr<CullingMaterial> value);
    void SetRenderMask(uint32_t value);
    void SetDrawKind(int value) { drawKind = value; }
    void SetSkinned(bool value) { skinned = value; }
    void SetId(uint32_t value) { id = uint16_t(value); }

    std::shared_ptr<const Render::MeshGeometry> geometry; ///< null while there is nothing to draw
    std::shared_ptr<CullingMaterial> material;            ///< null for the default material
    uint32_t renderMask = ~0u;
    int drawKind = Render::DRAW_ALWAYS;
    uint16_t id = 0;
    bool skinned = false;
};

} // namespace BrelkEngine::Culling
