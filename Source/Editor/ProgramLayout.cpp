#include "Editor/Program.h"

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/Panels/ObjectBar.h"
#include "Editor/Panels/SceneBrowser.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Windows/Console.h"
#include "Editor/Windows/Placement.h"
#include "Editor/Windows/Statusbar.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int HIDDEN_STATUSBAR_HEIGHT = 6;

/// A splitter's second pane that can be folded away. Sizes are before scaling.
struct FoldingPanel {
    const char *command, *settingsGroup;
    int defaultSize, minimumSize;
    Toolbar::PanelToggle toggle;
};

constexpr FoldingPanel SIDE_PANEL{"Side Panel", "sidePanel", Program::sidePanelWidth, 300, Toolbar::TOGGLE_SIDE_PANEL};
constexpr FoldingPanel BOTTOM_PANEL{"Console", "bottomPanel", Program::bottomPanelHeight, Program::bottomPanelMinimum,
                                    Toolbar::TOGGLE_CONSOLE};

/// Holds back the redrawing of an interface while it lives.
class HeldRedraw {
public:
    explicit HeldRedraw(const Interface& ui) : root(ui.GetRoot()) { root->BeginUpdate(); }
    HeldRedraw(const HeldRedraw&) = delete;
    ~HeldRedraw() { root->EndUpdate(); }

private:
    std::shared_ptr<Widget> root;
};

void Fold(Program& editor, const FoldingPanel& panel, const std::shared_ptr<SplitterPanel>& splitter, bool hide) {
    editor.SetMenuChecked(panel.command, !hide);
    if (editor.toolbar) editor.toolbar->panelsStrip->SetItemState(panel.toggle, !hide);
    Json& saved = editor.SettingsGroup(panel.settingsGroup);
    saved["hidden"] = hide;
    if (!splitter) return;

    const bool folded = splitter->GetOffset() == 0;
    if (hide == folded) return;
    if (hide) saved["offset"] = splitter->GetOffset();
    const int size = ValueOr(Member(saved, "offset"), int(panel.defaultSize * editor.ui->GetScale()));
    splitter->SetMinimumSize(hide ? 0 : panel.minimumSize);
    splitter->SetOffset(hide ? 0 : size);
    splitter->SetDividerHidden(hide);
}

/// Gives a widget these upper and lower edges in the window.
void SpanVertically(Widget& widget, int top, int bottom) {
    const iVec2 at = widget.GetPosition();
    widget.SetShape(at.x, at.y + top - widget.GetPosition(true).y, widget.GetSize().x, bottom - top);
}

} // namespace

void MuteText(ColorScheme& colors) {
    constexpr float BACKGROUND_SHARE = 0.3125f;
    colors[COLOR_FOREGROUND] = Mix(colors[COLOR_FOREGROUND], colors[COLOR_BACKGROUND], BACKGROUND_SHARE);
}

void MuteText(Widget& widget) {
    widget.AdaptColors([](ColorScheme& colors) { MuteText(colors); });
    for (const auto& kid : widget.GetKids()) MuteText(*kid);
}

std::shared_ptr<Interface> CreateMatchingInterface(const std::shared_ptr<Window>& window) {
    const auto ui = CreateInterface(window);
    for (const auto& model : window->GetParent()->GetInterfaces()) ui->SetColorScheme(model->GetColorScheme());
    return ui;
}

void Program::ShareColorScheme() {
    for (const auto& kid : window->GetKids())
        for (const auto& kidInterface : kid->GetInterfaces()) kidInterface->SetColorScheme(ui->GetColorScheme());
}

void Program::SetMenuChecked(const WString& text, bool checked) {
    if (const auto item = menu ? menu->FindChild(text) : nullptr) item->SetState(checked);
}

void Program::UpdateLayout() {
    const HeldRedraw held(*ui);
    const int reserved = statusbar->panel->GetHidden(true) ? Round(HIDDEN_STATUSBAR_HEIGHT * ui->GetScale())
                                                           : statusbar->panel->GetSize().y;
    const iVec2 at = mainPanel->GetPosition();
    mainPanel->SetShape(at.x, at.y, mainPanel->GetSize().x, ui->GetRoot()->GetSize().y - at.y - reserved);
    PlaceScenePanels();
    UpdatePanels();
}

