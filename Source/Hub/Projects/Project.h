#pragma once

#include "Classes/Core/String.h"

#include <optional>
#include <vector>

// Projects are folders filled from the templates in "Templates" of the launcher's current folder. A template's files
// may use $PROJECTNAME (in their names too), $BRELKENGINEPATH and, once synced, $PROJECTPATH. Main thread only.

namespace BrelkEngine::Hub {

struct Project {
    WString title;
    WString path;
};

/// Marks a folder as a project.
inline constexpr const char* PROJECT_FILE = "Brelk.json";

/// Titles become the names of files and folders, so they cannot hold a path.
bool IsProjectTitle(const WString& title);

/// The name or path of a folder without the characters that keep CMake and Make from building in it.
WString MakeBuildable(const WString& folder);

WString GetTemplateFolder(const WString& templateName);

/// What a template's file or folder, or a path of them, is called in a project.
WString ProjectSideName(const WString& name, const Project& project);

/// Whether the setting "textFileExtensions" lists exactly this extension.
bool IsTextExtension(const WString& extension);

/// The templates that a project's file names, less those that would lead out of the template folder.
/// No value when the file cannot be read or has no such list.
std::optional<std::vector<WString>> ReadProjectTemplates(const WString& folder);

/// Fills the folder from "Common" and the named template, and writes the project file. Every file gets its template's
/// time; one that was there before is backed up. A failure leaves no new folder behind. Refuses a bad title, and to go
/// on without a template.
bool CreateProject(const Project& project, const WString& templateName);

/// Keeps a copy of a project's file, if there is one, as "backup/<name>.bak<N>". `name` is relative to the project's
/// folder.
bool BackUpProjectFile(const Project& project, const WString& name);

/// Copies one file; a text file gets the project's variables.
bool ReplaceProjectVariables(const WString& source, const WString& destination, const Project& project);

} // namespace BrelkEngine::Hub
