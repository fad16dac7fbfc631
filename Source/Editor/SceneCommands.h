#pragma once

// The menu commands that work on the program's scene. Each asks for its file first.

namespace BrelkEngine::Editor {

class Program;

/// These add the contents of a model or scene file to the scene.
void OpenModelOrScene(Program& editor);
void OpenScene(Program& editor);
void ImportModel(Program& editor);

/// False when it was not saved.
bool SaveScene(Program& editor);

/// Asks whether to save an unsaved scene that is about to be dropped. False when the user keeps it.
bool OfferToSaveScene(Program& editor);

/// No format takes a whole scene, so a chosen path only gets a warning.
void ExportScene(Program& editor);

} // namespace BrelkEngine::Editor
