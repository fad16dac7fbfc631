#include "Editor/Windows/ProjectDialog.h"

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/TextField.h"

namespace BrelkEngine::Editor {
namespace {

constexpr iVec2 WINDOW_SIZE(400, 500);

/// Lays captioned controls out on a page, from the top down.
class Form {
public:
    Form(std::shared_ptr<Widget> page, int margin)
        : page(std::move(page)), margin(margin), width(this->page->ClientSize().x - 2 * margin), y(margin) {}

    void AddField(const WString& caption) {
        AddCaption(caption);
        Place(CreateTextField(margin, y, width, FIELD_HEIGHT, page));
    }

    void AddChoice(const WString& caption, std::initializer_list<const char*> items, int selected) {
        AddCaption(caption);
        Place(CreateComboBox(margin, y, width, CHOICE_HEIGHT, page), items, selected);
    }

    void AddList(const WString& caption, std::initializer_list<const char*> items) {
        AddCaption(caption);
        Place(CreateListBox(margin, y, width, LIST_HEIGHT, page), items);
    }

    void AddCheckBox(const WString& caption) {
        y += BUTTON_GAP;
        Place(CreateButton(caption, margin, y, width, FIELD_HEIGHT, page, BUTTON_CHECKBOX));
    }

    void AddButtons(std::initializer_list<const char*> captions) {
        for (int x = margin; const char* caption : captions) {
            CreateButton(caption, x, y, BUTTON_SIZE.x, BUTTON_SIZE.y, page);
            x += BUTTON_SIZE.x + BUTTON_GAP;
        }
        y += BUTTON_SIZE.y + BUTTON_GAP + GAP;
    }

    /// The three fields that describe a program to run, each with its caption at the left.
    void AddCommandFields() {
        for (const char* caption : {"Command Line:", "Working Directory:", "Arguments:"}) {
            CreateLabel(caption, margin, y, CAPTION_WIDTH, FIELD_HEIGHT, page, LABEL_MIDDLE);
            Place(CreateTextField(margin + CAPTION_WIDTH, y, width - CAPTION_WIDTH, FIELD_HEIGHT, page));
        }
    }

private:
    static constexpr int GAP = 8, BUTTON_GAP = 4, CAPTION_WIDTH = 120, CAPTION_HEIGHT = 22;
    static constexpr int FIELD_HEIGHT = 24, CHOICE_HEIGHT = 28, LIST_HEIGHT = 100;
    static constexpr iVec2 BUTTON_SIZE = iVec2(80, 22);

    void AddCaption(const WString& caption) {
        CreateLabel(caption, margin, y, width, CAPTION_HEIGHT, page);
        y += CAPTION_HEIGHT;
    }

    void Place(const std::shared_ptr<Widget>& control, std::initializer_list<const char*> items = {},
               int selected = 0) {
        control->SetLayout(1, 1, 1, 0);
        for (const char* item : items) control->AddItem(item, control->CountItems() == selected);
        y += control->GetSize().y + GAP;
    }

    std::shared_ptr<Widget> page;
    int margin, width, y;
};

} // namespace

bool ProjectDialog::Initialize(const std::shared_ptr<Window>& parentWindow) {
    BeginBuild("Project Settings", WINDOW_SIZE, parentWindow);
    const auto& tabs = CreatePages({"General", "Launch", "Workflow"})->GetKids();

    Form general(tabs[0], 12);
    for (const char* caption :
         {"Scene folder:", "Project icon (Windows):", "Project icon (Mac):", "Project icon (Linux):"})
        general.AddField(caption);
    general.AddCheckBox("Treat textures as materials");

    Form launch(tabs[1], 8);
    launch.AddChoice("Modes:", {"Run", "<New...>", "<Edit...>"}, 0);
    launch.AddChoice("Scene Export:", {"None", "Quake Map File (*.map)"}, 1);
    launch.AddList("Steps:", {"qbsp.exe", "light.exe", "vis.exe", "quake.exe"});
    launch.AddButtons({"Add", "Remove", "Move Up", "Move Down"});
    launch.AddCommandFields();

    Form workflow(tabs[2], 12);
    workflow.AddList("File Types:", {"png", "tga", "dds", "bmp", "jpg"});
    workflow.AddChoice("Action:", {"Convert File", "Run External Tool"}, 1);
    workflow.AddCommandFields();

    okButton = CreateDialogButton("OK", 1, BUTTON_OK);
    cancelButton = CreateDialogButton("Cancel", 0, BUTTON_CANCEL);
    EndBuild();
    return true;
}

bool ProjectDialog::ProcessEvent(const Event& event) {
    if (event.source == okButton) Hide();
    return Dialog::ProcessEvent(event);
}

} // namespace BrelkEngine::Editor
