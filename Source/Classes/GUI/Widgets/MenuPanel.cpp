#include "Classes/GUI/Widgets/MenuPanel.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Window.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr float ENTRY_HEIGHT = 24;
constexpr float SEPARATOR_HEIGHT = 9;
constexpr float MARGIN = 4;
constexpr float SMALLEST_WIDTH = 164;
constexpr float ICON_X = 12;
constexpr float ICON_WIDTH = 16;
constexpr float TEXT_X = 40;
constexpr float RIGHT_MARGIN = 12;
constexpr float ARROW_WIDTH = 14;
constexpr float MARK_SCALE = 0.8f;
constexpr float SCROLL_ARROW_HEIGHT = 16;
constexpr int WHEEL_ROWS = 3;
constexpr int SCROLL_MILLISECONDS = 50;

Vec4 Average(const Vec4& a, const Vec4& b) {
    return (a + b) * 0.5f;
}

} // namespace

std::vector<MenuPanel::Row> MenuPanel::LayOutRows() const {
    std::vector<Row> rows;
    const auto owner = ownerMenu.lock();
    if (!owner) return rows;
    int y = Scaled(MARGIN) - scrollOffset;
    for (const auto& entry : owner->GetEntries()) {
        const bool separator = entry->GetText().empty();
        rows.push_back({entry, y, Scaled(separator ? SEPARATOR_HEIGHT : ENTRY_HEIGHT), separator});
        y += rows.back().height;
    }
    return rows;
}

iVec2 MenuPanel::MeasureRows() const {
    iVec2 extent(Scaled(SMALLEST_WIDTH), 2 * Scaled(MARGIN));
    for (const Row& row : LayOutRows()) {
        const float arrow = row.entry->GetKids().empty() ? 0 : ARROW_WIDTH + MARGIN;
        extent.x = std::max(extent.x, MeasureCaption(row.entry->GetText()) + Scaled(TEXT_X + arrow + RIGHT_MARGIN));
        extent.y += row.height;
    }
    return extent;
}

void MenuPanel::Reset() {
    scrollOffset = 0;
    KeepScrolling(0);
    ClearHighlight();
}

bool MenuPanel::HasMore(int direction) const {
    return direction < 0 ? scrollOffset > 0 : direction > 0 && scrollOffset + size.y < MeasureRows().y;
}

void MenuPanel::Scroll(int distance) {
    const int offset = std::max(std::min(scrollOffset + distance, MeasureRows().y - size.y), 0);
    if (std::exchange(scrollOffset, offset) != offset) Redraw();
}

void MenuPanel::KeepScrolling(int direction) {
    if (std::exchange(scrollDirection, direction) == direction) return;
    scrollTimer = direction == 0 ? nullptr : CreateTimer(SCROLL_MILLISECONDS);
    if (!scrollTimer) return;
    Listen(EVENT_TIMERTICK, scrollTimer, [this](const Event&) {
        if (!scrollTimer) return false; // a tick that was under way
        Scroll(scrollDirection * Scaled(ENTRY_HEIGHT));
        if (!HasMore(scrollDirection)) MouseMove(pointer.x, pointer.y); // which is now on a row
        return false;
    });
}

void MenuPanel::ClearHighlight() {
    if (!std::exchange(highlighted, {}).expired()) Redraw();
}

void MenuPanel::Draw(int, int, int, int) {
    blocks.clear();
    const auto owner = ownerMenu.lock();
    if (!owner) return;

    // The frame's top edge lies outside, so that the pop-up joins its title.
    AddBlock(iVec2(), size, Vec4(colors[COLOR_POPUP].xyz(), 1));
    AddBlock(iVec2(0, -1), size + iVec2(0, 1), colors[COLOR_MENU_BORDER], true);
    const int left = Scaled(TEXT_X);
    for (const Row& row : LayOutRows()) {
        if (row.separator)
            AddBlock(iVec2(left, row.y + row.height / 2), iVec2(size.x - left - 2, 1),
                     row.entry->GetColor(COLOR_MENU_BORDER));
        else
            DrawEntry(row, *owner);
    }
    for (const int direction : {-1, 1})
        if (HasMore(direction)) DrawArrow(direction);
}

