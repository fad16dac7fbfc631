#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Editor {

/// An element with a window of its own. It is built once, at scale 1, and hidden rather than destroyed.
class Dialog : public UIElement {
public:
    using UIElement::Initialize;

    /// Builds the window, hidden.
    virtual bool Initialize(const std::shared_ptr<Window>& parentWindow) = 0;

    /// Shows and activates the window. Like Hide(), it does nothing before Initialize().
    void Show() override;

    /// Hides the window and gives the focus back to its parent.
    void Hide() override;

    /// Hides for the close box and the cancel button.
    bool ProcessEvent(const Event& event) override;

    std::shared_ptr<Window> window;

protected:
    /// Makes the window and gives its root widget. `extraStyle` adds to the style of a fixed dialog.
    std::shared_ptr<Widget> BeginBuild(const WString& title, const iVec2& extent,
                                       const std::shared_ptr<Window>& parentWindow, int extraStyle = 0);

    /// Applies the display's scale to what was built.
    void EndBuild();

    /// Tabs with one page each, above the row of buttons. Selecting a tab shows its page.
    std::shared_ptr<Widget> CreatePages(std::initializer_list<const char*> names);

    /// Has a tabber show the kid of the selected tab, and hide the others.
    void FollowTabs(const std::shared_ptr<Widget>& tabber);

    /// A button in the bottom row, whose places count from the right. Its action reaches ProcessEvent().
    std::shared_ptr<Widget> CreateDialogButton(const WString& caption, int place, int buttonStyle);

    std::shared_ptr<Interface> ui;
    std::shared_ptr<Widget> cancelButton;

private:
    std::shared_ptr<Widget> pages;
};

/// The dialog in `slot`, which is made and built if it is empty.
template <class Kind>
const std::shared_ptr<Kind>& BuildOnce(std::shared_ptr<Kind>& slot, const std::shared_ptr<Window>& parentWindow) {
    if (!slot) {
        slot = std::make_shared<Kind>();
        slot->Initialize(parentWindow);
    }
    return slot;
}

} // namespace BrelkEngine::Editor
