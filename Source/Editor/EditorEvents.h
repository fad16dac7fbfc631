#pragma once

namespace BrelkEngine::Editor {

enum EditorEventId : int {
    EVENT_ASSETEDITORREDRAW = 11001, ///< An asset editor, the source, wants its viewport drawn by the main loop.
    EVENT_PROGRAMSTART = 11002,      ///< Start-up is complete; data is the time it took in milliseconds.
    EVENT_CONSOLEINPUT = 11003,      ///< A line of the prompt. It stays in the console's own queue.
    EVENT_TOOLCHANGE = 11005,        ///< An object template, the source, became active (data 1) or inactive (0).
    EVENT_LAYOUTRESET = 11006,
    EVENT_ASSETEDITORDRAG = 11007, ///< A camera drag starts at the position, in the source's viewport.
    EVENT_FILESCHANGED = 11008,    ///< Has the main loop call Program::FollowChanges().
};

/// The data of an EVENT_COPYDATA whose bytes are the UTF-16 path of a folder to open.
inline constexpr int OPEN_FOLDER_REQUEST = 11001;

} // namespace BrelkEngine::Editor
