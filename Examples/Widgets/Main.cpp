// Shows every kind of widget, and logs what the user does with them. The optional arguments are the interface's
// scale and a colour-scheme file.

#include "Classes/Core/Event.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Classes/GUI/Widgets/ColorEdit.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/LinkLabel.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Widgets/PathEdit.h"
#include "Classes/GUI/Widgets/ProgressBar.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/Spinner.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Icon.h"

#include <algorithm>
#include <iostream>

using namespace BrelkEngine;

namespace {

using Parent = const std::shared_ptr<Widget>&;

constexpr iVec2 WINDOW_SIZE(900, 500);

void Fill(Parent widget, std::initializer_list<const char*> items) {
    for (const char* item : items) widget->AddItem(item, widget->CountItems() == 0);
}

void BuildMenus(Parent root) {
    const auto bar = CreateMenu("", root);
    const auto file = CreateMenu("File", bar);
    CreateMenu("Open...", file)->SetIcon(LoadIcon(AppDir() + "/Icons/icons8-folder.svg"));
    const auto recent = CreateMenu("Recent", file);
    for (const char* name : {"Harbour.map", "Lighthouse.map"}) CreateMenu(name, recent);
    CreateMenu("Save", file)->Disable();
    CreateMenu("", file);
    ListenEvent(EVENT_WIDGETACTION, CreateMenu("Quit", file), [](const Event&) {
        EmitEvent(EVENT_QUIT);
        return false;
    });

    const auto grid = CreateMenu("Show grid", CreateMenu("View", bar));
    grid->SetState(true);
    ListenEvent(EVENT_WIDGETACTION, grid, [](const Event& event) {
        const auto entry = Cast<Widget>(event.source);
        entry->SetState(entry->GetState() != STATE_ON);
        return true;
    });
}

void BuildButtons(Parent page) {
    CreateButton("OK", 10, 10, 76, 26, page, BUTTON_OK);
    CreateButton("Cancel", 92, 10, 76, 26, page, BUTTON_CANCEL);
    CreateButton("Toggle", 174, 10, 76, 26, page, BUTTON_TOGGLE)->SetState(true);
    CreateButton("Tool", 256, 10, 54, 26, page, BUTTON_TOOLBAR);

    const auto group = CreatePanel(2, 42, 316, 66, page, PANEL_GROUP);
    group->SetText("Options");
    CreateButton("Shadows", 0, 3, 100, 22, group, BUTTON_CHECKBOX)->SetState(true);
    CreateButton("Fast", 110, 3, 80, 22, group, BUTTON_RADIO)->SetState(true);
    CreateButton("Fine", 196, 3, 80, 22, group, BUTTON_RADIO);
}

void BuildEntries(Parent page) {
    Fill(CreateComboBox(10, 112, 146, 26, page), {"Low", "Medium", "High", "Very high"});
    const auto strip = CreateButtonStrip(164, 112, 146, 26, page);
    const DefaultIcons& icons = GetDefaultIcons();
    for (const auto& icon : {icons.arrowLeftIcon, icons.arrowUpIcon, icons.arrowDownIcon, icons.arrowRightIcon})
        strip->SetItemIcon(strip->AddItem("", strip->CountItems() == 0), icon);
    ListenEvent(EVENT_WIDGETACTION, strip, [](const Event& event) {
        if (event.data >= 0) Cast<Widget>(event.source)->SelectItem(event.data);
        return true;
    });

    CreateTextField(10, 146, 146, 24, page)->SetText("Größe, размер");
    CreateTextField(164, 146, 146, 24, page, TEXTFIELD_DEFAULT | TEXTFIELD_PASSWORD)->SetText("a password");
    CreateSpinner(10, 178, 70, 24, page)->SetValue(12);
    CreatePathEdit(88, 178, 222, 24, page, PATHEDIT_CLEAR | PATHEDIT_STAR)->SetText("Models/Signpost.gltf");

    const auto slider = CreateSlider(10, 210, 146, 24, page);
    const auto progress = CreateProgressBar(164, 214, 146, 16, page);
    slider->SetRange(0, 100);
    slider->SetValue(60);
    progress->SetProgress(0.6);
    ListenEvent(EVENT_WIDGETACTION, slider, [progress](const Event& event) {
        progress->SetProgress(event.data / 100.0);
        return false;
    });
}

void BuildLists(Parent page) {
    Fill(CreateListBox(10, 242, 146, 90, page), {"Brick", "Concrete", "Glass", "Grass", "Marble", "Sand", "Steel"});
    const auto scroller = CreateScrollPanel(164, 242, 146, 90, page);
    constexpr int LINKS = 8, LINK_HEIGHT = 22;
    for (int i = 0; i < LINKS; ++i)
        CreateLinkLabel("Link " + WString(i + 1), 8, i * LINK_HEIGHT, 100, LINK_HEIGHT, scroller->GetContent(),
                        LABEL_MIDDLE);
    scroller->SetContentSize(0, LINKS * LINK_HEIGHT);
}

void BuildTabs(Parent root) {
    const auto tabber = CreateTabber(8, 30, 322, 375, root);
    tabber->SetLayout(1, 0, 1, 1);
    Fill(tabber, {"Controls", "About"});
    const iVec2 extent = tabber->ClientSize();
    const auto controls = CreatePanel(0, 0, extent.x, extent.y, tabber);
    BuildButtons(controls);
    BuildEntries(controls);
    BuildLists(controls);
    CreateLabel("Brelk draws all of these itself.", 0, 0, extent.x, extent.y, tabber, LABEL_CENTER | LABEL_MIDDLE)
        ->Hide();

    ListenEvent(EVENT_WIDGETSELECT, tabber, [](const Event& event) {
        int index = 0;
        for (const auto& page : Cast<Widget>(event.source)->GetKids()) page->SetHidden(index++ != event.data);
        return true;
    });
}

void BuildTree(Parent pane) {
    const auto tree = CreateTreeView(0, 0, pane->GetSize().x, pane->GetSize().y, pane,
                                     TREEVIEW_MULTISELECT | TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT);
    tree->SetLayout(1, 1, 1, 1);
    const auto folder = LoadIcon(AppDir() + "/Icons/icons8-folder.svg");
    for (const char* name : {"Lights", "Models", "Sounds", "Terrain", "Triggers"}) {
        const auto node = tree->GetRoot()->AddNode(name, folder);
        for (int i = 1; i <= 4; ++i) node->AddNode(WString(name) + " " + WString(i), folder);
    }
    tree->SelectNode(Cast<TreeViewNode>(tree->GetRoot()->FindChild("Models 2")));

    ListenEvent(EVENT_WIDGETDROP, nullptr, [](const Event& event) {
        Cast<Widget>(event.source)->SetParent(Cast<Widget>(event.extra), event.data);
        return true;
    });
}

void BuildProperties(Parent pane) {
    const auto grid = CreatePropertyGrid(0, 0, pane->GetSize().x, pane->GetSize().y, pane);
    grid->SetLayout(1, 1, 1, 1);
    const auto entity = grid->AddGroup("Entity");
    entity->AddProperty("Name")->SetText("Signpost");
    entity->AddProperty("Position", PROPERTY_VEC3)->SetRange(-1e6, 1e6);
    entity->AddProperty("Mass", PROPERTY_NUMBER)->SetValue(2.5);
    entity->AddProperty("Visible", PROPERTY_BOOLEAN);
    grid->SetPropertyValue("Entity", "Position", Vec3(1.5f, 0, -4));
    grid->SetPropertyState("Entity", "Visible", true);

    const auto material = grid->AddGroup("Material", LoadIcon(AppDir() + "/Icons/icons8-folder.svg"));
    material->AddProperty("Color", PROPERTY_COLOR)->SetColor(0.9f, 0.5f, 0.2f);
    Fill(material->AddProperty("Blending", PROPERTY_CHOICE), {"Solid", "Alpha", "Additive"});
    material->AddProperty("Texture", PROPERTY_FILE)->SetText("Textures/Bricks.png");
    material->AddProperty("Size", PROPERTY_LABEL)->SetText("512 x 512");
    material->AddProperty("Source", PROPERTY_LINK)->SetText("Bricks.mat");

    const auto physics = grid->AddGroup("Physics");
    physics->AddProperty("Friction", PROPERTY_VEC2);
    physics->Collapse();
}

/// Empty for events that are not worth a line.
WString Describe(const Event& event) {
    const auto subject = Cast<Widget>(event.extra ? event.extra : event.source);
    const WString name = event.text.empty() && subject ? subject->GetText() : event.text;
    switch (event.id) {
    case EVENT_WIDGETACTION: return "Action " + WString(event.data) + " " + name;
    case EVENT_WIDGETSELECT: return "Select " + WString(event.data) + " " + name;
    case EVENT_WIDGETDROP: return "Drop on " + name;
    default: return {};
    }
}

} // namespace

