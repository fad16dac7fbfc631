#include "Classes/Files/Process.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Platform/System/ChildProcess.h"
#include "Platform/System/Disk.h"

#include <cstdlib>

namespace BrelkEngine {

Process::Process(std::unique_ptr<Platform::ChildProcess> started)
    : inputStream(std::make_shared<PipeStream>(started->input)),
      outputStream(std::make_shared<PipeStream>(started->output)),
      errorStream(std::make_shared<PipeStream>(started->error)), child(std::move(started)) {
    inputStream->SetPermissions(false, true);
    outputStream->SetPermissions(true, false);
    errorStream->SetPermissions(true, false);
}

Process::~Process() {
    Close();
}

int Process::GetHandle() const {
    return child ? child->GetId() : 0;
}

bool Process::Finished() {
    return !child || child->GetExitCode();
}

int Process::Wait() {
    inputStream->Close();
    if (child) child->Wait();
    return Close();
}

int Process::Close() {
    const int exitCode = child ? child->GetExitCode().value_or(0) : 0;
    child.reset();
    inputStream->Close();
    outputStream->Close();
    errorStream->Close();
    return exitCode;
}

std::shared_ptr<Process> CreateProcess(const WString& path, const std::vector<String>& arguments) {
    auto child = Platform::ChildProcess::Start(DiskPath(path), {arguments.begin(), arguments.end()});
    if (child) return std::make_shared<Process>(std::move(child));
    Print("Error: Failed to start \"" + path + "\"");
    return nullptr;
}

std::shared_ptr<Process> CreateProcess(const WString& path, const WString& arguments) {
    return CreateProcess(path, SplitArguments(arguments));
}

std::vector<String> SplitArguments(const String& commandLine) {
    std::vector<String> arguments;
    bool inArgument = false, quoted = false;
    for (size_t i = 0; i < commandLine.size(); ++i) {
        const char c = commandLine[i];
        if (!quoted && std::isspace(static_cast<uint8_t>(c))) {
            inArgument = false;
            continue;
        }
        if (!std::exchange(inArgument, true)) arguments.emplace_back();
        if (c == '"')
            quoted = !quoted;
        else
            arguments.back().push_back(c == '\\' && commandLine[i + 1] == '"' ? commandLine[++i] : c);
    }
    return arguments;
}

WString FindExecutable(const WString& name) {
    if (name.find(u'/') != WString::npos) return name;
    const char* searchPath = std::getenv("PATH");
    for (const WString& folder : WString(searchPath ? searchPath : "").Split(":")) {
        const WString path = JoinPath(folder, name);
        if (!folder.empty() && Platform::IsExecutableFile(DiskPath(path))) return path;
    }
    return {};
}

} // namespace BrelkEngine
