#pragma once

#include "Classes/Core/Json.h"
#include "Hub/Install/InstallScript.h"

#include <filesystem>
#include <map>
#include <optional>
#include <set>

// What an installation leaves on the machine, and how it is taken away again.

namespace BrelkEngine::Hub {

/// "uninstall.json", whose "files" are relative to the install folder. The editor is installed while it exists.
WString GetInstallRecordPath();

/// Holds the patch script, and the download cache below it.
WString GetUpdateFolder();
WString GetUpdateCacheFolder();
void ClearUpdateCache();

/// The first character that keeps a path out of the record, if there is one. These are control characters, and the
/// backslashes with which bsdtar lists them.
std::optional<char16_t> FindIllegalCharacter(const WString& path);

/// What the machine remembers of earlier installations.
struct InstalledRelease {
    /// The recorded and the pending files.
    std::set<String> files;

    /// When the release last changed a file, in seconds since 1970, for those where this is known. The files themselves
    /// have the time of their installation, so that a game which was built before is built anew.
    std::map<String, uint64_t> times;

    /// The user has changed the installed files that are newer than `recorded`, and had changed these others by then.
    std::optional<std::filesystem::file_time_type> recorded;
    std::set<String> changed;
};

InstalledRelease LoadInstalledRelease();

/// Notes the files that a patch script is about to install. A script that fails half-way leaves files that the next
/// update finds up to date, so they stay noted until CommitInstalledFiles() adds them to the record.
/// `changed` are those of the user that it leaves in place.
bool NotePendingFiles(const std::set<String>& files, const std::set<String>& changed);

/// Gives the added files the `times` of their release, which must be installed by now, and forgets `deleted` ones.
bool CommitInstalledFiles(const std::map<String, uint64_t>& times = {}, const std::set<String>& deleted = {});

/// Deletes the record, and the pending files' list with it.
void ForgetInstalledFiles();

/// Tells the user about a failure.
void CreateEditorShortcuts(bool onDesktop);

/// Adds lines that delete files, and then the folders that this leaves empty. Links to folders count as files.
void AddRemoval(InstallScript& script, const WString& installFolder, const std::set<String>& paths);

/// Deletes the shortcuts, the `recorded` and the pending files, and the folders that this leaves empty. Tells the user
/// about paths with an illegal character, and leaves them out.
InstallScript ComposeRemovalScript(const WString& installFolder, const Json& recorded);

} // namespace BrelkEngine::Hub
