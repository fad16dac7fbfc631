#include "Hub/Projects/SyncPanel.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/FileSystemWatcher.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Shell.h"
#include "Hub/ClientSettings.h"
#include "Hub/FileIcon.h"
#include "Hub/Projects/ProjectSync.h"
#include "Hub/Style.h"

#include <algorithm>

namespace BrelkEngine::Hub {

namespace {

constexpr float FILE_ICON_SIZE = 16;
constexpr iVec2 BUTTON_SIZE(90, 30);
constexpr Vec4 MISSING_TEXT_COLOR(1, 0.1f, 0.1f, 1);
constexpr Vec4 MISSING_SELECTION_COLOR(0.57f, 0.05f, 0.05f, 1);

/// Relative to the template's folder, with the template's own names.
WString GetTemplatePath(const Widget& node) {
    return Cast<StringObject>(node.GetAttachedObject())->text;
}

} // namespace

void SyncPanel::BuildUI(const std::shared_ptr<Widget>& parent) {
    syncPanel = CreatePage(parent);
    syncPanel->Hide();
    const int width = syncPanel->GetSize().x - PAGE_MARGIN, height = syncPanel->GetSize().y;

    CreatePageTitle("Sync Project", syncPanel);
    titleLabel = CreateLabel("", 0, 70, width, 30, syncPanel, LABEL_ELLIPSIS);
    titleLabel->SetLayout(1, 1, 1, 0);
    titleLabel->SetFontBold(true);

    fileTree = CreateTreeView(0, 100, width, height - 150, syncPanel);
    fileTree->SetLayout(1, 1, 1, 1);
    Listen(EVENT_WIDGETACTION, fileTree);
    Listen(EVENT_WIDGETSELECT, fileTree);

    const auto addButton = [&](const char* caption, int x, ButtonStyle kind) {
        auto button = CreateButton(caption, x, height - 40, BUTTON_SIZE.x, BUTTON_SIZE.y, syncPanel, kind);
        button->SetLayout(x == 0, x != 0, 0, 1);
        Listen(EVENT_WIDGETACTION, button);
        return button;
    };
    diffButton = addButton("Diff", 0, BUTTON_DEFAULT);
    okButton = addButton("OK", width - BUTTON_SIZE.x, BUTTON_OK);
    cancelButton = addButton("Cancel", width - 2 * BUTTON_SIZE.x - 4, BUTTON_CANCEL);
}

void SyncPanel::Open(const Project& outdated) {
    const auto names = ReadProjectTemplates(outdated.path);
    if (!names) return;
    project = outdated;
    templates = *names;
    projectWatcher = CreateFileSystemWatcher(project.path);
    if (projectWatcher) Listen(EVENT_NONE, projectWatcher);

    titleLabel->SetText(project.title);
    fileTree->SelectNode(nullptr);
    fileTree->GetRoot()->ClearNodes();
    for (const WString& name : templates) {
        const WString folder = GetTemplateFolder(name);
        for (const WString& file : FindOutdatedFiles(project, folder)) AddFile(folder, file);
    }
    UpdateDiffButton();
    syncPanel->Show();
}

void SyncPanel::AddFile(const WString& templateFolder, const WString& file) {
    std::shared_ptr<TreeViewNode> node = fileTree->GetRoot();
    WString path;
    for (const WString& name : SplitPath(file)) {
        path = JoinPath(path, name);
        node = AddEntry(*node, templateFolder, path);
    }
    if (!fileTree->GetSelectedNode()) fileTree->SelectNode(node);
}

std::shared_ptr<TreeViewNode> SyncPanel::AddEntry(Widget& folder, const WString& templateFolder, const WString& path) {
    const WString name = ProjectSideName(StripDir(path), project);
    for (const auto& kid : folder.GetKids())
        if (kid->GetText() == name) return Cast<TreeViewNode>(kid);

    const auto node = folder.AddNode(name);
    node->SetAttachedObject(std::make_shared<StringObject>(path));
    node->Expand();
    const int iconSize = Round(FILE_ICON_SIZE * fileTree->GetInterface()->GetScale());
    node->SetPixmap(GetFileIcon(JoinPath(templateFolder, path), iconSize));

    if (FileType(GetProjectPath(*node), false) == FILE_NONE) {
        node->SetColor(MISSING_TEXT_COLOR, COLOR_FOREGROUND);
        node->SetColor(MISSING_SELECTION_COLOR, COLOR_SELECTION);
        node->SetColor(Vec4(1, 1, 1, 1), COLOR_SELECTED_TEXT);
    }
    return node;
}

WString SyncPanel::GetProjectPath(const Widget& node) const {
    return AbsolutePath(JoinPath(project.path, ProjectSideName(GetTemplatePath(node), project)));
}

std::shared_ptr<Widget> SyncPanel::FindFileNode(const Widget& folder, const WString& projectPath) const {
    for (const auto& kid : folder.GetKids()) {
        if (kid->GetKids().empty() && GetProjectPath(*kid) == projectPath) return kid;
        if (auto found = FindFileNode(*kid, projectPath)) return found;
    }
    return nullptr;
}

void SyncPanel::UpdateDiffButton() {
    const auto node = fileTree->GetSelectedNode();
    const WString file = node ? GetProjectPath(*node) : WString();
    SetButtonEnabled(*diffButton,
                     node && FileType(file, false) == FILE_FILE && IsTextExtension(ExtractExt(file).Lower()));
}

void SyncPanel::RunDiff() {
    const auto node = fileTree->GetSelectedNode();
    if (!node) return;
    const WString pattern = GetTextSetting("diffCommand");
    for (const WString& name : templates) {
        const WString original = JoinPath(GetTemplateFolder(name), GetTemplatePath(*node));
        if (FileType(original, false) != FILE_FILE) continue;
        Command(FormatDiffCommand(pattern.empty() ? DEFAULT_DIFF_COMMAND : pattern, original, GetProjectPath(*node)));
        return;
    }
    ShowError("Could not locate template file.");
}

void SyncPanel::ActivateNode(const std::shared_ptr<TreeViewNode>& node) {
    if (!node) return;
    if (node->GetKids().empty())
        OpenInApplication(GetProjectPath(*node));
    else
        node->Toggle();
}

void SyncPanel::DropSavedFile(const WString& projectPath) {
    const auto& root = fileTree->GetRoot();
    auto node = FindFileNode(*root, AbsolutePath(projectPath));
    if (!node) return;

    while (node->GetParent() != root && node->GetParent()->GetKids().size() == 1) node = node->GetParent();
    if (node->Contains(fileTree->GetSelectedNode())) fileTree->SelectNode(nullptr);
    node->SetParent(nullptr);
    UpdateDiffButton();

    if (!root->GetKids().empty()) return;
    Close();
    onChanged();
}

void SyncPanel::Apply() {
    Close();
    bool complete = true;
    for (const WString& name : ReadProjectTemplates(project.path).value_or(std::vector<WString>()))
        if (!UpdateProjectFiles(project, GetTemplateFolder(name))) complete = false;
    onChanged();
    if (!complete) ShowError("Failed to update project.");
}

void SyncPanel::Close() {
    projectWatcher = nullptr;
    syncPanel->Hide();
}

bool SyncPanel::ProcessEvent(const Event& event) {
    if (event.source == projectWatcher) {
        if (event.id == EVENT_FILECREATE || event.id == EVENT_FILECHANGE) DropSavedFile(event.text);
    } else if (event.id == EVENT_WIDGETSELECT) {
        UpdateDiffButton();
    } else if (event.source == fileTree) {
        ActivateNode(Cast<TreeViewNode>(event.extra));
    } else if (event.source == diffButton) {
        RunDiff();
    } else if (event.source == okButton) {
        Apply();
    } else if (event.source == cancelButton) {
        Close();
    }
    return false;
}

} // namespace BrelkEngine::Hub
