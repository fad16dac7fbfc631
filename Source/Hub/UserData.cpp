#include "Hub/UserData.h"

#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"
#include "Hub/Keyring.h"
#include "Hub/Style.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* TOKEN = "authenticationToken";

/// Stands in the file in place of the token.
constexpr const char* IN_KEYRING = "tokenInKeyring";

constexpr int PRIVATE_FOLDER_MODE = 0700;
constexpr int PRIVATE_FILE_MODE = 0600;

/// What the keyring is known to hold, so that saving does not bother it for nothing.
std::optional<String> keyringToken;

/// Also the token's name in the keyring.
WString RecordPath() {
    return GetClientFolder() + "/userdata.json";
}

/// True when the keyring holds the token afterwards.
bool UpdateKeyring(const std::optional<String>& token) {
    if (token != keyringToken) {
        if (keyringToken) Keyring::Remove(RecordPath());
        keyringToken = token && Keyring::Store(RecordPath(), ClientName, *token) ? token : std::nullopt;
    }
    return keyringToken.has_value();
}

/// The file is made private before anything goes into it; saving keeps its mode.
bool SavePrivateRecord(const Json& record) {
    const WString folder = GetClientFolder(), path = RecordPath();
    if (!CreateDir(folder, true) || !SetFileMode(folder, PRIVATE_FOLDER_MODE)) return false;
    if (FileType(path, false) == FILE_NONE && !CreateFile(path)) return false;
    return SetFileMode(path, PRIVATE_FILE_MODE) && SaveJson(record, path, SAVE_IN_FOLDER);
}

} // namespace

Json UserData = Json::object();

std::optional<String> GetAuthenticationToken() {
    const Json& token = Member(UserData, TOKEN);
    return token.is_string() ? std::optional<String>(token.get<std::string>()) : std::nullopt;
}

bool LoadUserData() {
    keyringToken.reset();
    UserData = LoadJson(RecordPath());
    if (!UserData.is_object()) {
        UserData = Json::object();
        return false;
    }
    if (UserData.erase(IN_KEYRING)) keyringToken = Keyring::Find(RecordPath());
    if (keyringToken) UserData[TOKEN] = keyringToken->c_str();
    return true;
}

bool SaveUserData() {
    Json record = UserData;
    if (UpdateKeyring(GetAuthenticationToken())) {
        record.erase(TOKEN);
        record[IN_KEYRING] = true;
    }
    if (SavePrivateRecord(record)) return true;
    ShowError("Failed to save user data.");
    return false;
}

void ClearUserData() {
    for (const char* key : {TOKEN, "id", "group"}) UserData.erase(key);
    SaveUserData();
}

} // namespace BrelkEngine::Hub
