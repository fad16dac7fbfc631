#include "Platform/System/FatalSignals.h"

#include <csignal>
#include <poll.h>
#include <thread>
#include <unistd.h>

namespace BrelkEngine::Platform {
namespace {

constexpr int FATAL_SIGNALS[] = {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGILL, SIGABRT, SIGBUS, SIGFPE, SIGSEGV};

/// What the last act needs may be held by the very thread that the signal stopped.
constexpr int PATIENCE_MILLISECONDS = 2000;

int requestPipe[2], replyPipe[2];

/// Calls only what a signal handler may.
void HandleSignal(int signal) {
    const char mark = 0;
    pollfd reply{replyPipe[0], POLLIN, 0};
    if (write(requestPipe[1], &mark, sizeof mark) == sizeof mark) poll(&reply, 1, PATIENCE_MILLISECONDS);
    raise(signal); // strikes again when this returns, and then as if it had not been handled
}

} // namespace

void RunBeforeFatalSignals(std::function<void()> lastAct) {
    if (pipe(requestPipe) != 0 || pipe(replyPipe) != 0) return;
    std::thread([act = std::move(lastAct)] {
        char mark;
        if (read(requestPipe[0], &mark, sizeof mark) != sizeof mark) return;
        act();
        [[maybe_unused]] const auto written = write(replyPipe[1], &mark, sizeof mark);
    }).detach();

    for (const int signal : FATAL_SIGNALS) {
        struct sigaction current{}, ours{};
        ours.sa_handler = HandleSignal;
        ours.sa_flags = int(SA_RESETHAND);
        if (sigaction(signal, nullptr, &current) == 0 && current.sa_handler == SIG_DFL)
            sigaction(signal, &ours, nullptr);
    }
}

} // namespace BrelkEngine::Platform
