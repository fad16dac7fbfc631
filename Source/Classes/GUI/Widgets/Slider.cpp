#include "Classes/GUI/Widgets/Slider.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/ArrowKeys.h"
#include "Classes/GUI/Widgets/ScrollContainer.h"
#include "Classes/Images/Icon.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr int FIRST_REPEAT_MILLISECONDS = 500;
constexpr int REPEAT_MILLISECONDS = 100;
constexpr int SCROLL_STEPS = 3;
constexpr int DEFAULT_SCROLL_TOTAL = 10;
constexpr double TRACK_JUMP_SHARE = 0.333;

constexpr float ARROW_SIZE = 16;
constexpr float STEPPER_ARROW_SCALE = 0.75f;
constexpr int SMALLEST_KNOB = 4;
constexpr float TRACK_THICKNESS = 4;
constexpr float KNOB_SHIFT = 2;
constexpr float HOVER_BRIGHTNESS = 1.1f;

int WholePart(double number) {
    return SaturateCast<int>(std::trunc(number));
}

const std::shared_ptr<Icon>& KnobIcon(int style) {
    return style & SLIDER_VERTICAL ? GetDefaultIcons().knobRightIcon : GetDefaultIcons().knobDownIcon;
}

} // namespace

void Slider::SetValue(double newValue) {
    if (!IsScrollbar()) return Widget::SetValue(newValue);
    const double clamped = std::max(0.0, std::min(newValue, range.y - range.x));
    if (std::exchange(value, clamped) != clamped) Redraw();
}

void Slider::Change(double newValue) {
    if (GetDisabled()) return; // while it was held
    const int before = WholePart(value);
    SetValue(newValue);
    if (WholePart(value) != before) Emit(EVENT_WIDGETACTION, WholePart(value));
}

/// Along the axis and across it.
iVec2 Slider::TrackbarKnobSize() const {
    const Vec2 extent = Vec2(KnobIcon(style)->size) * (fontScale * GetScale());
    return Oriented(iVec2(Round(extent.x), Round(extent.y)));
}

/// Across the axis.
int Slider::TrackbarKnobOffset() const {
    return Round(float(Oriented(size).y - TrackbarKnobSize().y) * 0.5f) + int(KNOB_SHIFT * fontScale * GetScale());
}

iVec2 Slider::GetKnobRect() const {
    const iVec2 extent = Oriented(size);
    const double travel = range.y - range.x;
    if (!IsScrollbar()) {
        const int length = TrackbarKnobSize().x;
        return {travel > 0 ? int(Round((value - range.x) / travel * (extent.x - length))) : 0, length};
    }

    const int arrow = Scaled(ARROW_SIZE), track = extent.x - 2 * extent.y;
    if (travel <= 0 || range.y <= 0) return {arrow, std::max(track, SMALLEST_KNOB)};
    const int length = std::max(int(Round(track * range.x / range.y)), SMALLEST_KNOB);
    return {WholePart(arrow + value / travel * (extent.x - 2 * arrow - length)), length};
}

int Slider::PositionToValue(int position) const {
    const double length = std::max(Oriented(size).x, 1);
    if (!IsScrollbar()) return WholePart(std::round(position / length * (range.y - range.x)) + range.x);
    if (range.x <= 0 || range.y <= 0) return 0;

    const int arrow = Scaled(ARROW_SIZE), grip = dragging && style & SLIDER_VERTICAL ? grabOffset : GetKnobRect().y / 2;
    const double pages = range.y / range.x, track = (length - 2 * arrow) * (2 - std::ceil(pages) / pages);
    return track > 0 ? WholePart(std::round((position - grip - arrow) / track * pages)) : 0;
}

Slider::Part Slider::PartAt(int x, int y) const {
    if (!IsInside(x, y)) return Part::None;
    if (IsStepper())
        return (style & SLIDER_VERTICAL ? y > size.y / 2 : x <= size.x / 2) ? Part::Decrement : Part::Increment;

    const iVec2 point = Oriented({x, y}), extent = Oriented(size), knob = GetKnobRect();
    const int intoKnob = point.x - knob.x;
    if (IsScrollbar()) {
        if (point.x < extent.y) return Part::Decrement;
        if (point.x > extent.x - extent.y) return Part::Increment;
        return intoKnob >= 0 && intoKnob < knob.y ? Part::Knob : Part::None;
    }
    const bool onKnob = intoKnob >= 0 && intoKnob <= knob.y && point.y < TrackbarKnobOffset() + TrackbarKnobSize().y;
    return onKnob ? Part::Knob : Part::None;
}

