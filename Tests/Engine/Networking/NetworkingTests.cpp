#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Networking/Client.h"
#include "Classes/Networking/Server.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <enet/enet.h>
#include <fstream>
#include <gmock/gmock.h>
#include <random>
#include <sys/wait.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

constexpr int MESSAGES = 5000;

/// Hands every message to `handle` until that returns true.
template <class Host, class Handle>
bool Pump(Host& host, Handle handle) {
    return WaitUntil([&] {
        for (NetworkMessage message; (message = host.Update(1)).id != MESSAGE_NONE;)
            if (handle(message)) return true;
        return false;
    });
}

/// Sends numbered texts, expects them back in order, and says goodbye.
bool RunEchoClient(int port) {
    const auto client = CreateClient("localhost", port);
    if (!Pump(*client, [](const auto& message) { return message.id == MESSAGE_CONNECT; })) return false;
    for (int id = 1; id <= MESSAGES; ++id) client->Send(id, String(id));
    int received = 0;
    bool intact = true;
    const bool closed = Pump(*client, [&](const NetworkMessage& message) {
        if (message.id == MESSAGE_DISCONNECT) return true;
        intact = intact && message.id == ++received && message.data->ReadString() == String(received);
        if (received == MESSAGES) client->Disconnect();
        return false;
    });
    return closed && intact && received == MESSAGES && !client->Send(1);
}

template <class Record>
std::string Bytes(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

void SendDatagram(ENetSocket socket, int port, std::string bytes) {
    const ENetAddress address{NetworkAddress("127.0.0.1", 0).host, static_cast<uint16_t>(port)};
    const ENetBuffer datagram{bytes.data(), bytes.size()};
    ASSERT_EQ(enet_socket_send(socket, &address, &datagram, 1), int(bytes.size()));
}

/// A peer that joins like any other, and then can write its datagrams itself.
struct Intruder {
    explicit Intruder(int port, const ENetAddress* from = nullptr)
        : port(port), host(enet_host_create(from, 1, 1, 0, 0), enet_host_destroy) {
        const ENetAddress address{NetworkAddress("127.0.0.1", 0).host, static_cast<uint16_t>(port)};
        connection = enet_host_connect(host.get(), &address, 1, 0);
    }

    int Update() {
        ENetEvent event;
        return enet_host_service(host.get(), &event, 0) > 0 ? event.type : ENET_EVENT_TYPE_NONE;
    }

    static ENetProtocolCommandHeader GetHeader(int command, int number) {
        return {static_cast<enet_uint8>(command | ENET_PROTOCOL_COMMAND_FLAG_ACKNOWLEDGE), 0,
                ENET_HOST_TO_NET_16(static_cast<enet_uint16>(number))};
    }

    void Send(const std::string& commands) {
        const int session = connection->outgoingSessionID << ENET_PROTOCOL_HEADER_SESSION_SHIFT;
        const enet_uint16 peer = connection->outgoingPeerID | session | ENET_PROTOCOL_HEADER_FLAG_SENT_TIME;
        SendDatagram(host->socket, port, Bytes(ENetProtocolHeader{ENET_HOST_TO_NET_16(peer), 0}) + commands);
    }

    /// Sends a datagram full of reliable messages without contents, whose ids are their places in the order. With a
    /// leap, every second one is that much further on.
    void SendMessages(int first, int leap = 0) {
        std::string commands;
        for (int i = 0; i < AT_ONCE; ++i) {
            const int number = leap ? first + i / 2 + i % 2 * leap : first + i;
            const auto header = GetHeader(ENET_PROTOCOL_COMMAND_SEND_RELIABLE, number);
            commands += Bytes(ENetProtocolSendReliable{header, ENET_HOST_TO_NET_16(sizeof number)}) + Bytes(number);
        }
        Send(commands);
    }

    static constexpr int AT_ONCE = 32;
    int port;
    std::unique_ptr<ENetHost, decltype(&enet_host_destroy)> host;
    ENetPeer* connection;
};

struct Network : testing::Test {
    Network() {
        SetPrintEnabled(false);
        for (port = 20000 + getpid() % 10000; !(server = CreateServer(port));) ++port;
    }
    ~Network() override { SetPrintEnabled(true); }

    /// The server's next message, while the client is kept running.
    NetworkMessage Next(Client& client) {
        NetworkMessage message;
        EXPECT_TRUE(WaitUntil([&] { return client.Update(), (message = server->Update(1)).id != MESSAGE_NONE; }));
        return message;
    }

    int port;
    std::shared_ptr<Server> server;
};

} // namespace

