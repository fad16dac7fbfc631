#pragma once

#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine {
class Pixmap;
class Thread;
} // namespace BrelkEngine

namespace BrelkEngine::Hub {

/// The icon theme's picture for a file or folder, in RGBA and at most `size` pixels each way. Null when there is no
/// such file or no icon. Main thread only.
std::shared_ptr<Pixmap> GetFileIcon(const WString& path, int size);

/// The same on a thread of its own, whose result is the Pixmap or null. Call it from the main thread.
std::shared_ptr<Thread> RequestFileIcon(const WString& path, int size);

} // namespace BrelkEngine::Hub
