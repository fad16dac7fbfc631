#include "Hub/Client.h"

#include "Classes/Files/Path.h"
#include "Hub/WebClient.h"
#include "Platform/System/Http.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

String DefaultChannel;

WString GetClientFolder() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine";
}

ApplicationInfo GetApplicationInfo() {
    ApplicationInfo result;
    if (!IsOnline()) return result;
    const Json reply =
        ParseJson(Platform::SendHttpRequest(MakeQuery(ServiceUrl("/appdata/brelkengine/appinfo.json"))).body);
    const Json& info = Member(reply, "appInfo");

    const Json& channel = Member(info, "defaultChannel");
    if (channel.is_string()) result.defaultChannel = channel.get<std::string>();

    const Json& versions = Member(info, "clientVersions");
    result.supportsClient =
        !versions.is_array() || std::find(versions.begin(), versions.end(), Json(ClientVersion)) != versions.end();
    return result;
}

} // namespace BrelkEngine::Hub
