#pragma once

#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Widgets/ScrollbarPair.h"

namespace BrelkEngine {

enum TextAreaStyle { TEXTAREA_DEFAULT = 0, TEXTAREA_WORDWRAP = 1 };

/// Shows a text of many lines, for reading only. While it is hidden, it leaves its layout until it shows.
class TextArea : public Widget {
public:
    TextArea() : Widget("TextArea") {}

    void SetText(const WString& newText) override;

    /// Appends, and scrolls to the end. Lays out only what was added.
    void AddText(const WString& more) override;
    void SetFontBold(bool on) override;
    void RefreshIcons() override;

    int GetLineHeight() const { return MeasureLineHeight(); }

    /// How many whole rows fit.
    int GetVisibleLineCount(bool horizontalBarShown) const;

    /// The character boundary nearest to x or, with `roundUp`, the first one that is not left of it. Like GetCaretX(),
    /// it takes the whole text for one line that begins at the margin.
    int GetCharIndexAt(int x, bool roundUp) const;
    int GetCaretX(int index = 0) const;

    void MouseWheel(int delta, int x, int y) override;
    void KeyDown(int) override {}

protected:
    void Draw(int x, int y, int width, int height) override;
    void CreateKids() override;
    void ArrangeKids() override;

private:
    struct Stretch {
        int start, length, width;
    };
    struct Line {
        Stretch whole;
        std::vector<Stretch> words; ///< Only with word wrap.
    };

    void MeasureAgain();
    void MeasureLines(int start);
    Stretch Measure(int start, int end) const;
    bool IsLaidOut() const { return !lines.empty() && size == laidOutSize; }
    void LayOut();
    void BreakLines(int availableWidth);
    void AddRows(const Line& line);
    void UpdateScrollbars();

    /// Measured once. Never empty then: what follows the last line feed is a line, too.
    std::vector<Line> lines;
    std::vector<WString> rows;

    /// Where the rows of the last line begin, which AddText() continues.
    int lastLineRow = 0;

    /// What rows may take without a vertical scrollbar, and what the present ones were broken for.
    int fullWidth = 0, wrapWidth = 0;

    /// How many rows the full width gave before there was a scrollbar. Text that was added since would make more.
    int fullWidthRows = 0;
    iVec2 laidOutSize;
    int contentWidth = 0, horizontalStep = 0;
    ScrollbarPair scrollbars;
};

/// Null without a parent.
std::shared_ptr<TextArea> CreateTextArea(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style = TEXTAREA_DEFAULT);

} // namespace BrelkEngine