TEST_F(Network, ClientsInOtherProcessesExchangeMessagesInOrder) {
    std::array<pid_t, 3> children;
    for (pid_t& child : children)
        if ((child = fork()) == 0) _exit(RunEchoClient(port) ? 0 : 1);

    std::map<std::shared_ptr<Peer>, int> received;
    size_t closed = 0;
    EXPECT_TRUE(Pump(*server, [&](const NetworkMessage& message) {
        if (message.id == MESSAGE_DISCONNECT) return ++closed == children.size();
        if (message.id == MESSAGE_CONNECT) return false;
        EXPECT_EQ(message.id, ++received[message.peer]);
        return !server->Send(message.peer, message.id, message.buffer);
    }));
    EXPECT_EQ(received.size(), children.size());
    for (const pid_t child : children) {
        int status = -1;
        EXPECT_TRUE(WaitUntil([&] { return server->Update(), waitpid(child, &status, WNOHANG) == child; }));
        EXPECT_EQ(status, 0);
    }
}

TEST_F(Network, AClosedPeerNeverReachesItsSuccessor) {
    const auto client = CreateClient("127.0.0.1", port);
    const auto first = Next(*client).peer;
    EXPECT_EQ(first->GetAddress(), "127.0.0.1");
    EXPECT_FALSE(client->Send(1, ""));
    EXPECT_FALSE(client->Send(1, CreateBuffer(40 << 20)));
    client->Send(7);
    client->Disconnect();
    const NetworkMessage farewell = Next(*client);
    EXPECT_EQ(farewell.id, 7);
    EXPECT_EQ(farewell.peer, first);
    EXPECT_EQ(Next(*client).id, MESSAGE_DISCONNECT);

    client->Connect("127.0.0.1", port);
    const auto second = Next(*client).peer;
    EXPECT_FALSE(server->Send(first, 1));
    server->Disconnect(first, true);
    server->Broadcast(2, WString("é"));
    server->Disconnect(second);
    std::vector<String> heard;
    EXPECT_TRUE(Pump(*client, [&](const NetworkMessage& message) {
        server->Update();
        if (message.data) heard.push_back(message.data->ReadWString());
        return message.data != nullptr;
    }));
    EXPECT_THAT(heard, testing::ElementsAre("é"));
    EXPECT_EQ(Next(*client).peer, second);

    const PrintCapture printed;
    EXPECT_FALSE(CreateServer(port));
    EXPECT_FALSE(CreateClient("localhost", -1));
    EXPECT_TRUE(printed.Contains("Error: Failed to listen on port"));
    EXPECT_TRUE(printed.Contains("Error: Failed to connect to \"localhost\" on port -1."));
}

TEST_F(Network, JunkDoesNotKeepMessagesBack) {
    const auto client = CreateClient("127.0.0.1", port);
    EXPECT_EQ(Next(*client).id, MESSAGE_CONNECT);
    constexpr int MESSAGES_SENT = 60, JUNK = 5;
    const std::unique_ptr<ENetHost, decltype(&enet_host_destroy)> stranger(enet_host_create(nullptr, 1, 1, 0, 0),
                                                                           enet_host_destroy);
    for (int i = 0; i < MESSAGES_SENT; ++i) {
        for (const int size : {0, 0, 1, 5000}) SendDatagram(stranger->socket, port, std::string(size, 0));
        for (int j = 0; j < JUNK; ++j) client->Send(j % 2 ? MESSAGE_NONE : MESSAGE_DISCONNECT);
        client->Send(7);
        client->Update();
    }

    // Like a game, each frame reads until nothing is left.
    int received = 0, frames = 0;
    EXPECT_TRUE(WaitUntil([&] {
        client->Update();
        const int before = received;
        while (server->Update().id != MESSAGE_NONE) ++received;
        frames += received > before;
        return received == MESSAGES_SENT;
    }));
    EXPECT_LT(frames, MESSAGES_SENT / 2);
}

