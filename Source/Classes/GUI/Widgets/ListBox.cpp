#include "Classes/GUI/Widgets/ListBox.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ArrowKeys.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Slider.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float ROW_SPACING = 1.5f;
constexpr float GAP = 4;

} // namespace

void ListBox::CreateKids() {
    scrollbar = CreateSlider(0, 0, 0, 0, Self<Widget>(), SLIDER_SCROLLBAR | SLIDER_VERTICAL);
    Listen(EVENT_WIDGETACTION, scrollbar, [this](const Event& event) {
        scrollOffset = GetRowHeight() * event.data;
        Redraw();
        return false;
    });
}

int ListBox::GetRowHeight() const {
    return Round(float(MeasureLineHeight()) * ROW_SPACING);
}

int ListBox::GetRowWidth() const {
    return scrollbar->GetHidden() ? size.x : scrollbar->GetPosition().x;
}

void ListBox::UpdateScrollbar() {
    const int rowHeight = GetRowHeight(), rowCount = int(filteredItems.size()), thickness = Scaled(defaultRowHeight);
    const bool needed = size.y < rowCount * rowHeight;
    scrollbar->SetShape(size.x - thickness, 0, thickness, size.y);
    scrollbar->SetHidden(!needed);
    scrollbar->SetRange(size.y / rowHeight, rowCount);
    scrollbar->SetValue(needed ? Round(float(scrollOffset) / float(rowHeight)) : 0);

    const int offset = rowHeight * int(scrollbar->GetValue());
    if (std::exchange(scrollOffset, offset) != offset) Redraw();
}

int ListBox::AddItem(const WString& itemText, bool selected) {
    const int index = Widget::AddItem(itemText);
    UpdateScrollbar();
    if (selected) SelectItem(index);
    return index;
}

void ListBox::RemoveItem(int index) {
    Widget::RemoveItem(index);
    UpdateScrollbar();
}

void ListBox::ClearItems() {
    Widget::ClearItems();
    UpdateScrollbar();
}

void ListBox::ModifyItem(int index, const WString& itemText) {
    Widget::ModifyItem(index, itemText);
    RefreshItems();
}

void ListBox::RefreshItems() {
    if (!filterText.empty()) UpdateScrollbar();
    Widget::RefreshItems();
}

void ListBox::SetFilter(const WString& filter) {
    Widget::SetFilter(filter);
    UpdateScrollbar();
}

void ListBox::SetFontScale(float scale) {
    Widget::SetFontScale(scale);
    UpdateScrollbar();
}

int ListBox::RowOf(int index) const {
    const auto found = std::ranges::lower_bound(filteredItems, index);
    return found != filteredItems.end() && *found == index ? int(found - filteredItems.begin()) : -1;
}

int ListBox::ItemAtPoint(int x, int y) const {
    if (!IsInside(x, y)) return -1;
    const int row = (y + scrollOffset) / GetRowHeight();
    return row < std::ssize(filteredItems) ? filteredItems[row] : -1;
}

int ListBox::NeighborOfSelection(int direction) const {
    if (direction > 0) {
        const auto next = std::ranges::upper_bound(filteredItems, selectedItem);
        return next == filteredItems.end() ? -1 : *next;
    }
    const auto current = std::ranges::lower_bound(filteredItems, selectedItem);
    return direction == 0 || current == filteredItems.begin() ? -1 : *(current - 1);
}

void ListBox::SelectItem(int index) {
    if (index < -1 || index >= CountItems()) return;
    if (const int row = RowOf(index); row >= 0 && !scrollbar->GetHidden()) {
        const int rowHeight = GetRowHeight(), top = row * rowHeight + 1;
        const int offset = top < scrollOffset ? top : std::max(scrollOffset, top + rowHeight - size.y);
        if (std::exchange(scrollOffset, offset) != offset) Redraw();
        scrollbar->SetValue(scrollOffset / rowHeight);
    }
    Widget::SelectItem(index);
}

void ListBox::Draw(int, int, int, int) {
    const int rowHeight = GetRowHeight(), width = GetRowWidth();
    const auto previous = std::exchange(blocks, {}); // keeps the rasterised icons for the new blocks
    AddBlock(iVec2(), iVec2(width, size.y), colors[COLOR_SUNKEN]);
    const int end = std::min((scrollOffset + size.y) / rowHeight + 1, int(filteredItems.size()));
    for (int row = scrollOffset / rowHeight; row < end; ++row) DrawRow(row, width);
    AddBlock(iVec2(), iVec2(width, size.y), colors[COLOR_BORDER], true);
}

void ListBox::DrawRow(int row, int width) {
    const int height = GetRowHeight(), top = row * height - scrollOffset;
    const bool selected = filteredItems[row] == selectedItem;
    const WidgetItem& item = items[filteredItems[row]];
    const Vec4& ink = colors[selected ? COLOR_SELECTED_TEXT : COLOR_FOREGROUND];
    if (selected) AddBlock(iVec2(0, top), iVec2(width, height), colors[COLOR_SELECTION]);

    iVec2 at(Scaled(GAP), top + 1);
    if (AddBlock(item.icon, at, fontScale, ink) >= 0) {
        WidgetBlock& picture = blocks.back();
        picture.position.y += (height - picture.size.y) / 2;
        at.x += picture.size.x + Scaled(GAP);
    }
    AddBlock(item.text, at, iVec2(width, height), ink, TEXT_MIDDLE);
}

void ListBox::MouseDown(int button, int x, int y) {
    const int index = ItemAtPoint(x, y);
    if (index < 0) return;
    if (button == MOUSE_RIGHT) Emit(EVENT_WIDGETMENU, index);
    if (button != MOUSE_LEFT) return;

    if (index != selectedItem) {
        SelectItem(index);
        Emit(EVENT_WIDGETSELECT, index);
    }
    if (const auto owner = ownerComboBox.lock()) {
        owner->HidePopup();
        owner->Choose(index);
    }
}

void ListBox::DoubleClick(int button, int x, int y) {
    if (const int index = ItemAtPoint(x, y); index >= 0 && button == MOUSE_LEFT) Emit(EVENT_WIDGETACTION, index);
}

bool ListBox::HandleEnter() {
    if (selectedItem < 0) return false;
    Emit(EVENT_WIDGETACTION, selectedItem);
    return true;
}

void ListBox::MouseMove(int x, int y) {
    if (ownerComboBox.expired() || scrollbar->IsDragging()) return;
    if (x <= 0 || x >= GetRowWidth() - 1 || y <= 1 || y >= size.y - 1) return;
    if (const int index = ItemAtPoint(x, y - 1); index >= 0) SelectItem(index);
}

void ListBox::MouseWheel(int delta, int x, int y) {
    if (scrollbar->GetHidden()) return;
    scrollbar->Activate();
    scrollbar->Scroll(delta);
    MouseMove(x, y);
}

void ListBox::KeyDown(int key) {
    if (!ownerComboBox.expired()) return;
    if (const int index = NeighborOfSelection(ArrowKeyDirection(key)); index >= 0) {
        SelectItem(index);
        Emit(EVENT_WIDGETSELECT, index);
    }
    Widget::KeyDown(key);
}

std::shared_ptr<ListBox> CreateListBox(int x, int y, int width, int height, std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<ListBox>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