void Slider::Hover(Part part) {
    if (std::exchange(hoverPart, part) != part) Redraw();
}

void Slider::ResetPointer() {
    repeatTimer.reset();
    if (std::exchange(dragging, false)) Redraw();
    Hover(Part::None);
}

void Slider::MouseMove(int x, int y) {
    if (dragging)
        DragKnob(Oriented({x, y}).x);
    else
        Hover(PartAt(x, y));
}

void Slider::DragKnob(int along) {
    if (!IsScrollbar()) return Change(PositionToValue(along));
    const iVec2 extent = Oriented(size);
    const int room = extent.x - 2 * extent.y - GetKnobRect().y;
    if (room > 0) Change(dragStartValue + std::round((along - grabOffset) * (range.y - range.x) / room));
}

void Slider::MouseEnter(int x, int y) {
    Widget::MouseEnter(x, y);
    MouseMove(x, y);
}

void Slider::MouseLeave(int, int) {
    Hover(Part::None);
}

void Slider::MouseDown(int button, int x, int y) {
    if (button != MOUSE_LEFT || dragging) return;
    Hover(PartAt(x, y));
    const iVec2 point = Oriented({x, y});
    if (hoverPart == Part::Knob) {
        dragging = true;
        grabOffset = point.x;
        dragStartValue = WholePart(value);
        return;
    }

    if (hoverPart == Part::None) {
        PressTrack(point);
    } else {
        StartRepeat(FIRST_REPEAT_MILLISECONDS);
        RepeatStep(std::round(rangeStep));
    }
    MouseMove(x, y);
}

void Slider::PressTrack(const iVec2& point) {
    const iVec2 knob = GetKnobRect();
    if (IsScrollbar())
        return Change(std::trunc(value + (point.x > knob.x + knob.y ? 1 : -1) * SCROLL_STEPS * rangeStep));
    if (IsStepper() || point.y >= TrackbarKnobOffset() + TrackbarKnobSize().y) return;

    const double jump = std::max(1.0, std::round((range.y - range.x) * TRACK_JUMP_SHARE));
    if (point.x > knob.x + knob.y / 2)
        Change(std::min(PositionToValue(point.x), WholePart(value + jump)));
    else
        Change(std::max(PositionToValue(point.x), WholePart(value - jump)));
}

/// One step for the arrow under the pointer, so that repeating pauses while the pointer is off it.
void Slider::RepeatStep(double step) {
    if (hoverPart == Part::Decrement)
        Change(value - step);
    else if (hoverPart == Part::Increment)
        Change(value + step);
}

void Slider::StartRepeat(int milliseconds) {
    repeatTimer = CreateTimer(milliseconds);
    Listen(EVENT_TIMERTICK, repeatTimer, [this, milliseconds](const Event&) {
        if (!repeatTimer) return false;
        if (milliseconds != REPEAT_MILLISECONDS) StartRepeat(REPEAT_MILLISECONDS);
        RepeatStep(rangeStep);
        return false;
    });
}

void Slider::MouseUp(int button, int x, int y) {
    if (button == MOUSE_LEFT) repeatTimer.reset();
    if (std::exchange(dragging, false)) Redraw();
    MouseMove(x, y);
}

void Slider::LoseFocus() {
    // The release will go to another widget.
    ResetPointer();
}

void Slider::Scroll(int notches) {
    Change(value + notches * rangeStep * (IsScrollbar() ? SCROLL_STEPS : IsStepper() ? -1 : 1));
}

void Slider::MouseWheel(int delta, int x, int y) {
    if (IsScrollbar() ? !(style & SLIDER_VERTICAL) : ScrollContainerOf(*this, delta)) return;
    Activate();
    Scroll(delta);
    if (!dragging) Hover(PartAt(x, y));
}