TEST_F(Network, ABurstBetweenTwoUpdatesArrivesWhole) {
    constexpr int CLIENTS = 100, MESSAGES_EACH = 15, JUNK = 300;
    int granted = 0;
    if (!(std::ifstream("/proc/sys/net/core/rmem_max") >> granted) || granted < 1 << 20)
        GTEST_SKIP() << "This system grants sockets too little memory.";

    std::vector<std::shared_ptr<Client>> clients;
    for (int i = 0; i < CLIENTS; ++i) {
        clients.push_back(CreateClient("127.0.0.1", port));
        ASSERT_EQ(Next(*clients.back()).id, MESSAGE_CONNECT);
    }
    EXPECT_EQ(server->Update().id, MESSAGE_NONE);
    const ENetSocket stranger = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
    for (int i = 0; i < JUNK; ++i) SendDatagram(stranger, port, std::string(i % 100 ? 1 : 5000, 0));
    enet_socket_destroy(stranger);
    for (int i = 0; i < MESSAGES_EACH; ++i) {
        for (const auto& client : clients) {
            client->Send(7);
            client->Update();
        }
    }
    int received = 0;
    while (server->Update().id != MESSAGE_NONE) ++received;
    EXPECT_EQ(received, CLIENTS * MESSAGES_EACH);
}

TEST_F(Network, StrangersCannotTakeEveryPlace) {
    struct Request {
        enet_uint16 peer = ENET_HOST_TO_NET_16(ENET_PROTOCOL_MAXIMUM_PEER_ID);
        ENetProtocolConnect connect{};
    } __attribute__((packed)) request;
    request.connect.header = Intruder::GetHeader(ENET_PROTOCOL_COMMAND_CONNECT, 1);
    request.connect.header.channelID = 0xFF;
    request.connect.channelCount = ENET_HOST_TO_NET_32(1);
    request.connect.mtu = ENET_HOST_TO_NET_32(ENET_PROTOCOL_MINIMUM_MTU);
    request.connect.windowSize = ENET_HOST_TO_NET_32(ENET_PROTOCOL_MINIMUM_WINDOW_SIZE);

    // Each asks for places and confirms none.
    const auto crowd = [&](const char* from, int requests) {
        const ENetAddress address{NetworkAddress(from, 0).host, 0};
        const ENetSocket socket = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
        ASSERT_EQ(enet_socket_bind(socket, &address), 0);
        for (int i = 0; i < requests; ++i) {
            ++request.connect.connectID;
            SendDatagram(socket, port, Bytes(request));
            server->Update();
        }
        enet_socket_destroy(socket);
    };
    crowd("127.0.0.2", 1100);
    EXPECT_EQ(Next(*CreateClient("127.0.0.1", port)).id, MESSAGE_CONNECT);

    // Beside them there is room again once the first places have not been confirmed, and so there is in a full house:
    // long before enet gives those up.
    const auto joins = [&](const char* from) {
        const ENetAddress address{NetworkAddress(from, 0).host, 0};
        Intruder neighbour(port, &address);
        return WaitUntil([&] { return neighbour.Update(), server->Update().id == MESSAGE_CONNECT; }, 5000);
    };
    EXPECT_TRUE(joins("127.0.0.2"));
    for (int i = 3; i < 12; ++i) crowd(("127.0.0." + std::to_string(i)).c_str(), 128);
    EXPECT_TRUE(joins("127.0.0.1"));
}

