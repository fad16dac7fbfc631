#pragma once

#include "Classes/Core/Json.h"

namespace BrelkEngine::Hub {

/// Where the launcher keeps what it has of one mod. The folders may not exist yet.
struct ModFiles {
    explicit ModFiles(int id);

    /// The download, which stays after installing and uninstalling.
    WString archive;

    /// Where the archive is unpacked for the length of an install.
    WString workFolder;

    /// The mod's "mod.json", plus "files", "maps" and "installed" in its "mod" object.
    WString record;
    WString thumbnail;

    /// The service's entry, as last listed.
    WString info;
};

/// Whether a name may be used as a folder inside the game's, and as one word of the game's command line.
bool IsAllowedModName(const WString& name);

/// The folder that the "mod" object of a record names. Empty when it names none, or one that is not allowed.
WString GetModFolder(const Json& mod);

} // namespace BrelkEngine::Hub
