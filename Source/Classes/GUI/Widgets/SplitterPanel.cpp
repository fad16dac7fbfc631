#include "Classes/GUI/Widgets/SplitterPanel.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr int HALF = -1;
constexpr float DIVIDER_THICKNESS = 4;

} // namespace

void SplitterPanel::CreateKids() {
    for (auto& pane : panes) pane = CreatePanel(0, 0, 0, 0, Self<Widget>());
    divider = CreatePanel(0, 0, 0, 0, Self<Widget>());
    Listen(EVENT_NONE, divider, [this](const Event& event) { return HandleDividerEvent(event); });
}

void SplitterPanel::SetStyle(int newStyle) {
    if (std::exchange(ownStyle, newStyle) != newStyle) UpdateLayout();
}

void SplitterPanel::SetFixFirstPane(bool fix) {
    if (std::exchange(fixFirstPane, fix) != fix) UpdateLayout();
}

void SplitterPanel::SetOffset(int offset) {
    offsets[Axis()] = std::max(offset, SmallestOffset());
    UpdateLayout();
}

void SplitterPanel::SetOffsets(int x, int y) {
    SetOffsets(iVec2(std::max(x, SmallestOffset()), std::max(y, SmallestOffset())));
}

void SplitterPanel::SetOffsets(const iVec2& newOffsets) {
    offsets = newOffsets;
    UpdateLayout();
}

void SplitterPanel::SetMinimumSize(int pixels) {
    minimumSize = pixels;
    for (int axis : {0, 1})
        if (offsets[axis] != HALF) offsets[axis] = std::max(offsets[axis], SmallestOffset());
    UpdateLayout();
}

void SplitterPanel::SetDividerHidden(bool hide) {
    dividerHidden = hide;
    divider->SetHidden(dividerHidden || secondPaneHidden);
}

void SplitterPanel::ShowSecondPane() {
    secondPaneHidden = false;
    UpdateLayout();
}

void SplitterPanel::HideSecondPane() {
    secondPaneHidden = true;
    UpdateLayout();
}

void SplitterPanel::FollowScale() {
    const float scale = GetScale(), factor = scale / std::exchange(offsetScale, scale);
    for (int axis : {0, 1})
        if (offsets[axis] != HALF) offsets[axis] = Round(float(offsets[axis]) * factor);
}

void SplitterPanel::ChooseOrientation() {
    const int wanted = orientationWidth < size.x ? SPLITTER_VERTICAL : SPLITTER_HORIZONTAL;
    if (orientationWidth == 0 || std::exchange(ownStyle, wanted) == wanted) return;
    if (offsets[Axis()] == 0) offsets[Axis()] = HALF;
}

void SplitterPanel::ArrangeKids() {
    FollowScale();
    panes[1]->SetHidden(secondPaneHidden);
    divider->SetHidden(dividerHidden || secondPaneHidden);
    if (secondPaneHidden) {
        Assert(ClientSize() == size);
        return panes[0]->SetShape(iVec2(), size);
    }

    ChooseOrientation();
    const int axis = Axis(), length = size[axis];
    if (offsets[axis] == HALF && length > 0) offsets[axis] = std::max(length / 2, SmallestOffset());
    const int offset = std::min(offsets[axis], std::max(LargestOffset(), 0));

    const auto place = [&](Panel& panel, int start, int end) {
        iVec2 corner, extent = size;
        corner[axis] = start;
        extent[axis] = end - start;
        panel.SetShape(corner, extent);
    };
    const int middle = fixFirstPane ? offset : length - offset;
    const int start = middle - Scaled(DIVIDER_THICKNESS / 2), end = start + Scaled(DIVIDER_THICKNESS);
    place(*panes[0], 0, start);
    place(*divider, start, end);
    place(*panes[1], end, length);
    divider->SetCursor(style & SPLITTER_VERTICAL ? CURSOR_SIZE_WE : CURSOR_SIZE_NS);
}

bool SplitterPanel::HandleDividerEvent(const Event& event) {
    switch (event.id) {
    case EVENT_MOUSEDOWN:
        if (event.data != MOUSE_LEFT) return true;
        dragging = true;
        grabPoint = event.position;
        return false;
    case EVENT_MOUSEMOVE:
        if (dragging) DragDivider(event.position + divider->GetPosition());
        return false;
    case EVENT_MOUSEUP:
        if (event.data == MOUSE_LEFT) EndDrag();
        return false;
    case EVENT_WIDGETLOSEFOCUS: EndDrag(); return true;
    default: return true;
    }
}

void SplitterPanel::DragDivider(const iVec2& point) {
    const int axis = Axis(), middle = point[axis] - grabPoint[axis] + Scaled(DIVIDER_THICKNESS / 2);
    const int offset = std::max(fixFirstPane ? middle : size[axis] - middle, SmallestOffset());
    offsets[axis] = std::min(offset, std::max(LargestOffset(), 0));
    UpdateLayout();
    if (!std::exchange(moved, true)) Report(EVENT_SIZEMOVEBEGIN, 1);
    Report(EVENT_WINDOWSIZE, 1);
}

void SplitterPanel::EndDrag() {
    dragging = false;
    if (std::exchange(moved, false)) Report(EVENT_SIZEMOVEEND, 0);
}

void SplitterPanel::Report(int id, int data) {
    iVec2 at;
    at[Axis()] = GetOffset();
    Emit(id, data, at.x, at.y);
}

std::shared_ptr<SplitterPanel> CreateSplitterPanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                                   int style) {
    return CreateWidget<SplitterPanel>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
