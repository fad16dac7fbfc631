#pragma once

#include <functional>

namespace BrelkEngine::Platform {

/// Has a function run before a signal ends the process, such as that of a crash or of Ctrl+C. It runs on a thread of
/// its own while the others may be stopped anywhere, even in the middle of an allocation. Signals that the program
/// handles itself are left to it. Called once.
void RunBeforeFatalSignals(std::function<void()> lastAct);

} // namespace BrelkEngine::Platform
