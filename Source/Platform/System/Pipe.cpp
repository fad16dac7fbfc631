#include "Platform/System/Pipe.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

constexpr int DRAIN_MILLISECONDS = 5;

/// Fails with EPIPE, instead of ending this process, when the child has gone.
ssize_t WriteWithoutSignal(int descriptor, const void* data, size_t size) {
    sigset_t brokenPipe, previous;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, &previous);
    const ssize_t written = write(descriptor, data, size);
    const int error = errno;
    const timespec now{};
    sigtimedwait(&brokenPipe, nullptr, &now);
    pthread_sigmask(SIG_SETMASK, &previous, nullptr);
    errno = error;
    return written;
}

} // namespace

Pipe::Pipe(Descriptor descriptor, std::vector<std::shared_ptr<Pipe>> replies)
    : end(std::move(descriptor)), replies(std::move(replies)) {
    fcntl(end.Get(), F_SETFL, O_NONBLOCK);
}

// Takes only what is waiting now, so that a child that prints without pause cannot hold the caller.
void Pipe::Receive() {
    int waiting = 0;
    if (!end || ioctl(end.Get(), FIONREAD, &waiting) != 0) return;
    std::string bytes(std::max(waiting, 1), '\0');
    const ssize_t count = read(end.Get(), bytes.data(), bytes.size());
    if (count > 0) received.append(bytes, 0, count);
    if (count == 0) Close();
}

std::string Pipe::Take() {
    Receive();
    return std::exchange(received, {});
}

uint64_t Pipe::Write(const void* data, uint64_t size) {
    uint64_t done = 0;
    while (end && done < size) {
        const ssize_t count = WriteWithoutSignal(end.Get(), static_cast<const char*>(data) + done, size - done);
        if (count >= 0)
            done += count;
        else if (errno == EAGAIN || errno == EINTR)
            Drain(replies, &end);
        else
            break;
    }
    return done;
}

void Pipe::Drain(std::span<const std::shared_ptr<Pipe>> pipes, const Descriptor* writable) {
    std::vector<pollfd> requests;
    for (const auto& pipe : pipes) requests.push_back({pipe->end.Get(), POLLIN, 0});
    if (writable) requests.push_back({writable->Get(), POLLOUT, 0});
    poll(requests.data(), requests.size(), DRAIN_MILLISECONDS);
    for (const auto& pipe : pipes) pipe->Receive();
}

} // namespace BrelkEngine::Platform
