#include "Classes/Files/Stream.h"
#include "Classes/Networking/Server.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Fuzz/FuzzTarget.h"

#include <enet/enet.h>

namespace BrelkEngine::Testing {
namespace {

/// A server, and a peer that sends it whatever it likes. Clients read packets with the same code.
class Connection {
public:
    Connection() {
        while (!(server = CreateServer(address.port))) ++address.port;
        enet_address_set_host(&address, "127.0.0.1");
        sender.reset(enet_host_create(nullptr, 1, 1, 0, 0));
        peer = enet_host_connect(sender.get(), &address, 1, 0);
        while (Receive().id != MESSAGE_CONNECT) {
        }
    }

    /// Sends the bytes as a stranger's datagram, then as a packet. True when that arrives as a message.
    bool Deliver(std::string bytes) {
        const ENetSocket stranger = enet_socket_create(ENET_SOCKET_TYPE_DATAGRAM);
        const ENetBuffer datagram{bytes.data(), bytes.size()};
        enet_socket_send(stranger, &address, &datagram, 1);
        enet_socket_destroy(stranger);

        for (const std::string& packet : {bytes, Pack(END_MARK)})
            enet_peer_send(peer, 0, enet_packet_create(packet.data(), packet.size(), ENET_PACKET_FLAG_RELIABLE));
        bool arrived = false;
        for (NetworkMessage message; (message = Receive()).id != END_MARK;) {
            arrived |= message.id > MESSAGE_NONE;
            if (!message.data) continue;
            message.data->ReadString();
            message.data->Seek(0);
            message.data->ReadWString();
        }
        return arrived;
    }

private:
    static constexpr int END_MARK = 0x7654'3210;

    NetworkMessage Receive() {
        ENetEvent event;
        enet_host_service(sender.get(), &event, 0);
        return server->Update();
    }

    ENetAddress address{0, static_cast<uint16_t>(20000 + getpid() % 10000)};
    std::shared_ptr<Server> server;
    std::unique_ptr<ENetHost, decltype(&enet_host_destroy)> sender{nullptr, enet_host_destroy};
    ENetPeer* peer = nullptr;
};

bool ReadPacket(const std::string& bytes) {
    static Connection connection;
    return connection.Deliver(bytes);
}

const FuzzRegistration registration = {
    {"packet", {ReadPacket, [] { return Seeds{Pack(1), Pack(2, "text"), Pack(3, u"text"), Pack(MESSAGE_CONNECT)}; }}},
};

} // namespace
} // namespace BrelkEngine::Testing
