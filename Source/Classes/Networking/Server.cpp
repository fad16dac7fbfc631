#include "Classes/Networking/Server.h"

#include "Classes/Core/Report.h"

namespace BrelkEngine {

NetworkMessage Server::Update(int timeout) {
    NetworkMessage message = host->Update(timeout);
    if (message.id == MESSAGE_DISCONNECT) Print("Disconnected...");
    return message;
}

void Server::Disconnect(const std::shared_ptr<Peer>& peer, bool immediate) {
    if (peer) host->Disconnect(*peer, immediate);
}

bool Server::Send(const std::shared_ptr<Peer>& peer, int id, const Payload& payload, int, int flags) {
    if (!peer || !host->Send(*peer, id, payload, flags)) return false;
    Print("data size: " + String(sizeof(int32_t) + payload.GetBytes().size()));
    return true;
}

void Server::Broadcast(int id, const Payload& payload, int, int flags) {
    host->Broadcast(id, payload, flags);
}

std::shared_ptr<Server> CreateServer(int port) {
    constexpr int MAX_PEERS = 1024, CHANNELS = 64;
    const NetworkAddress anyAddress(0u, port);
    auto host = std::in_range<uint16_t>(port) ? Core::NetworkHost::Create(&anyAddress, MAX_PEERS, CHANNELS) : nullptr;
    if (host) return std::make_shared<Server>(std::move(host));
    Print("Error: Failed to listen on port " + String(port) + ".");
    return nullptr;
}

} // namespace BrelkEngine
