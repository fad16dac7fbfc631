#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Hub/Projects/Project.h"

namespace BrelkEngine::Hub {

/// The form for a new project.
class ProjectWizard : public UIElement {
public:
    explicit ProjectWizard(std::function<void(const Project&)> onCreated) : onCreated(std::move(onCreated)) {}

    /// Covers `parent`, and starts hidden.
    void BuildUI(const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Shows the form with a name that is still free in the location.
    void Open();

    std::shared_ptr<Panel> wizardPanel;
    std::shared_ptr<TextField> nameField, locationField;
    std::shared_ptr<Button> browseButton, subfolderCheckbox, backButton, nextButton;

private:
    void UpdateNextButton();
    void ChooseLocation();
    void Finish();

    std::function<void(const Project&)> onCreated;
};

} // namespace BrelkEngine::Hub
