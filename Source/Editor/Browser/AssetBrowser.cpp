#include "Editor/Browser/AssetBrowser.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Editor/AssetEditor/ModelEditor.h"
#include "Editor/Browser/PopupPreview.h"
#include "Editor/Commands.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

// Pixels before scaling.
constexpr int MIN_PANE_SIZE = 200, FOLDER_PANE_WIDTH = 300, SIDE_BY_SIDE_WIDTH = 600;
constexpr int GAP = 4, ROW_HEIGHT = 20, SLIDER_WIDTH = 90, NARROWEST_ROW_WITH_SLIDER = 260, HISTORY_BUTTON_SIZE = 26;
constexpr iVec2 PLACEHOLDER_SIZE(200, 28);
constexpr int PLACEHOLDER_TOP = 64;

constexpr int LARGEST_SIZE_STEP = 15;

/// The step at which thumbnails have their base size.
constexpr int NATURAL_SIZE_STEP = 5;
constexpr float SCALE_PER_STEP = 0.1f;
constexpr int HOVER_MILLISECONDS = 500;
constexpr const char* SETTINGS_GROUP = "assetBrowser";
constexpr const char* OPEN_FOLDER_COMMAND = "Open Folder...";

/// Only folders on disk are moved, and only into such folders.
bool NodeDropFilter(std::shared_ptr<Widget> dragged, std::shared_ptr<Widget> target, int, bool accepted) {
    return accepted && IsDiskFolder(dragged) && IsDiskFolder(target);
}

WString ToPattern(const WString& text) {
    WString pattern = text + "*";
    while (pattern.Contains("**")) pattern = pattern.Replace("**", "*");
    return pattern;
}

} // namespace

bool AssetBrowser::Initialize(int x, int y, int width, int height, std::shared_ptr<Widget> parent) {
    splitter = CreateSplitterPanel(x, y, width, height, parent, SPLITTER_HORIZONTAL);
    splitter->SetLayout(1, 1, 1, 1);
    splitter->SetMinimumSize(MIN_PANE_SIZE);
    splitter->SetFixFirstPane(true);
    ResetPaneSizes();
    CreateFolderPane();
    CreateFilePane();
    placeholder = CreateButton(OPEN_FOLDER_COMMAND, 0, 0, PLACEHOLDER_SIZE.x, PLACEHOLDER_SIZE.y, parent);

    Listen(EVENT_NONE, nullptr);
    const Json& stored = Member(Member(program.settings, SETTINGS_GROUP), "thumbnailSize");
    if (stored.is_number()) SetThumbnailSize(ValueOr(stored, 0));
    HideContents();
    UpdateLayout();
    return true;
}

void AssetBrowser::ResetPaneSizes() {
    splitter->SetOrientationWidth(Pixels(SIDE_BY_SIDE_WIDTH));
    splitter->SetOffsets(Pixels(FOLDER_PANE_WIDTH), Pixels(MIN_PANE_SIZE));
}

void AssetBrowser::ResetLayout() {
    ResetPaneSizes();
    EmitEvent(EVENT_WIDGETACTION, thumbnailSlider, NATURAL_SIZE_STEP);
}

void AssetBrowser::CreateFolderPane() {
    const auto& pane = splitter->GetPane(0);
    const iVec2 area = pane->ClientSize();

    searchField = CreateTextField(ROW_HEIGHT + GAP, GAP, area.x / 2, ROW_HEIGHT, pane, TEXTFIELD_ENTERKEYACTIONEVENT);
    searchField->SetLayout(1, 1, 1, 0);
    searchField->SetCornerRadius(16);
    searchField->SetIcon(program.GetIcon("icons8-search"), PIXMAP_CENTER, 0.9f);
    searchField->SetFontScale(Program::captionFontScale);
    MuteText(*searchField);

    pinButton = CreateButton("", 0, GAP, ROW_HEIGHT, ROW_HEIGHT, pane);
    pinButton->SetCornerRadius(3);
    MuteText(*pinButton);
    pinButton->SetIcon(program.GetIcon("icons8-plus-math"), PIXMAP_CENTER, 0.75f);

    thumbnailSlider = CreateSlider(area.x - SLIDER_WIDTH, GAP, SLIDER_WIDTH, ROW_HEIGHT, pane);
    thumbnailSlider->SetLayout(0, 1, 1, 0);
    thumbnailSlider->SetRange(0, LARGEST_SIZE_STEP);
    thumbnailSlider->SetValue(NATURAL_SIZE_STEP);
    thumbnailSlider->SetFontScale(0.75f);

    const int top = ROW_HEIGHT + 2 * GAP;
    treeView = CreateTreeView(0, top, area.x, area.y - top, pane, TREEVIEW_DRAGANDDROP | TREEVIEW_SORT);
    treeView->SetLayout(1, 1, 1, 1);
    treeView->SetDropCallback(NodeDropFilter);
}

