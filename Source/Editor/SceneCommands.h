#pragma once

// The menu commands that work on the program's scene. Each asks for its file first.

namespace BrelkEngine::Editor {

class Program;

/// These add the contents of a model or scene file to the scene.
void OpenModelOrScene(Program& editor);
void OpenScene(Program& editor);
void ImportModel(Program& editor);

void SaveScene(Program& editor);

/// No format takes a whole scene, so a chosen path only gets a warning.
void ExportScene(Program& editor);

} // namespace BrelkEngine::Editor