void Program::PlaceScenePanels() {
    const bool hasToolbar = toolbar && !toolbar->panel->GetHidden();
    const int top = menu->GetSize().y + (hasToolbar ? toolbar->panel->GetSize().y : 0);
    const int bottom = mainPanel->GetPosition().y + mainPanel->GetSize().y;

    int left = 0;
    if (objectbar) {
        Widget& bar = *objectbar->panel;
        SpanVertically(bar, top + Round(objectBarGap * ui->GetScale()), bottom);
        if (!bar.GetHidden()) left = bar.GetPosition().x + bar.GetSize().x;
    }

    // Scripts can set the splitters to anything, so they are placed only around a view panel.
    if (!viewpanel || !subsplitter || !subsplitter->Contains(viewpanel) || !subsplitter->GetParent()) return;
    const int width = subsplitter->GetParent()->ClientSize().x - left;
    subsplitter->SetShape(left, subsplitter->GetPosition().y, width, subsplitter->GetSize().y);
    SpanVertically(*subsplitter, top, bottom);
    if (console)
        console->SetShape(viewpanel->GetPosition().x, console->GetPosition().y, viewpanel->GetSize().x,
                          console->GetSize().y);
}

void Program::UpdatePanels() {
    assetbrowser->UpdateLayout();
    if (viewpanel) viewpanel->UpdateLayout();
    if (objectbar) objectbar->UpdateLayout();
    if (toolbar) toolbar->UpdateLayout();
}

void Program::SetSidePanelHidden(bool hide) {
    const HeldRedraw held(*ui);
    Fold(*this, SIDE_PANEL, mainsplitter, hide);
    UpdatePanels();
}

void Program::SetConsoleHidden(bool hide) {
    const HeldRedraw held(*ui);
    Fold(*this, BOTTOM_PANEL, subsplitter, hide);
    UpdatePanels();
}

void Program::SetToolbarHidden(bool hide) {
    if (toolbar) toolbar->panel->SetHidden(hide);
    SetMenuChecked("Toolbar", !hide);
    SettingsGroup("toolbar")["hidden"] = hide;
    UpdateLayout();
}

void Program::SetObjectBarHidden(bool hide) {
    if (objectbar) objectbar->panel->SetHidden(hide);
    if (toolbar) toolbar->panelsStrip->SetItemState(Toolbar::TOGGLE_OBJECT_BAR, !hide);
    SetMenuChecked("Object Bar", !hide);
    SettingsGroup("objectbar")["hidden"] = hide;
    UpdateLayout();
}

void Program::SetStatusbarHidden(bool hide) {
    statusbar->panel->SetHidden(hide);
    SetMenuChecked("Status Bar", !hide);
    SettingsGroup("statusbar")["hidden"] = hide;
    UpdateLayout();
}

void Program::ResetLayout() {
    const HeldRedraw held(*ui);
    const float scale = ui->GetScale();
    if (window->Maximized()) window->Restore();
    PlaceWindow(*window, FitToDisplay(*window, defaultWindowSize));

    SetSidePanelHidden(false);
    SetConsoleHidden(false);
    SetStatusbarHidden(false);
    if (mainsplitter) mainsplitter->SetOffset(int(sidePanelWidth * scale));
    if (subsplitter) subsplitter->SetOffset(int(bottomPanelHeight * scale));

    SetObjectBarHidden(false);
    SetToolbarHidden(false);
    if (viewpanel) {
        viewpanel->SetToolbarsHidden(false);
        SetMenuChecked("Viewport Toolbars", true);
        viewpanel->split = Vec2(0.5f, 0.5f);
    }

    if (scenebrowser) scenebrowser->splitter->SetOffsets(iVec2(-1, -1));
    assetbrowser->ResetLayout();

    UpdateLayout();
    EmitEvent(EVENT_LAYOUTRESET, Self());
}

} // namespace BrelkEngine::Editor
