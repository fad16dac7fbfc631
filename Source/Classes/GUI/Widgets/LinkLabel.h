#pragma once

#include "Classes/GUI/Widgets/Label.h"

namespace BrelkEngine {

/// A label that looks like a hyperlink and emits EVENT_WIDGETACTION on a left press. Null without a parent.
std::shared_ptr<Label> CreateLinkLabel(const WString& text, int x, int y, int width, int height,
                                       std::shared_ptr<Widget> parent, int style = LABEL_DEFAULT);

} // namespace BrelkEngine
