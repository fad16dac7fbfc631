#pragma once

#include "Classes/Core/Json.h"

#include <filesystem>

// What the service offers, read from the disk at every request. Links are never followed below the folders given.

namespace BrelkEngine::Service {

/// The file or folder that a request names inside `folder`; empty when it is missing or would lie anywhere else.
std::filesystem::path FindInside(const std::filesystem::path& folder, const std::string& name);

/// "name" and "time" of each folder in `channels`, by name. A channel is as new as its newest file, and newer than
/// before if any file differs. `memory` holds what was offered, and is brought up to date.
Json ListChannels(const std::filesystem::path& channels, Json& memory);

/// "type", "name", "time" and "size" of each file below a channel's folder.
Json ListFiles(const std::filesystem::path& channel);

/// One entry for each numbered folder that holds a "mod.zip", the newest or the best rated first. Its "info.json" gives
/// "title", "description" and "rating". `address` is where the files of `mods` are served, ending in "/".
Json ListMods(const std::filesystem::path& mods, const String& address, bool byRating);

} // namespace BrelkEngine::Service
