#include "Classes/Networking/NetworkMessage.h"

#include "Classes/Files/Buffer.h"

namespace BrelkEngine {

Payload::Payload(const std::shared_ptr<Buffer>& buffer) {
    if (buffer) bytes.assign(buffer->Bytes().begin(), buffer->Bytes().end());
}

Payload::Payload(const WString& text)
    : bytes(reinterpret_cast<const char*>(text.c_str()), (text.size() + 1) * sizeof(char16_t)),
      sendable(!text.empty()) {}

Payload::Payload(const std::string& text) : bytes(text.c_str(), text.size() + 1), sendable(!text.empty()) {}

} // namespace BrelkEngine
