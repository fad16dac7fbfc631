#pragma once

#include "Classes/Core/Json.h"

#include <optional>
#include <vector>

namespace BrelkEngine::Hub {

/// One game of the user's Steam libraries: finds it, and puts mods into its folder without replacing anything there.
class GameManager {
public:
    /// Where the registry says Steam is, else its usual folder in the home directory; empty when there is none.
    WString GetSteamPath() const;

    /// From Steam's records, else from likely places; empty when the game is not found. Nothing is cached.
    WString FindGameFolder() const;

    bool IsModInstalled(int id) const;

    /// Also true when its install was interrupted. UninstallMod() and the next InstallMod() then take back what it
    /// left.
    bool HasModFiles(int id) const;

    /// Installs the downloaded archive, whole or not at all.
    bool InstallMod(int id);

    /// Deletes the files that the install made, and its folders unless something else has put files there.
    bool UninstallMod(int id);

    /// 0 for a game that is not on Steam.
    uint64_t appId = 0;

    /// The game folder proper, inside the one that Steam installs; may be empty.
    WString gameSubFolder;

    /// Takes the files of a mod that names no folder.
    WString defaultModFolder;

    /// Without Steam's records, the game is at <system folder>/<search folder>/<game name> if a probe file is there.
    WString gameName;
    std::vector<WString> searchFolders, probeFiles;

    /// What stood in the way of the last install, relative to the game folder.
    std::vector<WString> conflicts;

private:
    WString FindInSteamLibraries() const;
    WString FindInLikelyPlaces() const;
    std::optional<WString> ChooseModFolder(const Json& mod) const;
};

} // namespace BrelkEngine::Hub
