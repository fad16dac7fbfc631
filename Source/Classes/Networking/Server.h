#pragma once

#include "Classes/Networking/NetworkHost.h"

namespace BrelkEngine {

/// Accepts up to 1024 clients. Nothing is sent or received between calls of Update(). One thread at a time.
class Server : public Object {
public:
    /// Use CreateServer().
    explicit Server(std::unique_ptr<Core::NetworkHost> host) : host(std::move(host)) {}

    /// Waits at most `timeout` milliseconds for one message.
    NetworkMessage Update(int timeout = 0);

    /// Without `immediate`, what was sent before still arrives, and Update() then reports MESSAGE_DISCONNECT.
    void Disconnect(const std::shared_ptr<Peer>& peer, bool immediate = false);

    /// `flags` takes NetworkFlags; everything travels on channel 0. False once the peer has gone, and for an empty
    /// text.
    bool Send(const std::shared_ptr<Peer>& peer, int id, const Payload& payload = {}, int channel = 0,
              int flags = MESSAGE_RELIABLE | MESSAGE_SEQUENCED);
    void Broadcast(int id, const Payload& payload = {}, int channel = 0,
                   int flags = MESSAGE_RELIABLE | MESSAGE_SEQUENCED);

private:
    std::unique_ptr<Core::NetworkHost> host;
};

/// Listens on every address. Null when the port cannot be had.
std::shared_ptr<Server> CreateServer(int port);

} // namespace BrelkEngine
