#pragma once

#include <gmock/gmock.h>

#include <stdexcept>

namespace BrelkEngine::Testing {

/// Matches a function that raises a runtime error with exactly that message.
inline auto Raises(const char* message) {
    return testing::ThrowsMessage<std::runtime_error>(testing::StrEq(message));
}

} // namespace BrelkEngine::Testing
