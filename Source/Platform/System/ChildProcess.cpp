#include "Platform/System/ChildProcess.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

constexpr int SIGNAL_EXIT_BASE = 128;

struct PipeEnds {
    bool Open() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return false;
        read = Descriptor(ends[0]);
        write = Descriptor(ends[1]);
        return true;
    }

    Descriptor read, write;
};

/// The child gets the three streams, no other descriptor, and default signal handling. In a session of its own it has
/// no terminal to ask for a password on, where nobody may see the question.
class SpawnOptions {
public:
    SpawnOptions(int input, int output, int error) {
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input, STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(&actions, error, STDERR_FILENO);
        posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);

        sigset_t signals;
        posix_spawnattr_init(&attributes);
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSID);
    }

    ~SpawnOptions() {
        posix_spawnattr_destroy(&attributes);
        posix_spawn_file_actions_destroy(&actions);
    }

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

std::optional<pid_t> Spawn(const std::string& path, std::vector<std::string> arguments, const SpawnOptions& options) {
    arguments.insert(arguments.begin(), path);
    std::vector<char*> argv;
    for (std::string& argument : arguments) argv.push_back(argument.data());
    argv.push_back(nullptr);

    pid_t id;
    if (posix_spawn(&id, path.c_str(), &options.actions, &options.attributes, argv.data(), environ) != 0)
        return std::nullopt;
    return id;
}

/// Leaves the file's position alone, which other processes may share.
std::string ReadContents(const Descriptor& file) {
    struct stat status{};
    fstat(file.Get(), &status);
    std::string contents(size_t(status.st_size), '\0');
    contents.resize(size_t(std::max<ssize_t>(pread(file.Get(), contents.data(), contents.size(), 0), 0)));
    return contents;
}

Descriptor OpenEmptyInput() {
    return Descriptor(open("/dev/null", O_RDONLY | O_CLOEXEC));
}

int ToExitCode(int status) {
    return WIFSIGNALED(status) ? SIGNAL_EXIT_BASE + WTERMSIG(status) : WEXITSTATUS(status);
}

int Reap(pid_t id) {
    int status = 0;
    while (waitpid(id, &status, 0) < 0 && errno == EINTR) continue;
    return ToExitCode(status);
}

} // namespace

std::unique_ptr<ChildProcess> ChildProcess::Start(const std::string& path, std::vector<std::string> arguments) {
    PipeEnds input, output, error;
    if (!input.Open() || !output.Open() || !error.Open()) return nullptr;

    const auto id = Spawn(path, std::move(arguments), {input.read.Get(), output.write.Get(), error.write.Get()});
    if (!id) return nullptr;

    std::unique_ptr<ChildProcess> child(new ChildProcess(*id));
    child->output = std::make_shared<Pipe>(std::move(output.read));
    child->error = std::make_shared<Pipe>(std::move(error.read));
    child->input = std::make_shared<Pipe>(std::move(input.write), std::vector{child->output, child->error});
    return child;
}

bool ChildProcess::StartDetached(const std::string& path, std::vector<std::string> arguments) {
    const auto id = Spawn(path, std::move(arguments), {OpenEmptyInput().Get(), STDOUT_FILENO, STDERR_FILENO});
    if (id) std::thread(Reap, *id).detach();
    return id.has_value();
}

std::optional<int> ChildProcess::Run(const std::string& path, std::vector<std::string> arguments, std::string* output) {
    // Not a pipe: jobs that a command leaves behind would keep it open, and be killed when they write to it later.
    const Descriptor capture(output ? memfd_create("output", MFD_CLOEXEC) : -1);
    if (output && !capture) return std::nullopt;
    const int target = output ? capture.Get() : STDOUT_FILENO;
    const auto id = Spawn(path, std::move(arguments), {OpenEmptyInput().Get(), target, STDERR_FILENO});
    if (!id) return std::nullopt;
    const int exitCode = Reap(*id);
    if (output) *output += ReadContents(capture);
    return exitCode;
}

ChildProcess::~ChildProcess() {
    if (GetExitCode()) return;
    kill(id, SIGKILL);
    Reap(id);
}

std::optional<int> ChildProcess::GetExitCode() {
    int status = 0;
    if (!exitCode && waitpid(id, &status, WNOHANG) != 0) exitCode = ToExitCode(status);
    return exitCode;
}

// The end of the pipes proves nothing: a grandchild may keep them open, and the child may close them early.
int ChildProcess::Wait() {
    const std::shared_ptr<Pipe> outputs[] = {output, error};
    while (!GetExitCode()) Pipe::Drain(outputs);
    return *exitCode;
}

} // namespace BrelkEngine::Platform
