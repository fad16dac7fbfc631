#include "Editor/Browser/AssetBrowser.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Browser/FileOperations.h"
#include "Editor/Program.h"
#include "Editor/Project.h"

namespace BrelkEngine::Editor {
namespace {

// Pixels before scaling.
constexpr int THUMBNAIL_SIZE = 128, TILE_SPACING = 12, LABEL_HEIGHT = 20, TILE_PADDING = 2, SELECTION_MARGIN = 4;

constexpr int REFRESH_MILLISECONDS = 100;

} // namespace

/// Where the tiles lie in the file view's content, in pixels.
struct AssetBrowser::Grid {
    int RowHeight() const { return tileSize + labelHeight + spacing; }
    int Height(size_t count) const { return spacing + RowHeight() * int((count + columns - 1) / columns); }

    /// Of an item's thumbnail, centred in its column.
    iVec2 Corner(int item) const {
        const int columnWidth = width / columns;
        return {columnWidth * (item % columns) + (columnWidth - tileSize) / 2, spacing + item / columns * RowHeight()};
    }

    int width, tileSize, spacing, labelHeight;
    int columns = std::max(1, width / (tileSize + spacing));
};

AssetBrowser::Grid AssetBrowser::MeasureGrid() const {
    return {fileView->GetContent()->ClientSize().x, Pixels(THUMBNAIL_SIZE * thumbnailScale), Pixels(TILE_SPACING),
            Pixels(LABEL_HEIGHT)};
}

bool AssetBrowser::SelectFolder(const WString& path) {
    const auto node = FindNode(path);
    if (!node || (GetNodeInfo(node)->path == currentPath && searchPattern.empty())) return false;
    ShowFolder(node);
    history.resize(++historyIndex);
    history.push_back(currentPath);
    return true;
}

void AssetBrowser::ShowFolder(const std::shared_ptr<TreeViewNode>& node) {
    currentPath = GetNodeInfo(node)->path;
    searchPattern.clear();
    if (program.project) program.project->document["currentPath"] = WStringToJson(currentPath);
    treeView->SelectNode(node);
    for (auto above = node->GetParent(); above; above = above->GetParent()) UpdateIcon(Cast<TreeViewNode>(above));
    SetFiles(ListShownFiles());
}

int AssetBrowser::Search(const WString& pattern) {
    const auto root = GetRootNode();
    if (!root || pattern.empty()) return 0;
    const uint32_t start = Millisecs();
    searchPattern = pattern;
    auto found = ListShownFiles();
    Print(String(found.size()) + " files found in " + FormatTime(Millisecs() - start));
    treeView->SelectNode(root);
    SetFiles(std::move(found));
    return int(files.size());
}

int AssetBrowser::FindFiles(const WString& folder, const WString& pattern, std::vector<FilePath>& found) {
    const WString wanted = pattern.Lower();
    const size_t before = found.size();
    WalkFiles(folder, nullptr, true, [&](const WString& path) {
        if (StripDir(path).Lower().Match(wanted)) found.emplace_back(path);
        if (!IsPackageFile(path)) return;
        if (auto package = LoadPackage(path, LOAD_QUIET)) openedPackages.insert(std::move(package));
    });
    return int(found.size() - before);
}

void AssetBrowser::CollectFiles(const WString& folder, const std::shared_ptr<Package>& package,
                                std::set<WString>& paths) const {
    WalkFiles(folder, package, false, [&](const WString& path) {
        paths.insert(package ? JoinPath(package->GetPath(), path) : path);
        const auto inner = !package && IsPackageFile(path) ? LoadPackage(path, LOAD_QUIET) : nullptr;
        if (inner) CollectFiles({}, inner, paths);
    });
}

std::vector<FilePath> AssetBrowser::ListShownFiles() {
    std::vector<FilePath> found;
    const auto node = searchPattern.empty() ? FindNode(currentPath) : GetRootNode();
    const auto info = GetNodeInfo(node);
    if (!info) return found;

    if (!searchPattern.empty()) {
        FindFiles(info->path, searchPattern, found);
    } else {
        const auto& package = info->package;
        const WString folder = package ? GetPackagePath(node) : info->path;
        for (const WString& name : package ? package->LoadDir(folder) : LoadDir(folder, false)) {
            const WString path = JoinPath(folder, name);
            if ((package ? package->FileType(path) : FileType(path, false)) == FILE_FILE)
                found.emplace_back(path, package);
        }
    }
    std::erase_if(found, [&](const FilePath& file) {
        return IsTemporarySaveFile(file.path) || program.excludedExtensions.contains(ExtractExt(file.path).Lower());
    });
    return found;
}

std::vector<FilePath> AssetBrowser::GetFiles() const {
    std::vector<FilePath> paths;
    for (const FileItem& item : files) paths.push_back(item.file);
    return paths;
}

void AssetBrowser::SetFiles(std::vector<FilePath> paths) {
    HidePreview();
    files.clear();
    fileView->EnsureVisible(0, 0);
    ReplaceFiles(std::move(paths));
}

void AssetBrowser::ReplaceFiles(std::vector<FilePath> paths) {
    const auto previous = std::exchange(files, {}); // keeps the requests that the new items will join
    refreshTimer.reset();
    for (FilePath& path : paths) files.push_back({std::move(path)});
    firstVisibleItem = lastVisibleItem = 0;
    ArrangeTiles();
}

void AssetBrowser::ScheduleRefresh(const WString& changedPath) {
    if (refreshTimer || (searchPattern.empty() && ExtractDir(changedPath) != currentPath)) return;
    refreshTimer = CreateTimer(REFRESH_MILLISECONDS);
}

bool AssetBrowser::RevealFile(const WString& path) {
    SelectFolder(ExtractDir(path));
    const auto item = std::ranges::find_if(files, [&](const FileItem& shown) { return shown.file.path == path; });
    if (item == files.end()) return false;
    SelectFile(int(item - files.begin()));
    return true;
}

void AssetBrowser::SelectTile(const std::shared_ptr<Widget>& panel) {
    const auto tile = std::ranges::find_if(tiles, [&](const Tile& candidate) { return candidate.panel == panel; });
    const int index = firstVisibleItem + int(tile - tiles.begin());
    selectedFile.reset();
    if (index < lastVisibleItem) SelectFile(index);
}

void AssetBrowser::SelectFile(int index) {
    selectedFile = std::make_shared<FilePath>(files[index].file);
    const Grid grid = MeasureGrid();
    const int margin = Pixels(TILE_PADDING + SELECTION_MARGIN);
    fileView->EnsureVisible(grid.Corner(index).y - margin, grid.tileSize + grid.labelHeight + 2 * margin);
    ArrangeTiles();
}

void AssetBrowser::ArrangeTiles() {
    // The scrollbar that the height calls for takes some of the width, which may call for more rows.
    for (int pass = 0; pass < 2; ++pass)
        fileView->SetContentSize(fileView->GetSize().x, MeasureGrid().Height(files.size()));

    const Grid grid = MeasureGrid();
    const int count = int(files.size()), top = -fileView->GetContent()->GetPosition().y;
    const int first = std::min(count, top / grid.RowHeight() * grid.columns);
    const int last = std::min(count, ((top + fileView->ClientSize().y) / grid.RowHeight() + 1) * grid.columns);
    for (int i = firstVisibleItem; i < lastVisibleItem; ++i)
        if (i < first || i >= last) files[i] = {files[i].file};
    firstVisibleItem = first;
    lastVisibleItem = std::max(first, last);

    while (std::ssize(tiles) < last - first) tiles.push_back(CreateTile());
    for (int i = first; const Tile& tile : tiles) {
        if (i < last) ShowItem(i, tile, grid);
        if (i >= last) tile.panel->SetAttachedObject(nullptr);
        tile.panel->SetHidden(i++ >= last);
    }
}

AssetBrowser::Tile AssetBrowser::CreateTile() {
    Tile tile;
    tile.panel = CreatePanel(0, 0, 0, 0, fileView->GetContent());
    tile.image = CreatePanel(0, 0, 0, 0, tile.panel);
    tile.image->AdaptColors(ClearBackground);
    tile.image->SetInteractive(false);
    tile.label = CreateLabel("", 0, 0, 0, 0, tile.panel, LABEL_CENTER | LABEL_MIDDLE | LABEL_ELLIPSIS);
    tile.label->SetInteractive(false);
    return tile;
}

void AssetBrowser::ShowItem(int index, const Tile& tile, const Grid& grid) {
    FileItem& item = files[index];
    if (std::exchange(item.thumbnailSize, grid.tileSize) != grid.tileSize) {
        const auto result = program.RequestThumbnail(item.file.path, grid.tileSize, item.file.package, Self());
        const auto known = Cast<Pixmap>(result);
        item.request = known ? nullptr : result;
        if (known) item.pixmap = known;
    }

    const int pad = Pixels(TILE_PADDING);
    tile.panel->SetAttachedObject(std::make_shared<FilePath>(item.file));
    tile.panel->SetShape(grid.Corner(index) - pad, iVec2(grid.tileSize, grid.tileSize + grid.labelHeight) + 2 * pad);
    const bool selected = selectedFile && *selectedFile == item.file;
    tile.panel->AdaptColors(
        [selected](ColorScheme& colors) { colors[COLOR_BACKGROUND] = selected ? colors[COLOR_SELECTION] : Vec4(0); });
    tile.label->AdaptColors([selected](ColorScheme& colors) {
        if (selected) colors[COLOR_FOREGROUND] = colors[COLOR_SELECTED_TEXT];
    });
    tile.image->SetShape(pad, pad, grid.tileSize, grid.tileSize);
    tile.image->SetPixmap(item.pixmap, PIXMAP_CONTAIN, TEXTUREFILTER_NEAREST);
    tile.label->SetShape(pad, pad + grid.tileSize, grid.tileSize, grid.labelHeight);
    tile.label->SetText(StripDir(item.file.path));
}

bool AssetBrowser::ReceiveThumbnail(std::shared_ptr<Pixmap> image, const WString& path, int size) {
    for (int i = firstVisibleItem; i < lastVisibleItem; ++i) {
        FileItem& item = files[i];
        if (!item.request || item.thumbnailSize != size || item.file.path != path) continue;
        item.request.reset();
        item.pixmap = std::move(image);
        ShowItem(i, tiles[i - firstVisibleItem], MeasureGrid());
        return true;
    }
    return false;
}

} // namespace BrelkEngine::Editor
