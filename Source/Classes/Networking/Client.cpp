#include "Classes/Networking/Client.h"

#include "Classes/Core/Report.h"

namespace BrelkEngine {

namespace {

constexpr int CHANNELS = 2;

} // namespace

Client::Client() : host(Core::NetworkHost::Create(nullptr, 1, CHANNELS)) {
    if (!host) RuntimeError("Failed to create client.");
}

std::shared_ptr<Peer> Client::Connect(const String& hostName, int port) {
    return std::in_range<uint16_t>(port) ? Connect(NetworkAddress(hostName, port)) : nullptr;
}

std::shared_ptr<Peer> Client::Connect(const NetworkAddress& address) {
    Disconnect(true);
    return server = address.host ? host->Connect(address, CHANNELS) : nullptr;
}

void Client::Disconnect(bool immediate) {
    if (server) host->Disconnect(*server, immediate);
    if (immediate) server = nullptr;
}

bool Client::Send(int id, const Payload& payload, int, int) {
    return server && host->Send(*server, id, payload, MESSAGE_RELIABLE | MESSAGE_SEQUENCED);
}

NetworkMessage Client::Update(int timeout) {
    NetworkMessage message = host->Update(timeout);
    if (message.id != MESSAGE_CONNECT) message.peer = nullptr;
    return message;
}

std::shared_ptr<Client> CreateClient(const String& hostName, int port) {
    auto client = std::make_shared<Client>();
    if (client->Connect(hostName, port)) return client;
    Print("Error: Failed to connect to \"" + hostName + "\" on port " + String(port) + ".");
    return nullptr;
}

} // namespace BrelkEngine
