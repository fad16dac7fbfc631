#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace BrelkEngine::Platform {

/// Where a server may send a request on to. An HTTPS request never leaves HTTPS.
enum class Redirects { Anywhere, HttpsOnly, Never };

struct HttpRequest {
    std::string url;                  ///< http, https or ftp.
    std::vector<std::string> headers; ///< "Name: value". "Authorization" does not follow a redirect to another host.
    std::optional<std::string> body;  ///< Makes it a POST.
    int timeoutSeconds = 0;           ///< For the whole transfer; at 0 only a stalled one is given up.
    int stallSeconds = 60;            ///< How long the server may stay silent, or next to it.
    uint64_t maxBytes = 1 << 30;      ///< A longer reply fails.
    Redirects redirects = Redirects::Anywhere;

    /// Takes the reply piece by piece instead of HttpResponse::body. False cancels.
    std::function<bool(std::string_view bytes)> receive;

    /// `total` is 0 while unknown. Called at least once a second. False cancels.
    std::function<bool(uint64_t received, uint64_t total)> progress;
};

struct HttpResponse {
    bool Succeeded() const { return complete && status < 400; }

    bool complete = false; ///< The whole reply arrived, whatever its status.
    int status = 0;
    std::string body;
    std::string error;   ///< Why it is not complete.
    bool silent = false; ///< It is not complete because the server kept silent.
};

/// While one lives, requests fail. Those that are running do so within a second.
class HttpBlock {
public:
    HttpBlock();
    HttpBlock(const HttpBlock&) = delete;
    ~HttpBlock();
};

/// Starts the HTTP library, which the first request does anyway. False when it cannot be used.
bool InitHttp();

/// Whether a network interface other than the loopback is running and has an address.
bool HasNetworkConnection();

/// The host of an address as a request would read it; empty when it is malformed.
std::string GetUrlHost(const std::string& url);

/// Blocks; any thread. Verifies certificates and honours the proxy variables, but for addresses of this machine.
HttpResponse SendHttpRequest(const HttpRequest& request);

/// Percent-encodes everything but letters, digits and "-._~".
std::string EscapeUrlComponent(std::string_view text);

} // namespace BrelkEngine::Platform
