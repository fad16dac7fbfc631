#pragma once

#include "Platform/Desktop/Input.h"

namespace BrelkEngine {

/// 1 for Right and Down, -1 for Left and Up, 0 for every other key.
constexpr int ArrowKeyDirection(int key) {
    return key == KEY_RIGHT || key == KEY_DOWN ? 1 : key == KEY_LEFT || key == KEY_UP ? -1 : 0;
}

} // namespace BrelkEngine
