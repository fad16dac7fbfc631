#include "Editor/Panels/LogicEditor.h"

#include "Classes/GUI/Window.h"

namespace BrelkEngine::Editor {
namespace {

constexpr iVec2 WINDOW_SIZE(800, 600), MINIMUM_SIZE(640, 480);
constexpr int MARGIN = 8;

} // namespace

bool LogicEditor::Initialize(const std::shared_ptr<Window>& parentWindow) {
    const auto root = BeginBuild("Logic Editor", WINDOW_SIZE, parentWindow, WINDOW_RESIZABLE);
    window->SetMinSize(MINIMUM_SIZE.x, MINIMUM_SIZE.y);

    const iVec2 area = root->GetSize();
    panel = CreatePanel(MARGIN, MARGIN, area.x - 2 * MARGIN, area.y - 2 * MARGIN, root, PANEL_BORDER);
    panel->AdaptColors(SinkBackground);
    panel->SetLayout(1, 1, 1, 1);
    EndBuild();
    return true;
}

} // namespace BrelkEngine::Editor
