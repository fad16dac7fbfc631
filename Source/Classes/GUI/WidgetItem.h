#pragma once

#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine {

class Icon;
class Object;
class Pixmap;

enum WidgetState : int { STATE_MIXED = -1, STATE_OFF = 0, STATE_ON = 1 };

/// One entry of a list, drop-down list, tab strip or button strip.
struct WidgetItem {
    WString text;
    std::shared_ptr<Icon> icon;
    float iconScale = 1;
    std::shared_ptr<Pixmap> pixmap;
    WidgetState state = STATE_OFF;

    /// Whatever the application attaches.
    std::shared_ptr<Object> extra;
};

} // namespace BrelkEngine
