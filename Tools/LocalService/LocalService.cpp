#include "LocalService.h"

#include "Catalog.h"
#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"
#include "Pages.h"

#include <fstream>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Service {

namespace fs = std::filesystem;

namespace {

enum Status { OK = 200, BAD_REQUEST = 400, UNAUTHORIZED = 401, NOT_FOUND = 404, INTERNAL_ERROR = 500 };

constexpr const char* HOST = "127.0.0.1";
constexpr size_t CHUNK_BYTES = 256 * 1024, KEY_BYTES = 16;
constexpr int USER_ID = 1, MEMBER_GROUP = 3;

void SendJson(httplib::Response& response, const Json& value, Status status = OK) {
    response.status = status;
    response.set_content(value.dump(-1, ' ', false, Json::error_handler_t::replace), "application/json");
}

/// The release service and the token endpoint name the text "error", the API "errorMessage".
void SendError(httplib::Response& response, Status status, const char* text) {
    SendJson(response, {{"error", text}, {"errorMessage", text}}, status);
}

void SendFile(httplib::Response& response, const fs::path& path) {
    if (!fs::is_regular_file(path)) return SendError(response, NOT_FOUND, "No such file.");
    const size_t size = fs::file_size(path);
    if (size == 0) return;

    const auto file = std::make_shared<std::ifstream>(path, std::ios::binary);
    response.set_content_provider(
        size, "application/octet-stream", [file](size_t offset, size_t length, httplib::DataSink& sink) {
            std::string chunk(std::min(length, CHUNK_BYTES), 0);
            return file->seekg(offset).read(chunk.data(), chunk.size()) && sink.write(chunk.data(), chunk.size());
        });
}

} // namespace

LocalService::LocalService(Account& account, fs::path channels, fs::path mods, fs::path releases)
    : account(account), channels(std::move(channels)), mods(std::move(mods)), releases(std::move(releases)),
      modKey(RandomHex(KEY_BYTES)) {
    server.Get("/appdata/brelkengine/appinfo\\.json", std::bind_front(&LocalService::SendAppInfo, this));
    server.Get("/appdata/brelkengine/", std::bind_front(&LocalService::SendRelease, this));
    server.Post("/community/oauth/token/", std::bind_front(&LocalService::SendToken, this));
    server.Get("/community/api(/.*)", std::bind_front(&LocalService::SendApiReply, this));
    server.Get("/community/files/([^/]+)/(.+)", std::bind_front(&LocalService::SendModFile, this));
    server.Get(".*", std::bind_front(&LocalService::SendPage, this));

    server.set_exception_handler([](const Request&, Response& response, std::exception_ptr) {
        SendError(response, INTERNAL_ERROR, "The service failed to read or write its files.");
    });
    server.set_payload_max_length(BoundedServer::MAX_REQUEST_BYTES);
    server.set_tcp_nodelay(true);

    // The library's default would let a second service share the port.
    server.set_socket_options([](socket_t socket) {
        const int on = 1;
        setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    });
}

String LocalService::Bind(int port) {
    const int bound = port == 0 ? server.bind_to_any_port(HOST) : server.bind_to_port(HOST, port) ? port : -1;
    if (bound < 0) throw std::runtime_error("Failed to listen on port " + String(port) + ".");
    return address = String("http://") + HOST + ":" + String(bound);
}

Json LocalService::ListReleases() {
    std::scoped_lock lock(releasesMutex);
    const Json before = LoadJson(releases.string());
    Json memory = before;
    const Json list = ListChannels(channels, memory);
    if (memory != before) SaveJson(memory, releases.string());
    return list;
}

void LocalService::SendAppInfo(const Request&, Response& response) {
    Json info = {{"clientVersions", Json::array({Hub::ClientVersion})}};
    if (const Json list = ListReleases(); !list.empty()) info["defaultChannel"] = list[0]["name"];
    SendJson(response, {{"appInfo", info}});
}

void LocalService::SendRelease(const Request& request, Response& response) {
    if (!account.Accepts(request.get_param_value("authtoken")))
        return SendError(response, UNAUTHORIZED, "Please sign in again.");

    const std::string action = request.get_param_value("action"), name = request.get_param_value("version");
    if (action == "getversions") return SendJson(response, {{"results", ListReleases()}});
    if (action != "listfiles" && action != "download") return SendError(response, BAD_REQUEST, "No such action.");

    const fs::path channel = FindInside(channels, name);
    if (!fs::is_directory(channel)) return SendError(response, NOT_FOUND, "No such channel.");
    if (action == "listfiles") return SendJson(response, {{"results", ListFiles(channel)}});
    SendFile(response, FindInside(channel, request.get_param_value("file")));
}

void LocalService::SendToken(const Request& request, Response& response) {
    if (request.get_param_value("grant_type") != "password")
        return SendError(response, BAD_REQUEST, "unsupported_grant_type");
    const auto token = account.SignIn(request.get_param_value("username"), request.get_param_value("password"));
    if (!token) return SendError(response, BAD_REQUEST, "invalid_grant");
    SendJson(response, {{"access_token", *token}, {"token_type", "bearer"}});
}

void LocalService::SendApiReply(const Request& request, Response& response) {
    const String scheme = "Bearer ", header = request.get_header_value("Authorization");
    if (!header.StartsWith(scheme) || !account.Accepts(header.Mid(scheme.GetSize())))
        return SendError(response, UNAUTHORIZED, "The access token is not valid.");

    if (request.matches[1] == "/core/me") {
        SendJson(response, {{"id", USER_ID},
                            {"name", "Developer"},
                            {"photoUrl", ""},
                            {"profileUrl", address + "/community/profile/"},
                            {"primaryGroup", {{"id", MEMBER_GROUP}}}});
    } else if (request.matches[1] == "/downloads/files") {
        const bool byRating = request.get_param_value("sortBy") == "popular";
        SendJson(response, {{"results", ListMods(mods, address + "/community/files/" + modKey + "/", byRating)}});
    } else {
        SendError(response, NOT_FOUND, "No such request.");
    }
}

void LocalService::SendModFile(const Request& request, Response& response) {
    if (!SecretsMatch(request.matches[1].str(), modKey))
        return SendError(response, UNAUTHORIZED, "The address has expired.");
    SendFile(response, FindInside(mods, request.matches[2]));
}

void LocalService::SendPage(const Request& request, Response& response) {
    const auto page = FindPage(request.path);
    if (!page) return SendError(response, NOT_FOUND, "No such page.");
    response.set_content(*page, "text/html; charset=utf-8");
}

} // namespace BrelkEngine::Service
