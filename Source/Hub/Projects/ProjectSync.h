#pragma once

#include "Hub/Projects/Project.h"

// A project's file is outdated when it is missing or older than the template's. Files and folders that the setting
// "neverCopyFiles" names are left out of everything here.

namespace BrelkEngine::Hub {

bool IsProjectOutdated(const Project& project, const WString& templateFolder);

/// Paths relative to the template folder, with the template's own names.
std::vector<WString> FindOutdatedFiles(const Project& project, const WString& templateFolder);

/// Replaces the outdated files, keeping what it overwrites as "backup/<path>.bak<N>". Stops at a file that it cannot
/// back up; goes on after any other failure.
bool UpdateProjectFiles(const Project& project, const WString& templateFolder);

/// A shell command from a pattern in which $TEMPLATEFILE and $PROJECTFILE stand for the paths, bare or within quotes of
/// either kind. The shell never interprets the paths.
WString FormatDiffCommand(const WString& pattern, const WString& templateFile, const WString& projectFile);

inline constexpr const char* DEFAULT_DIFF_COMMAND = R"(code --diff "$TEMPLATEFILE" "$PROJECTFILE")";

} // namespace BrelkEngine::Hub
