#pragma once

#include "Classes/Core/String.h"

#include <functional>
#include <vector>

namespace BrelkEngine::Core {

/// Runs `work` and gives the lines that it would have printed on this thread with "Error: " before them, for a caller
/// that reports them together.
std::vector<WString> CollectErrors(const std::function<void()>& work);

} // namespace BrelkEngine::Core
