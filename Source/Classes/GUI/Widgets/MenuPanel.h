#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class Menu;

/// Fills the pop-up of a Menu with a row for each of its entries.
class MenuPanel : public Widget {
public:
    explicit MenuPanel(std::weak_ptr<Menu> owner) : Widget("MenuPanel"), ownerMenu(std::move(owner)) {}

    /// The size that the rows need, in pixels.
    iVec2 MeasureRows() const;
    void ClearHighlight();

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override;
    void MouseLeave(int x, int y) override;
    void MouseDown(int, int, int) override {}
    void MouseUp(int button, int x, int y) override;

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

    std::weak_ptr<Menu> ownerMenu, highlighted;
};

} // namespace BrelkEngine
