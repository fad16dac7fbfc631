#include "Tests/Editor/Panels/PanelHost.h"

#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/Scene/Scene.h"
#include "Editor/EditorMain.h"
#include "Editor/MenuFile.h"
#include "Editor/Panels/EditMode.h"
#include "Editor/Panels/ObjectBar.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Panels/SceneBrowser.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Windows/Console.h"
#include "Tests/GUI/Support/EventLog.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;

constexpr int BAR_THICKNESS = 40;

constexpr const char* TEMPLATES = R"({
    "objectTemplates": [
        {"name": "Shapes", "objects": [
            {"name": "Box", "icon": "icons8-parcel", "properties": [
                {"name": "Sides", "type": "INTEGER", "range": [3, null], "value": 8},
                {"name": "Offset", "type": "NUMBER", "range": [null, 10], "value": -2.5}]},
            {"name": "Ball", "icon": "icons8-bouncing-ball", "properties": [
                7, {"name": "Axis", "type": "CHOICE", "options": ["X", "Y"]}, {"name": "Odd", "type": "COLOUR"}]}]},
        {"name": "Unseen", "objects": [{"name": "Marker", "properties": "none"}]},
        {"name": "Shapes", "objects": [{"name": "Crate", "icon": "icons8-open-parcel"}]}],
    "toolTemplates": [
        {"name": "Objects", "icon": "icons8-plus-math", "tools": [{"name": "Place", "toolbarButton": true}]},
        {"name": "Faces", "icon": "icons8-coordinate-system", "tools": [
            {"name": "Select", "icon": "icons8-search", "toolbarButton": true},
            {"name": "Hidden", "toolbarButton": 1},
            {"name": "Paint", "icon": "properties-appearance", "toolbarButton": true}]}]
})";

void ExtendMenus() {
    const std::pair<const char*, std::vector<const char*>> additions[] = {
        {"View", {"Toolbar", "Object Bar", "Side Panel", "Single Viewport", "Four Viewports", "Viewport Toolbars"}},
        {"Tools", {"Select", "Paint"}},
    };
    BuildMenu({{"name", "Create"}}, program->menu);
    for (const auto& [title, entries] : additions)
        for (const char* entry : entries) BuildMenu({{"name", entry}}, program->menu->FindChild(title, false));
}

std::shared_ptr<SplitterPanel> Split(const std::shared_ptr<Widget>& parent, int style, int offset) {
    const auto splitter = CreateSplitterPanel(0, 0, parent->ClientSize().x, parent->ClientSize().y, parent, style);
    splitter->SetLayout(1, 1, 1, 1);
    splitter->SetOffset(offset);
    return splitter;
}

template <class Kind>
void Build(std::shared_ptr<Kind>& slot, const iVec2& size, const std::shared_ptr<Widget>& parent) {
    slot = std::make_shared<Kind>();
    ASSERT_TRUE(slot->Initialize(0, 0, size.x, size.y, parent));
}

void BuildPanels(Program& editor) {
    for (const auto& kid : editor.mainPanel->GetKids()) kid->SetHidden(true);
    editor.mainsplitter = Split(editor.mainPanel, SPLITTER_VERTICAL, Program::sidePanelWidth);
    const auto workArea = editor.mainsplitter->GetPane(0), sidePane = editor.mainsplitter->GetPane(1);
    editor.subsplitter = Split(workArea, SPLITTER_HORIZONTAL, Program::bottomPanelHeight);
    const auto viewPane = editor.subsplitter->GetPane(0), consolePane = editor.subsplitter->GetPane(1);

    editor.console->SetParent(consolePane);
    editor.console->SetShape(iVec2(), consolePane->ClientSize());
    editor.console->SetLayout(1, 1, 1, 1);
    Build(editor.viewpanel, viewPane->ClientSize(), viewPane);
    Build(editor.scenebrowser, sidePane->ClientSize(), sidePane);
    Build(editor.toolbar, iVec2(workArea->ClientSize().x, BAR_THICKNESS), workArea);

    editor.config.update(Json::parse(TEMPLATES));
    ASSERT_TRUE(LoadObjectTemplates() && LoadToolTemplates());
    Build(editor.objectbar, iVec2(BAR_THICKNESS, workArea->ClientSize().y), workArea);

    editor.SetSidePanelHidden(false);
    editor.SetConsoleHidden(false);
    editor.UpdateLayout();
}

} // namespace

void PanelHost::SetUp() {
    Desktop::SetWindowSystem(nullptr);
    StartDesktop();
    EnableValidation();
    home.Write("Documents/Brelk Engine/Settings.json", R"({"splashScreen": false})");
    ASSERT_NO_FATAL_FAILURE(Start());
    ExtendMenus();
    ASSERT_NO_FATAL_FAILURE(BuildPanels(*program));
    ASSERT_TRUE(WaitUntilShown(program->window));
    Settle();
}

void PanelHost::TearDown() {
    EXPECT_EQ(TakeValidationMessages(), "");
}

bool PanelHost::RunUntil(const std::function<bool()>& condition) {
    return WaitUntil(
        [&] {
            if (!PeekEvent()) EmitEvent(EVENT_NONE);
            ProcessNextEvent();
            return condition();
        },
        30000);
}

void PanelHost::Click(const std::shared_ptr<Window>& window, const iVec2& point, int button, int times) {
    const EventLog log(window);
    ClickAt(window, point.x, point.y, button, times);
    EXPECT_TRUE(PumpUntil([&] { return log.Count(EVENT_MOUSEUP) + log.Count(EVENT_MOUSEWHEEL) == times; }));
    Settle();
}

void PanelHost::Click(const std::shared_ptr<Widget>& widget) {
    Click(program->window, widget->GetPosition(true) + widget->GetSize() / 2);
}

void PanelHost::ClickItem(const std::shared_ptr<Widget>& strip, int index) {
    const iVec2 corner = strip->GetPosition(true), size = strip->GetSize();
    Click(program->window, corner + iVec2(size.x * (2 * index + 1) / (2 * strip->CountItems()), size.y / 2));
}

bool PanelHost::IsChecked(const WString& menuEntry) const {
    return program->menu->FindChild(menuEntry)->GetState() == STATE_ON;
}

std::shared_ptr<Model> PanelHost::AddBox(const WString& name, const Vec3& position, const Vec4& color) {
    const auto box = CreateBox(program->world);
    box->name = name;
    box->SetPosition(position);
    box->SetMaterial(CreateUnlitMaterial(color));
    program->scene->entities.push_back(box);
    program->InvalidateViews();
    return box;
}

} // namespace BrelkEngine::Testing
