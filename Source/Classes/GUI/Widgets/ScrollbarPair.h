#pragma once

#include "Classes/GUI/Widgets/Slider.h"

namespace BrelkEngine {

/// The scrollbars along the bottom and right edges of a widget that scrolls both ways.
struct ScrollbarPair {
    /// Makes both as hidden kids of `owner`.
    void Create(const std::shared_ptr<Widget>& owner);

    /// Shows and places the needed ones on an owner of this size. One that is not needed goes back to 0.
    void Arrange(const iVec2& ownerSize, int thickness, bool needHorizontal, bool needVertical);

    /// The size of a frame that ends on the scrollbars' inner edges.
    iVec2 GetFrameSize(const iVec2& ownerSize) const;

    /// The two values.
    iVec2 GetValues() const;

    /// The vertical one if it is shown, else the horizontal one if that is, else null.
    std::shared_ptr<Slider> GetWheelTarget() const;

    std::shared_ptr<Slider> horizontal, vertical;
};

} // namespace BrelkEngine
