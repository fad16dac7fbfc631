#pragma once

#include "Platform/System/Pipe.h"

#include <optional>

namespace BrelkEngine::Platform {

/// A program started with piped standard streams. Destruction kills it if it still runs. No program that is started
/// here can read the terminal.
class ChildProcess {
public:
    /// Null when it cannot be started. `arguments` does not include the program's name.
    static std::unique_ptr<ChildProcess> Start(const std::string& path, std::vector<std::string> arguments);

    /// Starts a program that shares this process's standard outputs, has an empty input, and may outlive it.
    static bool StartDetached(const std::string& path, std::vector<std::string> arguments);

    /// Runs such a program to its end and gives its exit code; nothing when it cannot be started. `output`, if given,
    /// receives what it prints.
    static std::optional<int> Run(const std::string& path, std::vector<std::string> arguments, std::string* output);

    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess();

    int GetId() const { return id; }

    /// Nothing while it runs; 128 plus the signal's number when one killed it.
    std::optional<int> GetExitCode();

    /// Keeps its outputs drained until it ends.
    int Wait();

    std::shared_ptr<Pipe> input, output, error;

private:
    explicit ChildProcess(int id) : id(id) {}

    int id;
    std::optional<int> exitCode;
};

} // namespace BrelkEngine::Platform