int main(int count, char** arguments) {
    const auto displays = GetDisplays();
    if (displays.empty()) {
        std::cerr << "Error: There is no display.\n";
        return 1;
    }
    const auto window = CreateWindow("Widgets", 0, 0, WINDOW_SIZE.x, WINDOW_SIZE.y, displays[0],
                                     WINDOW_DEFAULT | WINDOW_RESIZABLE | WINDOW_HIDDEN);
    const auto ui = CreateInterface(window);
    const auto root = ui->GetRoot();
    if (count > 2 && !ui->LoadColorScheme(arguments[2]))
        std::cerr << "Error: There is no colour scheme in this file.\n";

    BuildMenus(root);
    BuildTabs(root);
    const auto splitter = CreateSplitterPanel(338, 30, 554, 375, root, SPLITTER_VERTICAL);
    splitter->SetLayout(1, 1, 1, 1);
    splitter->SetFixFirstPane(true);
    splitter->SetMinimumSize(100);
    BuildTree(splitter->GetPane(0));
    BuildProperties(splitter->GetPane(1));
    const auto log = CreateTextArea(8, 413, 884, 79, root, TEXTAREA_WORDWRAP);
    log->SetLayout(1, 1, 0, 1);
    log->SetText("Use any widget, and its event appears here. Nodes of the tree can be dragged.\n");

    // Everything was built at scale 1; the window grows around the same centre.
    const float scale =
        count > 1 ? std::clamp(float(String(arguments[1]).ToFloat()), 1.0f, 4.0f) : displays[0]->GetScale();
    const iVec2 growth(Vec2(WINDOW_SIZE) * (scale - 1));
    ui->SetScale(scale);
    window->SetShape(window->GetPosition() - growth / 2, window->GetSize() + growth);
    splitter->SetOffset(int(180 * scale));
    window->Show();
    window->Activate();

    for (Event event; event.id != EVENT_WINDOWCLOSE && event.id != EVENT_QUIT; event = WaitEvent())
        if (const WString line = Describe(event); !line.empty()) log->AddText(line + "\n");
}
