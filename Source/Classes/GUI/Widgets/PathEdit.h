#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

enum PathEditStyle {
    PATHEDIT_DEFAULT = 0,
    PATHEDIT_PATH = 1, ///< marks the editors of PROPERTY_PATH rows; changes nothing
    PATHEDIT_SAVE = 2, ///< browses with the save dialog
    PATHEDIT_CLEAR = 4,
    PATHEDIT_STAR = 8,
};

/// Holds a path as its text and shows the file's name beside a browse button. Emits EVENT_WIDGETACTION with the path
/// as text: with data 0 when the user chose or cleared it, and 1 for the star button.
class PathEdit : public Widget {
public:
    PathEdit() : Widget("PathEdit") {}

    void SetText(const WString& path) override;

    /// The filter of RequestFile().
    void SetFileTypes(const WString& filter) { fileTypes = filter; }

    /// Both apply to the field and the browse button.
    void SetFontScale(float scale) override;
    using Widget::SetColor;
    void SetColor(float r, float g, float b, float a = 1, int role = COLOR_BACKGROUND, int fade = 0) override;

protected:
    void CreateKids() override;
    void ColorKids() override;

private:
    std::shared_ptr<Widget> AddButton(const WString& caption, std::function<void()> action);
    void Browse();
    void Report(int data);

    WString fileTypes = "All Files:*";
    std::shared_ptr<Widget> textField, browseButton;
};

/// Null without a parent.
std::shared_ptr<PathEdit> CreatePathEdit(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style = PATHEDIT_DEFAULT);

} // namespace BrelkEngine
