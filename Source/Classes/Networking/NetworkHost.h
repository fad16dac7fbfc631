#pragma once

#include "Classes/Networking/NetworkMessage.h"
#include "Classes/Networking/Peer.h"

#include <chrono>
#include <map>
#include <optional>
#include <vector>

struct _ENetEvent;
struct _ENetHost;

namespace BrelkEngine::Core {

struct SearchCosts;

/// One UDP socket with its connections: what clients and servers have in common.
class NetworkHost {
public:
    /// Listens on the address if there is one. Null when the socket cannot be made.
    static std::unique_ptr<NetworkHost> Create(const NetworkAddress* address, int maxPeers, int channels);

    NetworkHost(_ENetHost* host, std::shared_ptr<SearchCosts> searchCosts)
        : host(host), searchCosts(std::move(searchCosts)) {}
    NetworkHost(const NetworkHost&) = delete;

    /// Closes every connection at once.
    ~NetworkHost();

    std::shared_ptr<Peer> Connect(const NetworkAddress& address, int channels);

    /// Without `immediate`, what was sent before still arrives, and Update() reports the end.
    void Disconnect(Peer& peer, bool immediate);

    /// False when the peer is not connected to this host or the message is refused.
    bool Send(const Peer& peer, int id, const Payload& payload, int flags);
    void Broadcast(int id, const Payload& payload, int flags);

    /// Sends what is queued and waits at most `timeout` milliseconds for one event. A caller that reads until there is
    /// none, and waits no longer than for a frame, gets what had arrived when it began, however fast more comes in.
    /// What takes long to sort is left for the next frames.
    NetworkMessage Update(int timeout);

private:
    /// Everything between two empty answers of Update().
    struct Reading {
        std::chrono::system_clock::time_point start;
        uint32_t packetsBefore;
    };

    /// Some more packets than had arrived do no harm, and a caller that takes one message a frame rarely meets an end.
    bool HasReadEnough(int timeout) const;
    NetworkMessage ReadEvent(const _ENetEvent& event);
    bool Owns(const Peer& peer) const;
    const std::shared_ptr<Peer>& FindOrAddPeer(_ENetPeer* connection);

    _ENetHost* const host;
    const std::shared_ptr<SearchCosts> searchCosts;
    std::map<_ENetPeer*, std::shared_ptr<Peer>> peers;
    std::vector<std::shared_ptr<Peer>> unreportedEnds; // of connections that enet never reports
    std::optional<Reading> reading;
};

} // namespace BrelkEngine::Core
