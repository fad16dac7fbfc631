#pragma once

namespace BrelkEngine {

enum AnimationMode : int {
    ANIMATION_LOOP = 0,
    ANIMATION_ONCE = 1, ///< plays to the end and keeps the last pose
    ANIMATION_STOP = 2, ///< holds one pose: the speed argument is its time in milliseconds
};

} // namespace BrelkEngine
