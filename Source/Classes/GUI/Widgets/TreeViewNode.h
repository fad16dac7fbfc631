#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class TreeView;

/// The data of one row of a TreeView: text, icon or pixmap, colours, state and attached object. Nodes start collapsed.
/// A node may outlive its tree view.
class TreeViewNode : public Widget {
public:
    TreeViewNode();

    std::shared_ptr<TreeViewNode> AddNode(const WString& nodeText, std::shared_ptr<Icon> nodeIcon = nullptr) override;
    void ClearNodes();
    std::shared_ptr<TreeView> GetTreeView() const { return tree.lock(); }
    bool GetSelected() const { return selected; }

    /// A node that is detached stays selected.
    void SetParent(std::shared_ptr<Widget> newParent) override;

    /// A node that is detached leaves the selection.
    void SetParent(std::shared_ptr<Widget> newParent, int index) override;

    /// False for the node itself, its parent and its descendants.
    bool CanMoveTo(const std::shared_ptr<Widget>& target) const;

    void Expand() override;
    void Collapse() override;
    void Toggle();
    bool AreAncestorsExpanded() const;

    void SetText(const WString& newText) override;
    void RefreshIcons() override;

    /// Has the tree view build its rows again.
    void Redraw() override;

private:
    friend class TreeView;

    void SortLastKid();
    void JoinTree(const std::shared_ptr<TreeView>& view);

    std::weak_ptr<TreeView> tree;
    bool selected = false, kidsSorted = true;

    /// -1 while the node has no row.
    int rowIndex = -1;
    int level = 0;

    /// In pixels; 0 until it is measured.
    int textWidth = 0;
};

} // namespace BrelkEngine
