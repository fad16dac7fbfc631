#include "Classes/GUI/Widgets/TreeView.h"

#include "Classes/GUI/Interface.h"
#include "Classes/Images/Pixmap.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float ROW_SPACING = 1.75f;

/// Rows are picked this many pixels lower than they are drawn.
constexpr int PICK_OFFSET = 2;

constexpr float INDENT = 12;
constexpr float EXPANDER_X = 2;
constexpr float PICTURE_X = 22;
constexpr float TEXT_X = 14;
constexpr int FILTERED_X = 2;
constexpr float ICON_GAP = 4;
constexpr float EXPANDER_SCALE = 0.5f;
constexpr float CHECK_BOX_SIZE = 16;
constexpr float CHECK_BOX_COLUMN = 20;
constexpr float MIXED_ALPHA = 0.5f;
constexpr float HORIZONTAL_STEP = 20;
constexpr float INSERT_LINE_HEIGHT = 2;
constexpr float INSERT_RING_SIZE = 6;

Vec4 InkOf(const TreeViewNode& node, bool marked) {
    return node.GetColor(marked ? COLOR_SELECTED_TEXT : COLOR_FOREGROUND);
}

} // namespace

int TreeView::GetRowHeight() const {
    return int(float(MeasureFontHeight()) * ROW_SPACING);
}

iVec2 TreeView::GetScroll() const {
    return scrollbars.GetValues() * iVec2(1, GetRowHeight());
}

void TreeView::InvalidateRows() {
    rowsDirty = true;
    Redraw();
}

/// Lists the nodes that have a row, if InvalidateRows() was called since. Scrolling and selecting do not call that, so
/// they cost the same in any tree.
void TreeView::RebuildRows() {
    if (!std::exchange(rowsDirty, false)) return;
    for (const auto& entry : std::exchange(rows, {}))
        if (const auto node = entry.lock(); node && node->GetTreeView().get() == this) node->rowIndex = -1;
    contentWidth = 0;
    BuildRows(*root, 0, filterText.Lower());
    UpdateScrollbars();
}

void TreeView::BuildRows(const TreeViewNode& node, int level, const WString& wanted) {
    if (node.kids.empty() || (wanted.empty() && !node.expanded)) return;
    const int rowHeight = GetRowHeight();
    for (const auto& widget : node.kids) {
        const auto kid = Cast<TreeViewNode>(widget);
        if (!kid) continue;
        if (wanted.empty() || kid->text.Lower().Contains(wanted)) {
            kid->level = level;
            kid->rowIndex = int(rows.size());
            rows.push_back(kid);
            if (kid->textWidth == 0) kid->textWidth = MeasureCaption(kid->text);
            contentWidth = std::max(contentWidth, LayOutColumns(*kid, rowHeight).text + kid->textWidth);
        }
        BuildRows(*kid, level + 1, wanted);
    }
}

TreeView::Columns TreeView::LayOutColumns(const TreeViewNode& node, int rowHeight) const {
    const int boxColumn = style & TREEVIEW_CHECKBOXES ? Scaled(CHECK_BOX_COLUMN) : 0;
    const int iconWidth = node.pixmap ? node.pixmap->size.x : 0;
    const int pictures = boxColumn + (node.pixmap ? iconWidth + Scaled(ICON_GAP) : 0);
    if (!filterText.empty()) return {0, FILTERED_X, FILTERED_X + boxColumn, FILTERED_X + pictures};

    const float indent = INDENT * float(node.level);
    const auto centred = [&](int width) { return Scaled(indent + PICTURE_X) + (rowHeight - width) / 2; };
    return {Scaled(indent + EXPANDER_X), centred(Scaled(CHECK_BOX_SIZE)), centred(iconWidth) + boxColumn,
            Scaled(indent + TEXT_X) + rowHeight / 2 + pictures};
}

void TreeView::UpdateScrollbars() {
    const int thickness = Scaled(defaultRowHeight), rowHeight = GetRowHeight(), rowCount = int(rows.size());
    const bool needVertical = size.y - (size.x < contentWidth ? thickness : 0) < rowHeight * rowCount;
    const int viewWidth = size.x - (needVertical ? thickness : 0);
    const bool needHorizontal = contentWidth > 0 && viewWidth < contentWidth;
    const int viewHeight = size.y - (needHorizontal ? thickness : 0);

    scrollbars.horizontal->SetRange(viewWidth, contentWidth, Scaled(HORIZONTAL_STEP));
    scrollbars.vertical->SetRange(std::max(viewHeight / rowHeight, 1), rowCount);
    scrollbars.Arrange(size, thickness, needHorizontal, needVertical);
}

void TreeView::EnsureVisible(const std::shared_ptr<TreeViewNode>& node) {
    RebuildRows();
    if (!node || node->rowIndex < 0 || node->GetTreeView().get() != this) return;
    Slider& bar = *scrollbars.vertical;
    const double first = bar.GetValue(), row = node->rowIndex;
    bar.SetValue(std::min(std::max(first, row + 1 - bar.GetRange().x), row));
    if (bar.GetValue() != first) Redraw();
}

std::shared_ptr<TreeViewNode> TreeView::GetNodeAtPoint(int, int y) {
    RebuildRows();
    const int row = Floor((double(y) + GetScroll().y - PICK_OFFSET) / GetRowHeight());
    return row >= 0 && row < std::ssize(rows) ? rows[row].lock() : nullptr;
}