void Slider::KeyDown(int key) {
    if (IsScrollbar()) {
        if (const auto owner = GetParent()) owner->KeyDown(key);
        return;
    }
    Change(value + ArrowKeyDirection(key));
    if (const auto ui = GetInterface(); ui && ui->GetHoveredWidget().get() == this && !dragging) {
        const iVec2 pointer = ui->GetMousePosition().xy() - GetPosition(true);
        Hover(PartAt(pointer.x, pointer.y));
    }
    Widget::KeyDown(key);
}

void Slider::KeyUp(int key) {
    // The owner was told of the press, and would take Shift or Control for held.
    if (const auto owner = GetParent(); owner && IsScrollbar())
        owner->KeyUp(key);
    else
        Widget::KeyUp(key);
}

void Slider::Draw(int, int, int, int) {
    if (IsScrollbar() || IsStepper())
        DrawArrowBar();
    else
        DrawTrackbar();
}

void Slider::DrawArrowBar() {
    enum Block { BACKGROUND, FIRST_ARROW, SECOND_ARROW, KNOB, FRAME, BLOCK_COUNT };
    blocks.resize(BLOCK_COUNT);
    blocks[BACKGROUND].ShowRect({}, size, colors[COLOR_RAISED]);
    blocks[FRAME].ShowOutline({}, size, colors[COLOR_BORDER]);

    const bool vertical = style & SLIDER_VERTICAL, upIncrements = vertical && IsStepper();
    const iVec2 extent = Oriented(size), button(IsStepper() ? extent.x / 2 : extent.y, extent.y);
    const auto drawArrow = [&](Block block, const std::shared_ptr<Icon>& arrow, int along, bool increments) {
        const bool lit = hoverPart == (increments ? Part::Increment : Part::Decrement);
        blocks[block].ShowIcon(GetScale(), arrow, IsStepper() ? STEPPER_ARROW_SCALE : 1,
                               colors[lit ? COLOR_SELECTION : COLOR_SLIDER_ARROW], Oriented({along, 0}),
                               Oriented(button));
    };
    const DefaultIcons& icons = GetDefaultIcons();
    drawArrow(FIRST_ARROW, vertical ? icons.arrowUpIcon : icons.arrowLeftIcon, 0, upIncrements);
    drawArrow(SECOND_ARROW, vertical ? icons.arrowDownIcon : icons.arrowRightIcon, extent.x - button.x, !upIncrements);
    if (IsStepper()) return;

    const iVec2 knob = GetKnobRect();
    const bool lit = hoverPart == Part::Knob || dragging;
    blocks[KNOB].ShowRect(Oriented({knob.x, 0}), Oriented({knob.y, extent.y}),
                          colors[lit ? COLOR_SLIDER_TRACK_HOVERED : COLOR_SLIDER_TRACK]);
}

void Slider::DrawTrackbar() {
    enum Block { TRACK, OUTLINE, KNOB, BLOCK_COUNT };
    blocks.resize(BLOCK_COUNT);
    const iVec2 extent = Oriented(size);
    const int thickness = Scaled(TRACK_THICKNESS);
    const iVec2 corner = Oriented({0, Round(float(extent.y - thickness) * 0.5f)}),
                track = Oriented({extent.x, thickness});
    blocks[TRACK].ShowRect(corner, track, colors[COLOR_SUNKEN], thickness / 2);
    blocks[OUTLINE].ShowOutline(corner, track, colors[COLOR_BORDER], thickness / 2);

    const Vec4 tint = colors[COLOR_SELECTION] * (hoverPart == Part::Knob || dragging ? HOVER_BRIGHTNESS : 1);
    blocks[KNOB].ShowIcon(GetScale(), KnobIcon(style), fontScale, tint,
                          Oriented({GetKnobRect().x, TrackbarKnobOffset()}), Oriented(TrackbarKnobSize()));
}

std::shared_ptr<Slider> CreateSlider(int x, int y, int width, int height, std::shared_ptr<Widget> parent, int style) {
    auto slider = CreateWidget<Slider>("", x, y, width, height, std::move(parent), style);
    if (slider && style & SLIDER_SCROLLBAR) slider->SetRange(1, DEFAULT_SCROLL_TOTAL);
    return slider;
}

} // namespace BrelkEngine
