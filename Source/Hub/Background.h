#pragma once

#include "Classes/Core/Object.h"

#include <functional>

// How the launcher waits for the network and the keyring without keeping its window waiting. Main thread only.

namespace BrelkEngine::Hub {

/// Runs `work` on a thread of its own. What it returns then runs on the main thread, as long as `owner` lives, which is
/// not kept alive.
void RunInBackground(const std::shared_ptr<Object>& owner, std::function<std::function<void()>()> work);

/// Waits for the end of all such work and drops its results.
void EndBackgroundWork();

} // namespace BrelkEngine::Hub