/// Which edge of a node's row a y lies on, if any.
int TreeView::DropPositionAt(const TreeViewNode& node, int y) const {
    constexpr int EDGE = 6;
    const int intoRow = y + GetScroll().y - PICK_OFFSET - node.rowIndex * GetRowHeight();
    return GetRowHeight() - intoRow < EDGE ? DROP_AFTER : intoRow < EDGE ? DROP_BEFORE : DROP_INTO;
}

bool TreeView::HasExpander(const TreeViewNode& node) const {
    return filterText.empty() && !node.kids.empty();
}

WidgetBlock TreeView::ExpanderBlock(const TreeViewNode& node, const iVec2& origin, int rowHeight) const {
    const DefaultIcons& icons = GetDefaultIcons();
    WidgetBlock block;
    block.ShowIcon(GetScale(), node.expanded ? icons.nodeExpandedIcon : icons.nodeCollapsedIcon, EXPANDER_SCALE,
                   InkOf(node, node.selected), origin + iVec2(LayOutColumns(node, rowHeight).expander, 0),
                   iVec2(rowHeight));
    return block;
}

/// The margin counts once to the left and above, and twice to the right and below.
bool TreeView::IsOnExpander(const TreeViewNode& node, const iVec2& point, int margin) const {
    if (!HasExpander(node)) return false;
    const WidgetBlock glyph =
        ExpanderBlock(node, iVec2(0, node.rowIndex * GetRowHeight()) - GetScroll(), GetRowHeight());
    const iVec2 inside = point - glyph.position + margin, extent = glyph.size + 3 * margin;
    return inside.x >= 0 && inside.y >= 0 && inside.x < extent.x && inside.y < extent.y;
}

void TreeView::Draw(int, int, int, int) {
    RebuildRows();
    const int rowHeight = GetRowHeight();
    const iVec2 frame = scrollbars.GetFrameSize(size), scroll = GetScroll();
    const auto previous = std::exchange(blocks, {}); // keeps the rasterised icons for the new blocks
    AddBlock(iVec2(), frame, colors[COLOR_SUNKEN], false, float(cornerRadius));

    std::vector<NodePointer> shown;
    for (int row = scroll.y / rowHeight; row < std::ssize(rows) && row * rowHeight < scroll.y + frame.y; ++row)
        if (auto node = rows[row].lock()) shown.push_back(std::move(node));
    for (const auto& node : shown)
        if (node->selected)
            AddBlock(iVec2(1, node->rowIndex * rowHeight - scroll.y), iVec2(size.x - 2, rowHeight),
                     node->GetColor(COLOR_SELECTION));
    if (dropMark) DrawDropMark(rowHeight);
    for (const auto& node : shown) DrawRow(*node, iVec2(0, node->rowIndex * rowHeight) - scroll, rowHeight);

    if (frame.x < size.x && frame.y < size.y) AddBlock(frame - 1, size - frame + 1, colors[COLOR_BACKGROUND]);
    AddBlock(iVec2(), frame, colors[COLOR_BORDER], true, float(cornerRadius));
}

void TreeView::DrawRow(const TreeViewNode& node, const iVec2& origin, int rowHeight) {
    const Columns columns = LayOutColumns(node, rowHeight);
    AddBlock(node.text, origin + iVec2(columns.text, 0), iVec2(node.textWidth, rowHeight), InkOf(node, node.selected),
             TEXT_MIDDLE);
    if (HasExpander(node)) blocks.push_back(ExpanderBlock(node, origin, rowHeight));
    if (node.pixmap)
        AddBlock(node.pixmap, origin + iVec2(columns.icon, (rowHeight - node.pixmap->size.y) / 2),
                 node.icon ? InkOf(node, node.selected) : Vec4(1));
    if (style & TREEVIEW_CHECKBOXES) DrawCheckBox(node, origin + iVec2(columns.checkBox, 0), rowHeight);
}

void TreeView::DrawCheckBox(const TreeViewNode& node, const iVec2& at, int rowHeight) {
    const iVec2 box(Scaled(CHECK_BOX_SIZE)), corner = at + iVec2(0, (rowHeight - box.y) / 2);
    AddBlock(corner, box, colors[COLOR_SUNKEN]);
    if (node.state != STATE_OFF) {
        const Vec4 ink = InkOf(node, false) * Vec4(1, 1, 1, node.state == STATE_ON ? 1 : MIXED_ALPHA);
        blocks.emplace_back().ShowIcon(GetScale(), GetDefaultIcons().checkIcon, 1, ink, corner, box);
    }
    AddBlock(corner, box, colors[COLOR_FOREGROUND], true);
}

void TreeView::DrawDropMark(int rowHeight) {
    const int top = dropMark->row * rowHeight - GetScroll().y;
    if (dropMark->position == DROP_INTO) {
        AddBlock(iVec2(1, top), iVec2(size.x - 2, rowHeight), colors[COLOR_HIGHLIGHT]);
        return;
    }

    // A line along the row's edge, with a ring at its left end.
    const int thickness = Scaled(INSERT_LINE_HEIGHT), ring = Scaled(INSERT_RING_SIZE);
    const iVec2 start(Scaled(INDENT * float(dropMark->level) + EXPANDER_X) + rowHeight,
                      dropMark->position == DROP_AFTER ? top + rowHeight : top);
    AddBlock(start - iVec2(0, thickness / 2), iVec2(size.x - start.x - 1, thickness), colors[COLOR_SELECTION]);
    AddBlock(start - iVec2(ring, ring / 2), iVec2(ring), colors[COLOR_SELECTION], true, float(ring / 2));
}

} // namespace BrelkEngine
