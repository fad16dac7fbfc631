#include "Hub/Client.h"

#include "Classes/Files/Path.h"
#include "Hub/WebClient.h"
#include "Platform/System/Http.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

/// There is no window until the service has answered.
constexpr int PATIENCE_SECONDS = 5;

} // namespace

String DefaultChannel;

WString GetClientFolder() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine";
}

bool CheckClientVersion() {
    if (!IsOnline()) return true;
    Platform::HttpRequest request;
    request.url = ServiceUrl("/appdata/brelkengine/appinfo.json");
    request.timeoutSeconds = PATIENCE_SECONDS;
    const Json reply = ParseJson(Platform::SendHttpRequest(request).body);
    const Json& info = Member(reply, "appInfo");

    const Json& channel = Member(info, "defaultChannel");
    if (channel.is_string()) DefaultChannel = channel.get<std::string>();

    const Json& versions = Member(info, "clientVersions");
    return !versions.is_array() || std::find(versions.begin(), versions.end(), Json(ClientVersion)) != versions.end();
}

} // namespace BrelkEngine::Hub
