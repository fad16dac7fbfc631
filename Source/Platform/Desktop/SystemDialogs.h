#pragma once

#include "Classes/Core/Report.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace BrelkEngine::Desktop {

struct FileFilter {
    std::string description;

    /// Without dots, matched in any letter case; "*" matches every file.
    std::vector<std::string> extensions;
};

struct FileRequest {
    enum Kind { Open, Save, Folder } kind = Open;
    std::string title;

    /// Where the dialog starts and what it proposes; either may be empty or not exist.
    std::string folder, name;
    std::vector<FileFilter> filters;
    int filterIndex = 0;
};

struct FileChoice {
    std::string path;

    /// -1 without filters.
    int filterIndex = -1;
};

struct Rgb {
    uint8_t r = 0, g = 0, b = 0;
};

/// The modal dialogs that ask for a file, folder or colour. No value means that the user cancelled. Main thread only.
class SystemDialogs {
public:
    virtual ~SystemDialogs() = default;

    virtual std::optional<FileChoice> ChooseFile(const FileRequest& request) = 0;
    virtual std::optional<Rgb> ChooseColor(Rgb initial) = 0;
};

/// The desktop's dialogs print their title and cancel when there is no desktop or nobody attends.
SystemDialogs& GetSystemDialogs();

/// Puts other answers in the desktop's place; null goes back to it. The caller keeps the object alive.
void SetSystemDialogs(SystemDialogs* replacement);

/// The desktop's Core::MessageBoxHandler. A box raised on another thread is shown by the main thread's message loop,
/// and counts as unattended when that loop is not running.
Core::MessageAnswer ShowMessageBox(const Core::MessageBox& box);

} // namespace BrelkEngine::Desktop
