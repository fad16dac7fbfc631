#pragma once

#include "Classes/Core/String.h"

#include <optional>
#include <vector>

// Downloaded archives, which anybody may have made. They are read by bsdtar. Any thread.

namespace BrelkEngine::Hub {

enum class ArchiveLinks { Refuse, AllowDownward };

/// The members' paths; those of folders end in "/". No value when the archive cannot be read, or when a member could
/// end up outside the folder it is unpacked in, or is neither a file, a folder nor an allowed link.
std::optional<std::vector<String>> ScreenArchive(const WString& archive, ArchiveLinks links);

/// The command that unpacks, word by word, up to the archive's path. It never restores owners or set-id bits.
std::vector<String> UnpackCommand(bool restoreTimes);

/// Screens an archive, refusing links, and unpacks it into an existing folder.
bool UnpackArchive(const WString& archive, const WString& folder);

/// Where a path from outside leads below the folder that it is meant for: "./a//b/" gives "a/b", and "." nothing but
/// "". No value when it is absolute or has a ".." level. Either kind of separator counts.
std::optional<WString> PathInFolder(const WString& path);

} // namespace BrelkEngine::Hub
