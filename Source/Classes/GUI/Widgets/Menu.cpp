#include "Classes/GUI/Widgets/Menu.h"

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/MenuPanel.h"
#include "Classes/GUI/Window.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float BAR_HEIGHT = 24;
constexpr float TITLE_PADDING = 18;
constexpr int BORDER = 1;

} // namespace

bool Menu::IsBar() const {
    return !Cast<Menu>(GetParent());
}

std::shared_ptr<Menu> Menu::GetRootMenu() {
    const auto owner = Cast<Menu>(GetParent());
    return owner ? owner->GetRootMenu() : Self<Menu>();
}

std::vector<std::shared_ptr<Menu>> Menu::GetEntries() const {
    std::vector<std::shared_ptr<Menu>> entries;
    for (const auto& kid : kids)
        if (auto entry = Cast<Menu>(kid)) entries.push_back(std::move(entry));
    return entries;
}

void Menu::OpenPopup(const std::shared_ptr<Menu>& entry, int x, int y) {
    CloseMenu();
    if (!entry || entry->GetEntries().empty() || !entry->popup.Prepare(GetInterface())) return;

    auto& panel = entry->popupPanel;
    if (const auto& ui = entry->popup.GetInterface(); !panel || panel->GetInterface() != ui) {
        panel = std::make_shared<MenuPanel>(entry);
        panel->Initialize("", 0, 0, 0, 0, ui->GetRoot(), 0);
    }

    // A pop-up lies over the border of what it was opened from.
    if (!IsBar())
        --x;
    else if (style & MENU_BORDER)
        --y;
    iVec2 corner(x, y), extent = panel->MeasureRows();
    KeepOnScreen(corner, extent);
    panel->SetShape(iVec2(), extent);
    panel->Reset();
    entry->popup.Place(corner, extent);
    entry->popup.Show();
    openChild = entry;
    Redraw();
}

void Menu::KeepOnScreen(iVec2& corner, iVec2& extent) const {
    const auto display = GetDisplayAt(corner.x, corner.y);
    if (!display) return;
    const iVec4 area = display->GetWorkArea();
    const iVec2 start = area.xy(), end = start + iVec2(area.z, area.w);
    extent.y = std::min(extent.y, area.w);
    const iVec2 last = end - extent;
    if (IsBar()) {
        const int below = end.y - corner.y, above = corner.y - size.y - start.y;
        const bool opensUp = below < std::min(extent.y, above);
        extent.y = std::min(extent.y, opensUp ? above : std::max(below, 1));
        if (opensUp) corner.y -= size.y + extent.y;
        corner.x = std::max(std::min(corner.x, last.x), start.x);
    } else {
        const int listWidth = popup.IsShown() ? popupPanel->GetSize().x : 0;
        const int left = corner.x - listWidth - extent.x + 2 * BORDER;
        if (corner.x > last.x && left >= start.x) corner.x = left;
        corner.y = std::max(std::min(corner.y, last.y), start.y);
    }
}

void Menu::CloseMenu() {
    const auto child = std::exchange(openChild, {}).lock();
    if (!child) return;
    child->CloseMenu();
    child->popup.Hide();
    Redraw();
}

/// For changes that would leave the shown rows out of date.
void Menu::CloseIfShown() {
    if (popup.IsShown()) GetRootMenu()->CloseMenu();
}

void Menu::SetParent(std::shared_ptr<Widget> newParent) {
    const auto self = weak_from_this().lock(); // null while it is destroyed
    CloseIfShown();
    CloseMenu();
    if (const auto owner = Cast<Menu>(GetParent())) owner->CloseIfShown();
    Redraw();
    Widget::SetParent(std::move(newParent));
    Redraw();
}

void Menu::Redraw() {
    if (popupPanel) popupPanel->Redraw();
    const auto owner = Cast<Menu>(GetParent());
    owner ? owner->Redraw() : Widget::Redraw();
}

void Menu::RefreshIcons() {
    CloseMenu();
    Widget::RefreshIcons();
}

