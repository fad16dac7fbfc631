#include "Editor/Browser/AssetBrowser.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Editor/FileTypes.h"
#include "Editor/Program.h"
#include "Editor/Thumbnails/ThumbnailManager.h"

namespace BrelkEngine::Editor {
namespace {

using Node = std::shared_ptr<TreeViewNode>;

Node FindKid(const Node& parent, const WString& name) {
    const auto& kids = parent->GetKids();
    const auto exact = std::ranges::find_if(kids, [&](const auto& kid) { return kid->GetText() == name; });
    return Cast<TreeViewNode>(exact != kids.end() ? *exact : parent->FindChild(name, false));
}

/// Gives a node and all below it the paths of a new place, at which their packages are opened again.
void Relocate(const std::shared_ptr<Widget>& node, const WString& path, std::shared_ptr<Package> package) {
    const auto info = GetNodeInfo(node);
    if (!info) return;
    if (info->kind == ASSETNODE_PACKAGE) package = LoadPackage(path, LOAD_QUIET);
    if (package) info->package = package;
    info->path = path;
    for (const auto& kid : node->GetKids()) Relocate(kid, JoinPath(path, kid->GetText()), package);
}

} // namespace

void AssetBrowser::SetRootFolder(const WString& path) {
    Clear();
    const auto node = AddFolderNode(treeView->GetRoot(), path, nullptr, ASSETNODE_FOLDER);
    ListKids(node);
    node->Expand();
    UpdateIcon(node);
}

void AssetBrowser::Clear() {
    EndDrag();
    EndHover();
    treeView->SelectNode(nullptr);
    treeView->GetRoot()->ClearNodes();
    searchField->SetText({});
    currentPath = searchPattern = {};
    history.clear();
    historyIndex = -1;
    selectedFile.reset();
    openedPackages.clear();
    SetFiles({});
}

std::shared_ptr<TreeViewNode> AssetBrowser::GetRootNode() const {
    const auto& nodes = treeView->GetRoot()->GetKids();
    const auto root = std::ranges::find_if(nodes, IsDiskFolder);
    return root == nodes.end() ? nullptr : Cast<TreeViewNode>(*root);
}

bool AssetBrowser::IsPackageFile(const WString& path) const {
    const WString extension = ExtractExt(path).Lower();
    return extension == "zip" || program.packageExtensions.contains(extension);
}

WString AssetBrowser::GetPackagePath(const std::shared_ptr<Widget>& node) {
    const auto info = GetNodeInfo(node);
    if (!info || !info->package || info->kind == ASSETNODE_PACKAGE) return {};
    return JoinPath(GetPackagePath(node->GetParent()), node->GetText());
}

Node AssetBrowser::AddFolderNode(const std::shared_ptr<Widget>& parent, const WString& path,
                                 std::shared_ptr<Package> package, AssetNodeKind kind) {
    const auto info = std::make_shared<AssetNodeInfo>();
    info->package = std::move(package);
    info->kind = kind;
    info->path = path;
    info->listed = kind == ASSETNODE_SEARCH;

    const Node node = parent->AddNode(kind == ASSETNODE_SEARCH ? path : StripDir(path));
    node->SetAttachedObject(info);
    UpdateIcon(node);
    if (!info->listed && HasSubfolders(node)) node->AddNode("Loading...");
    return node;
}

bool AssetBrowser::HasSubfolders(const Node& node) const {
    const auto info = GetNodeInfo(node);
    if (const auto& package = info->package) {
        const WString folder = GetPackagePath(node);
        return std::ranges::any_of(package->LoadDir(folder), [&](const WString& name) {
            return package->FileType(JoinPath(folder, name)) == FILE_FOLDER;
        });
    }
    return std::ranges::any_of(LoadDir(info->path, false), [&](const WString& name) {
        return IsPackageFile(name) || FileType(JoinPath(info->path, name), false) == FILE_FOLDER;
    });
}

void AssetBrowser::ListKids(const Node& node) {
    const auto info = GetNodeInfo(node);
    if (!info || std::exchange(info->listed, true)) return;
    node->ClearNodes();
    if (!info->package) {
        for (const WString& name : LoadDir(info->path, false)) AddDiskNode(node, JoinPath(info->path, name));
        return;
    }
    const WString folder = GetPackagePath(node);
    for (const WString& name : info->package->LoadDir(folder))
        if (info->package->FileType(JoinPath(folder, name)) == FILE_FOLDER)
            AddFolderNode(node, JoinPath(info->path, name), info->package, ASSETNODE_FOLDER);
}

void AssetBrowser::AddDiskNode(const Node& parent, const WString& path) {
    const int type = FileType(path, false);
    if (type == FILE_FOLDER) AddFolderNode(parent, path, nullptr, ASSETNODE_FOLDER);
    if (type != FILE_FILE || !IsPackageFile(path)) return;
    if (auto package = LoadPackage(path, LOAD_QUIET))
        AddFolderNode(parent, path, std::move(package), ASSETNODE_PACKAGE);
}

void AssetBrowser::UpdateIcon(const Node& node) {
    const auto info = GetNodeInfo(node);
    if (!info) return;
    const bool open = !node->GetCollapsed();
    const char* name = open ? "icons8-opened-folder" : "icons8-folder";
    if (info->kind == ASSETNODE_PACKAGE) name = open ? "icons8-open-parcel" : "icons8-parcel";
    if (info->kind == ASSETNODE_SEARCH) name = "icons8-search";
    node->SetIcon(program.GetIcon(name));
}

void AssetBrowser::ProcessTreeEvent(const Event& event) {
    const auto node = Cast<TreeViewNode>(event.extra);
    const auto info = GetNodeInfo(node);
    if (!info) return;

    switch (event.id) {
    case EVENT_WIDGETOPEN: ListKids(node); [[fallthrough]];
    case EVENT_WIDGETCLOSE: return UpdateIcon(node);
    case EVENT_WIDGETSELECT:
        if (event.data != 1) return;
        if (info->kind != ASSETNODE_SEARCH) return void(SelectFolder(info->path));
        searchField->SetText(info->path);
        Search(info->path);
        return treeView->SelectNode(node);
    case EVENT_WIDGETACTION:
        if (info->kind == ASSETNODE_SEARCH) return;
        if (node->GetKids().empty())
            return void(BrelkEngine::RevealFile(info->package ? info->package->GetPath() : info->path));
        node->Toggle();
        return EmitEvent(node->GetCollapsed() ? EVENT_WIDGETCLOSE : EVENT_WIDGETOPEN, treeView, 0, 0, 0, 0, 0, node);
    }
}

Node AssetBrowser::FindNode(const WString& path) {
    Node node = GetRootNode();
    if (!node) return nullptr;

    // The current folder is the project folder with its links resolved.
    std::optional<WString> relative = path;
    if (IsAbsolutePath(path)) relative = PathBelow(path, GetNodeInfo(node)->path);
    if (!relative) relative = PathBelow(path, CurrentDir());
    if (!relative) return nullptr;

    for (const WString& name : SplitPath(*relative)) {
        ListKids(node);
        if (!(node = FindKid(node, name))) return nullptr;
    }
    return node;
}

Node AssetBrowser::FindExactNode(const WString& path) {
    const Node node = FindNode(path);
    return node && GetNodeInfo(node)->path == path ? node : nullptr;
}

void AssetBrowser::HandleAdded(const WString& path) {
    HandleChanged(path);
    ScheduleRefresh(path);
}

void AssetBrowser::HandleChanged(const WString& path) {
    ThumbnailManager& thumbnails = *program.thumbnailManager;
    const WString extension = ExtractExt(path).Lower();
    const bool isPart = extension == "bin" || GetSupportedExtensions(ASSET_TEXTURE).contains(extension);
    thumbnails.Forget(path);
    if (isPart) thumbnails.ForgetDrawn(); // materials and models, which may be in other folders
    for (FileItem& item : files) {
        const bool isStale = item.file.path == path || (isPart && thumbnails.IsDrawn(item.file.path));
        if (item.thumbnailSize == 0 || !isStale) continue;
        item.thumbnailSize = 0;
        item.request.reset();
        ScheduleRefresh(item.file.path);
    }

    // A package that was still being written when it appeared opens only now.
    const bool isPackage = IsPackageFile(path);
    if (!isPackage && FileType(path, false) != FILE_FOLDER) return;
    const Node parent = FindExactNode(ExtractDir(path));
    if (!IsDiskFolder(parent)) return;
    const Node node = FindExactNode(path);
    if (!node) return AddDiskNode(parent, path);

    const auto info = GetNodeInfo(node);
    if (info->kind != ASSETNODE_PACKAGE || !info->package->Reload(LOAD_QUIET)) return;
    info->listed = false;
    ListKids(node);
    if (!IsInsideDir(currentPath, path) || !searchPattern.empty()) return;
    const Node shown = FindNode(currentPath);
    ShowFolder(shown ? shown : node);
}

void AssetBrowser::HandleRemoved(const WString& path) {
    if (FileType(path, false) != FILE_NONE) return;
    program.thumbnailManager->Forget(path);
    ScheduleRefresh(path);
    std::erase_if(openedPackages, [&](const auto& package) { return IsInsideDir(package->GetPath(), path); });

    const Node node = FindExactNode(path);
    if (!node || node == GetRootNode()) return;
    node->SetParent(nullptr, 0);
    if (IsInsideDir(currentPath, path)) SelectFolder({});
}

void AssetBrowser::HandleRenamed(const WString& oldPath, const WString& newPath) {
    const Node node = FindExactNode(oldPath), parent = FindExactNode(ExtractDir(newPath));
    const bool keepsNode = node && node != GetRootNode() && IsDiskFolder(parent) && !FindExactNode(newPath) &&
                           (IsDiskFolder(node) || IsPackageFile(newPath));
    if (keepsNode) {
        node->SetText(StripDir(newPath));
        node->SetParent(parent);
        Relocate(node, newPath, nullptr);
    } else {
        HandleAdded(newPath);
    }

    // The view follows the folder that it shows.
    const auto below = node && searchPattern.empty() ? PathBelow(currentPath, oldPath) : std::nullopt;
    if (const Node shown = below ? FindNode(JoinPath(newPath, *below)) : nullptr) ShowFolder(shown);
    HandleRemoved(oldPath);
}

} // namespace BrelkEngine::Editor
