#include "Classes/Networking/DatagramFilter.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <enet/enet.h>
#include <enet/time.h>
#include <span>
#include <vector>

namespace BrelkEngine::Core {

namespace {

/// An eighth of a server's places.
constexpr int MAX_UNCONFIRMED_PEERS = 128;

/// enet sorts the messages that wait for an earlier one into a list, and looks for the place of each from its end. So
/// far it may go for all peers together, in the long run and at once, and then only for those who took less than their
/// share.
constexpr uint64_t STEPS_PER_MILLISECOND = 20'000, MAX_STEPS = 50'000'000;
constexpr int SEARCHES_PER_FRAGMENT = 3; // one here, and two by enet

/// A list that is searched for every message of a datagram stays in the processor's cache. Where one search does for
/// all of them, each step takes several times as long.
constexpr int COLD_STEP = 4;

/// What a frame may wait for. In long lists a step can take 100 nanoseconds.
constexpr uint64_t MAX_STEPS_AT_ONCE = 5'000'000;

/// Of those that need not arrive at all.
constexpr size_t MAX_WAITING_UNRELIABLE = 1000;

/// What the waiting messages of all peers may take up: some sixteen of the largest ones. The first few of each peer
/// always fit.
constexpr size_t MAX_WAITING_BYTES = 512 << 20;
constexpr size_t MIN_WAITING_BYTES = 64 << 10;
constexpr size_t BYTES_PER_MESSAGE = 200; // besides its contents

/// Counts steps, and forgets them with time, which is counted in steps as well.
class StepCounter {
public:
    bool IsFull(uint64_t now) const { return Get(now) >= MAX_STEPS; }
    void Add(uint64_t now, uint64_t steps) { end = now + std::min(Get(now) + steps, 2 * MAX_STEPS); }

private:
    uint64_t Get(uint64_t now) const {
        const uint64_t left = end - now;
        return left < 3 * MAX_STEPS ? left : 0; // the end has passed
    }

    uint64_t end = 0; // when all are forgotten
};

} // namespace

/// Each peer of the host leads here by its own field.
struct SearchCosts {
    StepCounter all;
    std::vector<StepCounter> peers;
    uint64_t atOnce = 0; // steps since AllowSearches()
};

namespace {

enet_uint16 ReadNumber(enet_uint16 number) {
    return ENET_NET_TO_HOST_16(number);
}

/// Anybody can ask for connections by the thousand, and each holds a place for half a minute even if nobody confirms
/// it. One address gets only so many of those. When they or all places are taken, the next request gets the place of
/// the one that let a reminder pass longest ago, or is dropped until the client repeats it.
bool MakePlace(ENetHost& host) {
    const std::span peers(host.peers, host.peerCount);
    const auto isNeighbour = [&](const ENetPeer& peer) { return peer.address.host == host.receivedAddress.host; };
    const auto isUnconfirmed = [](const ENetPeer& peer) { return peer.state == ENET_PEER_STATE_ACKNOWLEDGING_CONNECT; };
    const auto isFree = [](const ENetPeer& peer) { return peer.state == ENET_PEER_STATE_DISCONNECTED; };

    const bool isCrowded = std::ranges::count_if(peers, [&](const ENetPeer& peer) {
                               return isUnconfirmed(peer) && isNeighbour(peer);
                           }) >= MAX_UNCONFIRMED_PEERS;
    if (!isCrowded && std::ranges::any_of(peers, isFree)) return true;

    ENetPeer* silent = nullptr;
    for (ENetPeer& peer : peers) {
        if (!isUnconfirmed(peer) || peer.earliestTimeout == 0 || (isCrowded && !isNeighbour(peer))) continue;
        if (!silent || ENET_TIME_LESS(peer.earliestTimeout, silent->earliestTimeout)) silent = &peer;
    }
    if (silent) enet_peer_reset(silent);
    return silent != nullptr;
}

int GetType(const ENetProtocol& command) {
    return command.header.command & ENET_PROTOCOL_COMMAND_MASK;
}

/// The bytes that follow a command.
size_t GetDataSize(const ENetProtocol& command) {
    switch (GetType(command)) {
    case ENET_PROTOCOL_COMMAND_SEND_RELIABLE: return ReadNumber(command.sendReliable.dataLength);
    case ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE: return ReadNumber(command.sendUnreliable.dataLength);
    case ENET_PROTOCOL_COMMAND_SEND_UNSEQUENCED: return ReadNumber(command.sendUnsequenced.dataLength);
    case ENET_PROTOCOL_COMMAND_SEND_FRAGMENT:
    case ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE_FRAGMENT: return ReadNumber(command.sendFragment.dataLength);
    default: return 0;
    }
}

enet_uint16 GetNumber(const ENetListNode* message) {
    return reinterpret_cast<const ENetIncomingCommand*>(message)->reliableSequenceNumber;
}

/// How far a waiting message comes after the one with this number.
int GetDistance(const ENetListNode* message, enet_uint16 number) {
    return static_cast<int16_t>(GetNumber(message) - number);
}

/// An upper limit of the reliable messages that wait behind the one with this number.
int CountBehind(const ENetChannel& channel, enet_uint16 number) {
    const ENetList& waiting = channel.incomingReliableCommands;
    return enet_list_empty(&waiting) ? 0 : std::max(GetDistance(enet_list_previous(&waiting.sentinel), number), 0);
}

size_t GetWaitingBytes(const ENetPeer& peer) {
    if (peer.channelCount == 0) return 0;
    const ENetChannel& channel = peer.channels[0];
    return peer.totalWaitingData + BYTES_PER_MESSAGE * CountBehind(channel, channel.incomingReliableSequenceNumber);
}

/// Decides which messages of a datagram a peer may add to those that it has waiting.
class WaitingRoom {
public:
    WaitingRoom(ENetHost& host, ENetPeer& peer)
        : host(host), peer(peer), costs(*static_cast<SearchCosts*>(peer.data)),
          now(host.serviceTime * STEPS_PER_MILLISECOND) {
        for (ENetChannel& channel : std::span(peer.channels, peer.channelCount))
            unreliable += enet_list_size(&channel.incomingUnreliableCommands);
        CountWaitingData();
    }

