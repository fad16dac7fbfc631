#pragma once

namespace BrelkEngine::Platform {

/// From now on the process keeps a generous amount of freed memory for reuse instead of returning it to the system.
void KeepFreedMemory();

} // namespace BrelkEngine::Platform