void MenuPanel::DrawArrow(int direction) {
    const int height = Scaled(SCROLL_ARROW_HEIGHT), y = direction < 0 ? 0 : size.y - height;
    AddBlock(iVec2(1, y), iVec2(size.x - 2, height - (direction > 0)), Vec4(colors[COLOR_POPUP].xyz(), 1));
    const auto& icons = GetDefaultIcons();
    blocks.emplace_back().ShowIcon(GetScale(), direction < 0 ? icons.arrowUpIcon : icons.arrowDownIcon, MARK_SCALE,
                                   colors[COLOR_FOREGROUND], iVec2(0, y), iVec2(size.x, height));
}

void MenuPanel::DrawEntry(const Row& row, const Menu& owner) {
    const Menu& entry = *row.entry;
    if (row.entry == highlighted.lock())
        AddBlock(iVec2(1, row.y), iVec2(size.x - 2, row.height), owner.GetColor(COLOR_HIGHLIGHT));

    const Vec4 ink = entry.GetColor(COLOR_FOREGROUND);
    AddBlock(entry.GetText(), iVec2(Scaled(TEXT_X), row.y), iVec2(size.x - Scaled(TEXT_X), row.height),
             entry.GetDisabled() ? Average(ink, entry.GetColor(COLOR_POPUP)) : ink, TEXT_MIDDLE);

    const auto drawIcon = [&](const std::shared_ptr<Icon>& image, float scale, const Vec4& tint, int x, float width) {
        blocks.emplace_back().ShowIcon(GetScale(), image, scale, tint, iVec2(x, row.y),
                                       iVec2(Scaled(width), row.height));
    };
    if (entry.GetState() == STATE_ON)
        drawIcon(GetDefaultIcons().checkIcon, MARK_SCALE, colors[COLOR_FOREGROUND], Scaled(ICON_X), ICON_WIDTH);
    else if (entry.GetIcon())
        drawIcon(entry.GetIcon(), 1, colors[COLOR_FOREGROUND], Scaled(ICON_X), ICON_WIDTH);

    if (entry.GetKids().empty()) return;
    const Vec4 tint = row.entry == owner.GetOpenChild() ? colors[COLOR_SELECTION]
                                                        : Average(colors[COLOR_MENU_BORDER], colors[COLOR_FOREGROUND]);
    drawIcon(GetDefaultIcons().arrowRightIcon, MARK_SCALE, tint, size.x - Scaled(RIGHT_MARGIN + ARROW_WIDTH),
             ARROW_WIDTH);
}

void MenuPanel::MouseEnter(int x, int y) {
    Widget::MouseEnter(x, y);
    MouseMove(x, y);
}

void MenuPanel::MouseMove(int x, int y) {
    const auto owner = ownerMenu.lock();
    if (!owner) return;
    pointer = {x, y};
    const int arrow = Scaled(SCROLL_ARROW_HEIGHT), direction = y < arrow ? -1 : y >= size.y - arrow ? 1 : 0;
    KeepScrolling(IsInside(x, y) && HasMore(direction) ? direction : 0);
    if (scrollDirection != 0) {
        owner->CloseMenu();
        return ClearHighlight();
    }

    // The margins count as the first and the last row.
    const int margin = Scaled(MARGIN), inner = std::min(std::max(y, margin), size.y - margin - 1);
    const auto rows = LayOutRows();
    const auto row =
        std::ranges::find_if(rows, [&](const Row& candidate) { return inner < candidate.y + candidate.height; });
    if (!IsInside(x, y) || row == rows.end() || row->separator) return MouseLeave(x, y);
    if (std::exchange(highlighted, row->entry).lock() == row->entry) return;

    const iVec2 corner = TransformCoord(size.x, row->y - margin, GetWindow(), nullptr);
    owner->OpenPopup(row->entry, corner.x, corner.y);
    Redraw();
}

void MenuPanel::MouseLeave(int, int) {
    KeepScrolling(0);
    if (const auto owner = ownerMenu.lock(); owner && !owner->GetOpenChild()) ClearHighlight();
}

void MenuPanel::MouseWheel(int delta, int x, int y) {
    Scroll(delta * WHEEL_ROWS * Scaled(ENTRY_HEIGHT));
    MouseMove(x, y);
}

void MenuPanel::MouseUp(int, int, int) {
    const auto entry = highlighted.lock();
    if (!entry || entry->GetDisabled()) return;
    const auto bar = entry->GetRootMenu();
    bar->CloseMenu();
    EmitEvent(EVENT_WIDGETACTION, entry);
    EmitEvent(EVENT_WIDGETACTION, bar, 0, 0, 0, 0, 0, entry);
}

} // namespace BrelkEngine
