#pragma once

#include "Classes/Networking/NetworkHost.h"

namespace BrelkEngine {

/// Keeps one connection to a server. Nothing is sent or received between calls of Update(). One thread at a time.
class Client : public Object {
public:
    Client();

    /// Drops any earlier connection and starts a new one, which stands once Update() reports MESSAGE_CONNECT.
    /// Null when the name is unknown.
    std::shared_ptr<Peer> Connect(const String& hostName, int port);
    std::shared_ptr<Peer> Connect(const NetworkAddress& address);

    /// Without `immediate`, what was sent before still arrives, and Update() then reports MESSAGE_DISCONNECT.
    void Disconnect(bool immediate = false);

    /// Always reliable, in order and on channel 0. False without a connection, and for an empty text.
    bool Send(int id, const Payload& payload = {}, int channel = 0, int flags = 0);

    /// Waits at most `timeout` milliseconds for one message.
    NetworkMessage Update(int timeout = 0);

private:
    std::unique_ptr<Core::NetworkHost> host;
    std::shared_ptr<Peer> server;
};

/// Null when the connection cannot even be started.
std::shared_ptr<Client> CreateClient(const String& hostName, int port);

} // namespace BrelkEngine
