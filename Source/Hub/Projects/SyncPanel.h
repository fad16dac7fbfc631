#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Hub/Projects/Project.h"

namespace BrelkEngine {
class FileSystemWatcher;
}

namespace BrelkEngine::Hub {

/// Shows a project's outdated files as a tree, and compares or replaces them. A file that the user saves meanwhile
/// counts as dealt with.
class SyncPanel : public UIElement {
public:
    /// `onChanged` is called when the project may have become up to date.
    explicit SyncPanel(std::function<void()> onChanged) : onChanged(std::move(onChanged)) {}

    /// Covers `parent`, and starts hidden.
    void BuildUI(const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Does nothing for a project whose file cannot be read.
    void Open(const Project& outdated);

    /// Offers to compare the selected file if the project has it and it is a text file.
    void UpdateDiffButton();

    std::shared_ptr<Panel> syncPanel;
    std::shared_ptr<TreeView> fileTree;
    std::shared_ptr<Button> diffButton, okButton, cancelButton;

private:
    void AddFile(const WString& templateFolder, const WString& file);
    std::shared_ptr<TreeViewNode> AddEntry(Widget& folder, const WString& templateFolder, const WString& path);
    WString GetProjectPath(const Widget& node) const;
    std::shared_ptr<Widget> FindFileNode(const Widget& folder, const WString& projectPath) const;
    void ActivateNode(const std::shared_ptr<TreeViewNode>& node);
    void DropSavedFile(const WString& projectPath);
    void RunDiff();
    void Apply();
    void Close();

    std::function<void()> onChanged;
    Project project;
    std::vector<WString> templates;
    std::shared_ptr<FileSystemWatcher> projectWatcher;
    std::shared_ptr<Widget> titleLabel;
};

} // namespace BrelkEngine::Hub
