#include "Editor/Browser/AssetBrowser.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Editor/Browser/FileOperations.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {

std::shared_ptr<TreeViewNode> AssetBrowser::FindDropTarget(const iVec2& point) const {
    if (program.ui->GetWidgetAtPoint(point.x, point.y) != treeView) return nullptr;
    const iVec2 local = point - treeView->GetPosition(true);
    const auto node = treeView->GetNodeAtPoint(local.x, local.y);
    return IsDiskFolder(node) ? node : nullptr;
}

void AssetBrowser::TrackDrag(const iVec2& point) {
    if (!draggedFile) return;
    HidePreview();
    const auto target = FindDropTarget(point);
    treeView->BeginDrag(target);
    program.window->SetCursor(!target ? CURSOR_NO_DROP : draggedFile->package ? CURSOR_DROP_COPY : CURSOR_DROP_MOVE);
}

void AssetBrowser::DropDraggedFile(const iVec2& point) {
    const auto file = draggedFile;
    if (!file) return;
    const auto target = GetNodeInfo(FindDropTarget(point));
    EndDrag();
    if (!target) return;
    const WString folder = target->path;
    if (MoveFileTo(*file, folder) == FileOutcome::Done && !file->package)
        program.FollowMove(file->path, JoinPath(folder, StripDir(file->path)));
}

void AssetBrowser::EndDrag() {
    if (!std::exchange(draggedFile, nullptr)) return;
    treeView->BeginDrag(nullptr);
    program.window->SetCursor(CURSOR_ARROW);
}

void AssetBrowser::MoveFolderNode(const std::shared_ptr<TreeViewNode>& node,
                                  const std::shared_ptr<TreeViewNode>& target) {
    if (!IsDiskFolder(node) || !IsDiskFolder(target) || node->GetTreeView() != treeView) return;
    const WString source = GetNodeInfo(node)->path, folder = GetNodeInfo(target)->path;
    if (MoveFolderTo(source, folder) != FileOutcome::Done) return;

    const WString destination = JoinPath(folder, StripDir(source));
    program.FollowMove(source, destination);
    HandleRenamed(source, destination);
    SelectFolder(destination);
}

bool AssetBrowser::CopyDroppedPath(const WString& path) {
    const auto root = GetNodeInfo(GetRootNode());
    return !root || CopyInto(path, WString(root->path)) != FileOutcome::Declined;
}

} // namespace BrelkEngine::Editor
