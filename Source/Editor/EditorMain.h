#pragma once

namespace BrelkEngine::Editor {

/// The editor's entry. Gives 0 or 1 for a batch of thumbnails and 2 when start-up fails; otherwise the process ends
/// inside Program::Quit().
int EditorMain(int argc, const char* const* argv);

/// One pass of the main loop: waits for an event and handles it. False for EVENT_QUIT.
bool ProcessNextEvent();

} // namespace BrelkEngine::Editor