    bool Admits(const ENetProtocol& command) {
        // What was meant for an earlier connection, or answers a request that was given up, would end the next one.
        if (GetType(command) == ENET_PROTOCOL_COMMAND_VERIFY_CONNECT)
            return command.verifyConnect.connectID == peer.connectID;
        if (peer.state == ENET_PEER_STATE_CONNECTING) return false;
        if (command.header.channelID >= peer.channelCount) return true; // not a message, or enet refuses it
        switch (GetType(command)) {
        case ENET_PROTOCOL_COMMAND_SEND_RELIABLE:
            return AdmitsReliable(command, ReadNumber(command.header.reliableSequenceNumber), GetDataSize(command));
        case ENET_PROTOCOL_COMMAND_SEND_FRAGMENT:
            return AdmitsReliable(command, ReadNumber(command.sendFragment.startSequenceNumber),
                                  ENET_NET_TO_HOST_32(command.sendFragment.totalLength));
        case ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE:
        case ENET_PROTOCOL_COMMAND_SEND_UNSEQUENCED: return AdmitsUnreliable(GetDataSize(command));
        case ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE_FRAGMENT:
            return AdmitsUnreliable(ENET_NET_TO_HOST_32(command.sendFragment.totalLength));
        default: return true;
        }
    }

    /// Sorts in an admitted message that has to wait and that others have overtaken; gives false for any other. enet
    /// would begin at the list's end for each one, while those of a datagram mostly follow each other.
    bool SortIn(ENetProtocol command, const enet_uint8* data) {
        if (!IsOvertaken(command)) return false;
        const enet_uint16 number = ReadNumber(command.header.reliableSequenceNumber);
        ENetListNode *end = &peer.channels[0].incomingReliableCommands.sentinel, *place = GetStart(number);
        while (place != end && GetDistance(place, number) > 0) place = place->previous;
        while (GetDistance(place->next, number) <= 0) place = place->next;

        // enet finds the place at once while the messages behind it are elsewhere.
        ENetList behind;
        enet_list_clear(&behind);
        enet_list_move(&behind.sentinel, place->next, end->previous);
        command.header.reliableSequenceNumber = number;
        const bool isIn = enet_peer_queue_incoming_command(&peer, &command, data, GetDataSize(command),
                                                           ENET_PACKET_FLAG_RELIABLE, 0) != nullptr;
        enet_list_move(end, behind.sentinel.next, behind.sentinel.previous);
        latest = place->next;
        return isIn;
    }

private:
    bool IsOvertaken(const ENetProtocol& command) const {
        const enet_uint16 number = ReadNumber(command.header.reliableSequenceNumber);
        return GetType(command) == ENET_PROTOCOL_COMMAND_SEND_RELIABLE && command.header.channelID == 0 &&
               peer.state == ENET_PEER_STATE_CONNECTED && CountBehind(peer.channels[0], number) > 0 &&
               static_cast<int16_t>(number - peer.channels[0].incomingReliableSequenceNumber) > 1;
    }

