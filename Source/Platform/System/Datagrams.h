#pragma once

#include <chrono>

namespace BrelkEngine::Platform {

/// When the datagram that was read last had reached the socket. Now, when the system does not know: it takes note from
/// the first call on.
std::chrono::system_clock::time_point GetArrivalTime(int socket);

} // namespace BrelkEngine::Platform
