#include "Classes/GUI/Widget.h"

#include "Classes/Core/Report.h"

#include <algorithm>

namespace BrelkEngine {

void Widget::SetText(const WString& newText) {
    if (newText == text) return;
    ownText = newText;
    Redraw();
}

void Widget::AddText(const WString& more) {
    SetText(text + more);
}

WString Widget::GetText(bool selected) const {
    return selected ? WString() : text;
}

void Widget::SetFontScale(float scale) {
    if (scale == fontScale) return;

    // Setting the text anew makes widgets that keep a text layout build it at the new size.
    BeginUpdate();
    const WString kept = GetText();
    SetText("");
    fontScale = scale;
    SetText(kept);
    EndUpdate();
}

void Widget::SetFontBold(bool on) {
    if (std::exchange(bold, on) != on) Redraw();
}

void Widget::SetRange(double minimum, double maximum, double step) {
    if (range == dVec2(minimum, maximum)) return;
    range = dVec2(minimum, maximum);
    SetValue(value);
    rangeStep = step;
    Redraw();
}

void Widget::SetValue(double newValue) {
    const double clamped = std::min(std::max(newValue, range.x), range.y);
    if (std::exchange(value, clamped) != clamped) Redraw();
}

void Widget::SetProgress(double fraction) {
    if (std::exchange(progress, fraction) != fraction) Redraw();
}

void Widget::SetState(WidgetState newState) {
    if (std::exchange(state, newState) != newState) Redraw();
}

WidgetItem& Widget::ItemAt(int index) {
    CheckIndex(index, items.size());
    return ownItems[index];
}

int Widget::AddItem(const WString& itemText, bool selected) {
    const int index = CountItems();
    WidgetItem item;
    item.text = itemText;
    if (PassesFilter(item)) filteredItems.push_back(index);
    ownItems.push_back(std::move(item));
    if (selected)
        SelectItem(index);
    else
        Redraw();
    return index;
}

void Widget::RemoveItem(int index) {
    CheckIndex(index, items.size());
    ownItems.erase(ownItems.begin() + index);
    ApplyFilter();
    if (selectedItem >= CountItems()) SelectItem(CountItems() - 1);
    Redraw();
}

void Widget::ClearItems() {
    if (items.empty()) return;
    selectedItem = -1;
    ownItems.clear();
    filteredItems.clear();
    Redraw();
}

void Widget::ModifyItem(int index, const WString& itemText) {
    Assert(index >= 0 && index < CountItems());
    ownItems[index].text = itemText;
    if (!filterText.empty()) ApplyFilter();
    Redraw();
}

void Widget::SelectItem(int index) {
    if (index == selectedItem) return;
    if (index != -1) CheckIndex(index, items.size());
    selectedItem = index;
    Redraw();
}

void Widget::SetItemText(int index, const WString& itemText) {
    ItemAt(index).text = itemText;
    if (!filterText.empty()) ApplyFilter();
    RefreshItems();
}

WString Widget::GetItemText(int index) const {
    CheckIndex(index, items.size());
    return items[index].text;
}

void Widget::SetItemIcon(int index, std::shared_ptr<Icon> itemIcon, float scale) {
    WidgetItem& item = ItemAt(index);
    item.icon = std::move(itemIcon);
    item.iconScale = scale;
    RefreshItems();
}

void Widget::SetItemPixmap(int index, std::shared_ptr<Pixmap> itemPixmap) {
    ItemAt(index).pixmap = std::move(itemPixmap);
    RefreshItems();
}

void Widget::SetItemExtra(int index, std::shared_ptr<Object> object) {
    ItemAt(index).extra = std::move(object);
}

std::shared_ptr<Object> Widget::GetItemExtra(int index) const {
    CheckIndex(index, items.size());
    return items[index].extra;
}

void Widget::SetItemState(int index, WidgetState itemState) {
    ItemAt(index).state = itemState;
    if (itemState == STATE_ON)
        selectedItem = index;
    else if (index == GetSelectedItem())
        selectedItem = -1;
    RefreshItems();
}

void Widget::RefreshItems() {
    Redraw();
}

void Widget::SetFilter(const WString& filter) {
    if (filter == filterText) return;
    filterText = filter;
    ApplyFilter();
    Redraw();
}

bool Widget::PassesFilter(const WidgetItem& item) const {
    return filterText.empty() || item.text.Contains(filterText);
}

void Widget::ApplyFilter() {
    filteredItems.clear();
    for (int index = 0; index < CountItems(); ++index)
        if (PassesFilter(items[index])) filteredItems.push_back(index);
}

} // namespace BrelkEngine
