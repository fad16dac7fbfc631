#include "Classes/GUI/Shell.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Classes/Files/Stream.h"
#include "Platform/Desktop/DesktopShell.h"
#include "Platform/Desktop/WindowSystem.h"

namespace BrelkEngine {
namespace {

/// Desktops only trust a shortcut that may be executed.
constexpr int SHORTCUT_MODE = 0755;

WString LocateFile(const WString& file) {
    if (file.empty()) return {};
    const WString path = AbsolutePath(FindProgramData(file));
    return FileType(path, false) != FILE_NONE ? path : FindExecutable(file);
}

bool IsWebAddress(const WString& path) {
    return IsUrl(path) || (!IsAbsolutePath(path) && (path.Contains("://") || path.StartsWith("mailto:")));
}

std::vector<Desktop::ForeignWindow> FindWindows(const WString& title, const WString& exeName) {
    auto* system = Desktop::GetWindowSystem();
    if (!system || title.empty()) return {};
    auto windows = system->FindWindows(title.ToUtf8());
    if (!exeName.empty()) std::erase_if(windows, [&](const auto& window) { return !(exeName == window.program); });
    return windows;
}

} // namespace

bool RevealFile(const WString& path) {
    const WString absolute = AbsolutePath(path);
    if (IsUrl(absolute) || FileType(absolute, false) != FILE_FOLDER) return RevealInFolder(absolute);
    return Desktop::OpenWithDefaultApplication(absolute.ToUtf8());
}

bool RevealInFolder(const WString& path) {
    const WString absolute = AbsolutePath(path);
    if (IsUrl(absolute) || FileType(absolute, false) == FILE_NONE) return false;
    return Desktop::SelectInFileManager(absolute.ToUtf8()) ||
           Desktop::OpenWithDefaultApplication((ExtractDir(absolute) + "/").ToUtf8());
}

bool OpenDocument(const WString& path) {
    if (IsWebAddress(path)) return Desktop::OpenWithDefaultApplication(path.ToUtf8());
    const WString absolute = path.empty() ? path : AbsolutePath(path);
    return FileType(absolute, false) != FILE_NONE && Desktop::OpenWithDefaultApplication(absolute.ToUtf8());
}

bool RunFile(const WString& file, const std::vector<String>& arguments) {
    if (IsWebAddress(file)) return OpenDocument(file);

    const String path = LocateFile(file);
    if (path.empty() || FileType(path, false) == FILE_NONE) return false;
    if (Desktop::IsProgram(path)) return Desktop::StartProgram(path, {arguments.begin(), arguments.end()});
    return OpenDocument(path);
}

bool RunFile(const WString& file, const WString& parameters) {
    return RunFile(file, SplitArguments(parameters));
}

bool CreateShortcut(const WString& target, const WString& linkPath, const WString& description) {
    const WString program = AbsolutePath(target);
    const std::string entry = Desktop::FormatDesktopEntry(StripAll(linkPath).ToUtf8(), program.ToUtf8(),
                                                          ExtractDir(program).ToUtf8(), description.ToUtf8());
    return SaveFile(linkPath, entry) && SetFileMode(linkPath, SHORTCUT_MODE);
}

WString GetProgramsFolder(int common) {
    const WString data = common == 0 ? GetPath(PATH_PROGRAMDATA) : WString();
    return data.empty() ? data : data + "/applications";
}

int Command(const WString& commandLine, const std::shared_ptr<Stream>& output) {
    std::string text;
    const int result = Desktop::RunShell(commandLine.ToUtf8(), output ? &text : nullptr);
    if (!text.empty()) output->WriteString(text, true);
    return result;
}

WString QuoteArgument(const WString& text) {
    return "'" + text.Replace("'", R"('\'')") + "'";
}

bool FindWindowByText(const WString& title, const WString& exeName, int value, const std::shared_ptr<Buffer>& data) {
    if (exeName.empty()) return false;
    const auto bytes = data ? std::string(data->Bytes().begin(), data->Bytes().end()) : std::string();
    for (const auto& window : FindWindows(title, exeName)) {
        if (!Desktop::GetWindowSystem()->SendToWindow(window, value, bytes)) continue;
        Desktop::GetWindowSystem()->ActivateWindow(window);
        return true;
    }
    return false;
}

bool ActivateWindowByText(const WString& title, const WString& exeName) {
    const auto windows = FindWindows(title, exeName);
    if (!windows.empty()) Desktop::GetWindowSystem()->ActivateWindow(windows.front());
    return !windows.empty();
}

} // namespace BrelkEngine
