#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

enum PanelStyle {
    PANEL_DEFAULT = 0,
    PANEL_BORDER = 1, ///< a one-pixel outline
    PANEL_GROUP = 2,  ///< an inset frame with the text as its caption
};

/// The plain container: a background with an optional picture, frame and text.
class Panel : public Widget {
public:
    explicit Panel(const char* className = "Panel") : Widget(className) {}

    using Widget::Initialize;
    bool Initialize(const WString& text, int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                    int style) override;
    bool Load(const Json& json) override;

protected:
    void Draw(int x, int y, int width, int height) override;

private:
    void PadGroup();
    void DrawPixmap(WidgetBlock& block) const;
    void DrawGroupCaption();
};

/// Null without a parent.
std::shared_ptr<Panel> CreatePanel(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                   int style = PANEL_DEFAULT);

} // namespace BrelkEngine
