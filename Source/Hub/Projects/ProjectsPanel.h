#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Hub/Projects/Project.h"

namespace BrelkEngine {
class Slider;
}

namespace BrelkEngine::Hub {

class ProjectWizard;
class SyncPanel;

/// A listed project, and the widgets of its tile.
struct ProjectRecord : Project {
    std::shared_ptr<Widget> tileButton = nullptr, removeIcon = nullptr, statusIcon = nullptr, folderIcon = nullptr;
};

/// The user's projects as a scrolling list of tiles. The wizard and the sync page open over it.
class ProjectsPanel : public UIElement {
public:
    /// Loads the list from the settings, but makes no tiles yet.
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Drops projects whose folder is gone and compares the others with their templates. Status icons show only while
    /// the editor is installed, so call it after installing and after uninstalling.
    void RebuildProjectTiles();

    /// Puts a project at the top of the list, in place of any entry for the same folder.
    void AddProject(const Project& project);

    /// Hands the folder to a running editor, or starts one.
    static void OpenProject(const WString& folder);

    /// In display order.
    std::vector<ProjectRecord> projects;
    std::shared_ptr<ProjectWizard> wizard;
    std::shared_ptr<SyncPanel> syncPage;
    std::shared_ptr<Button> createButton, importButton;
    std::shared_ptr<Slider> scrollSlider;

private:
    void LoadProjectList();
    void SaveProjectList() const;
    void BuildTile(ProjectRecord& record, int y);
    void UpdateTileScroll();
    void HandleTileEvent(const Event& event);
    void OpenTile(const Project& project);
    void RemoveProject(size_t index);
    void ImportProject();

    std::shared_ptr<Widget> scrollArea, tileContainer, emptyLabel;

    /// The last press was the second half of a double click. It opens no tile: the first half has done so, or has
    /// closed the page that lay over the tile.
    bool secondPress = false;

    /// Where the picker for importing opens.
    WString defaultProjectsPath;
};

} // namespace BrelkEngine::Hub
