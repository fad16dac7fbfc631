#pragma once

#include "Classes/Core/String.h"

// What the whole launcher knows about itself.

namespace BrelkEngine::Hub {

/// Also the title of the window, by which a second launcher finds the first.
inline constexpr const char* ClientName = "Brelk Engine Client";
inline constexpr const char* ClientVersion = "1.01";

/// The release channel that the service proposes; empty until it has been asked. Main thread only.
extern String DefaultChannel;

/// The folder of the settings, the saved sign-in and the downloads. It may not exist yet.
WString GetClientFolder();

struct ApplicationInfo {
    /// False only when the service lists the client versions it supports and this one is not among them.
    bool supportsClient = true;
    String defaultChannel;
};

/// Asks the service. Blocks; any thread.
ApplicationInfo GetApplicationInfo();

} // namespace BrelkEngine::Hub
