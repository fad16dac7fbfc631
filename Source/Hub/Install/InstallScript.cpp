#include "Hub/Install/InstallScript.h"

#include "Classes/Core/Event.h"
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

/// What pkexec gives when the user dismisses its question, and when it cannot ask or the user is not authorised.
constexpr int ELEVATION_DISMISSED = 126, ELEVATION_IMPOSSIBLE = 127;

} // namespace

InstallScript::InstallScript(const WString& installFolder) {
    AddSection("Directory where program is installed");
    SetVariable(INSTALL, installFolder);
    SetVariable(STAGE, installFolder + STAGE_FOLDER);

    AddSection("Wait for any other script that works there, and clear away what it left unfinished");
    AddLine("if [ -d \"$INSTALLPATH\" ]; then exec 9<\"$INSTALLPATH\"; flock 9 || true; fi");
    AddLine("rm -rf \"$STAGEPATH\"");
    // A failure never ends with one of the codes by which pkexec says that the script has not run at all.
    AddLine("trap 'code=$?; rm -rf \"$STAGEPATH\"; exit $((code > 0))' EXIT");
}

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
        script.AddSection("Let other scripts go on, and wait for user");
        script.AddLine("rm -rf \"$STAGEPATH\"; trap - EXIT; exec 9<&-");
        script.AddLine("printf 'Press Enter to continue...'");
        script.AddLine("read -r _ || true");
    }
    SaveFile(ExtractDir(path) + "/README.txt", readme + "\n");
    return SaveFile(path, script.text) && SetFileMode(path, OWNER_ONLY);
}

InstallScript::Outcome InstallScript::Run(const WString& path, const WString& installFolder, String* complaint) {
    // A folder that the user has deleted needs no rights to be cleared.
    const bool elevate = FileType(installFolder, false) != FILE_NONE && !FolderIsWritable(installFolder);
    const auto child = elevate ? Platform::ChildProcess::Start(String(FindExecutable("pkexec")), {SHELL, String(path)})
                               : Platform::ChildProcess::Start(SHELL, {String(path)});
    if (!child) return elevate ? Outcome::NoRights : Outcome::Failed;

    child->input->Close();
    const std::shared_ptr<Platform::Pipe> outputs[] = {child->output, child->error};
    while (!child->GetExitCode()) {
        Platform::Pipe::Drain(outputs);
        PeekEvent();
    }
    const int code = *child->GetExitCode();
    if (code == 0) return Outcome::Succeeded;
    const String said = String(child->error->Take()).Trim();
    if (complaint) *complaint = said.substr(said.rfind('\n') + 1);
    Print("Error: \"" + path + "\" ended with code " + String(code) + ". " + said);
    if (elevate && code == ELEVATION_DISMISSED) return Outcome::Refused;
    return elevate && code == ELEVATION_IMPOSSIBLE ? Outcome::NoRights : Outcome::Failed;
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
