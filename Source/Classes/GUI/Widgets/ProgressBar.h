#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

enum ProgressBarStyle { PROGRESSBAR_DEFAULT = 0 };

/// Shows the fraction given to SetProgress().
class ProgressBar : public Widget {
public:
    ProgressBar() : Widget("ProgressBar") {}

protected:
    void Draw(int x, int y, int width, int height) override;
};

/// Null without a parent.
std::shared_ptr<ProgressBar> CreateProgressBar(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                               int style = PROGRESSBAR_DEFAULT);

} // namespace BrelkEngine
