#pragma once

#include "Platform/System/Descriptor.h"

#include <cstdint>
#include <functional>
#include <string>

namespace BrelkEngine::Desktop {

struct WindowMessage {
    uint64_t window = 0;
    int32_t tag = 0;
    std::string bytes;
};

/// The socket on which this process takes data for its windows. Both ends refuse a peer of another user.
class DataChannel {
public:
    /// `receive` is called from the message loop.
    explicit DataChannel(std::function<void(const WindowMessage&)> receive);
    ~DataChannel();

    DataChannel(const DataChannel&) = delete;
    DataChannel& operator=(const DataChannel&) = delete;

    /// Does not wait for the receiver's message loop unless the data is very large.
    static bool Send(int process, const WindowMessage& message);

private:
    void Accept();

    std::function<void(const WindowMessage&)> receive;
    Platform::Descriptor listener;
    unsigned watch = 0;
};

} // namespace BrelkEngine::Desktop