TEST_F(Network, PeersCannotPileUpMessages) {
    constexpr int PLAYERS = 8;
    std::vector<std::unique_ptr<Intruder>> peers;
    while (peers.size() < PLAYERS + 1) {
        Intruder& peer = *peers.emplace_back(std::make_unique<Intruder>(port));
        EXPECT_TRUE(WaitUntil([&] {
            server->Update();
            peer.Update();
            return peer.connection->packetThrottleDeceleration == 0;
        }));
    }
    Intruder &intruder = *peers[0], &neighbour = *peers[PLAYERS];

    constexpr int AT_ONCE = Intruder::AT_ONCE, FEW = 960, BURST = 8000, NUMBERS = 24000;
    std::map<Intruder*, int> latest;
    const auto send = [&](Intruder& from, int first, int leap = 0) {
        from.SendMessages(first, leap);
        int received = 0;
        for (int id; (id = server->Update().id) != MESSAGE_NONE; ++received) EXPECT_EQ(id, ++latest[&from]);
        for (const auto& peer : peers) peer->Update(); // or else the server gives them up
        return received;
    };

    // The server's patience grows with time, so none passes while this tries it, however busy the machine is.
    const auto sendAtOnce = [&, now = enet_time_get()](Intruder& from, const std::vector<int>& datagrams,
                                                       int leap = 0) {
        int received = 0;
        for (const int first : datagrams) {
            enet_time_set(now);
            received += send(from, first, leap);
        }
        return received;
    };
    const auto getBackwards = [](int last, int first, int step = AT_ONCE) {
        std::vector<int> datagrams;
        while ((last -= step) >= first - 1) datagrams.push_back(last + 1);
        return datagrams;
    };

    // Lines that mix up honest bursts cost nothing of them.
    std::vector<int> mixed = getBackwards(BURST, 1);
    std::ranges::shuffle(mixed, std::minstd_rand());
    for (int i = 0; i < PLAYERS; ++i) EXPECT_EQ(sendAtOnce(*peers[i], mixed), BURST) << i;

    // Whoever leaps to and fro has each message sorted in past thousands of others.
    const auto leap = [&](Intruder& from, int first) {
        return sendAtOnce(from, getBackwards(first + BURST, first + 1, AT_ONCE / 2), BURST);
    };
    int received = BURST + leap(intruder, BURST);
    EXPECT_LT(received, NUMBERS / 2);

    // That leaves others their share, and no more.
    EXPECT_EQ(sendAtOnce(neighbour, getBackwards(FEW, 1)), FEW);
    EXPECT_LT(leap(neighbour, FEW), BURST);

    // What was refused gets in when it is sent again later, as peers do.
    for (int i = 0; i < NUMBERS && received < NUMBERS; ++i) {
        enet_time_set(enet_time_get() + 100);
        received += send(intruder, received / AT_ONCE * AT_ONCE + 1);
    }
    EXPECT_EQ(received, NUMBERS);
}

TEST_F(Network, SortingMessagesHoldsNoFrameUp) {
    Intruder intruder(port);
    ASSERT_TRUE(WaitUntil([&] { return intruder.Update(), server->Update().id == MESSAGE_CONNECT; }));

    // All wait for the first one, and whatever comes again has to pass them.
    constexpr int WAITING = 24000, AGAIN = 40;
    for (int first = 2; first < WAITING; first += Intruder::AT_ONCE) {
        intruder.SendMessages(first);
        server->Update();
        intruder.Update();
    }
    const auto client = CreateClient("127.0.0.1", port);
    EXPECT_EQ(Next(*client).id, MESSAGE_CONNECT);
    for (int i = 0; i < AGAIN; ++i) intruder.SendMessages(2, WAITING / 2);
    client->Send(7);
    client->Update();
    EXPECT_EQ(server->Update().id, MESSAGE_NONE);
    EXPECT_EQ(Next(*client).id, 7);
}

TEST_F(Network, OutdatedMessagesLeaveRoomForOthers) {
    Intruder intruder(port);
    ASSERT_TRUE(WaitUntil([&] { return intruder.Update(), server->Update().id == MESSAGE_CONNECT; }));

    // Each part of a large message, whose rest is lost, is outdated by the next event.
    constexpr int SIZE = 10 << 20, PARTS = 1 << 14;
    for (int number = 1; number < 10; ++number) {
        const ENetProtocolSendFragment part{Intruder::GetHeader(ENET_PROTOCOL_COMMAND_SEND_UNRELIABLE_FRAGMENT, number),
                                            ENET_HOST_TO_NET_16(1),
                                            ENET_HOST_TO_NET_16(1),
                                            ENET_HOST_TO_NET_32(PARTS),
                                            0,
                                            ENET_HOST_TO_NET_32(SIZE),
                                            0};
        const ENetProtocolSendReliable event{Intruder::GetHeader(ENET_PROTOCOL_COMMAND_SEND_RELIABLE, number),
                                             ENET_HOST_TO_NET_16(4)};
        intruder.Send(Bytes(part) + "x");
        intruder.Send(Bytes(event) + std::string("\7\0\0\0", 4));
        EXPECT_EQ(server->Update().id, 7) << number;
    }
}

