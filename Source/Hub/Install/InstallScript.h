#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine::Hub {

/// A POSIX shell script that changes the install folder and stops at its first failure. The launcher leaves all such
/// changes to scripts, so that only they need administrator rights and a wary user can read them first. Scripts for one
/// folder wait for each other, even when the launcher of the first has been killed.
class InstallScript {
public:
    enum class Outcome {
        Succeeded,
        Failed,
        Refused,  ///< by the user, when asked for administrator rights
        NoRights, ///< administrator rights are needed, and there is no way to get them
    };

    /// The variables for the install folder, and for a folder inside it where new files wait for their final names.
    /// That one is deleted when the script ends, or by the next one.
    static constexpr const char *INSTALL = "INSTALLPATH", *STAGE = "STAGEPATH";
    static constexpr const char* STAGE_FOLDER = "/.incoming";

    explicit InstallScript(const WString& installFolder);

    void AddSection(const String& comment);

    /// Outside text must have gone through QuoteArgument() or Below().
    void AddLine(const String& line);

    /// Applies a command to one more word. Calls in a row with the same `command` and `suffix` share a process, since
    /// the window waits for the script.
    void AddBatched(const String& command, const String& word, const String& suffix = {});
    void SetVariable(const char* name, const WString& value);

    /// One literal word for a path below the folder that a variable holds.
    static String Below(const char* variable, const WString& path);

    /// Writes the script, with a "README.txt" beside it. With `pause` it waits for the user before it ends.
    bool Save(const WString& path, const String& readme, bool pause) const;

    /// Runs a saved script to its end, asking for administrator rights only when `installFolder` needs them. Windows
    /// stay alive meanwhile, as the user may take long over the password. `complaint` receives the last line of the
    /// script's error output.
    static Outcome Run(const WString& path, const WString& installFolder, String* complaint = nullptr);

private:
    String text = "#!/bin/sh\nset -e\n";

    /// The command that the text ends with, while it can take more words.
    String batchCommand;
    int batchSize = 0;
};

/// Makes the folder, with its parents, and closes it to other users: what waits there may be run as administrator.
bool CreatePrivateDir(const WString& path);

/// Tries it with a file of an unused name, which it deletes again.
bool FolderIsWritable(const WString& folder);

} // namespace BrelkEngine::Hub
