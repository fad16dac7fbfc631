#include "Classes/GUI/Widgets/TreeView.h"

#include "Classes/Core/Event.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float EXPANDER_MARGIN = 3;

} // namespace

void TreeView::Report(int id, const NodePointer& node, int data, const iVec2& point) {
    EmitEvent(id, Self(), data, point.x, point.y, 0, 0, node);
}

void TreeView::ToggleAndReport(const NodePointer& node) {
    node->Toggle();
    Report(node->GetCollapsed() ? EVENT_WIDGETCLOSE : EVENT_WIDGETOPEN, node);
}

void TreeView::MouseDown(int button, int x, int y) {
    const auto node = button == MOUSE_LEFT ? GetNodeAtPoint(x, y) : nullptr;
    if (!node) return;
    const auto anchor = std::exchange(anchorNode, node).lock();
    if (IsOnExpander(*node, iVec2(x, y), Scaled(EXPANDER_MARGIN))) {
        ToggleAndReport(node);
        if (node->selected) EnsureVisible(node);
        return;
    }

    dragNode = style & TREEVIEW_DRAGANDDROP && node->GetDraggable() ? node : nullptr;
    mousePosition = iVec2(x, y);
    SelectByClick(node, anchor, iVec2(x, y) + GetScroll());
}

void TreeView::SelectByClick(const NodePointer& node, const NodePointer& anchor, const iVec2& point) {
    if (!(style & TREEVIEW_MULTISELECT)) {
        if (node->selected) return;
        if (const auto previous = GetSelectedNode()) {
            ClearSelection();
            Report(EVENT_WIDGETSELECT, previous, 0, point);
        }
    } else if (node->selected) {
        if (controlDown) return Deselect(node);
        ClearSelection();
        return Mark(node);
    } else if (shiftDown && anchor && anchor->rowIndex >= 0 && anchor->GetTreeView().get() == this) {
        return SelectRange(anchor, node, point);
    } else if (!shiftDown && !controlDown) {
        ClearSelection();
    }
    Mark(node);
    Report(EVENT_WIDGETSELECT, node, 1, point);
}

/// Adds a node to the selection and scrolls to it.
void TreeView::Mark(const NodePointer& node) {
    if (!(style & TREEVIEW_MULTISELECT)) ClearSelection();
    if (!std::exchange(node->selected, true)) selection.push_back(node);
    EnsureVisible(node);
    Redraw();
}

void TreeView::SelectRange(const NodePointer& from, const NodePointer& to, const iVec2& point) {
    std::vector<NodePointer> added;
    for (int row = std::min(from->rowIndex, to->rowIndex); row <= std::max(from->rowIndex, to->rowIndex); ++row)
        if (auto node = rows[row].lock(); node && !node->selected) added.push_back(std::move(node));
    for (const auto& node : added) Mark(node);
    EnsureVisible(to);
    for (const auto& node : added) Report(EVENT_WIDGETSELECT, node, 1, point);
}

void TreeView::SelectNeighbor(int direction) {
    RebuildRows();
    const auto current = GetSelectedNode();
    if (!current || current->rowIndex < 0) return;
    const int row = current->rowIndex + direction;
    const auto next = row >= 0 && row < std::ssize(rows) ? rows[row].lock() : nullptr;
    if (!next) return;

    for (const auto& node : GetSelectedNodes())
        if (node != next) Report(EVENT_WIDGETSELECT, node, 0);
    ClearSelection();
    Mark(next);
    Report(EVENT_WIDGETSELECT, next, 1);
}

void TreeView::DoubleClick(int, int x, int y) {
    const auto node = GetNodeAtPoint(x, y);
    if (node && !IsOnExpander(*node, iVec2(x, y), Scaled(EXPANDER_MARGIN)))
        Report(EVENT_WIDGETACTION, node, 0, iVec2(x, y) + GetScroll());
}

void TreeView::MouseWheel(int delta, int x, int y) {
    RebuildRows();
    const auto bar = scrollbars.GetWheelTarget();
    if (!bar) return;
    bar->Scroll(delta);
    MouseMove(x, y);
}

void TreeView::KeyDown(int key) {
    switch (key) {
    case KEY_SHIFT: shiftDown = true; break;
    case KEY_CONTROL: controlDown = true; break;
    case KEY_ESCAPE: HandleEscape(); break;
    case KEY_UP: SelectNeighbor(-1); break;
    case KEY_DOWN: SelectNeighbor(1); break;
    case KEY_LEFT:
    case KEY_RIGHT:
        if (const auto node = GetSelectedNode(); node && !node->kids.empty() && node->expanded == (key == KEY_LEFT))
            ToggleAndReport(node);
        break;
    }
}

void TreeView::KeyUp(int key) {
    if (key == KEY_SHIFT) shiftDown = false;
    if (key == KEY_CONTROL) controlDown = false;
    Widget::KeyUp(key);
}

bool TreeView::HandleEnter() {
    const auto node = GetSelectedNode();
    if (node) Report(EVENT_WIDGETACTION, node);
    return node != nullptr;
}

bool TreeView::HandleEscape() {
    if (dragNode.expired()) return false;
    CancelDrag();
    return true;
}

void TreeView::LoseFocus() {
    // The releases will go to another widget.
    shiftDown = controlDown = false;
    CancelDrag();
}

} // namespace BrelkEngine
