#pragma once

#include "Classes/GUI/Widget.h"
#include "Platform/Desktop/Geometry.h"

namespace BrelkEngine {

enum TabberStyle {
    TABBER_DEFAULT = 0,
    TABBER_FLAT = 1, ///< captions only, the selected one underlined
};

/// One tab for each item, above a client area. The application shows the kid that belongs to the selected tab.
/// Emits EVENT_WIDGETSELECT, and for a right click EVENT_WIDGETMENU, with the tab's index.
class Tabber : public Widget {
public:
    Tabber() : Widget("Tabber") {}

    void RefreshIcons() override;
    bool Load(const Json& json) override;

    void MouseMove(int, int) override {}
    void MouseDown(int button, int x, int y) override;
    void KeyDown(int key) override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    void UpdatePadding();
    void DrawShapedTabs();
    void DrawFlatTabs();

    std::vector<Desktop::Rect> tabRects;
};

/// Null without a parent.
std::shared_ptr<Tabber> CreateTabber(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                     int style = TABBER_DEFAULT);

} // namespace BrelkEngine