TEST_F(Network, UnfinishedMessagesMakeRoomForOthers) {
    constexpr int SIZE = 30 << 20, PARTS = 1 << 15;
    std::vector<std::unique_ptr<Intruder>> intruders;
    for (int i = 0; i < 17; ++i) {
        auto& intruder = *intruders.emplace_back(std::make_unique<Intruder>(port));
        ASSERT_TRUE(WaitUntil([&] {
            for (const auto& joined : intruders) joined->Update();
            return server->Update().id == MESSAGE_CONNECT;
        }));
        ENetProtocolSendFragment part{Intruder::GetHeader(ENET_PROTOCOL_COMMAND_SEND_FRAGMENT, 1),
                                      ENET_HOST_TO_NET_16(1),
                                      ENET_HOST_TO_NET_16(1),
                                      ENET_HOST_TO_NET_32(PARTS),
                                      0,
                                      ENET_HOST_TO_NET_32(SIZE),
                                      0};
        intruder.Send(Bytes(part) + "x");
    }
    const auto client = CreateClient("127.0.0.1", port);
    EXPECT_EQ(Next(*client).id, MESSAGE_CONNECT);
    client->Send(7, CreateBuffer(5 << 20));
    int closed = 0;
    EXPECT_TRUE(WaitUntil([&] {
        for (const auto& intruder : intruders) closed += intruder->Update() == ENET_EVENT_TYPE_DISCONNECT;
        client->Update();
        return server->Update().id == 7;
    }));
    EXPECT_EQ(closed, 1);
}

TEST_F(Network, ALoopOverMessagesEndsHoweverManyFollow) {
    const auto client = CreateClient("127.0.0.1", port);
    EXPECT_EQ(Next(*client).id, MESSAGE_CONNECT);
    for (const int timeout : {0, 1}) {
        constexpr int ENDLESS = 100000;
        int received = 0;
        client->Send(7);
        client->Update();
        for (; received < ENDLESS && server->Update(timeout).id != MESSAGE_NONE; ++received) {
            client->Send(7);
            client->Update();
        }
        EXPECT_GT(received, 0);
        EXPECT_LT(received, ENDLESS);
    }
}

TEST_F(Network, WhoWaitsForAnAnswerGetsItInALongExchange) {
    const auto client = CreateClient("127.0.0.1", port);
    EXPECT_EQ(Next(*client).id, MESSAGE_CONNECT);
    constexpr int PATIENCE = 100, MESSAGES_SENT = 1000;
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2 * PATIENCE);
    for (int i = 0; i < MESSAGES_SENT || std::chrono::steady_clock::now() < end; ++i) {
        server->Broadcast(7);
        server->Update();
        ASSERT_EQ(client->Update(PATIENCE).id, 7) << i;
    }
}

TEST_F(Network, AClientCanGiveUpAndTryAgain) {
    const auto client = CreateClient("127.0.0.1", port);
    client->Disconnect();
    EXPECT_EQ(client->Update().id, MESSAGE_DISCONNECT);
    EXPECT_EQ(client->Update().id, MESSAGE_NONE);
    client->Connect("127.0.0.1", port);
    client->Disconnect();
    std::shared_ptr<Peer> peer;
    for (const bool isSentAway : {false, true}) {
        if (isSentAway) server->Disconnect(std::exchange(peer, nullptr), true);
        client->Connect("127.0.0.1", port);
        std::vector<int> heard;
        ASSERT_TRUE(WaitUntil([&] {
            if (const int id = client->Update().id) heard.push_back(id);
            if (const NetworkMessage message = server->Update(); message.id == MESSAGE_CONNECT) peer = message.peer;
            return peer && !heard.empty();
        })) << isSentAway;
        EXPECT_THAT(heard, testing::ElementsAre(MESSAGE_CONNECT));
    }

    // While it has no connection, nobody else takes its place.
    client->Disconnect(true);
    Intruder stranger(peer->GetPort());
    for (int i = 0; i < 10; ++i) {
        stranger.Update();
        EXPECT_EQ(client->Update().id, MESSAGE_NONE);
    }
    EXPECT_TRUE(client->Connect("127.0.0.1", port));
}

TEST_F(Network, ShortPacketsAndForgedEventsAreDropped) {
    Intruder intruder(port);
    std::vector<int> ids;
    EXPECT_TRUE(WaitUntil([&] {
        using namespace std::string_view_literals;
        if (intruder.Update() == ENET_EVENT_TYPE_CONNECT) {
            for (const auto bytes : {""sv, "\1\0\0"sv, "\xFE\xFF\xFF\xFF"sv, "\5\0\0\0"sv})
                enet_peer_send(intruder.connection, 0,
                               enet_packet_create(bytes.data(), bytes.size(), ENET_PACKET_FLAG_RELIABLE));
        }
        if (const int id = server->Update().id) ids.push_back(id);
        return ids.size() == 2;
    }));
    EXPECT_THAT(ids, testing::ElementsAre(MESSAGE_CONNECT, 5));
}
