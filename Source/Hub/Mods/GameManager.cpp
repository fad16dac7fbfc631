#include "Hub/Mods/GameManager.h"

#include "Classes/Files/FileSystem.h"
#include "Hub/Mods/KeyValues.h"
#include "Hub/Registry.h"
#include "Platform/System/Environment.h"

namespace BrelkEngine::Hub {

namespace {

constexpr const char* STEAM_PATH_VALUE = R"(HKEY_LOCAL_MACHINE\SOFTWARE\Wow6432Node\Valve\Steam\InstallPath)";

KeyValues LoadKeyValues(const WString& path) {
    if (FileType(path, false) != FILE_FILE) return {};
    return ParseKeyValues(LoadString(path)).value_or(KeyValues());
}

} // namespace

WString GameManager::GetSteamPath() const {
    if (WString path; ReadRegistryString(STEAM_PATH_VALUE, path)) return path;
    for (const char* place : {"/.steam/steam", "/.local/share/Steam", "/.steam/debian-installation"})
        if (const WString path = Platform::GetHomeFolder() + place; FileType(path, false) == FILE_FOLDER) return path;
    return {};
}

WString GameManager::FindGameFolder() const {
    const WString folder = appId != 0 ? FindInSteamLibraries() : WString();
    return folder.empty() ? FindInLikelyPlaces() : folder;
}

WString GameManager::FindInSteamLibraries() const {
    const WString steam = GetSteamPath();
    if (steam.empty()) return {};

    for (const KeyValues& library : LoadKeyValues(steam + "/steamapps/libraryfolders.vdf").children) {
        if (library.Get("path").empty()) continue;
        const WString apps = library.Get("path") + "/steamapps";
        const WString name = LoadKeyValues(apps + "/appmanifest_" + String(appId) + ".acf").Get("installdir");
        if (!name.empty()) return apps + "/common/" + name + (gameSubFolder.empty() ? "" : "/" + gameSubFolder);
    }
    return {};
}

WString GameManager::FindInLikelyPlaces() const {
    const WString home = Platform::GetHomeFolder();
    for (const WString& root : {WString("/opt"), WString("/usr/local/games"), home + "/Games", home}) {
        for (const WString& search : searchFolders) {
            const WString folder = root + "/" + search + "/" + gameName;
            for (const WString& probe : probeFiles)
                if (FileType(folder + "/" + probe, false) == FILE_FILE) return folder;
        }
    }
    return {};
}

} // namespace BrelkEngine::Hub
