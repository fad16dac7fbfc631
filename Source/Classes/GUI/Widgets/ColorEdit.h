#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class Panel;
class VectorEdit;

enum ColorEditStyle { COLOREDIT_DEFAULT = 0, COLOREDIT_ALPHA = 1 };

/// Edits its COLOR_BACKGROUND, by channels from 0 to 255 or through a swatch that opens the system's colour dialog.
/// Emits EVENT_WIDGETACTION with the colour as Rgba().
class ColorEdit : public Widget {
public:
    ColorEdit() : Widget("ColorEdit") {}

    using Widget::SetColor;
    void SetColor(float r, float g, float b, float a = 1, int role = COLOR_BACKGROUND, int fade = 0) override;
    Vec4 GetColor(int role = COLOR_BACKGROUND) const override;

protected:
    void CreateKids() override;
    void ColorKids() override;
    void ArrangeKids() override;

private:
    iVec4 ReadChannels() const;
    void PressSwatch();
    void ReleaseSwatch(const iVec2& point);
    void CommitChannels();

    Vec4 color = Vec4(0);
    std::shared_ptr<VectorEdit> componentEditor;
    std::shared_ptr<Panel> swatch, pressOverlay;
};

/// Null without a parent.
std::shared_ptr<ColorEdit> CreateColorEdit(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                           int style = COLOREDIT_DEFAULT);

} // namespace BrelkEngine
