#include "Hub/ClientSettings.h"

#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"
#include "Hub/Style.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

WString SettingsPath() {
    return GetClientFolder() + "/clientsettings.json";
}

} // namespace

Json ClientSettings = Json::object();

bool LoadClientSettings() {
    ClientSettings = LoadJson(SettingsPath());
    if (!ClientSettings.is_object()) ClientSettings = Json::object();
    return true;
}

bool SaveClientSettings() {
    if (CreateDir(GetClientFolder(), true) && SaveJson(ClientSettings, SettingsPath(), SAVE_IN_FOLDER)) return true;
    ShowError("Failed to save settings.");
    return false;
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
