#pragma once

#include <httplib.h>

namespace BrelkEngine::Service {

/// A web server that drops a request which grows too large or takes too long, its line and headers included. The
/// library only limits bodies that say their length.
class BoundedServer : public httplib::Server {
public:
    static constexpr size_t MAX_REQUEST_BYTES = 64 * 1024;
    static constexpr std::chrono::seconds MAX_REQUEST_TIME{30};

private:
    bool process_and_close_socket(socket_t socket) override;
};

} // namespace BrelkEngine::Service
