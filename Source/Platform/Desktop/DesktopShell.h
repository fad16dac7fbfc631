#pragma once

#include <string>
#include <vector>

// The desktop's file manager, file associations and command interpreter. Paths are absolute and UTF-8.

namespace BrelkEngine::Desktop {

/// The picture of a program, in the program's folder.
inline constexpr auto PROGRAM_ICON = "Icons/Program.svg";

/// True for a binary or script that may be run. Documents on some volumes carry the permission too, and do not count.
bool IsProgram(const std::string& path);

/// Starts a program that lives on by itself.
bool StartProgram(const std::string& path, const std::vector<std::string>& arguments);

/// Opens a path or URL with the application that the user has for it.
bool OpenWithDefaultApplication(const std::string& location);

/// Asks the file manager to show a file or folder selected in the folder that holds it.
bool SelectInFileManager(const std::string& path);

/// The text of a ".desktop" file that starts `program` in `workingFolder` and shows the picture from there.
std::string FormatDesktopEntry(const std::string& name, const std::string& program, const std::string& workingFolder,
                               const std::string& description);

/// Runs a shell command line to its end, without the terminal as its input, and gives its exit code: 128 plus the
/// signal's number when one killed it, -1 when it could not be started. Standard output goes to `output` when that is
/// given.
int RunShell(const std::string& commandLine, std::string* output);

} // namespace BrelkEngine::Desktop