    /// The waiting message from which the way to the place of an overtaken one is shortest.
    ENetListNode* GetStart(enet_uint16 number) const {
        ENetListNode* last = peer.channels[0].incomingReliableCommands.sentinel.previous;
        return latest && std::abs(GetDistance(latest, number)) < GetDistance(last, number) ? latest : last;
    }

    bool AdmitsReliable(const ENetProtocol& command, enet_uint16 number, size_t size) {
        const ENetChannel& channel = peer.channels[command.header.channelID];
        const int ahead = static_cast<int16_t>(number - channel.incomingReliableSequenceNumber);
        if (ahead <= 0) return true; // arrived before, and wants to be confirmed again
        const bool isWhole = GetType(command) == ENET_PROTOCOL_COMMAND_SEND_RELIABLE;
        const int steps = IsOvertaken(command) ? std::abs(GetDistance(GetStart(number), number)) * COLD_STEP
                                               : CountBehind(channel, number) * (isWhole ? 1 : SEARCHES_PER_FRAGMENT);
        if (!MaySearch(steps)) return false;
        if (isWhole) {
            if (ahead == 1) return true; // need not wait
        } else {
            const ENetListNode *end = &channel.incomingReliableCommands.sentinel, *place = end->previous;
            while (place != end && GetDistance(place, number) > 0) place = place->previous;
            if (place != end && GetNumber(place) == number) return true; // there is room for the whole message already
        }

        // Only the first channel is in use.
        return (ahead == 1 || command.header.channelID == 0) && MakeRoom(size);
    }

    bool AdmitsUnreliable(size_t size) {
        return unreliable < MAX_WAITING_UNRELIABLE && MaySearch(unreliable++) && MakeRoom(size);
    }

    /// Whoever has some steps left may go as far as it takes, or what waits behind many others would never get in.
    bool MaySearch(uint64_t steps) {
        if (steps > 0 && costs.all.IsFull(now) && costs.peers[peer.incomingPeerID].IsFull(now)) return false;
        CountSteps(steps);
        return true;
    }

    void CountSteps(uint64_t steps) {
        costs.atOnce += steps;
        costs.all.Add(now, steps);
        costs.peers[peer.incomingPeerID].Add(now, steps * host.connectedPeers);
    }

    /// enet goes on counting outdated messages that it has discarded, and takes no more once they come to its maximum.
    void CountWaitingData() {
        if (peer.totalWaitingData < host.maximumWaitingData / 2 || !MaySearch(1)) return;
        size_t messages = 0;
        peer.totalWaitingData = 0;
        const auto add = [&](const ENetList& list) {
            for (const ENetListNode* node = list.sentinel.next; node != &list.sentinel; node = node->next, ++messages)
                peer.totalWaitingData += reinterpret_cast<const ENetIncomingCommand*>(node)->packet->dataLength;
        };
        add(peer.dispatchedCommands);
        for (const ENetChannel& channel : std::span(peer.channels, peer.channelCount)) {
            add(channel.incomingReliableCommands);
            add(channel.incomingUnreliableCommands);
        }
        CountSteps(messages);
    }

    /// Where all take up too much, the peer with the most has to go.
    bool MakeRoom(size_t size) {
        size += BYTES_PER_MESSAGE;
        const size_t needed = GetWaitingBytes(peer) + size;
        if (needed <= MIN_WAITING_BYTES) return true;
        if (!largest) {
            for (ENetPeer& other : std::span(host.peers, host.peerCount)) {
                const size_t bytes = GetWaitingBytes(other);
                total += bytes;
                if (!largest || bytes > GetWaitingBytes(*largest)) largest = &other;
            }
        }
        if (total + size <= MAX_WAITING_BYTES) return true;
        if (GetWaitingBytes(*largest) <= needed) return false;
        enet_peer_disconnect(largest, 0);
        largest->totalWaitingData = 0;
        return true;
    }

