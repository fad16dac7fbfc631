#pragma once

#include <string>

// Environment variables that Vulkan's loader reads. To be set before the first thread starts.

namespace BrelkEngine::Render {

/// Adds the Vulkan driver that comes with the engine, if there is such a file, to those that the system has or the user
/// has named. Its device is the last choice.
void OfferSoftwareDriver(const std::string& manifest);

/// Without a login session, keeps Mesa's layer for choosing a GPU from complaining on the terminal that there is none.
void SilenceDeviceSelection();

} // namespace BrelkEngine::Render
