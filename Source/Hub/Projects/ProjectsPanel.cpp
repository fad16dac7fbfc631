#include "Hub/Projects/ProjectsPanel.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Launcher.h"
#include "Hub/Projects/ProjectSync.h"
#include "Hub/Projects/ProjectWizard.h"
#include "Hub/Projects/SyncPanel.h"
#include "Hub/Style.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* EDITOR_PROGRAM = "Editor";
constexpr const char* EDITOR_TITLE = "Brelk Engine";

/// The tag under which a running editor takes a folder, as UTF-16 with a closing zero.
constexpr int OPEN_FOLDER_MESSAGE = 11001;

constexpr int LIST_TOP = 66;
constexpr int TILE_HEIGHT = 65;
constexpr int TILE_GAP = 8;
constexpr int TILE_ICON_SIZE = 32;
constexpr int SCROLLBAR_WIDTH = 20;

/// Pixels for each unit of the scrollbar, at any scale.
constexpr int SCROLL_STEP = 50;

int AtScaleOf(const Widget& widget, int pixels) {
    return int(float(pixels) * widget.GetInterface()->GetScale());
}

bool IsOutdated(const Project& project) {
    const auto templates = ReadProjectTemplates(project.path);
    return templates && std::ranges::any_of(*templates, [&](const WString& name) {
               return IsProjectOutdated(project, GetTemplateFolder(name));
           });
}

void ShowProjectPicture(Widget& panel, const WString& folder) {
    if (const auto icon = LoadIcon(JoinPath(folder, "projecticon.svg"), LOAD_QUIET | LOAD_UNMANAGED))
        panel.SetIcon(icon, PIXMAP_FIT);
    else if (const auto image = LoadPixmap(JoinPath(folder, "projecticon.png"), 0, 0, LOAD_QUIET | LOAD_UNMANAGED))
        panel.SetPixmap(image, PIXMAP_FIT);
    else
        panel.SetIcon(LoadUIIcon("projectdefault"), PIXMAP_FIT);
}

} // namespace

void ProjectsPanel::BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    const auto rootPanel = CreatePage(x, y, width, height, parent);
    CreatePageTitle("Projects", rootPanel);
    createButton = CreateButton("Create", width - 150, 22, 64, 30, rootPanel);
    importButton = CreateButton("Import", width - 84, 22, 64, 30, rootPanel);
    for (const auto& button : {createButton, importButton}) {
        button->SetLayout(0, 1, 1, 0);
        button->SetFontScale(0.9f);
        Listen(EVENT_WIDGETACTION, button);
    }

    const iVec2 area(width - PAGE_MARGIN, height - LIST_TOP - PAGE_MARGIN);
    scrollArea = CreatePage(0, LIST_TOP, area.x, area.y, rootPanel);
    scrollSlider = CreateSlider(area.x - SCROLLBAR_WIDTH, 0, SCROLLBAR_WIDTH, area.y, scrollArea,
                                SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    scrollSlider->SetLayout(0, 1, 1, 1);
    tileContainer = CreatePage(scrollArea);
    emptyLabel = CreateLabel("No recent projects", 0, 100, area.x, 30, scrollArea, LABEL_CENTER);
    emptyLabel->SetLayout(1, 1, 1, 0);
    Listen(EVENT_WIDGETACTION, scrollSlider);
    Listen(EVENT_MOUSEWHEEL, tileContainer);
    for (const int id : {EVENT_WINDOWSIZE, EVENT_MOUSEDOWN, EVENT_DOUBLECLICK, EVENT_TRIPLECLICK})
        Listen(id, MainWindow);

    wizard = std::make_shared<ProjectWizard>([this](const Project& project) {
        AddProject(project);
        OpenProject(project.path);
    });
    wizard->BuildUI(rootPanel);
    defaultProjectsPath = wizard->locationField->GetText();
    syncPage = std::make_shared<SyncPanel>([this] { RebuildProjectTiles(); });
    syncPage->BuildUI(rootPanel);

    LoadProjectList();
}

void ProjectsPanel::LoadProjectList() {
    const Json& list = Member(ClientSettings, "projects");
    if (!list.is_array()) return;
    for (const Json& entry : list) {
        Project project{JsonToWString(Member(entry, "title")), JsonToWString(Member(entry, "path"))};
        if (project.path.empty()) continue;
        if (FileType(project.path, false) == FILE_FILE) project.path = ExtractDir(project.path);
        projects.push_back({project});
    }
}

void ProjectsPanel::SaveProjectList() const {
    Json& list = ClientSettings["projects"] = Json::array();
    for (const Project& project : projects)
        list.push_back({{"path", WStringToJson(project.path)}, {"title", WStringToJson(project.title)}});
    SaveClientSettings();
}

void ProjectsPanel::AddProject(const Project& project) {
    std::erase_if(projects, [&](const Project& listed) { return listed.path == project.path; });
    projects.insert(projects.begin(), {project});
    RebuildProjectTiles();
    SaveProjectList();
}

void ProjectsPanel::ImportProject() {
    const WString folder = RequestDir("Import Project", defaultProjectsPath + "/");
    if (folder.empty()) return;
    defaultProjectsPath = ExtractDir(folder);
    AddProject({StripAll(folder), folder});
}

void ProjectsPanel::RemoveProject(size_t index) {
    const Project project = projects[index];
    if (!Confirm("Are you sure you want to remove the project \"" + project.title + "\"?", "Remove Project")) return;

    // Timers run while the question is open, and may have rebuilt the list.
    if (index >= projects.size() || projects[index].path != project.path) return;
    projects.erase(projects.begin() + ptrdiff_t(index));
    RebuildProjectTiles();
    SaveProjectList();
}

