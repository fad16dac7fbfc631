#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Files/Path.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Editor/MenuFile.h"
#include "Editor/Program.h"
#include "Editor/Windows/Placement.h"
#include "Editor/Windows/Statusbar.h"

namespace BrelkEngine::Editor {
namespace {

// In pixels before scaling.
constexpr iVec2 WINDOW_SIZE(1152, 648), MIN_WINDOW_SIZE(760, 400);
constexpr int MARGIN = 4, STATUSBAR_GAP = 2;
constexpr int TEXTURE_VIEW_SIZE = 512;
constexpr int MIN_DETAILS_SIZE = 240;

/// Wider than this, the hierarchy has its details beside it.
constexpr int SIDE_BY_SIDE_WIDTH = 600;
constexpr float MAX_DETAILS_SHARE = 0.75f;

/// Makes a widget that fills its parent below `top`, and follows it.
template <class Create>
auto Fill(Create create, const std::shared_ptr<Widget>& parent, int top = 0, int style = 0) {
    auto widget = create(0, top, parent->ClientSize().x, parent->ClientSize().y - top, parent, style);
    widget->SetLayout(1, 1, 1, 1);
    return widget;
}

} // namespace

bool ModelEditor::BuildWindow(const std::shared_ptr<Window>& parent) {
    window = CreateWindow("Asset Editor", 0, 0, WINDOW_SIZE.x, WINDOW_SIZE.y, parent,
                          WINDOW_TITLEBAR | WINDOW_RESIZABLE | WINDOW_HIDDEN | WINDOW_CENTER);
    window->SetDarkTitleBar(true);
    const auto ui = CreateMatchingInterface(window);
    const auto root = ui->GetRoot();
    root->SetLayout(1, 1, 1, 1);

    // Out of sight: it only gives the Escape key something to press.
    closeButton = CreateButton("Close", -100, -100, 10, 10, root, BUTTON_CANCEL);
    BuildMenus(root);
    BuildPanes(root);
    BuildPreview();
    ListenToWidgets();

    const float scale = parent->GetDisplay()->GetScale();
    ui->SetScale(scale);
    const iVec2 smallest = FitToDisplay(*window, MIN_WINDOW_SIZE);
    window->SetMinSize(smallest.x, smallest.y);
    CenterWindow();

    // In pixels after scaling.
    mainSplitter->SetOffset(Round(Program::sidePanelWidth * scale));
    hierarchySplitter->SetOrientationWidth(Round(SIDE_BY_SIDE_WIDTH * scale));
    hierarchySplitter->SetMinimumSize(MIN_DETAILS_SIZE);
    return true;
}

void ModelEditor::BuildMenus(const std::shared_ptr<Widget>& root) {
    const auto load = [&](const char* name) {
        const auto menu = LoadMenu(AppDir() + "/UI/Menus/" + name, root);
        return menu ? menu : CreateMenu("", root);
    };
    modelMenu = load("ModelEditor.json");
    textureMenu = load("TextureEditor.json");
    materialMenu = load("MaterialEditor.json");
    if (const auto item = modelMenu->FindChild("Orbital Camera")) item->SetState(true);
    ShowMenu(modelMenu);
}

void ModelEditor::BuildPanes(const std::shared_ptr<Widget>& root) {
    const iVec2 area = root->GetSize();
    const int top = modelMenu->GetSize().y, bottom = area.y - Program::statusbarHeight;
    mainSplitter =
        CreateSplitterPanel(MARGIN, top, area.x - 2 * MARGIN, bottom - top - STATUSBAR_GAP, root, SPLITTER_VERTICAL);
    mainSplitter->SetLayout(1, 1, 1, 1);
    Statusbar().Initialize(0, bottom, area.x, Program::statusbarHeight, root);

    viewportPanel = Fill(CreatePanel, mainSplitter->GetPane(0), 0, PANEL_BORDER);
    viewportPanel->AdaptColors([this](ColorScheme& colors) {
        SinkBackground(colors);
        RequestRender(); // with the same background
    });
    viewportWindow = CreateWindow("Viewport", 0, 0, viewportPanel->ClientSize().x, viewportPanel->ClientSize().y,
                                  window, WINDOW_CHILD | WINDOW_HIDDEN);
    textureView = CreatePanel(0, 0, 0, 0, viewportPanel);
    textureView->AdaptColors(SinkBackground);
    textureView->Hide();
    BuildTabs(mainSplitter->GetPane(1));
}

void ModelEditor::BuildTabs(const std::shared_ptr<Widget>& pane) {
    tabber = Fill(CreateTabber, pane, 0, TABBER_FLAT);
    tabber->AddItem("Properties", true);
    tabber->AddItem("Hierarchy");
    propertiesGrid = Fill(CreatePropertyGrid, tabber, MARGIN);

    hierarchySplitter = Fill(CreateSplitterPanel, tabber, MARGIN, SPLITTER_HORIZONTAL);
    hierarchySplitter->SetMaxFraction(MAX_DETAILS_SHARE);
    hierarchyTree = Fill(CreateTreeView, hierarchySplitter->GetPane(0));
    for (auto* grid : {&entityGrid, &meshGrid, &materialGrid, &textureGrid}) {
        *grid = Fill(CreatePropertyGrid, hierarchySplitter->GetPane(1));
        (*grid)->Hide();
    }

    AddInformationProperties();
    AddMaterialProperties(propertiesGrid, false);
    AddTextureProperties(propertiesGrid, false);
    AddEntityProperties();
    AddMeshProperties();
    AddMaterialProperties(materialGrid, true);
    AddTextureProperties(textureGrid, true);
    ShowTab(0);
}

void ModelEditor::ListenToWidgets() {
    for (const auto& source : std::initializer_list<std::shared_ptr<Widget>>{
             propertiesGrid, entityGrid, meshGrid, materialGrid, textureGrid, hierarchyTree, modelMenu, materialMenu,
             textureMenu, closeButton})
        Listen(EVENT_WIDGETACTION, source);
    Listen(EVENT_WIDGETSELECT, tabber);
    Listen(EVENT_WIDGETSELECT, hierarchyTree);
    for (const int id : {EVENT_SIZEMOVEBEGIN, EVENT_SIZEMOVEEND, EVENT_WINDOWSIZE}) Listen(id, mainSplitter);
    for (const int id : {EVENT_WINDOWCLOSE, EVENT_WINDOWSIZE}) Listen(id, window);
    Listen(EVENT_NONE, viewportWindow);
}

void ModelEditor::CenterWindow() {
    PlaceWindow(*window, FitToDisplay(*window, WINDOW_SIZE));
}

void ModelEditor::UpdateLayout() {
    CenterTextureView();
    viewportWindow->SetShape(viewportPanel->GetPosition(true) + iVec2(1, 1), viewportPanel->ClientSize());
    RequestRender();
}

void ModelEditor::CenterTextureView() {
    const iVec2 room = viewportPanel->ClientSize();
    const iVec2 extent = Min(iVec2(Round(TEXTURE_VIEW_SIZE * textureView->GetInterface()->GetScale())), room);
    textureView->SetShape((room - extent) / 2, extent);
}

void ModelEditor::ShowMenu(const std::shared_ptr<Widget>& menu) {
    for (const auto& bar : {modelMenu, materialMenu, textureMenu}) bar->SetHidden(bar != menu);
}

void ModelEditor::ShowTab(int index) {
    tabber->SelectItem(index);
    propertiesGrid->SetHidden(index != 0);
    hierarchySplitter->SetHidden(index != 1);
}

void ModelEditor::ShowTextureView(bool show) {
    textureView->SetHidden(!show);
    viewportWindow->SetHidden(show);
    CenterTextureView();
    RequestRender();
}

} // namespace BrelkEngine::Editor
