#include "Classes/GUI/Widgets/TextArea.h"

#include "Classes/Core/Event.h"
#include "Classes/GUI/Interface.h"

#include <algorithm>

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
    if (style & TEXTAREA_WORDWRAP && size != laidOutSize)
        LayOut();
    else
        UpdateScrollbars();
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
    LayOut();
}

void TextArea::AddText(const WString& more) {
    const WString tail = (text.Mid(settled.length) + more).Replace("\r\n", "\n");
    ownText.replace(size_t(settled.length), text.npos, tail);
    LayOutTail();
    if (style & TEXTAREA_WORDWRAP && wrapWidth == size.x && std::ssize(rows) > GetVisibleLineCount(false)) LayOut();
    UpdateScrollbars();
    if (!scrollbars.vertical->GetHidden()) scrollbars.vertical->SetValue(double(rows.size()));
    Redraw();
}

void TextArea::SetFontBold(bool on) {
    Widget::SetFontBold(on);
    LayOut();
}

void TextArea::RefreshIcons() {
    if (!kids.empty()) LayOut();
    Widget::RefreshIcons();
}

void TextArea::LayOut() {
    laidOutSize = size;
    const int visible = GetVisibleLineCount(false), besideScrollbar = size.x - Scaled(defaultRowHeight);
    LayOutFromStart(std::ranges::count(text, u'\n') > visible ? besideScrollbar : size.x);
    if (style & TEXTAREA_WORDWRAP && wrapWidth == size.x && std::ssize(rows) > visible)
        LayOutFromStart(besideScrollbar);
    UpdateScrollbars();
    Redraw();
}

void TextArea::LayOutFromStart(int availableWidth) {
    wrapWidth = availableWidth;
    contentWidth = 0;
    settled = {};
    LayOutTail();
}

void TextArea::LayOutTail() {
    rows.resize(size_t(settled.rowCount));
    for (int end; (end = text.Find("\n", settled.length)) >= 0;) {
        AddRows(text.Mid(settled.length, end - settled.length));
        settled = {end + 1, int(rows.size())};
    }
    if (settled.length < text.GetSize()) AddRows(text.Mid(settled.length));
}

void TextArea::AddRows(const WString& line) {
    const int width = MeasureText(line);
    contentWidth = std::max(contentWidth, width);
    if (!(style & TEXTAREA_WORDWRAP) || width <= wrapWidth - Scaled(LINE_SLACK)) return rows.push_back(line);

    WString row;
    for (const WString& word : line.Split("")) {
        const WString longer = row.empty() ? word : row + " " + word;
        if (row.empty() || MeasureText(longer) <= wrapWidth - Scaled(ROW_SLACK))
            row = longer;
        else
            rows.push_back(std::exchange(row, word));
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
    const iVec2 frame = scrollbars.GetFrameSize(size), scroll = scrollbars.GetValues();
    const float radius = float(Scaled(float(cornerRadius)));
    const int lineHeight = GetLineHeight();
    blocks.clear();
    AddBlock(iVec2(), frame, colors[COLOR_SUNKEN], false, radius);

    iVec2 at(Scaled(LEFT_MARGIN) - scroll.x * horizontalStep, Scaled(TOP_MARGIN));
    for (int row = scroll.y; row < std::ssize(rows) && at.y < frame.y; ++row, at.y += lineHeight)
        AddBlock(rows[row], at, iVec2(frame.x - at.x, lineHeight), colors[COLOR_FOREGROUND]);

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
