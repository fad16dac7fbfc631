#pragma once

namespace BrelkEngine::Editor {

/// Adds the global `program` and the editor's classes to the Lua state, and confines WriteFile and OpenFile to the
/// files that the user has chosen in a script's save dialog.
void InitEditorLuaBindings();

} // namespace BrelkEngine::Editor
