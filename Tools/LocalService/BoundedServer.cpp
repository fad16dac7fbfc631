#include "BoundedServer.h"

namespace BrelkEngine::Service {

namespace {

/// One request's view of its connection.
class RequestStream : public httplib::Stream {
public:
    explicit RequestStream(httplib::Stream& connection) : connection(connection) {}

    bool IsExhausted() const { return bytesLeft == 0 || std::chrono::steady_clock::now() > deadline; }

    ssize_t read(char* bytes, size_t size) override {
        if (IsExhausted()) return -1;
        const ssize_t count = connection.read(bytes, std::min(size, bytesLeft));
        if (count > 0) bytesLeft -= count;
        return count;
    }

    ssize_t write(const char* bytes, size_t size) override { return connection.write(bytes, size); }
    bool is_readable() const override { return connection.is_readable(); }
    bool is_writable() const override { return connection.is_writable(); }
    void get_remote_ip_and_port(std::string& ip, int& port) const override {
        connection.get_remote_ip_and_port(ip, port);
    }
    void get_local_ip_and_port(std::string& ip, int& port) const override {
        connection.get_local_ip_and_port(ip, port);
    }
    socket_t socket() const override { return connection.socket(); }

private:
    httplib::Stream& connection;
    size_t bytesLeft = BoundedServer::MAX_REQUEST_BYTES;
    const std::chrono::steady_clock::time_point deadline =
        std::chrono::steady_clock::now() + BoundedServer::MAX_REQUEST_TIME;
};

/// A few compressed bytes can unpack to any size.
void TakeBodyAsItIs(httplib::Request& request) {
    request.headers.erase("Content-Encoding");
}

} // namespace

bool BoundedServer::process_and_close_socket(socket_t socket) {
    const bool served = httplib::detail::process_client_socket(
        socket, read_timeout_sec_, read_timeout_usec_, write_timeout_sec_, write_timeout_usec_,
        [this](httplib::Stream& connection) {
            for (size_t left = keep_alive_max_count_; left > 0 && connection.is_readable(); --left) {
                RequestStream request(connection);
                bool closed = false;
                if (!process_request(request, left == 1, closed, TakeBodyAsItIs)) return false;
                if (closed || request.IsExhausted()) break;
            }
            return true;
        });
    shutdown(socket, SHUT_RDWR);
    httplib::detail::close_socket(socket);
    return served;
}

} // namespace BrelkEngine::Service
