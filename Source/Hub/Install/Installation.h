#pragma once

#include "Classes/Core/Json.h"
#include "Hub/Install/InstallScript.h"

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

/// Whether a release may put something there, relative to the install folder: below it, in the one plain spelling, and
/// not among the files by which the scripts do their work.
bool MayInstall(const WString& path);

/// The recorded and the pending files.
std::set<String> LoadInstalledFiles();

/// Notes the files that a patch script is about to install. A script that fails half-way leaves some of them, so they
/// stay noted until CommitInstalledFiles() adds them to the record.
bool NotePendingFiles(const std::set<String>& files);

/// Forgets `deleted` files, which must be gone by now.
bool CommitInstalledFiles(const std::set<String>& deleted = {});

/// Deletes the record. What the user has still to remove by hand stays pending.
void ForgetInstalledFiles(bool removedByHand);

/// Tells the user about a failure.
void CreateEditorShortcuts(bool onDesktop);

/// The scripts themselves keep a list in the install folder, ".installed", which is right whenever and by whomever they
/// are run. Each line is "KIND SIZE TIME PATH":
///     file     lies there as a script has put it, so the user has not changed it
///     release  lists it like this, by the service's own time, in the release that was installed last
std::set<String> LoadReleaseNotes(const WString& installFolder);

/// The line of a file that the service lists.
String ReleaseNote(const WString& path, uint64_t size, uint64_t time);

/// Defines the script's own commands, for files named relative to the install folder. "claim FILE..." comes right
/// before staged files are moved there, and "remove FILE..." deletes. Both first move to "backup/" what is not as the
/// list says. Neither takes a path that leads out of the folder.
void AddFileCommands(InstallScript& script);

/// Ends the list of the last release and begins that of this one.
void AddReleaseNotes(InstallScript& script, const std::set<String>& notes);

/// Adds lines that remove files, and then the folders that this leaves empty. Links to folders count as files.
void AddRemoval(InstallScript& script, const WString& installFolder, const std::set<String>& paths);

/// Deletes the shortcuts, the `recorded` and the pending files, and the folders that this leaves empty. Tells the user
/// about paths with an illegal character, and leaves them out.
InstallScript ComposeRemovalScript(const WString& installFolder, const Json& recorded);

} // namespace BrelkEngine::Hub