void ProjectsPanel::OpenProject(const WString& folder) {
    const auto message = CreateBuffer(folder.c_str(), (folder.size() + 1) * sizeof(char16_t));
    if (!FindWindowByText(EDITOR_TITLE, EDITOR_PROGRAM, OPEN_FOLDER_MESSAGE, message))
        RunFile(EDITOR_PROGRAM, std::vector<String>{"+openfolder", folder});
}

void ProjectsPanel::OpenTile(const Project& project) {
    switch (FileType(project.path, false)) {
    case FILE_FOLDER: OpenProject(project.path); break;
    case FILE_FILE: OpenInApplication(project.path); break;
    default: ShowError("Project \"" + project.path + "\" is missing."); RebuildProjectTiles();
    }
}

void ProjectsPanel::RebuildProjectTiles() {
    while (!tileContainer->GetKids().empty()) std::shared_ptr(tileContainer->GetKids().back())->SetParent(nullptr);
    std::erase_if(projects, [](const Project& project) { return FileType(project.path, false) == FILE_NONE; });
    emptyLabel->SetHidden(!projects.empty());

    const int pitch = AtScaleOf(*tileContainer, TILE_HEIGHT + TILE_GAP);
    for (size_t index = 0; index < projects.size(); ++index) BuildTile(projects[index], int(index) * pitch);
    UpdateTileScroll();
    tileContainer->Redraw();
}

void ProjectsPanel::BuildTile(ProjectRecord& record, int y) {
    const auto px = [&](int pixels) { return AtScaleOf(*tileContainer, pixels); };
    const int width = tileContainer->ClientSize().x, height = px(TILE_HEIGHT);
    const auto tile = record.tileButton = CreateButton("", 0, y, width, height, tileContainer, BUTTON_TOOLBAR);
    tile->SetLayout(1, 1, 1, 0);
    Listen(EVENT_WIDGETACTION, tile);
    Listen(EVENT_MOUSEWHEEL, tile);

    const auto addLine = [&](const WString& line, int top) {
        auto label = CreateLabel(line, px(66), px(top), width - px(174), px(30), tile, LABEL_ELLIPSIS);
        label->SetLayout(1, 1, 1, 0);
        label->SetInteractive(false);
        return label;
    };
    addLine(record.title, 14)->SetFontBold(true);
    addLine(record.path, 34)->SetColor(MUTED_TEXT_COLOR, COLOR_FOREGROUND);

    const auto picture = CreatePanel(px(6), px(6), px(52), px(52), tile);
    picture->SetColor(TRANSPARENT_COLOR);
    picture->SetInteractive(false);
    ShowProjectPicture(*picture, record.path);

    const auto addIcon = [&](const char* name, float scale, int fromRight) {
        const int side = px(TILE_ICON_SIZE);
        auto panel = CreateIconPanel(name, scale, width - px(fromRight), (height - side) / 2, side, side, tile);
        panel->SetLayout(0, 1, 1, 0);
        panel->SetCursor(CURSOR_HAND);
        Listen(EVENT_MOUSEDOWN, panel);
        Listen(EVENT_MOUSEWHEEL, panel);
        return panel;
    };
    const bool outdated = IsOutdated(record);
    record.removeIcon = addIcon("close", 0.35f, 40);
    record.folderIcon = addIcon("folder", 1, 72);
    record.statusIcon = addIcon(outdated ? "outdated" : "uptodate", 1, 104);
    record.statusIcon->SetInteractive(outdated);
    record.statusIcon->SetHidden(!InstallPage->IsInstalled());
}

void ProjectsPanel::UpdateTileScroll() {
    const auto& tiles = tileContainer->GetKids();
    const int bottom = tiles.empty() ? 0 : tiles.back()->GetPosition().y + tiles.back()->GetSize().y;
    const iVec2 view = scrollArea->GetSize();
    const bool scrolls = bottom > view.y;

    scrollSlider->SetHidden(!scrolls);
    if (scrolls) scrollSlider->SetRange(view.y / SCROLL_STEP, (bottom + SCROLL_STEP - 1) / SCROLL_STEP);
    scrollSlider->SetValue(scrolls ? scrollSlider->GetValue() : 0);

    const int offset = SCROLL_STEP * int(scrollSlider->GetValue());
    const int gutter = scrolls ? scrollSlider->GetSize().x + AtScaleOf(*scrollArea, TILE_GAP) : 0;
    tileContainer->SetShape(0, -offset, view.x - gutter, view.y + offset);
}

void ProjectsPanel::HandleTileEvent(const Event& event) {
    for (size_t index = 0; index < projects.size(); ++index) {
        const ProjectRecord& record = projects[index];
        if (event.source == record.tileButton) return secondPress ? void() : OpenTile(record);
        if (event.source == record.removeIcon) return RemoveProject(index);
        if (event.source == record.statusIcon) return syncPage->Open(record);
        if (event.source == record.folderIcon) RevealInFolder(record.path);
    }
}

bool ProjectsPanel::ProcessEvent(const Event& event) {
    if (event.source == MainWindow && event.id != EVENT_WINDOWSIZE) {
        secondPress = event.id != EVENT_MOUSEDOWN;
        return true;
    }
    if (event.source == MainWindow || event.source == scrollSlider) {
        UpdateTileScroll();
        return true;
    }

    if (event.id == EVENT_MOUSEWHEEL) {
        if (!scrollSlider->GetHidden()) scrollSlider->Scroll(event.data);
    } else if (event.source == createButton) {
        if (InstallPage->RequireInstallation()) wizard->Open();
    } else if (event.source == importButton) {
        if (InstallPage->RequireInstallation()) ImportProject();
    } else {
        HandleTileEvent(event);
    }
    return false;
}

} // namespace BrelkEngine::Hub
