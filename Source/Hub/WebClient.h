#pragma once

#include "Classes/Core/Json.h"

// Requests block, so they belong on a thread of their own; see Background.h. InitWebClient comes first.

namespace BrelkEngine {
class Pixmap;
}

namespace BrelkEngine::Platform {
struct HttpRequest;
struct HttpResponse;
} // namespace BrelkEngine::Platform

namespace BrelkEngine::Hub {

struct WebService {
    /// Scheme, host and port, such as "http://127.0.0.1:47310".
    String address;
    String clientId;

    /// How long it may take for a short reply. It may keep silent for a third of that.
    int querySeconds = 30;
};

/// Reads "address" and "clientId" from the program's "service.json". The environment variables BRELK_SERVICE_URL and
/// BRELK_CLIENT_ID take precedence.
WebService LoadWebService();

/// Chooses the service for all later requests. False when the HTTP library cannot start.
bool InitWebClient(const WebService& service);

/// The address of a page or file of the service; `path` starts with "/".
String ServiceUrl(const String& path);

/// Whether an HTTP address names this machine.
bool IsLoopbackUrl(const String& url);

/// Whether the service uses HTTPS or runs on this machine. No other gets secrets or may supply programs.
bool IsServiceSecure();

/// A request for a short reply, with limits to match.
Platform::HttpRequest MakeQuery(const String& url);

/// Everything that holds a password or token goes through here. Fails, with an error line, unless the address is one of
/// the service and that is secure.
Platform::HttpResponse SendSecret(const Platform::HttpRequest& request);

/// True when the machine has a network connection or the service runs on it.
bool IsOnline();

/// An authorised GET of `path` below "/community/api". Null unless the service answers with an object that is no error.
/// `refused` tells whether the service itself turned the token down, rather than something on the way to it.
Json WebApiRequest(const String& path, const String& token, const String& query = {}, bool* refused = nullptr);

/// The OAuth password grant. Empty on any failure.
String RequestAccessToken(const WString& username, const WString& password, const String& scope);

/// A text of the service for the window, cut to a length that this can lay out. Empty for anything but a text.
WString ShownText(const Json& value);

/// A picture from any web address, through the web cache. Null on failure.
std::shared_ptr<Pixmap> FetchPicture(const WString& url);

} // namespace BrelkEngine::Hub
