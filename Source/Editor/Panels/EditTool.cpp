#include "Editor/Panels/EditTool.h"

#include "Editor/Panels/ViewPanel.h"
#include "Editor/Panels/Viewport.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {

void EditTool::ListenViewports() {
    if (!program->viewpanel) return;
    for (const auto& viewport : program->viewpanel->viewports) Listen(EVENT_NONE, viewport);
}

} // namespace BrelkEngine::Editor
