#include "Hub/UserData.h"

#include "Classes/Core/Thread.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Window.h"
#include "Hub/Background.h"
#include "Hub/Client.h"
#include "Hub/Keyring.h"
#include "Hub/Launcher.h"
#include "Hub/Style.h"
#include "Hub/WebClient.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* TOKEN = "authenticationToken";

/// Stands in the file in place of the token.
constexpr const char* IN_KEYRING = "tokenInKeyring";

/// The address of the service that gave the token; no other gets to see it.
constexpr const char* SERVICE = "service";

constexpr int PRIVATE_FOLDER_MODE = 0700;
constexpr int PRIVATE_FILE_MODE = 0600;

bool tokenInKeyring = false;

/// The record on disk is not what UserData says, and worth keeping.
bool recordSetAside = false;

std::shared_ptr<Thread> keyringRemoval;

/// Also the token's name in the keyring.
WString RecordPath() {
    return GetClientFolder() + "/userdata.json";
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
    tokenInKeyring = false;
    UserData = LoadJson(RecordPath());
    if (UserData.is_object()) {
        const Json& service = Member(UserData, SERVICE);
        const bool ours = service.is_null() || JsonToWString(service) == ServiceUrl("");
        recordSetAside = !ours || UserData.contains(IN_KEYRING);
        tokenInKeyring = ours && UserData.contains(IN_KEYRING);
        for (const char* key : {SERVICE, IN_KEYRING}) UserData.erase(key);
        if (ours) return true;
    }
    UserData = Json::object();
    return false;
}

bool IsTokenInKeyring() {
    return tokenInKeyring;
}

std::optional<String> RecallToken() {
    return Keyring::Find(RecordPath());
}

void RememberUser(const String& token, const Json& id, const Json& group) {
    UserData = {{TOKEN, token.c_str()}, {"id", id}, {"group", group}};
    recordSetAside = false;
    if (tokenInKeyring) {
        SaveUserData();
        return;
    }
    RunInBackground(MainWindow, [token, path = RecordPath()] {
        return [token, stored = Keyring::Store(path, ClientName, token)] {
            // Saving also has the keyring forget a user who has signed out since.
            const auto current = GetAuthenticationToken();
            if (!current || *current == token) tokenInKeyring = stored;
            SaveUserData();
        };
    });
}

void SetUserDataAside() {
    UserData = Json::object();
    tokenInKeyring = false;
    recordSetAside = true;
}

bool SaveUserData() {
    const bool signedIn = GetAuthenticationToken().has_value();
    if (recordSetAside && !signedIn) return true;
    if (tokenInKeyring && !signedIn) {
        tokenInKeyring = false;
        keyringRemoval = CreateThread([name = RecordPath()] { Keyring::Remove(name); });
    }

    Json record = UserData;
    if (signedIn) record[SERVICE] = ServiceUrl("").c_str();
    if (tokenInKeyring) {
        record.erase(TOKEN);
        record[IN_KEYRING] = true;
    }
    if (SavePrivateRecord(record)) return true;
    ShowError("Failed to save user data.");
    return false;
}

void ClearUserData() {
    recordSetAside = false;
    for (const char* key : {TOKEN, "id", "group"}) UserData.erase(key);
    SaveUserData();
}

void AwaitKeyring() {
    keyringRemoval = nullptr;
}

} // namespace BrelkEngine::Hub
