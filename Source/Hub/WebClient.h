#pragma once

#include "Classes/Core/Json.h"

// Requests block, and may run on any thread once InitWebClient has been called.

namespace BrelkEngine::Hub {

struct WebService {
    /// Scheme, host and port, such as "http://127.0.0.1:47310".
    String address;
    String clientId;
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

/// True when the machine has a network connection or the service runs on it.
bool IsOnline();

/// An authorised GET of `path` below "/community/api". Null unless the service answers with an object that is no error.
Json WebApiRequest(const String& path, const String& token, const String& query = {});

/// The OAuth password grant. Empty on any failure.
String RequestAccessToken(const WString& username, const WString& password, const String& scope);

} // namespace BrelkEngine::Hub
