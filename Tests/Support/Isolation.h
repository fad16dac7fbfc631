#pragma once

namespace BrelkEngine::Testing {

/// Cuts the process and its children off from the user's screen, sound card, GPU and folders. Call it first in main.
void IsolateProcess();

} // namespace BrelkEngine::Testing
