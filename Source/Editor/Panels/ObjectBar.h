#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Editor {

struct ObjectBarGroup {
    WString name;
    std::vector<std::shared_ptr<Widget>> buttons;
};

/// The column of buttons for the edit modes and, in the first mode, for the object templates. The element only
/// listens; what is seen is `panel`.
class ObjectBar : public UIElement {
public:
    /// Shows the modes and templates that the program has by now, and starts the first mode.
    using UIElement::Initialize;
    bool Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    /// Stacks the groups, and hides the buttons that do not fit.
    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    /// The index of the group of that name, which is made on first use.
    int AddGroup(const WString& name);

    /// Appends a button to a group. UpdateLayout() gives it its place.
    std::shared_ptr<Widget> AddButton(int group, std::shared_ptr<Icon> picture);

    std::shared_ptr<Panel> panel;
    std::vector<ObjectBarGroup> groups;

private:
    void PressOnly(const std::shared_ptr<Widget>& button);
};

/// Fills `parent` with a list of object categories and a list of objects.
bool BuildObjectPicker(const std::shared_ptr<Widget>& parent);

} // namespace BrelkEngine::Editor
