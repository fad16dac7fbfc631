#include "Platform/Desktop/DataChannel.h"

#include "Platform/Desktop/MessageLoop.h"

#include <glib-unix.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace BrelkEngine::Desktop {
namespace {

using Platform::Descriptor;

constexpr uint32_t LARGEST_MESSAGE = 64 << 20;
constexpr timeval PATIENCE{2, 0};

struct Header {
    uint64_t window;
    int32_t tag;
    uint32_t size;
};

/// An abstract address, which goes with its process and leaves no file behind.
sockaddr_un AddressOf(int process) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string name = "brelk-windows-" + std::to_string(getuid()) + "-" + std::to_string(process);
    name.copy(address.sun_path + 1, sizeof address.sun_path - 1);
    return address;
}

void LimitWaiting(const Descriptor& socket) {
    for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(socket.Get(), SOL_SOCKET, option, &PATIENCE, sizeof PATIENCE);
}

bool PeerIsThisUser(const Descriptor& socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    return getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid();
}

bool SendAll(const Descriptor& socket, const void* data, size_t size) {
    return size == 0 || send(socket.Get(), data, size, MSG_NOSIGNAL) == ssize_t(size);
}

bool ReceiveAll(const Descriptor& socket, void* data, size_t size) {
    return size == 0 || recv(socket.Get(), data, size, MSG_WAITALL) == ssize_t(size);
}

} // namespace

DataChannel::DataChannel(std::function<void(const WindowMessage&)> receive)
    : receive(std::move(receive)), listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    const sockaddr_un address = AddressOf(getpid());
    if (bind(listener.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return;
    if (listen(listener.Get(), SOMAXCONN) != 0) return;

    const auto onConnection = [](gint, GIOCondition, gpointer self) {
        RunHandler([self] { static_cast<DataChannel*>(self)->Accept(); });
        return gboolean(G_SOURCE_CONTINUE);
    };
    watch = g_unix_fd_add(listener.Get(), G_IO_IN, onConnection, this);
}

DataChannel::~DataChannel() {
    if (watch) g_source_remove(watch);
}

void DataChannel::Accept() {
    const Descriptor peer(accept4(listener.Get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!peer || !PeerIsThisUser(peer)) return;
    LimitWaiting(peer);

    Header header{};
    if (!ReceiveAll(peer, &header, sizeof header) || header.size > LARGEST_MESSAGE) return;
    WindowMessage message{header.window, header.tag, std::string(header.size, '\0')};
    if (ReceiveAll(peer, message.bytes.data(), header.size)) receive(message);
}

bool DataChannel::Send(int process, const WindowMessage& message) {
    if (message.bytes.size() > LARGEST_MESSAGE) return false;
    const Descriptor peer(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    LimitWaiting(peer);
    const sockaddr_un address = AddressOf(process);
    if (connect(peer.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return false;

    const Header header{message.window, message.tag, uint32_t(message.bytes.size())};
    return PeerIsThisUser(peer) && SendAll(peer, &header, sizeof header) &&
           SendAll(peer, message.bytes.data(), header.size);
}

} // namespace BrelkEngine::Desktop
