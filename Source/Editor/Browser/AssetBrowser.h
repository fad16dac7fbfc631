#pragma once

#include "Editor/Browser/AssetNodeInfo.h"
#include "Editor/Browser/FilePath.h"
#include "Editor/Thumbnails/ThumbnailReceiver.h"

#include <set>

namespace BrelkEngine {

class Button;
class Label;
class ScrollPanel;
class Slider;
class SplitterPanel;
class TextField;
class TreeView;

namespace Editor {

class ModelEditor;
class Program;

/// The project's folders as a tree, in which packages open like folders, beside the files of one folder or of a search
/// as a grid of thumbnails. It is not a kid of any widget: its splitter is.
class AssetBrowser : public ThumbnailReceiver {
public:
    /// `program` must outlive the browser.
    explicit AssetBrowser(Program& program) : program(program) {}

    using Widget::Initialize;

    /// Builds the widgets in `parent`, with the contents hidden. Called once.
    bool Initialize(int x, int y, int width, int height, std::shared_ptr<Widget> parent);

    /// Replaces the tree with that of an absolute project folder. It follows the events of a FileSystemWatcher.
    void SetRootFolder(const WString& path);

    /// Empties the tree, the file view and the history.
    void Clear();

    /// While the contents are hidden, a button that opens a folder takes their place.
    void HideContents();
    void ShowContents();

    /// Gives the tree its default size at the interface's present scale.
    void ResetPaneSizes();

    /// Gives the thumbnails their default size too.
    void ResetLayout();

    /// Fills the parent, and gives tiles and thumbnail requests to the files that are in view.
    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;
    bool ReceiveThumbnail(std::shared_ptr<Pixmap> image, const WString& path, int size) override;

    /// Shows the files of a folder, given as FindNode() takes it. False when it is shown already or has no node.
    bool SelectFolder(const WString& path);
    bool GoBack() { return MoveInHistory(-1); }
    bool GoForward() { return MoveInHistory(1); }

    /// Shows a file's folder and selects the file.
    bool RevealFile(const WString& path);

    /// Shows every file of the project whose name fits a pattern with "*", in any letter case. Gives their number.
    int Search(const WString& pattern);

    /// Appends the matches below a folder and gives their number. The packages that it meets stay mounted.
    int FindFiles(const WString& folder, const WString& pattern, std::vector<FilePath>& found);

    /// Adds the paths of all files below a folder, and of those in its packages, to a set.
    void CollectFiles(const WString& folder, const std::shared_ptr<Package>& package, std::set<WString>& paths) const;

    /// Opens a file in the asset editor that shows it already, a hidden one or a new one. Null when it is no asset.
    std::shared_ptr<ModelEditor> OpenAssetEditor(const WString& path, std::shared_ptr<Package> package);

    /// The node lists its kids when it is first expanded.
    std::shared_ptr<TreeViewNode> AddFolderNode(const std::shared_ptr<Widget>& parent, const WString& path,
                                                std::shared_ptr<Package> package, AssetNodeKind kind);

    /// The node of an absolute path, or of one relative to the project folder; null when there is none. A name that
    /// matches exactly is preferred to one in another letter case. Lists the nodes on the way.
    std::shared_ptr<TreeViewNode> FindNode(const WString& path);

    /// A node's folder inside its package; empty for the package's own node.
    static WString GetPackagePath(const std::shared_ptr<Widget>& node);

    /// The folder that was selected last; a search leaves it as it is.
    const WString& GetCurrentPath() const { return currentPath; }

    /// The files of the view, in their order.
    std::vector<FilePath> GetFiles() const;

    std::shared_ptr<SplitterPanel> splitter;
    std::shared_ptr<TreeView> treeView;
    std::shared_ptr<ScrollPanel> fileView;
    std::shared_ptr<TextField> searchField;

    /// From 0 to 15. Its EVENT_WIDGETACTION applies and stores the size given as data.
    std::shared_ptr<Slider> thumbnailSlider;

private:
    struct FileItem {
        FilePath file;

        /// These are set only while the item is in view. An image of another size stays until the new one arrives.
        std::shared_ptr<Pixmap> pixmap = nullptr;
        std::shared_ptr<Object> request = nullptr;
        int thumbnailSize = 0;
    };

    struct Grid;

    /// Shows whichever item falls on its place in the view. The panel carries that item's FilePath.
    struct Tile {
        std::shared_ptr<Panel> panel, image;
        std::shared_ptr<Label> label;
    };

    void CreateFolderPane();
    void CreateFilePane();
    int Pixels(float length) const;
    void ProcessAction(const Event& event);
    bool ProcessTileEvent(const Event& event, const std::shared_ptr<Widget>& tile);
    void ProcessWindowEvent(const Event& event);
    void SetThumbnailSize(int step);
    void SubmitSearch(const WString& text);
    void PinSearch();
    bool MoveInHistory(int step);
    void ShowPreview();
    void HidePreview();
    void EndHover();
    void OpenFile(const FilePath& file);

    void ProcessTreeEvent(const Event& event);
    std::shared_ptr<TreeViewNode> GetRootNode() const;
    bool IsPackageFile(const WString& path) const;
    bool HasSubfolders(const std::shared_ptr<TreeViewNode>& node) const;
    void ListKids(const std::shared_ptr<TreeViewNode>& node);
    void AddDiskNode(const std::shared_ptr<TreeViewNode>& parent, const WString& path);
    void UpdateIcon(const std::shared_ptr<TreeViewNode>& node);
    std::shared_ptr<TreeViewNode> FindExactNode(const WString& path);
    void HandleAdded(const WString& path);
    void HandleRemoved(const WString& path);
    void HandleRenamed(const WString& oldPath, const WString& newPath);
    void HandleChanged(const WString& path);

    void ShowFolder(const std::shared_ptr<TreeViewNode>& node);
    std::vector<FilePath> ListShownFiles();
    void SetFiles(std::vector<FilePath> paths);
    void ReplaceFiles(std::vector<FilePath> paths);
    void ScheduleRefresh(const WString& changedPath);
    void ArrangeSearchRow();
    void ArrangeTiles();
    Grid MeasureGrid() const;
    Tile CreateTile();
    void ShowItem(int index, const Tile& tile, const Grid& grid);
    void SelectTile(const std::shared_ptr<Widget>& panel);
    void SelectFile(int index);

    std::shared_ptr<TreeViewNode> FindDropTarget(const iVec2& point) const;
    bool CopyDroppedPath(const WString& path);
    void TrackDrag(const iVec2& point);
    void DropDraggedFile(const iVec2& point);
    void EndDrag();
    void MoveFolderNode(const std::shared_ptr<TreeViewNode>& node, const std::shared_ptr<TreeViewNode>& target);

    Program& program;
    std::shared_ptr<Button> placeholder, pinButton, backButton, forwardButton;
    std::set<std::shared_ptr<Package>> openedPackages;

    WString currentPath;

    /// Not empty while the view shows a search.
    WString searchPattern;
    std::vector<WString> history;
    int historyIndex = -1;

    /// Gathers a burst of changes on disk into one new listing.
    std::shared_ptr<Timer> refreshTimer;

    std::vector<FileItem> files;
    std::vector<Tile> tiles;

    /// Tile 0 shows the first of these items, and so on; the last is excluded.
    int firstVisibleItem = 0, lastVisibleItem = 0;
    float thumbnailScale = 1;

    std::shared_ptr<FilePath> selectedFile, draggedFile;
    std::shared_ptr<Timer> hoverTimer;
    std::shared_ptr<Widget> hoverTile;
};

} // namespace Editor
} // namespace BrelkEngine
