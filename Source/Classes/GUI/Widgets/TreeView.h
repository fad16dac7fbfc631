#pragma once

#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Widgets/ScrollbarPair.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"

#include <optional>

namespace BrelkEngine {

enum TreeViewStyle {
    TREEVIEW_DEFAULT = 0,
    TREEVIEW_MULTISELECT = 1,
    TREEVIEW_DRAGANDDROP = 2,
    TREEVIEW_SORT = 4,        ///< by text, whenever a node is added or appended to another
    TREEVIEW_DRAGINSERT = 8,  ///< nodes can also be dropped between others
    TREEVIEW_CHECKBOXES = 16, ///< each row shows its node's state
};

/// Where a drop would land relative to the row under the pointer; what a DropCallback gets as `position`.
enum DropPosition { DROP_BEFORE = -1, DROP_INTO = 0, DROP_AFTER = 1 };

/// An indented list of the nodes below GetRoot().
/// Emits, with the node as extra: EVENT_WIDGETSELECT (data 1, or 0 for the node that lost the selection),
/// EVENT_WIDGETOPEN, EVENT_WIDGETCLOSE and EVENT_WIDGETACTION (double click, Enter).
/// A dropped node emits EVENT_WIDGETDROP with the new parent as extra and the index among its kids as data;
/// moving it there is left to the application.
class TreeView : public Widget {
public:
    TreeView() : Widget("TreeView") {}

    /// Never shown; its kids are the top-level rows.
    const std::shared_ptr<TreeViewNode>& GetRoot() const { return ownRoot; }
    const std::shared_ptr<TreeViewNode>& root = ownRoot;

    /// Also expands the node's ancestors. Null clears the selection; a node of another tree is an error.
    void SelectNode(std::shared_ptr<TreeViewNode> node, bool selected = true) override;
    std::shared_ptr<TreeViewNode> GetSelectedNode() override;
    std::vector<std::shared_ptr<TreeViewNode>> GetSelectedNodes() override;

    /// Lists every node that contains the text, in any letter case, whether its ancestors are expanded or not.
    void SetFilter(const WString& filter) override;

    /// Scrolls to the node's row, if it has one.
    void EnsureVisible(const std::shared_ptr<TreeViewNode>& node);

    /// In the widget's own coordinates.
    std::shared_ptr<TreeViewNode> GetNodeAtPoint(int x, int y) override;
    int GetRowHeight() const;

    /// Marks the node that a drag from outside is over; null ends that drag. The caller handles the drop.
    void BeginDrag(std::shared_ptr<TreeViewNode> node) override;
    std::shared_ptr<TreeViewNode> GetDropTarget() const { return dropTarget.lock(); }
    void SetDropCallback(DropCallback callback) override { dropCallback = std::move(callback); }

    void SetFontScale(float scale) override;
    void SetFontBold(bool on) override;
    void RefreshIcons() override;
    void ResetColor(int role = COLOR_ALL) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void DoubleClick(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    void KeyDown(int key) override;
    void KeyUp(int key) override;
    void KeyChar(int) override {}
    void LoseFocus() override;
    bool HandleEnter() override;
    bool HandleEscape() override;

protected:
    void Draw(int x, int y, int width, int height) override;
    void CreateKids() override;
    void ArrangeKids() override { UpdateScrollbars(); }

private:
    friend class TreeViewNode;
    using NodePointer = std::shared_ptr<TreeViewNode>;

    /// Where the parts of a row begin, before scrolling.
    struct Columns {
        int expander, checkBox, icon, text;
    };

    struct DropMark {
        int row = 0, level = 0, position = DROP_INTO;

        bool operator==(const DropMark&) const = default;
    };

    void ClearSelection();
    void Mark(const NodePointer& node);
    void Deselect(const NodePointer& node);
    void SelectRange(const NodePointer& from, const NodePointer& to, const iVec2& point);
    void SelectByClick(const NodePointer& node, const NodePointer& anchor, const iVec2& point);
    void SelectNeighbor(int direction);
    void ToggleAndReport(const NodePointer& node);
    void Report(int id, const NodePointer& node, int data = 0, const iVec2& point = {});

    void InvalidateRows();
    void RebuildRows();
    void BuildRows(const TreeViewNode& node, int level, const WString& wanted);
    void UpdateScrollbars();
    iVec2 GetScroll() const;
    Columns LayOutColumns(const TreeViewNode& node, int rowHeight) const;
    int DropPositionAt(const TreeViewNode& node, int y) const;
    bool HasExpander(const TreeViewNode& node) const;
    bool IsOnExpander(const TreeViewNode& node, const iVec2& point, int margin) const;
    WidgetBlock ExpanderBlock(const TreeViewNode& node, const iVec2& origin, int rowHeight) const;
    void DrawRow(const TreeViewNode& node, const iVec2& origin, int rowHeight);
    void DrawCheckBox(const TreeViewNode& node, const iVec2& at, int rowHeight);
    void DrawDropMark(int rowHeight);

    void TrackDrag(bool allowInsert);
    int AimDrop(const NodePointer& dragged, bool allowInsert);
    bool AcceptDrop(const NodePointer& dragged, const NodePointer& target, int& where) const;
    void StartAutoScroll();
    void OnScrollTimer(int direction);
    void StartExpandTimer();
    void OnExpandTimer();
    void SetDropMark(std::optional<DropMark> mark);
    void CancelDrag();

    NodePointer ownRoot;
    std::vector<std::weak_ptr<TreeViewNode>> rows, selection;
    bool rowsDirty = true;
    int contentWidth = 0;
    ScrollbarPair scrollbars;

    std::weak_ptr<TreeViewNode> anchorNode;
    bool shiftDown = false, controlDown = false;

    std::weak_ptr<TreeViewNode> dragNode, dropTarget;

    /// Stands for whatever is dragged in from outside.
    NodePointer foreignNode;
    int insertIndex = 0;
    iVec2 mousePosition;
    std::optional<DropMark> dropMark;
    DropCallback dropCallback;
    std::shared_ptr<Timer> expandTimer, scrollTimer;
};

/// Null without a parent.
std::shared_ptr<TreeView> CreateTreeView(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style = TREEVIEW_DEFAULT);

} // namespace BrelkEngine
