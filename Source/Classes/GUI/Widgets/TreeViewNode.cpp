#include "Classes/GUI/Widgets/TreeViewNode.h"

#include "Classes/GUI/Widgets/TreeView.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

/// Ignores letter case, except between texts that differ in nothing else.
bool ComesBefore(const std::shared_ptr<Widget>& a, const std::shared_ptr<Widget>& b) {
    const WString first = a->GetText(), second = b->GetText();
    const int order = first.Lower().compare(second.Lower());
    return (order != 0 ? order : first.compare(second)) < 0;
}

} // namespace

TreeViewNode::TreeViewNode() : Widget("TreeViewNode") {
    expanded = false;
}

std::shared_ptr<TreeViewNode> TreeViewNode::AddNode(const WString& nodeText, std::shared_ptr<Icon> nodeIcon) {
    auto node = CreateWidget<TreeViewNode>(nodeText, 0, 0, 0, 0, Self<Widget>());
    node->tree = tree;
    node->SetIcon(std::move(nodeIcon));
    SortLastKid();
    Redraw();
    return node;
}

void TreeViewNode::SortLastKid() {
    const auto view = GetTreeView();
    if (!view || !(view->GetStyle() & TREEVIEW_SORT)) return;
    const auto last = ownKids.end() - 1;
    if (std::exchange(kidsSorted, true))
        std::rotate(std::upper_bound(ownKids.begin(), last, *last, ComesBefore), last, ownKids.end());
    else
        std::ranges::sort(ownKids, ComesBefore);
}

void TreeViewNode::ClearNodes() {
    // Emptied first, so that detaching has no list to search.
    for (const auto& kid : std::exchange(ownKids, {}))
        if (kid.use_count() > 1) kid->Widget::SetParent(nullptr);
    Redraw();
}

void TreeViewNode::SetParent(std::shared_ptr<Widget> newParent) {
    if (newParent == GetParent() || Contains(newParent)) return;
    const auto self = Self();
    Widget::SetParent(newParent);
    Redraw();
    if (const auto owner = Cast<TreeViewNode>(newParent)) {
        JoinTree(owner->GetTreeView());
        owner->SortLastKid();
    }
}

void TreeViewNode::SetParent(std::shared_ptr<Widget> newParent, int index) {
    const auto self = Self<TreeViewNode>();
    Widget::SetParent(newParent, index);
    Redraw();
    if (const auto owner = Cast<TreeViewNode>(newParent); owner && owner == GetParent()) {
        JoinTree(owner->GetTreeView());
        owner->kidsSorted = false;
    }
    if (const auto view = GetTreeView(); view && !newParent) view->Deselect(self);
}

/// Follows a move into another tree view.
void TreeViewNode::JoinTree(const std::shared_ptr<TreeView>& view) {
    const auto previous = GetTreeView();
    if (view == previous) return;
    if (previous) previous->Deselect(Self<TreeViewNode>());
    tree = view;
    selected = false;
    rowIndex = -1;
    textWidth = 0;
    for (const auto& kid : kids)
        if (const auto node = Cast<TreeViewNode>(kid)) node->JoinTree(view);
    Redraw();
}

bool TreeViewNode::CanMoveTo(const std::shared_ptr<Widget>& target) const {
    return target != GetParent() && !Contains(target);
}

void TreeViewNode::Expand() {
    if (!std::exchange(expanded, true) && !kids.empty()) Redraw();
}

void TreeViewNode::Collapse() {
    if (std::exchange(expanded, false) && !kids.empty()) Redraw();
}

void TreeViewNode::Toggle() {
    expanded ? Collapse() : Expand();
}

bool TreeViewNode::AreAncestorsExpanded() const {
    const auto owner = Cast<TreeViewNode>(GetParent());
    return !owner || (owner->expanded && owner->AreAncestorsExpanded());
}

void TreeViewNode::SetText(const WString& newText) {
    if (newText == text) return;
    textWidth = 0;
    if (const auto owner = Cast<TreeViewNode>(GetParent())) owner->kidsSorted = false;
    Widget::SetText(newText);
}

void TreeViewNode::RefreshIcons() {
    textWidth = 0;
    Widget::RefreshIcons();
}

void TreeViewNode::Redraw() {
    if (const auto view = GetTreeView()) view->InvalidateRows();
}

} // namespace BrelkEngine
