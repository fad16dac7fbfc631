#include "Classes/GUI/Widgets/TreeView.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Timer.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr int EXPAND_MILLISECONDS = 500;
constexpr int SCROLL_MILLISECONDS = 100;

int IndexAmongSiblings(const std::shared_ptr<Widget>& node) {
    const auto& siblings = node->GetParent()->GetKids();
    return int(std::ranges::find(siblings, node) - siblings.begin());
}

} // namespace

void TreeView::MouseMove(int x, int y) {
    mousePosition = iVec2(x, y);
    TrackDrag(style & TREEVIEW_DRAGINSERT);
}

void TreeView::TrackDrag(bool allowInsert) {
    if (!(style & TREEVIEW_DRAGANDDROP) || !filterText.empty() || !IsInside(mousePosition.x, mousePosition.y)) return;
    insertIndex = 0;
    dropTarget.reset();
    expandTimer.reset();
    scrollTimer.reset();

    const auto dragged = dragNode.lock();
    if (dragged) StartAutoScroll();
    const int shape = dragged ? AimDrop(dragged, allowInsert) : CURSOR_ARROW;
    if (shape != CURSOR_DROP_MOVE) SetDropMark({});
    SetCursor(shape);
}

/// Works out where the node would land, and gives the cursor that says so.
int TreeView::AimDrop(const NodePointer& dragged, bool allowInsert) {
    const auto pointed = GetNodeAtPoint(mousePosition.x, mousePosition.y);
    if (!pointed) return CURSOR_ARROW;
    int where = allowInsert && pointed != dragged ? DropPositionAt(*pointed, mousePosition.y) : DROP_INTO;
    if (!AcceptDrop(dragged, pointed, where) && pointed != dragged && pointed != dragged->GetParent())
        return CURSOR_NO_DROP;

    // The callback may have changed the tree.
    if (!pointed->GetParent()) return CURSOR_ARROW;
    if (where == DROP_INTO) {
        dropTarget = pointed;
    } else {
        dropTarget = Cast<TreeViewNode>(pointed->GetParent());
        insertIndex = IndexAmongSiblings(pointed) + (where == DROP_AFTER ? 1 : 0);
    }

    if (pointed == dragged) {
        SetDropMark({});
    } else {
        StartExpandTimer();
        SetDropMark(DropMark{pointed->rowIndex, pointed->level, where});
    }
    return CURSOR_DROP_MOVE;
}

/// The gaps next to the dragged node, and the one below an open node, count as a drop into the target.
bool TreeView::AcceptDrop(const NodePointer& dragged, const NodePointer& target, int& where) const {
    const bool siblings = dragged->GetParent() == target->GetParent();
    const bool besideDragged = siblings && target->rowIndex + where == dragged->rowIndex;
    if (besideDragged || (where == DROP_AFTER && target->expanded && !target->kids.empty())) where = DROP_INTO;

    const bool accepted = (siblings && where != DROP_INTO) || dragged->CanMoveTo(target);
    return dropCallback ? dropCallback(dragged, target, where, accepted) : accepted;
}

void TreeView::StartAutoScroll() {
    const int band = GetRowHeight();
    const int direction = mousePosition.y < band ? -1 : size.y - mousePosition.y < band ? 1 : 0;
    if (direction == 0) return;
    scrollTimer = CreateTimer(SCROLL_MILLISECONDS);
    Listen(EVENT_TIMERTICK, scrollTimer, [this, direction](const Event&) {
        OnScrollTimer(direction);
        return false;
    });
}

void TreeView::OnScrollTimer(int direction) {
    Slider& bar = *scrollbars.vertical;
    const double before = bar.GetValue();
    bar.SetValue(before + direction);
    if (bar.GetValue() == before) {
        scrollTimer.reset();
    } else {
        TrackDrag(false);
        Redraw();
    }
}

void TreeView::StartExpandTimer() {
    expandTimer.reset();
    const auto target = GetDropTarget();
    if (!target || target->expanded || target->kids.empty()) return;
    expandTimer = CreateTimer(EXPAND_MILLISECONDS);
    Listen(EVENT_TIMERTICK, expandTimer, [this](const Event&) {
        OnExpandTimer();
        return false;
    });
}

void TreeView::OnExpandTimer() {
    expandTimer.reset();
    if (const auto node = GetDropTarget(); node && !node->expanded) ToggleAndReport(node);
}

void TreeView::SetDropMark(std::optional<DropMark> mark) {
    if (std::exchange(dropMark, mark) != mark) Redraw();
}

void TreeView::CancelDrag() {
    dragNode.reset();
    dropTarget.reset();
    expandTimer.reset();
    scrollTimer.reset();
    insertIndex = 0;
    SetDropMark({});
    SetCursor(CURSOR_ARROW);
}

void TreeView::MouseLeave(int, int) {
    if (!(style & TREEVIEW_DRAGANDDROP)) return;
    scrollTimer.reset();
    SetDropMark({});
    SetCursor(CURSOR_ARROW);
}

void TreeView::MouseUp(int, int x, int y) {
    const auto dragged = dragNode.lock(), target = GetDropTarget();
    const int index = insertIndex;
    const bool isInsertion = dropMark && dropMark->position != DROP_INTO;
    CancelDrag();
    if (GetDisabled()) return; // since the drag began
    if (!(style & TREEVIEW_DRAGANDDROP) || !IsInside(x, y) || !dragged || !target || target == dragged) return;
    if (isInsertion || target != dragged->GetParent()) EmitEvent(EVENT_WIDGETDROP, dragged, index, 0, 0, 0, 0, target);
}

void TreeView::BeginDrag(std::shared_ptr<TreeViewNode> node) {
    if (!node) return CancelDrag();
    if (node == GetDropTarget()) return;
    if (!foreignNode) foreignNode = std::make_shared<TreeViewNode>();
    dragNode = foreignNode;
    expandTimer.reset();
    SetCursor(CURSOR_DROP_MOVE);

    RebuildRows();
    if (node->rowIndex < 0) return;
    dropTarget = node;
    SetDropMark(DropMark{node->rowIndex, node->level, DROP_INTO});
    StartExpandTimer();
}

} // namespace BrelkEngine
