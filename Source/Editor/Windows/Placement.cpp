#include "Editor/Windows/Placement.h"

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Window.h"

namespace BrelkEngine::Editor {

iVec2 FitToDisplay(const Window& window, const iVec2& size) {
    const auto display = window.GetDisplay();
    const iVec4 area = display->GetWorkArea();
    const float scale = display->GetScale();
    return Min(iVec2(int(float(size.x) * scale), int(float(size.y) * scale)), iVec2(area.z, area.w));
}

void PlaceWindow(Window& window, const iVec2& size, std::optional<iVec2> corner) {
    const auto shown = corner ? GetDisplayAt(corner->x, corner->y) : nullptr;
    const iVec4 area = (shown ? shown : window.GetDisplay())->GetWorkArea();
    const iVec2 start = area.xy(), spare = iVec2(area.z, area.w) - size;
    window.SetShape(Max(start, Min(corner.value_or(start + spare / 2), start + spare)), size);
}

} // namespace BrelkEngine::Editor
