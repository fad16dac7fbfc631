#include "Editor/Program.h"

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/Windows/Statusbar.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int HIDDEN_STATUSBAR_HEIGHT = 6;
constexpr int RESET_SIDE_PANEL_WIDTH = 660;

/// A splitter's second pane that can be folded away. Sizes are before scaling.
struct FoldingPanel {
    const char *command, *settingsGroup;
    int defaultSize, minimumSize;
};

constexpr FoldingPanel SIDE_PANEL{"Side Panel", "sidePanel", Program::sidePanelWidth, 300};
constexpr FoldingPanel BOTTOM_PANEL{"Console", "bottomPanel", Program::bottomPanelHeight, 86};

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

} // namespace

void Program::SetMenuChecked(const WString& text, bool checked) {
    if (const auto item = menu ? menu->FindChild(text) : nullptr) item->SetState(checked);
}

void Program::UpdateLayout() {
    const HeldRedraw held(*ui);
    const int reserved = statusbar->panel->GetHidden(true) ? Round(HIDDEN_STATUSBAR_HEIGHT * ui->GetScale())
                                                           : statusbar->panel->GetSize().y;
    const iVec2 at = mainPanel->GetPosition();
    mainPanel->SetShape(at.x, at.y, mainPanel->GetSize().x, ui->GetRoot()->GetSize().y - at.y - reserved);
    assetbrowser->UpdateLayout();
}

void Program::SetSidePanelHidden(bool hide) {
    const HeldRedraw held(*ui);
    Fold(*this, SIDE_PANEL, mainsplitter, hide);
    assetbrowser->UpdateLayout();
}

void Program::SetConsoleHidden(bool hide) {
    const HeldRedraw held(*ui);
    Fold(*this, BOTTOM_PANEL, subsplitter, hide);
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
    const iVec2 size(int(defaultWindowSize.x * scale), int(defaultWindowSize.y * scale));
    if (window->Maximized()) window->Restore();
    window->SetShape(display->GetPosition() + (display->GetSize() - size) / 2, size);

    SetSidePanelHidden(false);
    SetConsoleHidden(false);
    if (mainsplitter) mainsplitter->SetOffset(int(RESET_SIDE_PANEL_WIDTH * scale));
    if (subsplitter) subsplitter->SetOffset(int(bottomPanelHeight * scale));

    const auto& browserSplitter = assetbrowser->splitter;
    browserSplitter->SetOffsets(browserSplitter->GetSize().y / 2, browserSplitter->GetSize().y / 2);
    browserSplitter->SetOffset(int(RESET_SIDE_PANEL_WIDTH * scale));
    EmitEvent(EVENT_WIDGETACTION, assetbrowser->thumbnailSlider, 0);

    UpdateLayout();
    EmitEvent(EVENT_LAYOUTRESET, Self());
}

} // namespace BrelkEngine::Editor
