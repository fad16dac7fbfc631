#include "Hub/WebClient.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Files/Web.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/System/Http.h"

#include <cstdio>
#include <cstdlib>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

/// Without a final slash.
String ServiceAddress;

/// Where the account API and the token endpoint are; ends in a slash.
String WebApiBaseUrl;
String WebApiClientId;

int QuerySeconds;

String ReadServiceSetting(const Json& settings, const char* key, const char* variable) {
    const char* value = std::getenv(variable);
    return value && *value ? String(value) : String(JsonToWString(Member(settings, key)));
}

constexpr uint64_t MAX_REPLY_BYTES = 16 << 20;
constexpr uint64_t MAX_PICTURE_PIXELS = 1 << 25;
constexpr size_t MAX_SHOWN_CHARACTERS = 1000;

Platform::HttpResponse SendToAccount(Platform::HttpRequest request) {
    // A redirect would carry the password along to any host.
    request.redirects = Platform::Redirects::Never;
    auto response = SendSecret(request);
    if (!response.complete) std::fprintf(stderr, "curl_easy_perform() failed: %s\n", response.error.c_str());
    return response;
}

/// A gateway on the way says no in a page of its own.
bool IsRefusal(const Platform::HttpResponse& response, const Json& reply) {
    constexpr int UNAUTHORIZED = 401, FORBIDDEN = 403;
    if (!response.complete || !reply.is_object()) return false;
    return response.status == UNAUTHORIZED || response.status == FORBIDDEN ||
           (response.Succeeded() && Member(reply, "errorMessage").is_string());
}

} // namespace

WebService LoadWebService() {
    const Json settings = LoadJson(AppDir() + "/service.json");
    return {ReadServiceSetting(settings, "address", "BRELK_SERVICE_URL"),
            ReadServiceSetting(settings, "clientId", "BRELK_CLIENT_ID")};
}

bool InitWebClient(const WebService& service) {
    ServiceAddress = service.address;
    if (ServiceAddress.EndsWith("/")) ServiceAddress.pop_back();
    WebApiBaseUrl = ServiceUrl("/community/");
    WebApiClientId = service.clientId;
    QuerySeconds = service.querySeconds;
    return Platform::InitHttp();
}

String ServiceUrl(const String& path) {
    return ServiceAddress + path;
}

bool IsLoopbackUrl(const String& url) {
    const String host = String(Platform::GetUrlHost(url)).Lower();
    const bool numeric = host.find_first_not_of("0123456789.") == String::npos;
    return host == "localhost" || host == "[::1]" || (numeric && host.StartsWith("127."));
}

bool IsServiceSecure() {
    return ServiceAddress.StartsWith("https://") || IsLoopbackUrl(ServiceAddress);
}

Platform::HttpRequest MakeQuery(const String& url) {
    Platform::HttpRequest request;
    request.url = url;
    request.timeoutSeconds = QuerySeconds;
    request.stallSeconds = QuerySeconds / 3;
    request.maxBytes = MAX_REPLY_BYTES;
    return request;
}

Platform::HttpResponse SendSecret(const Platform::HttpRequest& request) {
    if (IsServiceSecure() && String(request.url).StartsWith(ServiceUrl("/"))) return Platform::SendHttpRequest(request);
    Print("Error: Passwords and tokens only go to a service that uses HTTPS or runs on this machine.");
    Platform::HttpResponse refused;
    refused.error = "The service is not secure";
    return refused;
}

bool IsOnline() {
    return IsLoopbackUrl(ServiceAddress) || Platform::HasNetworkConnection();
}

Json WebApiRequest(const String& path, const String& token, const String& query, bool* refused) {
    auto request = MakeQuery(WebApiBaseUrl + "api" + path + (query.empty() ? query : "?" + query));
    request.headers.push_back("Authorization: Bearer " + token);

    const auto response = SendToAccount(request);
    Json reply = ParseJson(response.body);
    if (refused) *refused = IsRefusal(response, reply);
    if (const Json& error = Member(reply, "errorMessage"); error.is_string()) {
        Print("Error: " + error.get<std::string>());
        return {};
    }
    return response.Succeeded() ? reply : Json();
}

String RequestAccessToken(const WString& username, const WString& password, const String& scope) {
    using Platform::EscapeUrlComponent;
    auto request = MakeQuery(WebApiBaseUrl + "oauth/token/");
    request.body = "username=" + EscapeUrlComponent(username.ToUtf8()) +
                   "&password=" + EscapeUrlComponent(password.ToUtf8()) + "&client_id=" + WebApiClientId +
                   "&grant_type=password&scope=" + String(EscapeUrlComponent(scope));

    const Json reply = ParseJson(SendToAccount(request).body);
    const Json& token = Member(reply, "access_token");
    return token.is_string() ? token.get<std::string>() : std::string();
}

WString ShownText(const Json& value) {
    return JsonToWString(value).Left(MAX_SHOWN_CHARACTERS);
}

std::shared_ptr<Pixmap> FetchPicture(const WString& url) {
    const WString file = CacheUrl(url, false, MAX_REPLY_BYTES);
    const auto bytes = file.empty() ? nullptr : LoadBuffer(file);
    if (!bytes) return nullptr;
    auto picture = CountPixels(*bytes, file) <= MAX_PICTURE_PIXELS ? LoadPixmap(file, LOAD_QUIET) : nullptr;
    if (!picture) DeleteFile(file); // it may be the page of a gateway on the way
    return picture;
}

} // namespace BrelkEngine::Hub
