#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

#include <array>

namespace BrelkEngine::Editor {

class Viewport;

/// The scene view: one viewport, or four around dividers that the user drags.
class ViewPanel : public UIElement {
public:
    enum class Layout { Single = 1, Four = 4 };

    using UIElement::Initialize;
    bool Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    /// Each of these passes the call on to every viewport.
    void Invalidate();
    void RenderPending();
    void SetSuspended(bool suspend);
    void SetToolbarsHidden(bool hide);

    /// For the main loop, when it is idle: moves the views that the user is steering and draws what is out of date.
    /// While a view moves, it waits so that steps are a frame apart.
    void Update();

    /// Highlights a viewport, unless it is the only one shown.
    void SetActiveIndex(int index);
    int GetActiveIndex() const { return activeIndex; }

    bool IsDragging() const { return draggedDivider != nullptr; }

    /// Changes to these two show after UpdateLayout().
    Layout layout = Layout::Four;

    /// Where the columns and the rows meet, as shares of the width and the height.
    Vec2 split = Vec2(0.5f, 0.5f);

    /// Clockwise from the top left: perspective, side, top and front.
    std::array<std::shared_ptr<Viewport>, 4> viewports;

private:
    std::shared_ptr<Panel> CreateDivider(int pointerShape);
    void PlaceFourViews();
    void HighlightActiveView();

    /// Takes the components of `shares` that the divider controls.
    void MoveDivider(const std::shared_ptr<Widget>& divider, const Vec2& shares);

    int activeIndex = -1;
    std::shared_ptr<Widget> horizontalDivider, verticalDivider, centerHandle, draggedDivider;

    /// Where the dragged divider was taken hold of, in its own coordinates.
    iVec2 dragAnchor;
    uint32_t lastStepTime = 0;
};

} // namespace BrelkEngine::Editor
