#include "Classes/Networking/NetworkHost.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"

#include <cstring>
#include <enet/enet.h>
#include <span>

namespace BrelkEngine {

namespace {

constexpr size_t ID_SIZE = sizeof(int32_t);
constexpr enet_uint8 CHANNEL = 0;

/// "No message" ends the loop in which a caller reads what has arrived, so packets that hold none must not cause it.
/// One peer that sends nothing else must not keep the caller for ever either.
constexpr int MAX_SKIPPED_PACKETS = 10000;

/// enet reads no more from the socket in one go.
constexpr int PACKETS_AT_ONCE = 256;

/// An eighth of a server's places.
constexpr int MAX_UNCONFIRMED_PEERS = 128;

/// Anybody can ask for connections by the thousand, and each holds a place for half a minute even if nobody confirms
/// it. One address gets only so many of those. The next request takes the place of one that has let a reminder pass, or
/// is dropped until the client repeats it. Gives 1 to drop the datagram.
int LimitUnconfirmedPeers(ENetHost* host, ENetEvent*) {
    enet_uint16 header = 0;
    if (host->receivedDataLength < sizeof header) return 0;
    std::memcpy(&header, host->receivedData, sizeof header);
    const enet_uint16 peerId = ENET_NET_TO_HOST_16(header) & ENET_PROTOCOL_MAXIMUM_PEER_ID;
    if (peerId != ENET_PROTOCOL_MAXIMUM_PEER_ID) return 0; // from a peer that has its place

    int unconfirmed = 0;
    ENetPeer* silent = nullptr;
    for (ENetPeer& peer : std::span(host->peers, host->peerCount)) {
        if (peer.state != ENET_PEER_STATE_ACKNOWLEDGING_CONNECT || peer.address.host != host->receivedAddress.host)
            continue;
        ++unconfirmed;
        if (peer.earliestTimeout != 0) silent = &peer;
    }
    if (unconfirmed < MAX_UNCONFIRMED_PEERS) return 0;
    if (silent) enet_peer_reset(silent);
    return silent ? 0 : 1;
}

/// What the clients of a full server send, and what it answers, waits here between two updates. A datagram takes up a
/// kilobyte at least. The system may grant less.
constexpr int SERVER_BUFFER_SIZE = 4 << 20;

using Packet = std::unique_ptr<ENetPacket, decltype(&enet_packet_destroy)>;

void InitializeEnet() {
    static const bool initialized = enet_initialize() == 0;
    if (!initialized) RuntimeError("Failed to initialize enet.");
}

Packet MakePacket(int32_t id, const Payload& payload, int flags) {
    const enet_uint32 delivery = (flags & MESSAGE_RELIABLE ? ENET_PACKET_FLAG_RELIABLE : 0) |
                                 (flags & MESSAGE_SEQUENCED ? 0 : ENET_PACKET_FLAG_UNSEQUENCED);
    const std::string& bytes = payload.GetBytes();
    Packet packet(payload.IsSendable() ? enet_packet_create(nullptr, ID_SIZE + bytes.size(), delivery) : nullptr,
                  enet_packet_destroy);
    if (!packet) return packet;
    std::memcpy(packet->data, &id, ID_SIZE);
    std::memcpy(packet->data + ID_SIZE, bytes.data(), bytes.size());
    return packet;
}

/// False for a packet that is too short, or whose id would pass for the start or end of a connection.
bool ReadPacket(const ENetPacket& packet, NetworkMessage& message) {
    if (packet.dataLength < ID_SIZE) return false;
    std::memcpy(&message.id, packet.data, ID_SIZE);
    if (packet.dataLength > ID_SIZE) {
        message.buffer = CreateBuffer(packet.data + ID_SIZE, packet.dataLength - ID_SIZE);
        message.data = CreateBufferStream(message.buffer);
    }
    return message.id != MESSAGE_CONNECT && message.id != MESSAGE_DISCONNECT;
}

} // namespace

NetworkAddress::NetworkAddress(const String& name, uint16_t port) : host(0), port(port) {
    InitializeEnet();
    ENetAddress address{};
    if (enet_address_set_host(&address, name.c_str()) == 0) host = address.host;
}

namespace Core {

std::unique_ptr<NetworkHost> NetworkHost::Create(const NetworkAddress* address, int maxPeers, int channels) {
    InitializeEnet();
    const ENetAddress bound = address ? ENetAddress{address->host, address->port} : ENetAddress{};
    ENetHost* host = enet_host_create(address ? &bound : nullptr, maxPeers, channels, 0, 0);
    if (!host) return nullptr;
    if (address) {
        host->intercept = LimitUnconfirmedPeers;
        for (const ENetSocketOption buffer : {ENET_SOCKOPT_RCVBUF, ENET_SOCKOPT_SNDBUF})
            enet_socket_set_option(host->socket, buffer, SERVER_BUFFER_SIZE);
    }
    return std::make_unique<NetworkHost>(host);
}

NetworkHost::~NetworkHost() {
    while (!peers.empty()) Disconnect(*peers.extract(peers.begin()).mapped(), true);
    enet_host_destroy(host);
}

bool NetworkHost::Owns(const Peer& peer) const {
    return peer.connection && peer.connection->host == host;
}

const std::shared_ptr<Peer>& NetworkHost::FindOrAddPeer(ENetPeer* connection) {
    auto& peer = peers[connection];
    if (peer && peer->connection) return peer;
    char dotted[INET_ADDRSTRLEN] = {};
    enet_address_get_host_ip(&connection->address, dotted, sizeof dotted);
    peer = std::make_shared<Peer>();
    peer->connection = connection;
    peer->address = dotted;
    peer->port = connection->address.port;
    return peer;
}

std::shared_ptr<Peer> NetworkHost::Connect(const NetworkAddress& address, int channels) {
    const ENetAddress target{address.host, address.port};
    ENetPeer* connection = enet_host_connect(host, &target, channels, 0);
    return connection ? FindOrAddPeer(connection) : nullptr;
}

void NetworkHost::Disconnect(Peer& peer, bool immediate) {
    enet_host_flush(host);
    if (!Owns(peer)) return;
    if (immediate)
        enet_peer_disconnect_now(peer.connection, 0);
    else
        enet_peer_disconnect_later(peer.connection, 0);

    // While a graceful end is under way enet itself refuses to send, and the connection is not reused.
    if (peer.connection->state == ENET_PEER_STATE_DISCONNECTED) peer.connection = nullptr;
}

bool NetworkHost::Send(const Peer& peer, int id, const Payload& payload, int flags) {
    if (!Owns(peer)) return false;
    Packet packet = MakePacket(id, payload, flags);
    if (!packet || enet_peer_send(peer.connection, CHANNEL, packet.get()) != 0) return false;
    packet.release(); // enet owns it now
    return true;
}

void NetworkHost::Broadcast(int id, const Payload& payload, int flags) {
    if (Packet packet = MakePacket(id, payload, flags)) enet_host_broadcast(host, CHANNEL, packet.release());
}

NetworkMessage NetworkHost::Update(int timeout) {
    const enet_uint32 start = enet_time_get();
    for (int skipped = 0; skipped < MAX_SKIPPED_PACKETS; ++skipped) {
        const int left = timeout - static_cast<int>(enet_time_get() - start);
        const enet_uint32 readBefore = host->totalReceivedPackets;
        ENetEvent event{};
        if (enet_host_service(host, &event, std::max(left, 0)) < 0) break;
        if (event.type == ENET_EVENT_TYPE_NONE) {
            const int read = host->totalReceivedPackets - readBefore;
            if (read < PACKETS_AT_ONCE) break;
            skipped += read; // confirmations and repeated packets, with more behind them
        } else if (NetworkMessage message = ReadEvent(event); message.id != MESSAGE_NONE) {
            return message;
        }
    }
    return {};
}

NetworkMessage NetworkHost::ReadEvent(const ENetEvent& event) {
    const Packet packet(event.packet, enet_packet_destroy);
    NetworkMessage message;
    message.channel = event.channelID;
    switch (event.type) {
    case ENET_EVENT_TYPE_CONNECT:
        message.id = MESSAGE_CONNECT;
        message.peer = FindOrAddPeer(event.peer);
        return message;
    case ENET_EVENT_TYPE_DISCONNECT:
        message.id = MESSAGE_DISCONNECT;
        message.peer = std::exchange(peers[event.peer], nullptr);
        peers.erase(event.peer);
        if (message.peer) message.peer->connection = nullptr;
        return message;
    default:
        if (!packet) Print("Error: Empty packet received?");
        if (!packet || !ReadPacket(*packet, message)) return {};
        message.peer = FindOrAddPeer(event.peer);
        return message;
    }
}

} // namespace Core

} // namespace BrelkEngine
