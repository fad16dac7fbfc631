#include "Classes/GUI/Widgets/TreeView.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"

#include <algorithm>

namespace BrelkEngine {

void TreeView::CreateKids() {
    // The root takes the interface from the tree view, but is none of its kids.
    ownRoot = CreateWidget<TreeViewNode>("", 0, 0, 0, 0, Self<Widget>());
    root->SetParent(nullptr);
    root->tree = Self<TreeView>();
    root->Expand();

    scrollbars.Create(Self<Widget>());
    for (const auto& bar : {scrollbars.horizontal, scrollbars.vertical})
        Listen(EVENT_WIDGETACTION, bar, [this](const Event&) {
            Redraw();
            return true;
        });
}

void TreeView::SelectNode(std::shared_ptr<TreeViewNode> node, bool selected) {
    if (!node) return ClearSelection();
    if (node->GetTreeView().get() != this) RuntimeError("Node does not belong to this treeview.");
    if (selected) EnsureVisible(node);
    if (selected == node->selected) return;

    if (selected) {
        if (!(style & TREEVIEW_MULTISELECT)) ClearSelection();
        node->selected = true;
        selection.push_back(node);
    } else {
        Deselect(node);
    }
    for (auto ancestor = node->GetParent(); ancestor; ancestor = ancestor->GetParent()) ancestor->Expand();
    Redraw();
}

void TreeView::Deselect(const NodePointer& node) {
    if (!std::exchange(node->selected, false)) return;
    std::erase_if(selection, [&](const auto& entry) { return entry.expired() || entry.lock() == node; });
    Redraw();
}

void TreeView::ClearSelection() {
    if (selection.empty()) return;
    for (const auto& node : GetSelectedNodes()) node->selected = false;
    selection.clear();
    Redraw();
}

std::shared_ptr<TreeViewNode> TreeView::GetSelectedNode() {
    for (const auto& entry : selection)
        if (auto node = entry.lock()) return node;
    return nullptr;
}

std::vector<std::shared_ptr<TreeViewNode>> TreeView::GetSelectedNodes() {
    std::vector<NodePointer> nodes;
    for (const auto& entry : selection)
        if (auto node = entry.lock()) nodes.push_back(std::move(node));
    return nodes;
}

void TreeView::SetFilter(const WString& filter) {
    if (filter == filterText) return;
    CancelDrag();
    Widget::SetFilter(filter);
    InvalidateRows();
}

void TreeView::SetFontScale(float scale) {
    Widget::SetFontScale(scale);
    RefreshIcons();
}

void TreeView::SetFontBold(bool on) {
    Widget::SetFontBold(on);
    RefreshIcons();
}

void TreeView::RefreshIcons() {
    Widget::RefreshIcons();
    if (root) root->RefreshIcons();
    InvalidateRows();
}

void TreeView::ResetColor(int role) {
    Widget::ResetColor(role);
    root->ResetColor(role);
}

std::shared_ptr<TreeView> CreateTreeView(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style) {
    return CreateWidget<TreeView>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