void AssetBrowser::CreateFilePane() {
    const auto& pane = splitter->GetPane(1);
    fileView = CreateScrollPanel(0, 0, pane->ClientSize().x, pane->ClientSize().y, pane);
    fileView->SetLayout(1, 1, 1, 1);
    fileView->GetContent()->AdaptColors(SinkBackground);

    const auto createHistoryButton = [&](int x, const char* iconName) {
        const auto button = CreateButton("", x, GAP, HISTORY_BUTTON_SIZE, HISTORY_BUTTON_SIZE, pane);
        button->SetIcon(program.GetIcon(iconName));
        button->Hide();
        return button;
    };
    backButton = createHistoryButton(0, "icons8-back");
    forwardButton = createHistoryButton(HISTORY_BUTTON_SIZE, "icons8-forward");
}

int AssetBrowser::Pixels(float length) const {
    return Round(length * program.ui->GetScale());
}

void AssetBrowser::HideContents() {
    placeholder->Show();
    splitter->Hide();
}

void AssetBrowser::ShowContents() {
    splitter->Show();
    placeholder->Hide();
    UpdateLayout();
}

void AssetBrowser::UpdateLayout() {
    const auto container = splitter ? splitter->GetParent() : nullptr;
    if (!container) return;
    const iVec2 area = container->ClientSize(), button(Pixels(PLACEHOLDER_SIZE.x), Pixels(PLACEHOLDER_SIZE.y));
    splitter->SetShape(iVec2(), area);
    placeholder->SetShape(iVec2((area.x - button.x) / 2, Pixels(PLACEHOLDER_TOP)), button);
    ArrangeSearchRow();
    ArrangeTiles();
}

void AssetBrowser::ArrangeSearchRow() {
    const bool narrow = splitter->GetPane(0)->GetSize().x < Pixels(NARROWEST_ROW_WITH_SLIDER);
    thumbnailSlider->SetHidden(narrow);
    const iVec2 at = searchField->GetPosition();
    const int right = thumbnailSlider->GetPosition().x + (narrow ? thumbnailSlider->GetSize().x : -Pixels(GAP));
    searchField->SetShape(at.x, at.y, right - at.x, searchField->GetSize().y);
}

bool AssetBrowser::ProcessEvent(const Event& event) {
    switch (event.id) {
    case EVENT_FILECREATE: HandleAdded(event.text); return true;
    case EVENT_FILEDELETE: HandleRemoved(event.text); return true;
    case EVENT_FILERENAME: HandleRenamed(event.text.Mid(event.data), event.text.Left(event.data)); return true;
    case EVENT_FILECHANGE: HandleChanged(event.text); return true;
    case EVENT_FILEDROP: return event.source != program.window || CopyDroppedPath(event.text);
    case EVENT_WIDGETDROP:
        MoveFolderNode(Cast<TreeViewNode>(event.source), Cast<TreeViewNode>(event.extra));
        return true;
    }
    if (!event.source) return true;

    const auto widget = Cast<Widget>(event.source);
    if (widget && widget->GetParent() == fileView->GetContent()) return ProcessTileEvent(event, widget);
    if (event.source == program.window) {
        ProcessWindowEvent(event);
    } else if (event.source == treeView) {
        ProcessTreeEvent(event);
    } else if (event.source == hoverTimer) {
        ShowPreview();
    } else if (event.source == refreshTimer) {
        ReplaceFiles(ListShownFiles());
    } else if (event.id == EVENT_WIDGETACTION) {
        ProcessAction(event);
    } else if (event.id == EVENT_WINDOWSIZE && event.source == splitter) {
        UpdateLayout();
    }
    return true;
}

void AssetBrowser::ProcessWindowEvent(const Event& event) {
    switch (event.id) {
    case EVENT_WINDOWDEACTIVATE: return HidePreview();
    case EVENT_MOUSEMOVE: return TrackDrag(event.position);
    case EVENT_MOUSEUP: return DropDraggedFile(event.position);
    case EVENT_KEYDOWN:
        if (event.data == KEY_ESCAPE) EndDrag();
    }
}

