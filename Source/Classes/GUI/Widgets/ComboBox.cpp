#include "Classes/GUI/Widgets/ComboBox.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ArrowKeys.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/ScrollContainer.h"
#include "Classes/GUI/Widgets/ShortText.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Window.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float TEXT_INDENT = 4;
constexpr float ARROW_SCALE = 0.75f;
constexpr float FACE_SHADE = 0.75f;

/// A list that does not fit on the screen is cut down to a multiple of this.
constexpr int ROW_UNIT = 22;

int WholeRows(int pixels) {
    return pixels - pixels % ROW_UNIT;
}

} // namespace

void ComboBox::ShowPopup() {
    if (popupOpen || !popup.Prepare(GetInterface())) return;
    if (!popupList || popupList->GetInterface() != popup.GetInterface()) {
        popupList = CreateListBox(0, 0, 0, 0, popup.GetInterface()->GetRoot());
        popupList->ownerComboBox = Self<ComboBox>();
    }
    popupOpen = true;
    popupList->scrollbar->ResetPointer();
    popupList->scrollOffset = 0;
    FillList();
    popupList->Activate();
    Redraw();
}

/// Makes the open list a copy of this box.
void ComboBox::FillList() {
    if (!popupOpen) return;
    ListBox& list = *popupList;
    list.ownItems = items;
    list.filterText = filterText;
    list.filteredItems = filteredItems;
    list.fontScale = fontScale;
    list.bold = bold;
    list.colors = colors;
    list.colors[COLOR_SUNKEN] = colors[COLOR_POPUP];
    PlacePopup();
    list.UpdateScrollbar();
    list.SelectItem(selectedItem);
    list.Redraw();
    if (list.size.y > 0)
        popup.Show();
    else
        popup.Hide();
}

void ComboBox::PlacePopup() {
    const iVec2 corner = TransformCoord(GetPosition(true), GetWindow(), nullptr);
    const int fullHeight = popupList->GetRowHeight() * int(filteredItems.size()), below = corner.y + size.y - 1;
    int top = below, height = fullHeight;

    if (const auto display = GetDisplayAt(corner.x, below)) {
        const iVec4 area = display->GetWorkArea();
        const int roomBelow = area.y + area.w - below;
        if (fullHeight > roomBelow) {
            height = WholeRows(roomBelow);
            const bool inLowerHalf = area.y + area.w / 2 < below - size.y / 2;
            if (inLowerHalf || area.y < below - height) {
                height = std::min(fullHeight, WholeRows(below - size.y - area.y));
                top = corner.y - height + 1;
            }
        }
    }
    popupList->SetShape(0, 0, size.x, std::max(height, 0));
    if (height > 0) popup.Place(iVec2(corner.x, top), iVec2(size.x, height));
}

void ComboBox::HidePopup() {
    if (!std::exchange(popupOpen, false)) return;
    popup.Hide();
    Redraw();
}

int ComboBox::AddItem(const WString& itemText, bool selected) {
    const int index = Widget::AddItem(itemText, selected);
    FillList();
    return index;
}

void ComboBox::RemoveItem(int index) {
    Widget::RemoveItem(index);
    FillList();
}

void ComboBox::ClearItems() {
    Widget::ClearItems();
    FillList();
}

void ComboBox::ModifyItem(int index, const WString& itemText) {
    Widget::ModifyItem(index, itemText);
    FillList();
}

void ComboBox::SetFilter(const WString& filter) {
    Widget::SetFilter(filter);
    FillList();
}

void ComboBox::RefreshItems() {
    Widget::RefreshItems();
    FillList();
}

void ComboBox::RefreshIcons() {
    HidePopup();
    Widget::RefreshIcons();
}

void ComboBox::ResetColor(int role) {
    HidePopup();
    Widget::ResetColor(role);
}

void ComboBox::Draw(int, int, int, int) {
    enum Block { FACE, FRAME, CAPTION, ARROW, BLOCK_COUNT };
    blocks.resize(BLOCK_COUNT);
    const Vec4& face = colors[COLOR_BACKGROUND];
    blocks[FACE].ShowRect({}, size, popupOpen ? Vec4(face.xyz() * FACE_SHADE, face.a) : face, cornerRadius,
                          popupOpen ? 1 : FACE_SHADE);
    blocks[FRAME].ShowOutline({}, size, colors[COLOR_BORDER], cornerRadius);

    const int indent = Scaled(TEXT_INDENT);
    const WString caption =
        ShortenText(selectedItem < 0 ? WString() : Translated(items[selectedItem].text), size.x - size.y - indent,
                    [this](const WString& sample) { return MeasureText(sample); });
    blocks[CAPTION].ShowText(caption, iVec2(indent, 0), size, colors[COLOR_FOREGROUND], TEXT_MIDDLE | TEXT_VERBATIM);
    blocks[CAPTION].hidden = caption.empty();
    blocks[ARROW].ShowIcon(GetScale(), GetDefaultIcons().comboArrowIcon, ARROW_SCALE, colors[COLOR_FOREGROUND],
                           iVec2(size.x - size.y, 0), iVec2(size.y));
}

void ComboBox::Choose(int index) {
    if (index == selectedItem || GetDisabled()) return; // perhaps since the list was opened
    SelectItem(index);
    Emit(EVENT_WIDGETSELECT, index);
}

bool ComboBox::IsSelectable(int index) const {
    return selectableRange == iVec2(-1, -1) ||
           (index >= selectableRange.x && index - selectableRange.x < selectableRange.y);
}

void ComboBox::MouseDown(int button, int, int) {
    if (button == MOUSE_LEFT) popupOpen ? HidePopup() : ShowPopup();
}

void ComboBox::MouseWheel(int delta, int, int) {
    if (ScrollContainerOf(*this, delta) || popupOpen || CountItems() < 2) return;
    const int index = std::clamp(selectedItem + delta, 0, CountItems() - 1);
    if (IsSelectable(index)) Choose(index);
}

/// Keeps Enter and Escape from a dialog's buttons while they are meant for the list.
bool ComboBox::HandleWhileOpen(int key) {
    if (!popupOpen) return false;
    KeyDown(key);
    return true;
}

void ComboBox::KeyDown(int key) {
    const int direction = ArrowKeyDirection(key);
    if (direction != 0 && popupOpen) {
        const int index = popupList->NeighborOfSelection(direction);
        if (index >= 0 && IsSelectable(index)) popupList->SelectItem(index);
        return;
    }

    if (const int index = selectedItem + direction; direction != 0 && index >= 0 && index < CountItems()) {
        if (!IsSelectable(index)) return;
        Choose(index);
    } else if (popupOpen && (key == KEY_ENTER || key == KEY_ESCAPE)) {
        HidePopup();
        if (key == KEY_ENTER) Choose(popupList->GetSelectedItem());
    }
    Widget::KeyDown(key);
}

std::shared_ptr<ComboBox> CreateComboBox(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style) {
    return CreateWidget<ComboBox>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
