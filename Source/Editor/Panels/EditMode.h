#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine {

class ButtonStrip;

namespace Editor {

class EditTool;

/// One way of working on the scene, with the tools that it offers. Program::SetEditMode() switches between modes.
class EditMode : public UIElement {
public:
    /// From one element of the configuration's "toolTemplates"; `index` is its place in Program::editModes.
    EditMode(const Json& description, int index);

    /// Gives a mode with several tools their buttons, hidden.
    void CreateToolStrip(const std::shared_ptr<Widget>& toolbarPanel);

    /// Presses the mode's button and shows its tools, or the opposite.
    void SetCurrent(bool current);

    /// Acts on clicks on the mode's button and tool strip.
    bool ProcessEvent(const Event& event) override;

    const WString name;
    const int index;
    std::vector<std::shared_ptr<EditTool>> tools;
    int currentTool = 0;

    /// Null with fewer than two tools.
    std::shared_ptr<ButtonStrip> toolStrip;

    /// In the object bar; null without one.
    std::shared_ptr<Widget> button;

private:
    void SelectTool(int tool);
};

/// Appends the configuration's "toolTemplates" to the program's edit modes. False when that is not an array.
bool LoadToolTemplates();

} // namespace Editor
} // namespace BrelkEngine
