#include "Editor/Windows/Dialog.h"

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Window.h"
#include "Editor/Program.h"
#include "Editor/Windows/Placement.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int MARGIN = 8, BUTTON_GAP = 4;
constexpr iVec2 BUTTON_SIZE(72, 32);

} // namespace

std::shared_ptr<Widget> Dialog::BeginBuild(const WString& title, const iVec2& extent,
                                           const std::shared_ptr<Window>& parentWindow, int extraStyle) {
    window = CreateWindow(title, 0, 0, extent.x, extent.y, parentWindow,
                          WINDOW_TITLEBAR | WINDOW_HIDDEN | WINDOW_CENTER | extraStyle);
    window->SetDarkTitleBar(true);
    ui = CreateMatchingInterface(window);
    Listen(EVENT_WINDOWCLOSE, window);
    return ui->GetRoot();
}

void Dialog::EndBuild() {
    ui->SetScale(window->GetDisplay()->GetScale());
    PlaceWindow(*window, FitToDisplay(*window, window->GetCreationSize()));
}

std::shared_ptr<Widget> Dialog::CreatePages(std::initializer_list<const char*> names) {
    const iVec2 area = ui->GetRoot()->GetSize() - iVec2(2 * MARGIN, 2 * MARGIN + BUTTON_SIZE.y);
    pages = CreateTabber(MARGIN, MARGIN, area.x, area.y, ui->GetRoot());
    pages->SetLayout(1, 1, 1, 1);
    for (const char* name : names) {
        const bool first = pages->CountItems() == 0;
        pages->AddItem(name, first);
        const auto page = CreatePanel(0, 0, pages->ClientSize().x, pages->ClientSize().y, pages);
        page->SetLayout(1, 1, 1, 1);
        page->SetHidden(!first);
    }
    FollowTabs(pages);
    return pages;
}

void Dialog::FollowTabs(const std::shared_ptr<Widget>& tabber) {
    Listen(EVENT_WIDGETSELECT, tabber, [](const Event& event) {
        const auto& tabPages = Cast<Widget>(event.source)->GetKids();
        if (event.data < 0 || event.data >= int(tabPages.size())) return true;
        for (const auto& page : tabPages) page->SetHidden(page != tabPages[event.data]);
        return true;
    });
}

std::shared_ptr<Widget> Dialog::CreateDialogButton(const WString& caption, int place, int buttonStyle) {
    const iVec2 corner = ui->GetRoot()->GetSize() - BUTTON_SIZE - iVec2(MARGIN, BUTTON_GAP);
    const auto button = CreateButton(caption, corner.x - place * (BUTTON_SIZE.x + BUTTON_GAP), corner.y, BUTTON_SIZE.x,
                                     BUTTON_SIZE.y, ui->GetRoot(), buttonStyle);
    button->SetLayout(0, 1, 0, 1);
    Listen(EVENT_WIDGETACTION, button);
    return button;
}

void Dialog::Show() {
    if (!window) return;
    if (pages) {
        pages->SelectItem(0);
        EmitEvent(EVENT_WIDGETSELECT, pages, 0);
    }
    window->SetHidden(false);
    window->Activate();
}

void Dialog::Hide() {
    if (!window || window->GetHidden()) return;
    if (const auto parentWindow = window->GetParent()) parentWindow->Activate();
    window->SetHidden(true);
}

bool Dialog::ProcessEvent(const Event& event) {
    if (event.id == EVENT_WINDOWCLOSE) Hide();
    if (event.id == EVENT_WIDGETACTION && event.source == cancelButton) EmitEvent(EVENT_WINDOWCLOSE, window);
    return true;
}

} // namespace BrelkEngine::Editor
