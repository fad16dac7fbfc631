#pragma once

namespace BrelkEngine::Platform {

/// The system's number for the calling thread.
int GetThreadId();

/// Gives a thread of this process a smaller (-1), the normal (0) or a larger (1) share of a busy processor. False when
/// the user may not: by default only root can raise a thread, also one that was lowered before.
bool SetThreadPriority(int threadId, int priority);

} // namespace BrelkEngine::Platform