void AssetBrowser::ProcessAction(const Event& event) {
    if (event.source == thumbnailSlider) SetThumbnailSize(event.data);
    if (event.source == searchField) SubmitSearch(event.text.Trim());
    if (event.source == pinButton) PinSearch();
    if (event.source == backButton) GoBack();
    if (event.source == forwardButton) GoForward();
    if (event.source == placeholder) program.ProcessMenuCommand(OPEN_FOLDER_COMMAND);
    if (event.source == fileView) {
        HidePreview();
        ArrangeTiles();
    }
}

bool AssetBrowser::ProcessTileEvent(const Event& event, const std::shared_ptr<Widget>& tile) {
    switch (event.id) {
    case EVENT_MOUSEENTER:
        HidePreview();
        hoverTimer = CreateTimer(HOVER_MILLISECONDS);
        hoverTile = tile;
        break;
    case EVENT_MOUSELEAVE: EndHover(); break;
    case EVENT_MOUSEDOWN:
        SelectTile(tile);
        draggedFile = selectedFile;
        break;
    case EVENT_DOUBLECLICK:
        SelectTile(tile);
        EndDrag();
        EndHover();
        if (selectedFile) OpenFile(FilePath(*selectedFile));
        return false;
    }
    return true;
}

void AssetBrowser::SetThumbnailSize(int step) {
    step = std::clamp(step, 0, LARGEST_SIZE_STEP);
    thumbnailSlider->SetValue(step);
    program.SettingsGroup(SETTINGS_GROUP)["thumbnailSize"] = step;
    thumbnailScale = 1 + (step - NATURAL_SIZE_STEP) * SCALE_PER_STEP;
    ArrangeTiles();
}

void AssetBrowser::SubmitSearch(const WString& text) {
    if (!text.empty())
        Search(ToPattern(text));
    else
        SelectFolder({});
}

void AssetBrowser::PinSearch() {
    const WString text = searchField->GetText().Trim();
    if (text.empty()) return searchField->Activate();
    const WString pattern = ToPattern(text);
    Search(pattern);
    auto node = Cast<TreeViewNode>(treeView->GetRoot()->FindChild(pattern, false));
    if (!node) node = AddFolderNode(treeView->GetRoot(), pattern, nullptr, ASSETNODE_SEARCH);
    treeView->SelectNode(node);
}

bool AssetBrowser::MoveInHistory(int step) {
    const int index = historyIndex + step;
    if (index < 0 || index >= std::ssize(history)) return false;
    historyIndex = index;
    const auto node = FindNode(history[index]);
    if (node) ShowFolder(node);
    return node != nullptr;
}

void AssetBrowser::ShowPreview() {
    const auto& window = program.window;
    if (ActiveWindow() != window || window->IsButtonHeld(MOUSE_LEFT) || window->IsButtonHeld(MOUSE_RIGHT)) return;
    const auto file = hoverTile ? Cast<FilePath>(hoverTile->GetAttachedObject()) : nullptr;
    const iVec3 pointer = program.ui->GetMousePosition();
    if (!file || program.ui->GetWidgetAtPoint(pointer.x, pointer.y) != hoverTile) return;

    const iVec2 at = hoverTile->GetPosition(true), extent = hoverTile->GetSize();
    hoverTimer.reset();
    if (!program.popupPreview) {
        const auto preview = std::make_shared<PopupPreview>(program.thumbnailManager);
        if (!preview->Build(window)) return;
        program.popupPreview = preview;
    }
    program.popupPreview->Show(*file, {at.x, at.y, extent.x, extent.y});
}

void AssetBrowser::HidePreview() {
    if (program.popupPreview) program.popupPreview->Hide();
}

void AssetBrowser::EndHover() {
    hoverTimer.reset();
    hoverTile.reset();
    HidePreview();
}

std::shared_ptr<ModelEditor> AssetBrowser::OpenAssetEditor(const WString& path, std::shared_ptr<Package> package) {
    auto& editors = program.assetEditors;
    for (const auto& editor : editors) {
        if (!editor->Shows(path, package)) continue;
        editor->window->Activate();
        return editor;
    }

    const auto hidden = std::ranges::find_if(editors, [](const auto& editor) { return editor->window->GetHidden(); });
    const auto editor = hidden != editors.end() ? *hidden : std::make_shared<ModelEditor>();
    if (hidden == editors.end()) {
        if (!editor->BuildWindow(program.window)) return nullptr;
        editors.push_back(editor);
    }
    return editor->OpenFile(path, package) ? editor : nullptr;
}

void AssetBrowser::OpenFile(const FilePath& file) {
    if (OpenAssetEditor(file.path, file.package)) return;
    OpenInShell(file.package ? file.package->GetPath() : file.path);
}

} // namespace BrelkEngine::Editor
