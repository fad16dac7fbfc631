#pragma once

#include "Classes/Core/String.h"

#include <memory>
#include <vector>

// Other programs and the desktop's shell. Failures show only in the results.

namespace BrelkEngine {

class Buffer;
class Stream;

/// Opens a folder in the file manager, or the folder of a file with that file selected.
bool RevealFile(const WString& path);

/// Opens the folder that holds a file or folder, with that one selected.
bool RevealInFolder(const WString& path);

/// Opens a file, folder or URL with the application that the user has for it. Unlike RunFile(), this never starts the
/// file itself, whatever it holds, so it suits files that others made.
bool OpenDocument(const WString& path);

/// Starts a program, or opens a document or URL with its application; no shell is involved. A relative name is looked
/// for in the current folder, beside this program and on PATH. Only programs get the arguments.
bool RunFile(const WString& file, const std::vector<String>& arguments);

/// Takes the arguments as SplitArguments() reads them.
bool RunFile(const WString& file, const WString& parameters = {});

/// Writes a ".desktop" file that starts `target` in its own folder and is named after `linkPath`.
bool CreateShortcut(const WString& target, const WString& linkPath, const WString& description = {});

/// With 0, the folder whose shortcuts appear in the user's application menu; otherwise empty.
WString GetProgramsFolder(int common = 0);

/// Runs a command line in the shell and gives its exit code. Standard output, if there is any, is written to `output`
/// and followed by a zero. Any thread. Put every path and outside text through QuoteArgument().
int Command(const WString& commandLine, const std::shared_ptr<Stream>& output = nullptr);

/// Makes a text one literal word of a Command() line.
WString QuoteArgument(const WString& text);

/// Finds the top-level window with this title that belongs to the user's program `exeName`, has it emit
/// EVENT_COPYDATA with `value` as data and the bytes as extra, and brings it to the front. False when there is none.
bool FindWindowByText(const WString& title, const WString& exeName, int value, const std::shared_ptr<Buffer>& data);

/// Only brings that window to the front; an empty `exeName` accepts any program.
bool ActivateWindowByText(const WString& title, const WString& exeName = {});

} // namespace BrelkEngine
