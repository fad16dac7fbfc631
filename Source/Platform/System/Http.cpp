#include "Platform/System/Http.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <curl/curl.h>
#include <exception>
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>

namespace BrelkEngine::Platform {

namespace {

constexpr int CONNECT_SECONDS = 15;
constexpr long SILENT_BYTES_PER_SECOND = 100;
constexpr long MAX_REDIRECTS = 10;
constexpr const char* PROTOCOLS = "http,https,ftp";

std::atomic<int> blockCount;

struct Transfer {
    /// An exception must not unwind through libcurl, so it cancels the transfer and is thrown again afterwards.
    bool Guard(const auto& callback) {
        try {
            return callback();
        } catch (...) {
            exception = std::current_exception();
            return false;
        }
    }

    /// False once the headers and the body are too long together.
    bool Admit(size_t size) {
        received += size;
        return received <= request.maxBytes;
    }

    const HttpRequest& request;
    HttpResponse response;
    uint64_t received = 0;
    std::exception_ptr exception;
};

size_t OnHeader(char*, size_t, size_t size, void* user) {
    return static_cast<Transfer*>(user)->Admit(size) ? size : CURL_WRITEFUNC_ERROR;
}

size_t OnData(char* data, size_t, size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    const bool accepted = transfer.Admit(size) && transfer.Guard([&] {
        if (transfer.request.receive) return transfer.request.receive({data, size});
        transfer.response.body.append(data, size);
        return true;
    });
    return accepted ? size : CURL_WRITEFUNC_ERROR;
}

int OnProgress(void* user, curl_off_t total, curl_off_t received, curl_off_t, curl_off_t) {
    auto& transfer = *static_cast<Transfer*>(user);
    const auto& report = transfer.request.progress;
    return blockCount > 0 || (report && !transfer.Guard([&] { return report(received, total); }));
}

/// What the variables say, and this machine, since a proxy is another one: it would hear the passwords for a service
/// that runs here, and answer in its place. A redirect to this machine counts too.
std::string GetHostsWithoutProxy() {
    constexpr const char* EVERY_HOST = "*"; // only means that when it stands alone
    std::string hosts;
    for (const char* name : {"no_proxy", "NO_PROXY"})
        if (const char* value = std::getenv(name); value && hosts.empty()) hosts = value;
    return hosts == EVERY_HOST ? hosts : hosts + ",localhost,127.0.0.0/8,::1";
}

void Configure(CURL* curl, Transfer& transfer) {
    const HttpRequest& request = transfer.request;
    curl_easy_setopt(curl, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, PROTOCOLS);
    constexpr std::string_view SECURE = "https:";
    const bool httpsOnly =
        request.redirects == Redirects::HttpsOnly || curl_strnequal(request.url.c_str(), SECURE.data(), SECURE.size());
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, httpsOnly ? "https" : PROTOCOLS);
    curl_easy_setopt(curl, CURLOPT_NOPROXY, GetHostsWithoutProxy().c_str());
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, static_cast<long>(request.redirects != Redirects::Never));
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, MAX_REDIRECTS);
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_QUICK_EXIT, 1L); // or the end of a request would wait for a silent name server
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, static_cast<long>(std::min(CONNECT_SECONDS, request.stallSeconds)));
    curl_easy_setopt(curl, CURLOPT_TIMEOUT, static_cast<long>(request.timeoutSeconds));
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, SILENT_BYTES_PER_SECOND);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, static_cast<long>(request.stallSeconds));
    curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, OnHeader);
    curl_easy_setopt(curl, CURLOPT_HEADERDATA, &transfer);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, OnData);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &transfer);
    if (request.body) {
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, request.body->data());
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body->size()));
    }
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, OnProgress);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &transfer);
}

} // namespace

HttpBlock::HttpBlock() {
    ++blockCount;
}

HttpBlock::~HttpBlock() {
    --blockCount;
}

bool InitHttp() {
    static const bool initialized = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    return initialized;
}

bool HasNetworkConnection() {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) return false;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        const int family = entry->ifa_addr ? entry->ifa_addr->sa_family : AF_UNSPEC;
        const bool running = (entry->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) == IFF_RUNNING;
        if (running && (family == AF_INET || family == AF_INET6)) return true;
    }
    return false;
}

std::string GetUrlHost(const std::string& url) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
    char* host = nullptr;
    if (!parts || curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) != CURLUE_OK) return {};
    if (curl_url_get(parts.get(), CURLUPART_HOST, &host, 0) != CURLUE_OK) return {};
    return std::unique_ptr<char, decltype(&curl_free)>(host, curl_free).get();
}

HttpResponse SendHttpRequest(const HttpRequest& request) {
    Transfer transfer{.request = request, .response = {}, .exception = {}};
    HttpResponse& response = transfer.response;
    if (blockCount > 0) {
        response.error = "Network access is switched off";
        return response;
    }

    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
    for (const std::string& header : request.headers) {
        if (header.find_first_of("\r\n") != std::string::npos) {
            response.error = "A header holds a line break";
            return response;
        }
        headers.reset(curl_slist_append(headers.release(), header.c_str()));
    }

    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(InitHttp() ? curl_easy_init() : nullptr,
                                                                   curl_easy_cleanup);
    CURLcode result = CURLE_FAILED_INIT;
    double seconds = 0;
    if (curl) {
        Configure(curl.get(), transfer);
        curl_easy_setopt(curl.get(), CURLOPT_HTTPHEADER, headers.get());
        result = curl_easy_perform(curl.get());
        long status = 0;
        curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &status);
        curl_easy_getinfo(curl.get(), CURLINFO_TOTAL_TIME, &seconds);
        response.status = static_cast<int>(status);
    }
    if (transfer.exception) std::rethrow_exception(transfer.exception);

    response.complete = result == CURLE_OK;
    const bool tookTooLong = request.timeoutSeconds > 0 && std::lround(seconds) >= request.timeoutSeconds;
    response.silent = result == CURLE_OPERATION_TIMEDOUT && !tookTooLong;
    if (!response.complete)
        response.error = transfer.received > request.maxBytes ? "The reply is too long" : curl_easy_strerror(result);
    return std::move(response);
}

std::string EscapeUrlComponent(std::string_view text) {
    if (text.empty()) return {};
    const std::unique_ptr<char, decltype(&curl_free)> escaped(
        curl_easy_escape(nullptr, text.data(), static_cast<int>(text.size())), curl_free);
    return escaped ? escaped.get() : "";
}

} // namespace BrelkEngine::Platform
