#pragma once

#include "Classes/GUI/Widgets/Panel.h"

namespace BrelkEngine {

class Slider;

/// Shows a content panel that may be taller than itself. After the user scrolled it emits EVENT_WIDGETACTION with the
/// content's position and size.
class ScrollPanel : public Panel {
public:
    using Panel::Initialize;
    bool Initialize(const WString& text, int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                    int style) override;

    /// The parent for the widgets that scroll.
    const std::shared_ptr<Panel>& GetContent() const { return content; }

    /// In pixels. The content always has the width of the view, and at least its height.
    void SetContentSize(int width, int height);

    /// Scrolls a band of the content into view.
    void EnsureVisible(int y, int height);

    void MouseWheel(int delta, int x, int y) override;

protected:
    void ArrangeKids() override;

private:
    void ScrollTo(int offset);

    std::shared_ptr<Panel> content;
    std::shared_ptr<Slider> scrollbar;

    /// Before scaling, so that it follows the widgets in it through a change of scale.
    float contentHeight = 0;
};

/// Null without a parent.
std::shared_ptr<ScrollPanel> CreateScrollPanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent);

} // namespace BrelkEngine
