#pragma once

#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Widgets/ScrollbarPair.h"

namespace BrelkEngine {

enum TextAreaStyle { TEXTAREA_DEFAULT = 0, TEXTAREA_WORDWRAP = 1 };

/// Shows a text of many lines, for reading only.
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
    /// What the lines that end in a line feed make up; appended text cannot change it.
    struct Settled {
        int length = 0, rowCount = 0;
    };

    void LayOut();
    void LayOutFromStart(int availableWidth);
    void LayOutTail();
    void AddRows(const WString& line);
    void UpdateScrollbars();

    std::vector<WString> rows;
    Settled settled;
    iVec2 laidOutSize;
    int wrapWidth = 0, contentWidth = 0, horizontalStep = 0;
    ScrollbarPair scrollbars;
};

/// Null without a parent.
std::shared_ptr<TextArea> CreateTextArea(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style = TEXTAREA_DEFAULT);

} // namespace BrelkEngine
