#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Networking/Client.h"
#include "Classes/Networking/Server.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <enet/enet.h>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/wait.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

constexpr int MESSAGES = 10000;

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
    for (int i = 0; i < MESSAGES_SENT; ++i) {
        for (int j = 0; j < JUNK; ++j) client->Send(j % 2 ? MESSAGE_NONE : MESSAGE_DISCONNECT);
        client->Send(7);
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
    const ENetSocket stranger = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
    const ENetAddress address{NetworkAddress("127.0.0.1", port).host, enet_uint16(port)};
    char junk = 0;
    const ENetBuffer buffer{&junk, 1};
    for (int i = 0; i < JUNK; ++i) enet_socket_send(stranger, &address, &buffer, 1);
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

TEST_F(Network, OneAddressCannotTakeEveryPlace) {
    struct Request {
        enet_uint16 peer = ENET_HOST_TO_NET_16(ENET_PROTOCOL_MAXIMUM_PEER_ID);
        ENetProtocolConnect connect{};
    } __attribute__((packed)) request;
    request.connect.header = {ENET_PROTOCOL_COMMAND_CONNECT | int(ENET_PROTOCOL_COMMAND_FLAG_ACKNOWLEDGE), 0xFF,
                              ENET_HOST_TO_NET_16(1)};
    request.connect.channelCount = ENET_HOST_TO_NET_32(1);
    request.connect.mtu = ENET_HOST_TO_NET_32(ENET_PROTOCOL_MINIMUM_MTU);
    request.connect.windowSize = ENET_HOST_TO_NET_32(ENET_PROTOCOL_MINIMUM_WINDOW_SIZE);

    // It asks for more places than there are and confirms none.
    const ENetAddress crowd{NetworkAddress("127.0.0.2", 0).host, 0},
        target{NetworkAddress("127.0.0.1", 0).host, uint16_t(port)};
    const ENetSocket socket = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
    ASSERT_EQ(enet_socket_bind(socket, &crowd), 0);
    for (uint32_t id = 1; id <= 1100; ++id) {
        request.connect.connectID = id;
        const ENetBuffer datagram{&request, sizeof request};
        ASSERT_EQ(enet_socket_send(socket, &target, &datagram, 1), int(sizeof request));
        server->Update();
    }
    EXPECT_EQ(Next(*CreateClient("127.0.0.1", port)).id, MESSAGE_CONNECT);

    // Even beside the crowd there is room again, once its first places have not been confirmed.
    const std::unique_ptr<ENetHost, decltype(&enet_host_destroy)> neighbour(enet_host_create(&crowd, 1, 1, 0, 0),
                                                                            enet_host_destroy);
    enet_host_connect(neighbour.get(), &target, 1, 0);
    const auto joins = [&] {
        ENetEvent event;
        enet_host_service(neighbour.get(), &event, 1);
        return server->Update().id == MESSAGE_CONNECT;
    };
    EXPECT_TRUE(WaitUntil(joins, 20000));
    enet_socket_destroy(socket);
}

TEST_F(Network, ShortPacketsAndForgedEventsAreDropped) {
    const std::unique_ptr<ENetHost, decltype(&enet_host_destroy)> raw(enet_host_create(nullptr, 1, 1, 0, 0),
                                                                      enet_host_destroy);
    const ENetAddress address{NetworkAddress("127.0.0.1", 0).host, static_cast<uint16_t>(port)};
    ENetPeer* connection = enet_host_connect(raw.get(), &address, 1, 0);
    std::vector<int> ids;
    EXPECT_TRUE(WaitUntil([&] {
        using namespace std::string_view_literals;
        ENetEvent event;
        if (enet_host_service(raw.get(), &event, 1) > 0 && event.type == ENET_EVENT_TYPE_CONNECT) {
            for (const auto bytes : {""sv, "\1\0\0"sv, "\xFE\xFF\xFF\xFF"sv, "\5\0\0\0"sv})
                enet_peer_send(connection, 0,
                               enet_packet_create(bytes.data(), bytes.size(), ENET_PACKET_FLAG_RELIABLE));
        }
        if (const int id = server->Update().id) ids.push_back(id);
        return ids.size() == 2;
    }));
    EXPECT_THAT(ids, testing::ElementsAre(MESSAGE_CONNECT, 5));
}
