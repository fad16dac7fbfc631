#include "Classes/GUI/Widgets/TextArea.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"

#include <algorithm>
#include <climits>

namespace BrelkEngine {
namespace {

constexpr float LEFT_MARGIN = 4;
constexpr float TOP_MARGIN = 2;
constexpr float HORIZONTAL_STEP = 50;

// What a whole line, and each row of a wrapped one, leave free of the width.
constexpr float LINE_SLACK = 4;
constexpr float ROW_SLACK = 8;

} // namespace

void TextArea::CreateKids() {
    scrollbars.Create(Self<Widget>());
    for (const auto& bar : {scrollbars.horizontal, scrollbars.vertical})
        Listen(EVENT_WIDGETACTION, bar, [this](const Event&) {
            Redraw();
            return false;
        });
}

void TextArea::ArrangeKids() {
    if (!GetHidden(true)) LayOut();
}

int TextArea::GetVisibleLineCount(bool horizontalBarShown) const {
    const int height = size.y - (horizontalBarShown ? Scaled(defaultRowHeight) : 0);
    return std::max(height - Scaled(TOP_MARGIN), 0) / GetLineHeight();
}

int TextArea::GetCharIndexAt(int x, bool roundUp) const {
    int left = GetCaretX(), index = 0;
    for (; index < text.GetSize(); ++index) {
        const int width = MeasureText(text.Mid(index, 1));
        if (left >= x - (roundUp ? 0 : width / 2)) break;
        left += width;
    }
    return index;
}

int TextArea::GetCaretX(int index) const {
    int x = Scaled(LEFT_MARGIN);
    for (const char16_t character : text.Left(index)) x += MeasureText(WString(1, character));
    return x;
}

void TextArea::SetText(const WString& newText) {
    if (newText == text) return;
    ownText = newText.Replace("\r\n", "\n");
    MeasureAgain();
}

void TextArea::AddText(const WString& more) {
    if (!IsLaidOut()) LayOut();
    const int start = lines.back().whole.start;
    ownText.replace(size_t(start), text.npos, (text.Mid(start) + more).Replace("\r\n", "\n"));

    // Only the last line can have changed.
    lines.pop_back();
    rows.resize(size_t(lastLineRow));
    const size_t kept = lines.size();
    MeasureLines(start);
    for (size_t i = kept; i < lines.size(); ++i) AddRows(lines[i]);
    LayOut();
    if (!scrollbars.vertical->GetHidden()) scrollbars.vertical->SetValue(double(rows.size()));
    Redraw();
}

void TextArea::SetFontBold(bool on) {
    Widget::SetFontBold(on);
    MeasureAgain();
}

void TextArea::RefreshIcons() {
    lines.clear();
    Widget::RefreshIcons();
}

void TextArea::MeasureAgain() {
    lines.clear();
    ArrangeKids();
    Redraw();
}

void TextArea::MeasureLines(int start) {
    constexpr char16_t BLANKS[] = u" \t";
    for (int end; start <= text.GetSize(); start = end + 1) {
        end = int(std::min(text.find(u'\n', size_t(start)), text.size()));
        Line line{Measure(start, end), {}};
        contentWidth = std::max(contentWidth, line.whole.width);
        for (int at = start; style & TEXTAREA_WORDWRAP && at < end;) {
            const int wordEnd = int(std::min(text.find_first_of(BLANKS, size_t(at)), size_t(end)));
            if (wordEnd > at) line.words.push_back(Measure(at, wordEnd));
            at = wordEnd + 1;
        }
        lines.push_back(std::move(line));
    }
}

TextArea::Stretch TextArea::Measure(int start, int end) const {
    return {start, end - start, MeasureText(text.Mid(start, end - start))};
}

/// Breaks the lines again only where the present rows may be wrong.
void TextArea::LayOut() {
    if (lines.empty()) {
        contentWidth = 0;
        fullWidth = -1;
        MeasureLines(0);
    }
    const bool wraps = style & TEXTAREA_WORDWRAP;
    const int newWidth = wraps ? size.x : INT_MAX, visible = GetVisibleLineCount(false);
    const bool mayNeedNoScrollbar = wrapWidth < fullWidth && fullWidthRows <= visible;
    if (newWidth != fullWidth || mayNeedNoScrollbar) BreakLines(fullWidth = newWidth);
    if (wraps && wrapWidth == fullWidth && std::ssize(rows) > visible) {
        fullWidthRows = int(rows.size());
        BreakLines(fullWidth - Scaled(defaultRowHeight));
    }
    laidOutSize = size;
    UpdateScrollbars();
}

void TextArea::BreakLines(int availableWidth) {
    wrapWidth = availableWidth;
    rows.clear();
    for (const Line& line : lines) AddRows(line);
}

void TextArea::AddRows(const Line& line) {
    const auto& [start, length, width] = line.whole;
    lastLineRow = int(rows.size());
    if (start == text.GetSize()) return; // nothing follows the last line feed
    if (width <= wrapWidth - Scaled(LINE_SLACK)) return rows.push_back(text.Mid(start, length));

    const int blank = MeasureText(" "), room = wrapWidth - Scaled(ROW_SLACK);
    WString row;
    int rowWidth = 0;
    for (const Stretch& word : line.words) {
        if (!row.empty() && rowWidth + blank + word.width > room) rows.push_back(std::exchange(row, {}));
        rowWidth = row.empty() ? word.width : rowWidth + blank + word.width;
        if (!row.empty()) row += u' ';
        row.append(text, size_t(word.start), size_t(word.length));
    }
    if (!row.empty()) rows.push_back(std::move(row));
}

void TextArea::UpdateScrollbars() {
    const int thickness = Scaled(defaultRowHeight), rowCount = int(rows.size()),
              total = Scaled(LEFT_MARGIN) + contentWidth;
    const auto tooWideFor = [&](int width) {
        return !(style & TEXTAREA_WORDWRAP) && contentWidth > 0 && width <= total;
    };
    const bool needVertical = GetVisibleLineCount(tooWideFor(size.x)) < rowCount;
    const int viewWidth = size.x - (needVertical ? thickness : 0);
    const bool needHorizontal = tooWideFor(viewWidth);

    const int steps = std::max(Ceil(total / (HORIZONTAL_STEP * GetScale())), 1);
    horizontalStep = std::max(Ceil(double(total) / steps), 1);
    scrollbars.horizontal->SetRange(viewWidth / horizontalStep, steps);
    scrollbars.vertical->SetRange(GetVisibleLineCount(needHorizontal), rowCount);
    scrollbars.Arrange(size, thickness, needHorizontal, needVertical);
}

void TextArea::Draw(int, int, int, int) {
    if (!IsLaidOut()) LayOut();
    const iVec2 frame = scrollbars.GetFrameSize(size), scroll = scrollbars.GetValues();
    const float radius = float(Scaled(float(cornerRadius)));
    const int lineHeight = GetLineHeight();
    blocks.clear();
    AddBlock(iVec2(), frame, colors[COLOR_SUNKEN], false, radius);

    iVec2 at(Scaled(LEFT_MARGIN) - scroll.x * horizontalStep, Scaled(TOP_MARGIN));
    for (int row = scroll.y; row < std::ssize(rows) && at.y < frame.y; ++row, at.y += lineHeight)
        AddBlock(rows[row], at, iVec2(frame.x - at.x, lineHeight), colors[COLOR_FOREGROUND], TEXT_VERBATIM);

    // Covers the text in the corner between the scrollbars.
    AddBlock(frame - 1, size - frame + 1, colors[COLOR_BACKGROUND]);
    AddBlock(iVec2(), frame, colors[COLOR_BORDER], true, radius);
}

void TextArea::MouseWheel(int delta, int, int) {
    if (const auto bar = scrollbars.GetWheelTarget()) bar->Scroll(delta);
}

std::shared_ptr<TextArea> CreateTextArea(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style) {
    return CreateWidget<TextArea>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
