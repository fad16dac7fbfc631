#include "Hub/Client.h"

#include "Classes/Files/Path.h"
#include "Classes/Files/Web.h"
#include "Hub/WebClient.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

String DefaultChannel;

WString GetClientFolder() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine";
}

bool CheckClientVersion() {
    if (!IsOnline()) return true;
    const Json reply = ParseJson(FetchUrl(ServiceUrl("/appdata/brelkengine/appinfo.json")));
    const Json& info = Member(reply, "appInfo");

    const Json& channel = Member(info, "defaultChannel");
    if (channel.is_string()) DefaultChannel = channel.get<std::string>();

    const Json& versions = Member(info, "clientVersions");
    return !versions.is_array() || std::find(versions.begin(), versions.end(), Json(ClientVersion)) != versions.end();
}

} // namespace BrelkEngine::Hub
