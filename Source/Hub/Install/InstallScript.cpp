#include "Hub/Install/InstallScript.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Classes/GUI/Shell.h"
#include "Platform/System/ChildProcess.h"

namespace BrelkEngine::Hub {

namespace {

constexpr int OWNER_ONLY = 0700;
constexpr int MAX_BATCH_SIZE = 100;
constexpr const char* SHELL = "/bin/sh";

/// What pkexec gives when the user dismisses its question, or is not authorised.
constexpr int ELEVATION_DISMISSED = 126, ELEVATION_REFUSED = 127;

} // namespace

void InstallScript::AddSection(const String& comment) {
    AddLine("\n# " + comment);
}

void InstallScript::AddLine(const String& line) {
    text += line + "\n";
    batchCommand.clear();
}

void InstallScript::AddBatched(const String& command, const String& word, const String& suffix) {
    if (command + suffix != batchCommand || batchSize == MAX_BATCH_SIZE) {
        AddLine(command + suffix);
        batchCommand = command + suffix;
        batchSize = 0;
    }
    text.insert(text.size() - (suffix + "\n").size(), " \\\n    " + word);
    ++batchSize;
}

void InstallScript::SetVariable(const char* name, const WString& value) {
    AddLine(name + ("=" + QuoteArgument(value)));
}

String InstallScript::Below(const char* variable, const WString& path) {
    const String folder = String("\"$") + variable + "\"";
    return path.empty() ? folder : folder + "/" + String(QuoteArgument(path));
}

bool InstallScript::Save(const WString& path, const String& readme, bool pause) const {
    InstallScript script = *this;
    if (pause) {
        script.AddSection("Wait for user");
        script.AddLine("printf 'Press Enter to continue...'");
        script.AddLine("read -r _ || true");
    }
    SaveFile(ExtractDir(path) + "/README.txt", readme + "\n");
    return SaveFile(path, script.text) && SetFileMode(path, OWNER_ONLY);
}

InstallScript::Outcome InstallScript::Run(const WString& path, const WString& installFolder) {
    const bool elevate = !FolderIsWritable(installFolder);
    const auto child = elevate ? Platform::ChildProcess::Start(String(FindExecutable("pkexec")), {SHELL, String(path)})
                               : Platform::ChildProcess::Start(SHELL, {String(path)});
    if (!child) return Outcome::NotStarted;

    child->input->Close();
    const int code = child->Wait();
    if (code == 0) return Outcome::Succeeded;
    Print("Error: \"" + path + "\" ended with code " + String(code) + ". " + String(child->error->Take()).Trim());
    const bool refused = elevate && (code == ELEVATION_DISMISSED || code == ELEVATION_REFUSED);
    return refused ? Outcome::NotStarted : Outcome::Failed;
}

bool CreatePrivateDir(const WString& path) {
    return CreateDir(path, true) && SetFileMode(path, OWNER_ONLY);
}

bool FolderIsWritable(const WString& folder) {
    for (int number = 1;; ++number) {
        const WString path = folder + "/test" + String(number) + ".txt";
        if (FileType(path, false) != FILE_NONE) continue;
        if (!CreateFile(path)) return false;
        DeleteFile(path);
        return true;
    }
}

} // namespace BrelkEngine::Hub
