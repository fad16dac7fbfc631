#include "Hub/Archives.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Process.h"
#include "Platform/System/ChildProcess.h"

#include <algorithm>

namespace BrelkEngine::Hub {

namespace {

/// With the user's locale, names outside ASCII may fail to convert, and listings may be translated. Given a password,
/// bsdtar does not ask for one on the terminal.
std::vector<String> TarCommand(std::initializer_list<String> options) {
    std::vector<String> command = {"env", "LC_ALL=C.UTF-8", "bsdtar", "--passphrase", "none"};
    command.insert(command.end(), options);
    return command;
}

/// The lines that a command prints; no value when it fails. bsdtar escapes line breaks in names.
std::optional<std::vector<String>> Run(const std::vector<String>& command) {
    const auto child =
        Platform::ChildProcess::Start(String(FindExecutable(command[0])), {command.begin() + 1, command.end()});
    if (!child) return std::nullopt;
    child->input->Close();
    if (child->Wait() != 0) return std::nullopt;
    return String(child->output->Take()).Split("\n");
}

/// Judges a line of the long listing: "lrwxrwxrwx ... name -> target". A link may only lead downward, because a
/// ".." that seems to stay inside can leave through another link.
bool IsAllowedKind(const String& name, const String& details, ArchiveLinks links) {
    if (details.Contains(name + " link to ")) return false;
    if (details.StartsWith("l"))
        return links == ArchiveLinks::AllowDownward && !details.Contains(" -> /") && !details.Contains("..");

    // bsdtar makes a link of any member that has a target, whatever kind it claims to be.
    return (details.StartsWith("-") || details.StartsWith("d")) && !details.Contains(name + " -> ");
}

} // namespace

std::optional<WString> PathInFolder(const WString& path) {
    if (IsAbsolutePath(path)) return std::nullopt;
    WString inside;
    for (const WString& name : SplitPath(path)) {
        if (name == "..") return std::nullopt;
        if (name != ".") inside = JoinPath(inside, name);
    }
    return inside;
}

std::optional<std::vector<String>> ScreenArchive(const WString& archive, ArchiveLinks links) {
    auto names = Run(TarCommand({"-tf", archive}));
    const auto details = Run(TarCommand({"-tvf", archive}));
    if (!names || !details || names->size() != details->size()) return std::nullopt;

    for (size_t i = 0; i < names->size(); ++i) {
        const String& name = (*names)[i];
        if (!PathInFolder(name) || !IsAllowedKind(name, (*details)[i], links)) return std::nullopt;
    }
    return names;
}

std::vector<String> UnpackCommand(bool restoreTimes) {
    return TarCommand({"--no-same-owner", "--no-same-permissions", restoreTimes ? "-xf" : "-xmf"});
}

bool UnpackArchive(const WString& archive, const WString& folder) {
    std::vector<String> command = UnpackCommand(true);
    command.insert(command.end(), {archive, "-C", folder});
    return ScreenArchive(archive, ArchiveLinks::Refuse) && Run(command);
}

} // namespace BrelkEngine::Hub
