#pragma once

#include "Classes/GUI/Widgets/Panel.h"

#include <array>

namespace BrelkEngine {

/// Named after the divider.
enum SplitterStyle {
    SPLITTER_VERTICAL = 1,   ///< panes side by side
    SPLITTER_HORIZONTAL = 2, ///< panes stacked
};

/// Two panes with a divider that the user drags. The divider's offset is the distance in pixels from its middle to the
/// right or bottom edge; -1 means half. It follows the interface's scale, and a splitter that is too small for it shows
/// less without forgetting it. A drag emits EVENT_SIZEMOVEBEGIN, EVENT_WINDOWSIZE for every move, and
/// EVENT_SIZEMOVEEND, each with the offset as the x or y of its position.
class SplitterPanel : public Widget {
public:
    SplitterPanel() : Widget("SplitterPanel") {}

    /// 0 is the left or top pane, 1 the other.
    const std::shared_ptr<Panel>& GetPane(int index) const { return panes.at(index); }
    void SetStyle(int newStyle);

    /// Measures the offset from the left or top edge instead, so that the first pane keeps its size.
    void SetFixFirstPane(bool fix);

    /// Of the present orientation; raised to the minimum size.
    void SetOffset(int offset);
    int GetOffset() const { return offsets[Axis()]; }

    /// For side by side and for stacked. Only the first form applies the minimum size.
    void SetOffsets(int x, int y);
    void SetOffsets(const iVec2& newOffsets);
    iVec2 GetOffsets() const { return offsets; }

    /// The smallest offset, before scaling.
    void SetMinimumSize(int pixels);

    /// The largest offset that is shown, as a share of the width or height; 0.5 at first. Holds from the next layout
    /// on.
    void SetMaxFraction(float fraction) { maxFraction = fraction; }

    /// From the next layout on, the panes are side by side above this width and stacked otherwise; 0 never switches.
    void SetOrientationWidth(int width) { orientationWidth = width; }

    void SetDividerHidden(bool hide);
    bool GetDividerHidden() const { return dividerHidden; }
    void ShowSecondPane();
    void HideSecondPane();
    bool GetSecondPaneHidden() const { return secondPaneHidden; }

    /// STATE_ON while the divider is held.
    WidgetState GetState() const override { return dragging ? STATE_ON : STATE_OFF; }

protected:
    void CreateKids() override;
    void ArrangeKids() override;

private:
    /// The component of sizes and offsets that the divider moves in.
    int Axis() const { return style & SPLITTER_VERTICAL ? 0 : 1; }
    int SmallestOffset() const { return Scaled(float(minimumSize)); }
    int LargestOffset() const { return Round(float(size[Axis()]) * maxFraction); }
    void FollowScale();
    void ChooseOrientation();
    bool HandleDividerEvent(const Event& event);
    void DragDivider(const iVec2& point);
    void EndDrag();
    void Report(int id, int data);

    std::array<std::shared_ptr<Panel>, 2> panes;
    std::shared_ptr<Panel> divider;
    iVec2 offsets = iVec2(-1, -1), grabPoint;
    float offsetScale = 1, maxFraction = 0.5f;
    int minimumSize = 0, orientationWidth = 0;
    bool fixFirstPane = false, secondPaneHidden = false, dividerHidden = false, dragging = false, moved = false;
};

/// Null without a parent.
std::shared_ptr<SplitterPanel> CreateSplitterPanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                                   int style = SPLITTER_HORIZONTAL);

} // namespace BrelkEngine
