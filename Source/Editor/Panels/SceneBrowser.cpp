#include "Editor/Panels/SceneBrowser.h"

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Editor/AssetEditor/PropertyRows.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int MINIMUM_PANE_SIZE = 200, SIDE_BY_SIDE_WIDTH = 600, MARGIN = 4;
constexpr const char* LAYER_NAME = "Default Layer";

struct PropertySection {
    const char *name, *icon;
    std::vector<std::pair<const char*, PropertyKind>> rows;
};

const PropertySection ENTITY_PROPERTIES[] = {
    {"Transform",
     "icons8-coordinate-system",
     {{"Position", PROPERTY_VEC3}, {"Rotation", PROPERTY_VEC3}, {"Scale", PROPERTY_VEC3}}},
    {"Appearance",
     "properties-appearance",
     {{"Color", PROPERTY_COLOR},
      {"Brightness", PROPERTY_NUMBER},
      {"Cast shadows", PROPERTY_BOOLEAN},
      {"Hidden", PROPERTY_BOOLEAN},
      {"Occlusion culling", PROPERTY_BOOLEAN},
      {"Static", PROPERTY_BOOLEAN}}},
    {"Physics",
     "icons8-bouncing-ball",
     {{"Mass", PROPERTY_NUMBER},
      {"Collision type", PROPERTY_CHOICE},
      {"Friction", PROPERTY_VEC2},
      {"Damping", PROPERTY_VEC2},
      {"Elasticity", PROPERTY_NUMBER},
      {"Nav obstacle", PROPERTY_BOOLEAN},
      {"Gravity", PROPERTY_BOOLEAN},
      {"Buoyancy", PROPERTY_BOOLEAN}}},
};

} // namespace

bool SceneBrowser::Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    splitter = CreateSplitterPanel(x, y, width, height, parent, SPLITTER_HORIZONTAL);
    if (!splitter) return false;
    splitter->SetLayout(1, 1, 1, 1);
    splitter->SetFixFirstPane(true);
    splitter->SetOrientationWidth(SIDE_BY_SIDE_WIDTH);
    splitter->SetMinimumSize(MINIMUM_PANE_SIZE);

    BuildTreePane(splitter->GetPane(0));
    BuildPropertyPane(splitter->GetPane(1));
    Listen(EVENT_WIDGETACTION, tree);
    Listen(EVENT_WIDGETACTION, searchField);
    return true;
}

void SceneBrowser::BuildTreePane(const std::shared_ptr<Widget>& pane) {
    constexpr int ROW_HEIGHT = 20, FIELD_LEFT = ROW_HEIGHT + MARGIN, TREE_TOP = ROW_HEIGHT + 2 * MARGIN;
    constexpr int FIELD_RADIUS = 16, BUTTON_RADIUS = 3;
    constexpr float BUTTON_ICON_SCALE = 0.75f;
    const iVec2 area = pane->ClientSize();

    searchField =
        CreateTextField(FIELD_LEFT, MARGIN, area.x - FIELD_LEFT, ROW_HEIGHT, pane, TEXTFIELD_ENTERKEYACTIONEVENT);
    searchField->SetLayout(1, 1, 1, 0);
    searchField->SetCornerRadius(FIELD_RADIUS);
    searchField->SetIcon(program->GetIcon("icons8-search"), PIXMAP_CENTER, Program::captionFontScale);
    MuteText(*searchField);
    searchField->SetFontScale(Program::captionFontScale);

    const auto addButton = CreateButton("", 0, MARGIN, ROW_HEIGHT, ROW_HEIGHT, pane);
    addButton->SetCornerRadius(BUTTON_RADIUS);
    MuteText(*addButton);
    addButton->SetIcon(program->GetIcon("icons8-plus-math"), PIXMAP_CENTER, BUTTON_ICON_SCALE);

    tree = CreateTreeView(0, TREE_TOP, area.x, area.y - TREE_TOP, pane,
                          TREEVIEW_MULTISELECT | TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT);
    tree->SetLayout(1, 1, 1, 1);
    layerNode = tree->GetRoot()->AddNode(LAYER_NAME, program->GetIcon("icons8-new-scene"));
}

void SceneBrowser::BuildPropertyPane(const std::shared_ptr<Widget>& pane) {
    constexpr int ROW_HEIGHT = 28, LAYER_WIDTH = 112, GRID_TOP = 41;
    const iVec2 area = pane->ClientSize();
    const int layerLeft = area.x - MARGIN - LAYER_WIDTH;

    const auto nameField = CreateTextField(MARGIN, MARGIN, layerLeft - 3 * MARGIN, ROW_HEIGHT, pane);
    nameField->SetLayout(1, 1, 1, 0);
    nameField->SetText("Scene");

    const auto layers = CreateComboBox(layerLeft, MARGIN, LAYER_WIDTH, ROW_HEIGHT, pane);
    layers->SetLayout(0, 1, 1, 0);
    layers->AddItem(LAYER_NAME, true);

    propertyGrid = CreatePropertyGrid(0, GRID_TOP, area.x, area.y - GRID_TOP, pane);
    propertyGrid->SetLayout(1, 1, 1, 1);
    for (const PropertySection& section : ENTITY_PROPERTIES) {
        const auto group = propertyGrid->AddGroup(section.name, program->GetIcon(section.icon));
        for (const auto& [label, kind] : section.rows)
            kind == PROPERTY_VEC3 ? AddSignedProperty(*group, label, kind) : void(group->AddProperty(label, kind));
    }
    propertyGrid->ArrangeGroups();
}

bool SceneBrowser::ProcessEvent(const Event& event) {
    if (event.id != EVENT_WIDGETACTION) return true;
    if (event.source == searchField) tree->SetFilter(searchField->GetText());
    const auto node = Cast<TreeViewNode>(event.extra);
    if (event.source == tree && node && !node->GetKids().empty()) node->Toggle();
    return true;
}

} // namespace BrelkEngine::Editor
