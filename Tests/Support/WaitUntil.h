#pragma once

#include "Classes/Core/Time.h"

namespace BrelkEngine::Testing {

/// Polls until the condition holds. False when the deadline, which is generous for loaded machines, passes first.
template <class Condition>
[[nodiscard]] bool WaitUntil(Condition condition, uint32_t milliseconds = 60000) {
    for (const uint32_t start = Millisecs(); !condition(); Sleep(2))
        if (Millisecs() - start > milliseconds) return false;
    return true;
}

} // namespace BrelkEngine::Testing
