#include "Hub/Install/Channels.h"

#include "Hub/Client.h"
#include "Hub/WebClient.h"
#include "Platform/System/Http.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

/// More would keep the window busy.
constexpr size_t MAX_CHANNELS = 1000;

} // namespace

std::optional<std::vector<ChannelRecord>> GetChannels(const String& token) {
    const String url = ReleaseUrl("getversions", {{"authtoken", token}, {"clientversion", ClientVersion}});
    const Json reply = ParseJson(SendSecret(MakeQuery(url)).body);
    const Json& results = Member(reply, "results");
    if (!results.is_array()) return std::nullopt;

    std::vector<ChannelRecord> channels;
    for (const Json& channel : results) {
        const WString name = ShownText(Member(channel, "name"));
        if (!name.empty() && channels.size() < MAX_CHANNELS)
            channels.push_back({name, JsonToUnsigned(Member(channel, "time"))});
    }
    return channels;
}

String ReleaseUrl(const char* action, const std::vector<std::pair<const char*, String>>& parameters) {
    String url = ServiceUrl("/appdata/brelkengine/") + "?action=" + action;
    for (const auto& [key, value] : parameters) url += String("&") + key + "=" + Platform::EscapeUrlComponent(value);
    return url;
}

uint64_t JsonToUnsigned(const Json& value) {
    if (value.is_number_unsigned()) return value.get<uint64_t>();
    constexpr double LARGEST = 0x1p63;
    return value.is_number() ? static_cast<uint64_t>(std::clamp(value.get<double>(), 0.0, LARGEST)) : 0;
}

} // namespace BrelkEngine::Hub
