#include "Hub/ClientSettings.h"

#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"
#include "Hub/Style.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* PROJECTS = "projects";

/// What this launcher last read or saved. The difference is what it has changed since.
Json knownSettings = Json::object();

WString SettingsPath() {
    return GetClientFolder() + "/clientsettings.json";
}

/// Our list of projects, without those that have left the saved one, and with those that have come to it.
Json MergeProjects(const Json& saved) {
    const Json &ours = Member(ClientSettings, PROJECTS), &known = Member(knownSettings, PROJECTS);
    if (!saved.is_array()) return ours;
    const auto has = [](const Json& list, const Json& project) {
        return std::ranges::any_of(list,
                                   [&](const Json& other) { return Member(other, "path") == Member(project, "path"); });
    };
    Json merged = Json::array();
    for (const Json& project : ours)
        if (has(saved, project) || !has(known, project)) merged.push_back(project);
    for (const Json& project : saved)
        if (!has(ours, project) && !has(known, project)) merged.push_back(project);
    return merged;
}

/// The saved settings with our changes. There may be a launcher on each display, and all share the file.
Json MergeSettings(Json saved) {
    if (!saved.is_object()) return ClientSettings;
    for (const auto& [key, value] : knownSettings.items())
        if (!ClientSettings.contains(key)) saved.erase(key);
    for (const auto& [key, value] : ClientSettings.items())
        if (value != Member(knownSettings, key.c_str()))
            saved[key] = key == PROJECTS ? MergeProjects(Member(saved, PROJECTS)) : value;
    return saved;
}

} // namespace

Json ClientSettings = Json::object();

bool LoadClientSettings() {
    ClientSettings = LoadJson(SettingsPath());
    if (!ClientSettings.is_object()) ClientSettings = Json::object();
    knownSettings = ClientSettings;
    return true;
}

bool SaveClientSettings() {
    const Json merged = MergeSettings(LoadJson(SettingsPath()));
    if (!CreateDir(GetClientFolder(), true) || !SaveJson(merged, SettingsPath(), SAVE_IN_FOLDER)) {
        ShowError("Failed to save settings.");
        return false;
    }
    knownSettings = ClientSettings;
    return true;
}

WString GetTextSetting(const char* key) {
    return JsonToWString(Member(ClientSettings, key));
}

std::vector<WString> GetListSetting(const char* key) {
    std::vector<WString> texts;
    const Json& list = Member(ClientSettings, key);
    if (!list.is_array()) return texts;
    for (const Json& entry : list)
        if (WString text = JsonToWString(entry); !text.empty()) texts.push_back(std::move(text));
    return texts;
}

} // namespace BrelkEngine::Hub