void Menu::ResetColor(int role) {
    CloseMenu();
    Widget::ResetColor(role);
}

std::vector<Menu::Title> Menu::LayOutTitles() const {
    std::vector<Title> titles;
    int x = 0;
    for (const auto& menu : GetEntries()) {
        titles.push_back({menu, x, MeasureCaption(menu->text) + Scaled(2 * TITLE_PADDING)});
        x += titles.back().width;
    }
    return titles;
}

void Menu::Draw(int, int, int, int) {
    blocks.clear();
    if (!IsBar()) return;
    AddBlock(iVec2(), size, colors[COLOR_BACKGROUND], false, float(Scaled(float(cornerRadius))));
    const auto highlighted = hoveredTitle.expired() ? GetOpenChild() : hoveredTitle.lock();
    for (const Title& title : LayOutTitles()) {
        if (title.menu == highlighted) DrawHighlight(title);
        const int padding = Scaled(TITLE_PADDING);
        AddBlock(title.menu->text, iVec2(title.x + padding, 0), iVec2(title.width - 2 * padding, size.y),
                 colors[COLOR_FOREGROUND], TEXT_MIDDLE);
    }
    if (style & MENU_BORDER) AddBlock(iVec2(0, size.y - 1), iVec2(size.x, 1), colors[COLOR_BORDER]);
}

/// An open title looks like a tab of its pop-up, whose top border the bar draws.
void Menu::DrawHighlight(const Title& title) {
    const Popup& list = title.menu->popup;
    AddBlock(iVec2(title.x, 0), iVec2(title.width, size.y), colors[list.IsShown() ? COLOR_POPUP : COLOR_HIGHLIGHT]);
    if (!list.IsShown()) return;
    AddBlock(iVec2(title.x + title.width, size.y - 1), iVec2(list.GetWindow()->ClientSize().x - title.width, 1),
             colors[COLOR_MENU_BORDER]);
    AddBlock(iVec2(title.x, 0), iVec2(title.width, size.y + 1), colors[COLOR_MENU_BORDER], true);
}

void Menu::OpenTitle(const std::shared_ptr<Menu>& menu) {
    for (const Title& title : LayOutTitles()) {
        if (title.menu != menu) continue;
        const iVec2 corner = TransformCoord(GetPosition(true) + iVec2(title.x, size.y), GetWindow(), nullptr);
        OpenPopup(menu, corner.x, corner.y);
    }
}

void Menu::MouseMove(int x, int y) {
    std::shared_ptr<Menu> pointed;
    if (IsInside(x, y))
        for (const Title& title : LayOutTitles())
            if (x >= title.x && x < title.x + title.width) pointed = title.menu;
    if (std::exchange(hoveredTitle, pointed).lock() == pointed) return;

    if (const auto open = GetOpenChild(); open && pointed && pointed != open) OpenTitle(pointed);
    Redraw();
}

void Menu::MouseLeave(int, int) {
    if (!std::exchange(hoveredTitle, {}).expired()) Redraw();
}

void Menu::MouseDown(int, int, int) {
    if (hoveredTitle.expired() || GetOpenChild())
        CloseMenu();
    else
        OpenTitle(hoveredTitle.lock());
}

bool Menu::HandleEscape() {
    const bool open = GetOpenChild() != nullptr;
    CloseMenu();
    return open;
}

std::shared_ptr<Menu> CreateMenu(const WString& text, std::shared_ptr<Widget> parent, int style) {
    auto menu = CreateWidget<Menu>(text, 0, 0, 0, 0, parent, style);
    if (!menu) return nullptr;

    // Titles and entries have no size, so that they are neither painted nor picked as widgets.
    if (const auto owner = Cast<Menu>(parent)) {
        owner->CloseIfShown();
        owner->Redraw();
    } else {
        menu->SetShape(0, 0, parent->ClientSize().x, int(BAR_HEIGHT * menu->GetScale()));
        menu->SetLayout(1, 1, 1, 0);
    }
    return menu;
}

} // namespace BrelkEngine
