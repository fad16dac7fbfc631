#pragma once

#include "Classes/GUI/Widget.h"

#include <optional>

namespace BrelkEngine {

/// The styles named after EVENT_WIDGETACTION say when it is emitted.
enum TextFieldStyle {
    TEXTFIELD_READONLY = 1,
    TEXTFIELD_READ_ONLY = TEXTFIELD_READONLY,
    TEXTFIELD_TEXTCHANGEACTIONEVENT = 4, ///< after each edit; extra is a StringObject with the new or the pasted text
    TEXTFIELD_LOSEFOCUSACTIONEVENT = 8,  ///< with the text, unless read-only or reporting each edit
    TEXTFIELD_ENTERKEYACTIONEVENT = 16,  ///< with the text, unless the previous style is set: Enter drops the focus
    TEXTFIELD_PASSWORD = 64,
    TEXTFIELD_DEFAULT = TEXTFIELD_LOSEFOCUSACTIONEVENT | TEXTFIELD_ENTERKEYACTIONEVENT,
};

/// One line of editable text. A right click emits EVENT_WIDGETMENU. Positions in the text count UTF-16 units.
class TextField : public Widget {
public:
    /// Returns false to refuse a typed character. Pasted text is not filtered.
    using CharFilter = std::function<bool(const WString& character, std::shared_ptr<Object> extra)>;

    TextField() : Widget("TextField") {}

    /// `extra` is held weakly; once it is gone, the filter is no longer asked.
    void SetCharFilter(CharFilter filter, std::shared_ptr<Object> extra = nullptr);

    /// Has the line breaks of pasted text stay in it as this character, and not become spaces.
    void KeepLineBreaks() { keepsLineBreaks = true; }
    static constexpr char16_t LINE_SEPARATOR = 0x2028;

    /// Drops line breaks. Can be undone.
    void SetText(const WString& newText) override;
    WString GetText(bool selected = false) const override;
    void SetFontScale(float scale) override;

    /// Leaves the caret at the end of the selection; an `end` of -1 is the end of the text.
    void SetSelection(int start, int end) override;
    void Cut() override;
    void Copy() override;
    void Paste() override;
    void Undo() override;
    void UpdateLayout() override;

    void MouseMove(int x, int y) override;
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int button, int x, int y) override;
    void DoubleClick(int button, int x, int y) override;
    void TripleClick(int button, int x, int y) override;
    void KeyDown(int key) override;
    void KeyUp(int key) override;
    void KeyChar(int character) override;
    void GainFocus() override;
    void LoseFocus() override;
    bool HandleEnter() override;
    bool IsTabStop() const override { return !(style & TEXTFIELD_READONLY); }

protected:
    void Draw(int x, int y, int width, int height) override;
    bool HasSecretText() const override { return style & TEXTFIELD_PASSWORD; }

private:
    bool IsEditable() const { return !(style & TEXTFIELD_READONLY) && !GetDisabled(); }
    int SelectionStart() const { return std::min(caret, anchor); }
    int SelectionEnd() const { return std::max(caret, anchor); }
    WString DisplayedText(int start, int end) const;
    int PieceEnd(int start) const;
    void ShowVisibleText(WidgetBlock& block) const;
    int GetIndent() const;
    int GetCaretX(int index) const;
    int GetCharIndexAt(int x, bool roundUp) const;
    int NextBoundary(int index, int direction) const;
    void ScrollToCaret();
    void RestartCaretBlink();
    void BlinkCaret();
    void MoveCaret(int direction);
    void ApplyText(const WString& newText);
    bool ReplaceSelection(const WString& replacement);
    void Edit(const WString& replacement);
    void Erase(int direction);
    void ReportEdit(const WString& edit);
    void ReportText();

    /// The selection lies between the two.
    int caret = 0, anchor = 0;

    /// Pixels added to every x of the text; never positive.
    int scrollOffset = 0;
    iVec2 pressPoint;
    bool dragging = false, shiftDown = false, controlDown = false, caretVisible = true;
    bool keepsLineBreaks = false;
    char16_t pendingSurrogate = 0;
    std::vector<WString> undoList;
    std::shared_ptr<Timer> blinkTimer;
    CharFilter charFilter;
    std::optional<std::weak_ptr<Object>> charFilterExtra;
};

/// Null without a parent.
std::shared_ptr<TextField> CreateTextField(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                           int style = TEXTFIELD_DEFAULT);

} // namespace BrelkEngine
