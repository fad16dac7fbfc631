#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine {

class Button;
class ButtonStrip;

namespace Editor {

/// The row of icon buttons below the main menu. The element only listens; what is seen is `panel`.
class Toolbar : public UIElement {
public:
    /// The items of `panelsStrip`.
    enum PanelToggle { TOGGLE_OBJECT_BAR, TOGGLE_CONSOLE, TOGGLE_SIDE_PANEL };

    using UIElement::Initialize;
    bool Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;
    void UpdateLayout() override { CenterToolStrip(); }

    /// Appends a button to the group of that name, which is made on first use. Null when there is no such icon.
    std::shared_ptr<Button> AddButton(const WString& group, const WString& iconName);

    /// Moves the current edit mode's tool strip over the middle of the view panel, as far as the other buttons and the
    /// active template's properties leave it room.
    void CenterToolStrip();

    std::shared_ptr<Panel> panel;
    std::shared_ptr<ButtonStrip> fileStrip, panelsStrip;

    /// The room left of the panel toggles, for the property bars of object templates.
    std::shared_ptr<Panel> propertyArea;

private:
    struct StripItem {
        const char *text, *icon;
    };

    std::shared_ptr<ButtonStrip> CreateStrip(int x, std::initializer_list<StripItem> stripItems);
    void ArrangeGroups();

    std::shared_ptr<ButtonStrip> undoStrip;
    std::vector<std::pair<WString, std::shared_ptr<Panel>>> groups;
};

} // namespace Editor
} // namespace BrelkEngine
