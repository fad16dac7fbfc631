#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

enum SliderStyle {
    SLIDER_DEFAULT = 0,
    SLIDER_TRACKBAR = 0,
    SLIDER_HORIZONTAL = 0,
    SLIDER_SCROLLBAR = 1, ///< the range is (visible amount, total) and the value the first visible unit
    SLIDER_STEPPER = 2,   ///< two arrows and nothing else
    SLIDER_VERTICAL = 4,
};

/// A trackbar, scrollbar or stepper. Emits EVENT_WIDGETACTION with the value's whole part when the user changes that.
class Slider : public Widget {
public:
    Slider() : Widget("Slider") {}

    void SetValue(double newValue) override;

    /// Start and length of the knob along the axis, in pixels.
    iVec2 GetKnobRect() const;

    /// The value at a distance in pixels along the axis; in a scrollbar, the number of pages before it.
    int PositionToValue(int position) const;
    bool IsDragging() const { return dragging; }

    /// Forgets the hovered part and ends a drag.
    void ResetPointer();

    /// Moves the value as the wheel does, and reports it, but leaves the focus where it is.
    void Scroll(int notches);

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    void KeyDown(int key) override;
    void KeyUp(int key) override;
    void LoseFocus() override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    enum class Part { None, Decrement, Increment, Knob };

    bool IsScrollbar() const { return style & SLIDER_SCROLLBAR; }
    bool IsStepper() const { return style & SLIDER_STEPPER && !IsScrollbar(); }

    /// Converts between (x, y) and (along the axis, across it), in either direction.
    iVec2 Oriented(const iVec2& pair) const { return style & SLIDER_VERTICAL ? iVec2(pair.y, pair.x) : pair; }

    iVec2 TrackbarKnobSize() const;
    int TrackbarKnobOffset() const;
    Part PartAt(int x, int y) const;
    void Hover(Part part);
    void Change(double newValue);
    void RepeatStep(double step);
    void StartRepeat(int milliseconds);
    void PressTrack(const iVec2& point);
    void DragKnob(int along);
    void DrawArrowBar();
    void DrawTrackbar();

    Part hoverPart = Part::None;
    bool dragging = false;
    int grabOffset = 0, dragStartValue = 0;
    std::shared_ptr<Timer> repeatTimer;
};

/// Null without a parent.
std::shared_ptr<Slider> CreateSlider(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                     int style = SLIDER_DEFAULT);

} // namespace BrelkEngine
