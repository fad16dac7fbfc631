#pragma once

#include "Classes/Core/Object.h"

struct _ENetPeer;

namespace BrelkEngine {

namespace Core {
class NetworkHost;
}

/// An IPv4 address and a port.
struct NetworkAddress {
    NetworkAddress(uint32_t host = 0, uint16_t port = 0) : host(host), port(port) {}

    /// Looks up a dotted address or a host name. The host stays 0 when that fails.
    NetworkAddress(const String& name, uint16_t port);

    uint32_t host; ///< In network byte order; 0 means any address.
    uint16_t port;
};

/// The far end of a connection.
class Peer : public Object {
public:
    /// In dotted form.
    const String& GetAddress() const { return address; }
    int GetPort() const { return port; }

private:
    friend class Core::NetworkHost;

    _ENetPeer* connection = nullptr; // null once closed: enet reuses its peers
    String address;
    int port = 0;
};

} // namespace BrelkEngine
