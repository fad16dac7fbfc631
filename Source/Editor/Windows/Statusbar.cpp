#include "Editor/Windows/Statusbar.h"

#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {

bool Statusbar::Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    panel = CreatePanel(x, y, width, height, parent);
    panel->SetLayout(1, 1, 0, 1);
    panel->AdaptColors(ClearBackground);

    const auto label = CreateLabel("", 4, 0, 200, height, panel, LABEL_MIDDLE);
    label->SetFontScale(Program::captionFontScale);
    MuteText(*label);
    labels.push_back(label);
    return true;
}

} // namespace BrelkEngine::Editor
