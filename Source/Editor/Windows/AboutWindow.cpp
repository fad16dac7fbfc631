#include "Editor/Windows/AboutWindow.h"

#include "Classes/Files/Path.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Window.h"
#include "Editor/Program.h"
#include "Editor/Windows/Artwork.h"

namespace BrelkEngine::Editor {
namespace {

constexpr iVec2 WINDOW_SIZE(756, 461);
constexpr int TEXT_MARGIN = 16, TEXT_HEIGHT = 40;
constexpr const char* RIGHTS_NOTICE = "Copyright 2023 the Brelk authors. All rights reserved.";

} // namespace

bool AboutWindow::Initialize(const std::shared_ptr<Window>& parentWindow) {
    const auto root = BeginBuild("", WINDOW_SIZE, parentWindow);
    CreateArtwork(AppDir() + "/Interface/background.jpg", root);

    const WString notice = JsonToWString(Member(program->config, "appTitle")) + " " +
                           JsonToWString(Member(program->config, "appVersion")) + "\n" + RIGHTS_NOTICE;
    const iVec2 area = root->ClientSize();
    const auto label = CreateLabel(notice, TEXT_MARGIN, area.y - TEXT_MARGIN - TEXT_HEIGHT, area.x - 2 * TEXT_MARGIN,
                                   TEXT_HEIGHT, root, LABEL_MIDDLE);
    label->SetLayout(1, 0, 0, 1);
    label->SetFontScale(Program::captionFontScale);
    label->SetColor(Program::captionColor, COLOR_FOREGROUND);

    // Out of sight; it is there for the Escape key.
    cancelButton = CreateButton("Close", -200, -200, 100, 100, root, BUTTON_CANCEL);
    Listen(EVENT_WIDGETACTION, cancelButton);
    Listen(EVENT_WINDOWDEACTIVATE, window);
    EndBuild();
    return true;
}

void AboutWindow::Show() {
    if (window->GetHidden()) previousWindow = ActiveWindow();
    Dialog::Show();
}

void AboutWindow::Hide() {
    if (window->GetHidden()) return;
    auto next = std::exchange(previousWindow, {}).lock();
    if (!next || next->GetHidden()) next = window->GetParent();
    if (next && ActiveWindow() == window) next->Activate();
    window->SetHidden(true);
}

bool AboutWindow::ProcessEvent(const Event& event) {
    if (event.id != EVENT_WINDOWDEACTIVATE) return Dialog::ProcessEvent(event);
    Hide();
    return false;
}

} // namespace BrelkEngine::Editor
