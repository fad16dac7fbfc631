#include "Classes/Rendering/RenderSkeleton.h"

#include "Classes/Rendering/RenderingThreadManager.h"

namespace BrelkEngine::Render {

void RenderSkeleton::SetID(int value) {
    id = value;
    GetRenderingThreadManager()->AddSkeleton(id);
}

} // namespace BrelkEngine::Render
