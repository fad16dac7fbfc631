#include "Classes/GUI/Widgets/TextField.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Surrogates.h"
#include "Classes/GUI/Clipboard.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Timer.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"

#include <algorithm>
#include <ranges>

namespace BrelkEngine {
namespace {

constexpr int BLINK_MILLISECONDS = 500;
constexpr int DOUBLE_CLICK_TOLERANCE = 1;
constexpr int TEXT_INDENT = 4;
constexpr int ICON_MARGINS = 6;

/// Texts are measured and drawn in pieces of this length, so that a long one costs little more than what is seen of it.
constexpr int PIECE_LENGTH = 1024;
constexpr char16_t PASSWORD_BULLET = u'\u2022', LINE_BREAK_SIGN = u'\u21B5';

enum class CharacterClass { Blank, Punctuation, Word };

CharacterClass Classify(char16_t unit) {
    constexpr std::u16string_view PUNCTUATION = u"<>,./\\?[]{}!@#$%^&*()-_=+|";
    if (unit == ' ' || unit == '\t') return CharacterClass::Blank;
    return PUNCTUATION.find(unit) == PUNCTUATION.npos ? CharacterClass::Word : CharacterClass::Punctuation;
}

bool IsIgnoredCharacter(int character) {
    constexpr int REDO = 25;
    return character == KEY_ENTER || character == KEY_ESCAPE || character == CHARACTER_PASTE || character == REDO ||
           character == CHARACTER_UNDO;
}

} // namespace

void TextField::SetCharFilter(CharFilter filter, std::shared_ptr<Object> extra) {
    charFilter = std::move(filter);
    charFilterExtra.reset();
    if (extra) charFilterExtra = extra;
}

WString TextField::DisplayedText(int start, int end) const {
    if (style & TEXTFIELD_PASSWORD) return WString(size_t(end - start), PASSWORD_BULLET);
    WString shown = text.Mid(start, end - start);
    std::ranges::replace(shown, LINE_SEPARATOR, LINE_BREAK_SIGN);
    return shown;
}

int TextField::GetIndent() const {
    return Scaled(float(std::max(cornerRadius, icon ? icon->size.x + ICON_MARGINS : TEXT_INDENT)));
}

/// Before scrolling, like the x of GetCharIndexAt().
int TextField::GetCaretX(int index) const {
    int x = GetIndent(), start = 0;
    while (index - start > PIECE_LENGTH) {
        const int end = PieceEnd(start);
        x += MeasureText(DisplayedText(start, end));
        start = end;
    }
    return x + MeasureText(DisplayedText(start, index));
}

int TextField::PieceEnd(int start) const {
    return NextBoundary(start + PIECE_LENGTH - 1, 1);
}

/// The character boundary nearest to x or, with `roundUp`, the first one that is not left of it.
int TextField::GetCharIndexAt(int x, bool roundUp) const {
    const auto snapped = [&](int index) { return NextBoundary(index - 1, 1); };
    const auto isLeft = [&](int index) { return GetCaretX(snapped(index)) < x; };
    const auto indices = std::views::iota(0, text.GetSize());
    const int right = snapped(int(std::ranges::partition_point(indices, isLeft) - indices.begin()));
    const int left = NextBoundary(right, -1);
    return roundUp || GetCaretX(right) - x < x - GetCaretX(left) ? right : left;
}

/// One character further, but inside the text and never between the halves of a surrogate pair.
int TextField::NextBoundary(int index, int direction) const {
    index = std::clamp(index + direction, 0, text.GetSize());
    const bool splitsPair = index > 0 && IsLowSurrogate(text[index]) && IsHighSurrogate(text[index - 1]);
    return splitsPair ? index + direction : index;
}

void TextField::ScrollToCaret() {
    const int margin = GetIndent(), room = size.x - 2 * margin, textWidth = GetCaretX(text.GetSize()) - margin;
    int left = GetCaretX(SelectionStart()), right = GetCaretX(SelectionEnd());
    if (right - left > room) left = right = GetCaretX(caret);

    if (left + scrollOffset < margin)
        scrollOffset = margin - left;
    else if (right + scrollOffset > size.x - margin)
        scrollOffset = size.x - margin - right;
    scrollOffset = std::min(std::max(scrollOffset, room - textWidth), 0);
}

/// Shows the caret at once and starts its blinking anew.
void TextField::RestartCaretBlink() {
    caretVisible = true;
    Redraw();
    if (!HasFocus() || !IsEditable()) return;
    blinkTimer = CreateTimer(BLINK_MILLISECONDS);
    Listen(EVENT_TIMERTICK, blinkTimer, [this](const Event&) {
        BlinkCaret();
        return false;
    });
}

void TextField::BlinkCaret() {
    caretVisible = !caretVisible;
    if (HasFocus())
        Redraw();
    else
        blinkTimer.reset();
}

void TextField::Draw(int, int, int, int) {
    enum Block { BACKGROUND, SELECTION, CARET, CAPTION, FRAME, PICTURE, BLOCK_COUNT };
    blocks.resize(BLOCK_COUNT);
    for (WidgetBlock& block : blocks) block.hidden = true;

    const bool editing = HasFocus() && !(style & TEXTFIELD_READONLY);
    const int lineHeight = MeasureFontHeight(), radius = Scaled(float(cornerRadius));
    const iVec2 start(GetCaretX(SelectionStart()) + scrollOffset, (size.y - lineHeight) / 2);
    blocks[BACKGROUND].ShowRect({}, size, colors[COLOR_SUNKEN], radius);
    if (caret != anchor)
        blocks[SELECTION].ShowRect(start, iVec2(GetCaretX(SelectionEnd()) + scrollOffset - start.x, lineHeight),
                                   colors[COLOR_HIGHLIGHT]);
    else if (editing && caretVisible)
        blocks[CARET].ShowRect(start - iVec2(0, 1), iVec2(1, lineHeight + 2), colors[COLOR_FOREGROUND]);
    if (!text.empty()) ShowVisibleText(blocks[CAPTION]);
    blocks[FRAME].ShowOutline({}, size, colors[editing ? COLOR_SELECTION : COLOR_BORDER], radius);

    blocks[PICTURE].SetPixmap(pixmap, colors[COLOR_FOREGROUND]);
    if (!pixmap) return;
    blocks[PICTURE].SetShape((iVec2(size.y) - pixmap->size) / 2, pixmap->size);
    blocks[PICTURE].hidden = false;
}

void TextField::ShowVisibleText(WidgetBlock& block) const {
    int start = 0, end = PieceEnd(0), x = GetIndent() + scrollOffset;
    for (; end < text.GetSize(); start = std::exchange(end, PieceEnd(end))) {
        const int next = x + MeasureText(DisplayedText(start, end));
        if (next > 0) break;
        x = next;
    }
    const int right = size.x + GetIndent() - TEXT_INDENT;
    block.ShowText(DisplayedText(start, PieceEnd(end)), iVec2(x, 0), iVec2(right - x, size.y), colors[COLOR_FOREGROUND],
                   style & TEXTFIELD_READONLY ? TEXT_MIDDLE : TEXT_MIDDLE | TEXT_VERBATIM);
}

void TextField::UpdateLayout() {
    Widget::UpdateLayout();
    if (scrollOffset != 0 || caret != 0 || anchor != 0) ScrollToCaret();
    Redraw();
}

void TextField::SetFontScale(float scale) {
    fontScale = scale;
    ScrollToCaret();
    Redraw();
}

WString TextField::GetText(bool selected) const {
    return selected ? text.Mid(SelectionStart(), SelectionEnd() - SelectionStart()) : text;
}

void TextField::ApplyText(const WString& newText) {
    if (newText != text) undoList.push_back(std::exchange(ownText, newText));
}

void TextField::SetText(const WString& newText) {
    ApplyText(newText.Replace("\n", "").Replace("\r", ""));
    caret = NextBoundary(caret - 1, 1); // the nearest boundary inside the text
    anchor = NextBoundary(anchor - 1, 1);
    if (scrollOffset != 0) ScrollToCaret();
    Redraw();
}

void TextField::SetSelection(int start, int end) {
    anchor = std::clamp(start, 0, text.GetSize());
    caret = end == -1 ? text.GetSize() : std::clamp(end, anchor, text.GetSize());
    Redraw();
}

/// Returns whether the text changed.
bool TextField::ReplaceSelection(const WString& replacement) {
    const WString edited = text.Left(SelectionStart()) + replacement + text.Mid(SelectionEnd());
    const bool changed = edited != text;
    caret = anchor = SelectionStart() + replacement.GetSize();
    ApplyText(edited);
    ScrollToCaret();
    RestartCaretBlink();
    return changed;
}

void TextField::Edit(const WString& replacement) {
    if (ReplaceSelection(replacement)) ReportEdit(text);
}

/// Removes the selection or, without one, the character on one side of the caret.
void TextField::Erase(int direction) {
    if (caret == anchor) anchor = NextBoundary(caret, direction);
    Edit("");
}

void TextField::ReportEdit(const WString& edit) {
    if (style & TEXTFIELD_TEXTCHANGEACTIONEVENT)
        EmitEvent(EVENT_WIDGETACTION, Self(), 0, 0, 0, 0, 0, std::make_shared<StringObject>(edit));
}

void TextField::ReportText() {
    EmitEvent(EVENT_WIDGETACTION, Self(), 0, 0, 0, 0, 0, nullptr, text);
}

void TextField::KeyChar(int character) {
    if (!IsEditable() || IsIgnoredCharacter(character)) return;
    if (character == CHARACTER_BACKSPACE) return Erase(-1);
    if (character == CHARACTER_DELETE_WORD) return Erase(1);

    // The halves of a surrogate pair arrive one by one, but are one edit.
    const char16_t unit = char16_t(character);
    const char16_t firstHalf = std::exchange(pendingSurrogate, IsHighSurrogate(unit) ? unit : 0);
    if (pendingSurrogate) return;
    const WString typed = firstHalf && IsLowSurrogate(unit) ? ChrW(firstHalf) + unit : ChrW(unit);

    const auto extra = charFilterExtra ? charFilterExtra->lock() : nullptr;
    if (charFilter && (extra || !charFilterExtra) && !charFilter(typed, extra)) return;
    Edit(typed);
}

void TextField::Copy() {
    if (!(style & TEXTFIELD_PASSWORD) && caret != anchor)
        SetClipboardText(GetText(true).Replace(ChrW(LINE_SEPARATOR), "\n"));
}

void TextField::Cut() {
    if (style & TEXTFIELD_PASSWORD || !IsEditable() || caret == anchor) return;
    Copy();
    Edit("");
}

void TextField::Paste() {
    if (!IsEditable()) return;
    if (caret != anchor) Edit("");
    WString pasted = GetClipboardText();
    if (keepsLineBreaks) pasted = pasted.Replace("\r\n", "\n").Replace("\n", ChrW(LINE_SEPARATOR));
    pasted = pasted.Replace("\n", " ").Replace("\r", " ");
    if (!pasted.empty() && ReplaceSelection(pasted)) ReportEdit(pasted);
}

void TextField::Undo() {
    if (!IsEditable() || undoList.empty()) return;
    ownText = std::move(undoList.back());
    undoList.pop_back();
    caret = anchor = text.GetSize();
    ScrollToCaret();
    Redraw();
}

void TextField::MoveCaret(int direction) {
    if (shiftDown || caret == anchor)
        caret = NextBoundary(caret, direction);
    else
        caret = direction < 0 ? SelectionStart() : SelectionEnd();
    if (!shiftDown) anchor = caret;
    ScrollToCaret();
    RestartCaretBlink();
}

bool TextField::HandleEnter() {
    KeyDown(KEY_ENTER);
    return true;
}

void TextField::KeyDown(int key) {
    switch (key) {
    case KEY_ENTER:
        anchor = caret;
        scrollOffset = 0;
        if (style & TEXTFIELD_ENTERKEYACTIONEVENT && !(style & TEXTFIELD_LOSEFOCUSACTIONEVENT)) ReportText();
        if (const auto ui = GetInterface()) ui->SetFocus(nullptr);
        break;
    case KEY_SHIFT: shiftDown = true; break;
    case KEY_CONTROL: controlDown = true; break;
    case KEY_LEFT: MoveCaret(-1); break;
    case KEY_RIGHT: MoveCaret(1); break;
    case KEY_A:
        if (controlDown) SetSelection(0, -1);
        break;
    }
    Widget::KeyDown(key);
}

void TextField::KeyUp(int key) {
    if (key == KEY_SHIFT) shiftDown = false;
    if (key == KEY_CONTROL) controlDown = false;
}

void TextField::MouseDown(int button, int x, int y) {
    if (button == MOUSE_RIGHT) Emit(EVENT_WIDGETMENU, 0, x, y);
    if (button != MOUSE_LEFT) return;
    pressPoint = iVec2(x - scrollOffset, y);
    caret = GetCharIndexAt(pressPoint.x, false);
    if (!shiftDown) anchor = caret;
    dragging = true;
    RestartCaretBlink();
}

void TextField::MouseMove(int x, int y) {
    if (dragging) {
        const int index = GetCharIndexAt(x - scrollOffset, false);
        if (std::exchange(caret, index) != index) {
            ScrollToCaret();
            RestartCaretBlink();
        }
    }
    Widget::MouseMove(x, y);
}

void TextField::MouseUp(int button, int, int) {
    if (button == MOUSE_LEFT) dragging = false;
}

void TextField::DoubleClick(int button, int x, int y) {
    const iVec2 drift = iVec2(x - scrollOffset, y) - pressPoint;
    if (button != MOUSE_LEFT || std::max(std::abs(drift.x), std::abs(drift.y)) > DOUBLE_CLICK_TOLERANCE) return;
    dragging = false;
    if (text.empty()) return;

    const WString shown = DisplayedText(0, text.GetSize());
    int end = std::max(GetCharIndexAt(x - scrollOffset, true), 1), start = end - 1;
    if (const CharacterClass kind = Classify(shown[start]); kind != CharacterClass::Punctuation) {
        while (start > 0 && Classify(shown[start - 1]) == kind) --start;
        while (end < shown.GetSize() && Classify(shown[end]) == kind) ++end;
    }
    SetSelection(start, end);
}

void TextField::TripleClick(int button, int, int) {
    if (button == MOUSE_LEFT) SetSelection(0, -1);
}

void TextField::GainFocus() {
    // A field that was hidden with its parent has not been told that it lost the focus.
    shiftDown = controlDown = false;
    SetSelection(0, -1);
    RestartCaretBlink();
}

void TextField::LoseFocus() {
    // The releases will go to another widget.
    shiftDown = controlDown = dragging = false;
    blinkTimer.reset();
    SetSelection(0, 0);
    if (style & TEXTFIELD_LOSEFOCUSACTIONEVENT && !(style & (TEXTFIELD_TEXTCHANGEACTIONEVENT | TEXTFIELD_READONLY)))
        ReportText();
}

std::shared_ptr<TextField> CreateTextField(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                           int style) {
    auto field = CreateWidget<TextField>("", x, y, width, height, std::move(parent), style);
    if (field && !(style & TEXTFIELD_READONLY)) field->SetCursor(CURSOR_TEXT);
    return field;
}

} // namespace BrelkEngine
