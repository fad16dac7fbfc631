#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class Menu;
class Timer;

/// Fills the pop-up of a Menu with a row for each of its entries. Where the screen is too low for them, they scroll by
/// the wheel, and while the pointer rests on the arrow at either end.
class MenuPanel : public Widget {
public:
    explicit MenuPanel(std::weak_ptr<Menu> owner) : Widget("MenuPanel"), ownerMenu(std::move(owner)) {}

    /// The size that the rows need, in pixels.
    iVec2 MeasureRows() const;

    /// For a menu that opens: no row highlighted, and the first one on top.
    void Reset();

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseDown(int, int, int) override {}
    void MouseUp(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    struct Row {
        std::shared_ptr<Menu> entry;
        int y, height;
        bool separator;
    };

    std::vector<Row> LayOutRows() const;
    void DrawEntry(const Row& row, const Menu& owner);
    void DrawArrow(int direction);
    void ClearHighlight();

    /// Whether more rows lie beyond the top (-1) or the bottom (1), so that an arrow covers that end.
    bool HasMore(int direction) const;
    void Scroll(int distance);
    void KeepScrolling(int direction);

    std::weak_ptr<Menu> ownerMenu, highlighted;
    int scrollOffset = 0;
    int scrollDirection = 0; ///< While the pointer is on an arrow.
    iVec2 pointer;
    std::shared_ptr<Timer> scrollTimer;
};

} // namespace BrelkEngine
