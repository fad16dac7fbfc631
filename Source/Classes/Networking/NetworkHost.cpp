#include "Classes/Networking/NetworkHost.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Networking/DatagramFilter.h"
#include "Platform/System/Datagrams.h"

#include <cstring>
#include <enet/enet.h>

namespace BrelkEngine {

namespace {

constexpr size_t ID_SIZE = sizeof(int32_t);
constexpr enet_uint8 CHANNEL = 0;

/// enet reads no more from the socket in one go.
constexpr enet_uint32 PACKETS_AT_ONCE = 256;

/// More than waits in any socket, for the case that the clock is set back.
constexpr enet_uint32 MAX_PACKETS = 16384;

/// In milliseconds. Who waits longer than for a frame takes "no message" for silence, not for the end of a loop.
constexpr int MAX_FRAME_TIME = 50;

/// What the clients of a full server send, and what it answers, waits here between two updates. A datagram takes up a
/// kilobyte at least. The system may grant less.
constexpr int SERVER_BUFFER_SIZE = 4 << 20;

using Packet = std::unique_ptr<ENetPacket, decltype(&enet_packet_destroy)>;

void InitializeEnet() {
    static const bool initialized = enet_initialize() == 0;
    if (!initialized) RuntimeError("Failed to initialize enet.");
}

bool HasDatagrams(ENetSocket socket) {
    enet_uint32 condition = ENET_SOCKET_WAIT_RECEIVE;
    return enet_socket_wait(socket, &condition, 0) == 0 && condition != ENET_SOCKET_WAIT_NONE;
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
    Platform::GetArrivalTime(host->socket); // have the system take note from now on
    if (address) {
        for (const ENetSocketOption buffer : {ENET_SOCKOPT_RCVBUF, ENET_SOCKOPT_SNDBUF})
            enet_socket_set_option(host->socket, buffer, SERVER_BUFFER_SIZE);
    }
    return std::make_unique<NetworkHost>(host, FilterDatagrams(*host, address != nullptr));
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
    if (immediate) std::erase_if(unreportedEnds, [&](const auto& ended) { return ended.get() == &peer; });
    if (!Owns(peer)) return;
    if (immediate)
        enet_peer_disconnect_now(peer.connection, 0);
    else
        enet_peer_disconnect_later(peer.connection, 0);

    // While a graceful end is under way enet itself refuses to send, and the connection is not reused.
    if (peer.connection->state != ENET_PEER_STATE_DISCONNECTED) return;
    if (!immediate) unreportedEnds.push_back(peers[peer.connection]); // it had not stood yet, and enet forgets it
    peer.connection = nullptr;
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
    if (!unreportedEnds.empty()) {
        NetworkMessage message;
        message.id = MESSAGE_DISCONNECT;
        message.peer = unreportedEnds.back();
        unreportedEnds.pop_back();
        return message;
    }
    const enet_uint32 start = enet_time_get();
    if (!reading) AllowSearches(*searchCosts);
    if (!reading || timeout > MAX_FRAME_TIME) reading = {std::chrono::system_clock::now(), host->totalReceivedPackets};
    for (ENetEvent event{};; event = {}) {
        if (enet_host_check_events(host, &event) <= 0) {
            const int left = std::max(timeout - static_cast<int>(enet_time_get() - start), 0);
            if (left > MAX_FRAME_TIME) AllowSearches(*searchCosts);
            if (HasReadEnough(timeout)) {
                enet_host_flush(host);
                break;
            }
            const enet_uint32 readBefore = host->totalReceivedPackets;
            const int result = enet_host_service(host, &event, left);
            const bool isReadOut = result == 0 && host->totalReceivedPackets - readBefore < PACKETS_AT_ONCE;
            if (isReadOut && !HasDatagrams(host->socket)) break;
            if (isReadOut || result < 0) ++host->totalReceivedPackets; // enet stops at empty ones and too large ones
        }
        if (event.type == ENET_EVENT_TYPE_NONE) continue;
        if (NetworkMessage message = ReadEvent(event); message.id != MESSAGE_NONE) return message;
    }
    reading.reset();
    return {};
}

bool NetworkHost::HasReadEnough(int timeout) const {
    if (HasSearchedEnough(*searchCosts)) return true;
    const enet_uint32 packets = host->totalReceivedPackets - reading->packetsBefore;
    return packets >= PACKETS_AT_ONCE &&
           (packets >= MAX_PACKETS ||
            Platform::GetArrivalTime(host->socket) > reading->start + std::chrono::milliseconds(timeout));
}

NetworkMessage NetworkHost::ReadEvent(const ENetEvent& event) {
    const Packet packet(event.packet, enet_packet_destroy);
    NetworkMessage message;
    message.channel = event.channelID;
    switch (event.type) {
    case ENET_EVENT_TYPE_CONNECT:
        message.id = MESSAGE_CONNECT;
        message.peer = FindOrAddPeer(event.peer);

        // enet takes a program that updates less often than before for a full line, and would hold messages back.
        enet_peer_throttle_configure(event.peer, ENET_PEER_PACKET_THROTTLE_INTERVAL, ENET_PEER_PACKET_THROTTLE_SCALE,
                                     0);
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
