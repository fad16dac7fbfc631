#include "Classes/Culling/CullingSurface.h"

#include "Classes/Culling/CullingMaterial.h"

namespace BrelkEngine::Culling {

void CullingSurface::SetGeometry(std::shared_ptr<const Render::MeshGeometry> value) {
    geometry = std::move(value);
    if (!material || material->castShadows) CasterStamp::ReportChange(); // texts may change in every frame
}

void CullingSurface::SetMaterial(std::shared_ptr<CullingMaterial> value) {
    material = std::move(value);
    CasterStamp::ReportChange();
}

void CullingSurface::SetRenderMask(uint32_t value) {
    renderMask = value;
    CasterStamp::ReportChange();
}

} // namespace BrelkEngine::Culling
