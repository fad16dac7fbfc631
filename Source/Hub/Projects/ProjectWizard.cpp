#include "Hub/Projects/ProjectWizard.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Dialogs.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Launcher.h"
#include "Hub/Style.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* TEMPLATE_NAME = "C++";
constexpr int FORM_WIDTH = 500;
constexpr int ROW_HEIGHT = 26;
constexpr iVec2 BUTTON_SIZE(72, 32);

WString InitialLocation() {
    const WString remembered = GetTextSetting("projectsPath");
    if (!remembered.empty() && FileType(remembered, false) == FILE_FOLDER) return remembered;
    return GetPath(PATH_DOCUMENTS) + "/Brelk Engine/Projects";
}

} // namespace

void ProjectWizard::BuildUI(const std::shared_ptr<Widget>& parent) {
    wizardPanel = CreatePage(parent);
    wizardPanel->Hide();
    CreatePageTitle("Create new project", wizardPanel);
    const int left = (wizardPanel->GetSize().x - FORM_WIDTH) / 2 - PAGE_MARGIN, right = left + FORM_WIDTH;

    CreateLabel("Name:", left, 100, 200, 20, wizardPanel);
    nameField = CreateTextField(left, 120, FORM_WIDTH, ROW_HEIGHT, wizardPanel,
                                TEXTFIELD_DEFAULT | TEXTFIELD_TEXTCHANGEACTIONEVENT);
    CreateLabel("Location:", left, 164, 200, 20, wizardPanel);
    locationField = CreateTextField(left, 184, FORM_WIDTH - ROW_HEIGHT, ROW_HEIGHT, wizardPanel, TEXTFIELD_READ_ONLY);
    locationField->SetText(InitialLocation());
    for (const auto& field : {nameField, locationField}) {
        field->SetLayout(1, 1, 1, 0);
        field->SetColor(Vec4(0.1f, 0.1f, 0.1f, 1));
    }

    browseButton = CreateButton("...", right - ROW_HEIGHT, 184, ROW_HEIGHT, ROW_HEIGHT, wizardPanel);
    browseButton->SetLayout(0, 1, 1, 0);
    browseButton->SetCornerRadius(2);
    subfolderCheckbox = CreateButton("Create subfolder", left, 232, 300, ROW_HEIGHT, wizardPanel, BUTTON_CHECKBOX);
    subfolderCheckbox->SetState(true);

    backButton = CreateButton("Back", left, 272, BUTTON_SIZE.x, BUTTON_SIZE.y, wizardPanel, BUTTON_CANCEL);
    nextButton = CreateButton("Next", right - BUTTON_SIZE.x, 272, BUTTON_SIZE.x, BUTTON_SIZE.y, wizardPanel, BUTTON_OK);
    nextButton->SetLayout(0, 1, 1, 0);

    Listen(EVENT_WIDGETACTION, nameField);
    for (const auto& button : {browseButton, backButton, nextButton}) Listen(EVENT_WIDGETACTION, button);
}

void ProjectWizard::Open() {
    WString name = "New Project";
    for (int number = 2; FileType(JoinPath(locationField->GetText(), name), false) != FILE_NONE; ++number)
        name = "New Project " + WString(number);

    wizardPanel->Show();
    nameField->SetText(name);
    nameField->Activate();
    nameField->SetSelection(0, -1);
    UpdateNextButton();
}

void ProjectWizard::UpdateNextButton() {
    SetButtonEnabled(*nextButton, !nameField->GetText().empty());
}

void ProjectWizard::ChooseLocation() {
    const WString folder = RequestDir("Project Location", locationField->GetText());
    if (folder.empty()) return;
    locationField->SetText(folder);
    ClientSettings["projectsPath"] = WStringToJson(folder);
}

void ProjectWizard::Finish() {
    if (!InstallPage->RequireInstallation()) return;
    Project project{nameField->GetText(), locationField->GetText()};
    if (!IsProjectTitle(project.title)) return ShowError("A project's name cannot be or contain a path.");
    const bool inSubfolder = subfolderCheckbox->GetState() != STATE_OFF;
    if (inSubfolder) project.path = JoinPath(project.path, MakeBuildable(project.title));

    const bool taken = inSubfolder ? FileType(project.path, false) == FILE_FOLDER
                                   : FileType(JoinPath(project.path, PROJECT_FILE), false) == FILE_FILE;
    if (taken) return ShowError("A project already exists in this location.");
    if (const WString location = locationField->GetText(); location != MakeBuildable(location)) {
        const WString question = "CMake may fail to build in \"" + location +
                                 "\", because of a special character in that path. Create the project there anyway?";
        if (!Confirm(question, "Create new project")) return;
    }

    if (CreateProject(project, TEMPLATE_NAME))
        onCreated(project);
    else
        ShowError("Failed to create new project.");
    wizardPanel->Hide();
}

bool ProjectWizard::ProcessEvent(const Event& event) {
    if (event.source == nameField)
        UpdateNextButton();
    else if (event.source == browseButton)
        ChooseLocation();
    else if (event.source == backButton)
        wizardPanel->Hide();
    else if (event.source == nextButton)
        Finish();
    return false;
}

} // namespace BrelkEngine::Hub
