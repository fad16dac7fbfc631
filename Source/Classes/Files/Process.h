#pragma once

#include "Classes/Files/PipeStream.h"

#include <vector>

namespace BrelkEngine {

namespace Platform {
class ChildProcess;
}

/// A child process with piped standard streams. Releasing it ends a child that still runs. One thread at a time.
class Process : public Object {
public:
    explicit Process(std::unique_ptr<Platform::ChildProcess> child);
    ~Process() override;

    /// The system's process id; 0 once closed.
    int GetHandle() const;
    bool Finished();

    /// Ends the child's input, collects its output until it ends, and closes. Gives the exit code, 128 plus the number
    /// of the signal that killed it, or 0 when already closed.
    int Wait();

    /// Gives the exit code, or ends a running child and gives 0. The output stays readable.
    int Close();

    const std::shared_ptr<PipeStream> inputStream;
    const std::shared_ptr<PipeStream> outputStream;
    const std::shared_ptr<PipeStream> errorStream;

private:
    std::unique_ptr<Platform::ChildProcess> child;
};

/// Starts a program without a shell and without searching PATH. Null, without a message, on failure.
std::shared_ptr<Process> CreateProcess(const WString& path, const std::vector<String>& arguments);

/// Takes the arguments as SplitArguments() reads them.
std::shared_ptr<Process> CreateProcess(const WString& path, const WString& arguments = {});

/// Splits at white space outside double quotes, which are removed. \" is a literal quote; nothing is expanded.
std::vector<String> SplitArguments(const String& commandLine);

/// The program of that name on PATH, or empty. A name that holds a "/" is returned as it is.
WString FindExecutable(const WString& name);

} // namespace BrelkEngine
