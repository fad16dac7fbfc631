#pragma once

#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Widgets/Popup.h"

namespace BrelkEngine {

class MenuPanel;

enum MenuStyle {
    MENU_DEFAULT = 0,
    MENU_BORDER = 1, ///< a line along the bottom of the bar
};

/// A menu bar or, when its parent is a menu, a title or entry. An entry without text is a separator, and one with
/// STATE_ON is ticked. A chosen entry emits EVENT_WIDGETACTION, and then the bar does, with the entry as extra.
class Menu : public Widget {
public:
    Menu() : Widget("Menu") {}

    /// Shows the entries of one of this menu's kids, with their top-left corner at a point of the screen.
    /// Where they would not fit there, they open on the other side of this menu, or scroll if there is no room either.
    void OpenPopup(const std::shared_ptr<Menu>& entry, int x, int y);

    /// Closes everything that was opened from this menu.
    void CloseMenu();

    /// The kid whose entries are shown, or null.
    std::shared_ptr<Menu> GetOpenChild() const { return openChild.lock(); }
    std::shared_ptr<Menu> GetRootMenu();

    /// The kids that are menus.
    std::vector<std::shared_ptr<Menu>> GetEntries() const;

    using Widget::SetParent;
    void SetParent(std::shared_ptr<Widget> newParent) override;

    /// Titles are drawn by their bar, and entries in the pop-up of their menu.
    using Widget::Redraw;
    void Redraw() override;
    void RefreshIcons() override;
    void ResetColor(int role = COLOR_ALL) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int, int, int) override {}
    void DoubleClick(int, int, int) override {}
    void TripleClick(int, int, int) override {}
    void KeyDown(int) override {}
    void KeyChar(int) override {}
    void LoseFocus() override { CloseMenu(); }
    void ClosePopup() override { CloseMenu(); }
    bool HandleEscape() override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    friend std::shared_ptr<Menu> CreateMenu(const WString& text, std::shared_ptr<Widget> parent, int style);

    struct Title {
        std::shared_ptr<Menu> menu;
        int x, width;
    };

    bool IsBar() const;
    void KeepOnScreen(iVec2& corner, iVec2& extent) const;
    std::vector<Title> LayOutTitles() const;
    void OpenTitle(const std::shared_ptr<Menu>& menu);
    void DrawHighlight(const Title& title);
    void CloseIfShown();

    std::weak_ptr<Menu> hoveredTitle, openChild;

    /// Lists this menu's own entries.
    Popup popup;
    std::shared_ptr<MenuPanel> popupPanel;
};

/// A bar along the top of `parent`, or the next title or entry when that is a menu. Null without a parent.
std::shared_ptr<Menu> CreateMenu(const WString& text, std::shared_ptr<Widget> parent, int style = MENU_DEFAULT);

} // namespace BrelkEngine