    ENetHost& host;
    ENetPeer& peer;
    SearchCosts& costs;
    const uint64_t now; // in steps
    size_t unreliable = 0, total = 0;
    ENetPeer* largest = nullptr;
    ENetListNode* latest = nullptr; // where this datagram's last message was sorted in
};

/// Leaves only those commands in a datagram for whose messages there is room, and no more than enet itself puts in.
void LimitWaiting(ENetHost& host, ENetPeer& peer, size_t headerSize) {
    WaitingRoom room(host, peer);
    const std::span datagram(host.receivedData, host.receivedDataLength);
    size_t read = headerSize, kept = headerSize;
    for (int count = 0; count < ENET_PROTOCOL_MAXIMUM_PACKET_COMMANDS && read < datagram.size(); ++count) {
        ENetProtocol command{};
        std::memcpy(&command, &datagram[read], std::min(sizeof command, datagram.size() - read));
        if (GetType(command) >= ENET_PROTOCOL_COMMAND_COUNT) break;
        const size_t size = enet_protocol_command_size(GetType(command)) + GetDataSize(command);
        if (size == 0 || size > datagram.size() - read) break;
        if (room.Admits(command)) {
            size_t left = size;
            if (room.SortIn(command, datagram.data() + read + size - GetDataSize(command))) {
                // enet has still to confirm its number, and does no more for a ping.
                datagram[read] = enet_uint8{ENET_PROTOCOL_COMMAND_PING} | ENET_PROTOCOL_COMMAND_FLAG_ACKNOWLEDGE;
                left = sizeof command.ping;
            }
            std::memmove(&datagram[kept], &datagram[read], left);
            kept += left;
        }
        read += size;
    }
    host.receivedDataLength = kept;
}

int Filter(ENetHost& host, bool isServer) {
    if (HasSearchedEnough(*static_cast<SearchCosts*>(host.peers->data))) return -1; // enet stops reading
    ENetProtocolHeader header{};
    if (host.receivedDataLength < sizeof header.peerID) return 0;
    std::memcpy(&header, host.receivedData, sizeof header.peerID);
    const enet_uint16 flags = ReadNumber(header.peerID), peerId = flags & ENET_PROTOCOL_MAXIMUM_PEER_ID;
    if (peerId == ENET_PROTOCOL_MAXIMUM_PEER_ID) return isServer && MakePlace(host) ? 0 : 1; // a request to connect
    const size_t headerSize = flags & ENET_PROTOCOL_HEADER_FLAG_SENT_TIME ? sizeof header : sizeof header.peerID;
    if (peerId >= host.peerCount || host.receivedDataLength < headerSize) return 1;

    // What a stranger sends in a peer's name must not count against that peer, nor what is left of an earlier
    // connection. enet drops it.
    ENetPeer& peer = host.peers[peerId];
    const int session = (flags & ENET_PROTOCOL_HEADER_SESSION_MASK) >> ENET_PROTOCOL_HEADER_SESSION_SHIFT;
    const bool isOutdated = peer.outgoingPeerID < ENET_PROTOCOL_MAXIMUM_PEER_ID && session != peer.incomingSessionID;
    if (peer.address.host == host.receivedAddress.host && peer.address.port == host.receivedAddress.port && !isOutdated)
        LimitWaiting(host, peer, headerSize);
    return 0;
}

} // namespace

std::shared_ptr<SearchCosts> FilterDatagrams(ENetHost& host, bool isServer) {
    const auto costs = std::make_shared<SearchCosts>();
    costs->peers.resize(host.peerCount);
    for (ENetPeer& peer : std::span(host.peers, host.peerCount)) peer.data = costs.get();
    if (isServer)
        host.intercept = [](ENetHost* host, ENetEvent*) { return Filter(*host, true); };
    else
        host.intercept = [](ENetHost* host, ENetEvent*) { return Filter(*host, false); };
    return costs;
}

void AllowSearches(SearchCosts& costs) {
    costs.atOnce = 0;
}

bool HasSearchedEnough(const SearchCosts& costs) {
    return costs.atOnce >= MAX_STEPS_AT_ONCE;
}

} // namespace BrelkEngine::Core
