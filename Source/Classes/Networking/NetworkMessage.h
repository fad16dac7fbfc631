#pragma once

#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine {

class Buffer;
class Peer;
class Stream;

/// Ids with a meaning of their own. Games number their messages from 1.
enum NetworkMessageId : int { MESSAGE_NONE = 0, MESSAGE_CONNECT = -1, MESSAGE_DISCONNECT = -2 };

/// How a server sends; combined with `|`. Clients always send reliably and in order.
enum NetworkFlags : int { MESSAGE_SEQUENCED = 1, MESSAGE_RELIABLE = 2 };

/// What Client::Update and Server::Update report.
struct NetworkMessage {
    int id = MESSAGE_NONE;
    std::shared_ptr<Peer> peer;     ///< On a server, the sender. On a client, set for MESSAGE_CONNECT only.
    std::shared_ptr<Buffer> buffer; ///< The payload; null when there is none.
    std::shared_ptr<Stream> data;   ///< Reads `buffer`.
    int channel = 0;
};

/// The bytes that follow a message's id: those of a buffer, or a text with its terminating zero.
class Payload {
public:
    Payload(std::nullptr_t = nullptr) {}
    Payload(const std::shared_ptr<Buffer>& buffer);
    Payload(const WString& text);
    Payload(const std::string& text);
    Payload(const char* text) : Payload(String(text)) {}

    /// An empty text is no message at all, while an empty buffer sends the id alone.
    bool IsSendable() const { return sendable; }
    const std::string& GetBytes() const { return bytes; }

private:
    std::string bytes;
    bool sendable = true;
};

} // namespace BrelkEngine
