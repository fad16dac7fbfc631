#include "Classes/GUI/Widgets/Button.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"
#include "Classes/Images/Pixmap.h"

namespace BrelkEngine {
namespace {

enum Block { FACE, CAPTION, PICTURE, FRAME, TICK, DOT, BLOCK_COUNT };

constexpr int CORNER_RADIUS = 8;
constexpr float PICTURE_GAP = 4;
constexpr float FACE_SHADE = 0.75f;
constexpr float HOVER_LIFT = 0.05f;

constexpr float BOX_SIZE = 16;
constexpr int BOX_INSET = 2;
constexpr float CAPTION_GAP = 8;
constexpr float TICK_SCALE = 0.8f;
constexpr float DOT_SCALE = 0.4f;
constexpr float MIXED_ALPHA = 0.5f;

constexpr int BOX_STYLES = BUTTON_RADIO | BUTTON_CHECKBOX;

Vec4 Tinted(const Vec4& color, const Vec4& tint) {
    return color * 0.75f + tint * 0.25f;
}

} // namespace

Button::Button() : Widget("Button") {
    cornerRadius = CORNER_RADIUS;
    blocks.resize(BLOCK_COUNT);
}

void Button::SetState(WidgetState newState) {
    if (style & BUTTON_RADIO && newState == STATE_ON) {
        UncheckRadioNeighbors(&Widget::GetNextSibling);
        UncheckRadioNeighbors(&Widget::GetPrevSibling);
    }
    Widget::SetState(newState);
}

void Button::UncheckRadioNeighbors(std::shared_ptr<Widget> (Widget::*next)() const) {
    auto neighbor = Cast<Button>((this->*next)());
    while (neighbor && neighbor.get() != this && neighbor->style & BUTTON_RADIO) {
        neighbor->SetState(STATE_OFF);
        neighbor = Cast<Button>((*neighbor.*next)());
    }
}

void Button::MouseMove(int x, int y) {
    if (x > 0 && y > 0 && IsInside(x, y)) MouseEnter(x, y);
}

void Button::MouseEnter(int x, int y) {
    Widget::MouseEnter(x, y);
    if (!IsLeftButtonHeld() && !std::exchange(hovered, true)) Redraw();
}

void Button::MouseLeave(int x, int y) {
    Widget::MouseLeave(x, y);
    if (std::exchange(hovered, false)) Redraw();
}

void Button::MouseDown(int button, int x, int y) {
    // Not `hovered`: that lags behind until the pointer moves with the left button up.
    if (button != MOUSE_LEFT || !IsInside(x, y)) return;
    hovered = pressed = true;
    Redraw();
}

void Button::MouseUp(int, int x, int y) {
    if (!std::exchange(pressed, false)) return;
    Redraw();
    if (GetDisabled()) return; // since it was pressed

    if (style & BUTTON_RADIO) {
        if (state == STATE_OFF) {
            SetState(STATE_ON);
            Emit(EVENT_WIDGETACTION, STATE_ON);
        }
    } else if (style & (BUTTON_TOGGLE | BUTTON_CHECKBOX)) {
        SetState(state != STATE_ON);
        Emit(EVENT_WIDGETACTION, state);
    } else if (IsInside(x, y)) {
        Emit(EVENT_WIDGETACTION);
    }
    MouseMove(x, y);
}

void Button::LoseFocus() {
    hovered = pressed = false;
    Redraw();
}

bool Button::PressOkButton() {
    return PressByKey(BUTTON_OK) || Widget::PressOkButton();
}

bool Button::PressCancelButton() {
    return PressByKey(BUTTON_CANCEL) || Widget::PressCancelButton();
}

bool Button::PressByKey(ButtonStyle kind) {
    if (!(style & kind) || GetDisabled()) return false;
    Emit(EVENT_WIDGETACTION);
    return true;
}

void Button::Draw(int, int, int, int) {
    blocks.resize(BLOCK_COUNT);
    for (WidgetBlock& block : blocks) block.hidden = true;
    style& BOX_STYLES ? DrawCheckBox() : DrawPushButton();
}

void Button::DrawCheckBox() {
    const bool radio = style & BUTTON_RADIO;
    const int side = Scaled(BOX_SIZE), radius = radio ? side / 2 : 0;
    const iVec2 corner(BOX_INSET), box(side);
    const Vec4& ink = colors[COLOR_FOREGROUND];

    const Vec4 fill = pressed ? Tinted(colors[COLOR_SUNKEN], colors[COLOR_SELECTION]) : colors[COLOR_SUNKEN];
    blocks[FACE].ShowRect(corner, box, fill, radius);
    blocks[FRAME].ShowOutline(corner, box, colors[pressed || IsHighlighted() ? COLOR_SELECTION : COLOR_BORDER], radius);

    const int captionX = BOX_INSET + side + Scaled(CAPTION_GAP);
    blocks[CAPTION].ShowText(text, iVec2(captionX, BOX_INSET), iVec2(size.x - captionX, side), ink, TEXT_MIDDLE);
    if (state == STATE_OFF) return;

    if (radio) {
        const iVec2 dot(int(float(side) * DOT_SCALE));
        blocks[DOT].ShowRect(corner + (box - dot) / 2, dot, ink, dot.x / 2);
    } else {
        WidgetBlock& tick = blocks[TICK];
        const float alpha = state == STATE_MIXED ? MIXED_ALPHA : 1;
        tick.SetIcon(GetScale(), GetDefaultIcons().checkIcon, TICK_SCALE, Vec4(ink.xyz(), alpha));
        tick.position = corner + (box - tick.size) / 2;
        tick.hidden = false;
    }
}

void Button::DrawPushButton() {
    const bool flat = style & BUTTON_TOOLBAR;
    const int radius = flat ? 0 : cornerRadius;
    blocks[FACE].ShowRect({}, size, FaceColor(), radius, flat ? 1 : IsDown() ? 1 / FACE_SHADE : FACE_SHADE);
    blocks[CAPTION].ShowText(text, {}, size, colors[style & BUTTON_OK ? COLOR_SELECTED_TEXT : COLOR_FOREGROUND],
                             TEXT_CENTER | TEXT_MIDDLE);
    blocks[FRAME].ShowOutline({}, size, FrameColor(), radius);

    WidgetBlock& picture = blocks[PICTURE];
    picture.SetPixmap(pixmap, colors[COLOR_FOREGROUND]);
    if (!pixmap) return;
    const auto centred = [](int outer, int inner) { return Round(float(outer - inner) * 0.5f); };
    const int x = text.empty() ? centred(size.x, pixmap->size.x)
                               : centred(size.x, MeasureCaption(text)) - pixmap->size.x - Scaled(PICTURE_GAP);
    picture.SetShape(iVec2(x, centred(size.y, pixmap->size.y)), pixmap->size);
    picture.filter = pixmapFilter;
    picture.hidden = false;
}

Vec4 Button::FaceColor() const {
    if (style & BUTTON_TOOLBAR) {
        if (IsDown()) return Tinted(colors[COLOR_BACKGROUND], colors[COLOR_SELECTION]);
        return colors[IsHighlighted() ? COLOR_HIGHLIGHT : COLOR_BACKGROUND];
    }
    const Vec4& base = colors[style & BUTTON_OK ? COLOR_SELECTION : COLOR_BACKGROUND];
    if (IsDown()) return base * FACE_SHADE;
    return IsHighlighted() ? base + HOVER_LIFT : base;
}

Vec4 Button::FrameColor() const {
    const bool marked = style & BUTTON_TOOLBAR ? IsDown() : !(style & BUTTON_OK) && IsHighlighted();
    return colors[marked ? COLOR_SELECTION : COLOR_BORDER];
}

std::shared_ptr<Button> CreateButton(const WString& text, int x, int y, int width, int height,
                                     std::shared_ptr<Widget> parent, int style) {
    return CreateWidget<Button>(text, x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
