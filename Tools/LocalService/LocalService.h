#pragma once

#include "Account.h"
#include "BoundedServer.h"

#include <filesystem>

namespace BrelkEngine::Service {

/// Answers the launcher's requests from folders of this machine, on the loopback interface only.
class LocalService {
public:
    /// `releases` is the file in which it remembers what the channels offered.
    LocalService(Account& account, std::filesystem::path channels, std::filesystem::path mods,
                 std::filesystem::path releases);

    /// Gives the service's address; port 0 takes any free one. Throws when the port is taken.
    String Bind(int port);

    /// Serves until the process is ended.
    bool Run() { return server.listen_after_bind(); }

private:
    using Request = httplib::Request;
    using Response = httplib::Response;

    Json ListReleases();
    void SendAppInfo(const Request& request, Response& response);
    void SendRelease(const Request& request, Response& response);
    void SendToken(const Request& request, Response& response);
    void SendApiReply(const Request& request, Response& response);
    void SendModFile(const Request& request, Response& response);
    void SendPage(const Request& request, Response& response);

    Account& account;
    const std::filesystem::path channels, mods, releases;
    std::mutex releasesMutex;
    String address;

    /// Pictures and archives of mods are fetched without a token, so their addresses hold this secret instead.
    const String modKey;
    BoundedServer server;
};

} // namespace BrelkEngine::Service
