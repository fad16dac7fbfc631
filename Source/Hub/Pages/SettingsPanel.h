#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Hub {

/// Edits ClientSettings. Building the page stores the defaults of its text settings.
class SettingsPanel : public UIElement {
public:
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Whether installation and removal scripts are handed to the user instead of being run.
    bool RunsScriptsManually() const { return manualScriptsBox->GetState() == STATE_ON; }

    std::shared_ptr<TextField> diffCommandField, textExtensionsField, neverCopyField;
    std::shared_ptr<Button> manualScriptsBox, analyticsBox;

    /// Its action is left to the launcher's event loop.
    std::shared_ptr<Button> signOutButton;

private:
    std::shared_ptr<TextField> AddField(const WString& caption, int y, const WString& content);
    std::shared_ptr<Button> AddCheckBox(const WString& caption, int y, bool checked);

    std::shared_ptr<Panel> rootPanel;
};

} // namespace BrelkEngine::Hub
