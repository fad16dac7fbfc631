#pragma once

#include "Classes/Core/Json.h"

#include <optional>
#include <vector>

namespace BrelkEngine::Hub {

struct ChannelRecord {
    WString name;

    /// When its current build was released, in seconds since 1970.
    uint64_t time = 0;
};

/// Asks the service for its release channels; no value when it does not answer with a list. Leaves out what has no
/// name. Blocks; any thread.
std::optional<std::vector<ChannelRecord>> GetChannels(const String& token);

/// The address of an action of the release service. The values are percent-encoded here.
String ReleaseUrl(const char* action, const std::vector<std::pair<const char*, String>>& parameters);

/// A time or size from the service or the settings. Fractions are cut off; what is negative or no number gives 0.
uint64_t JsonToUnsigned(const Json& value);

} // namespace BrelkEngine::Hub
