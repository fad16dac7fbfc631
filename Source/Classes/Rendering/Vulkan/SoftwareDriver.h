#pragma once

namespace BrelkEngine::Render {

/// Adds the Vulkan driver that comes with the engine, if there is one, to those that the system has. Its device is the
/// last choice. Only before the first thread starts, since it changes the environment.
void OfferSoftwareDriver();

} // namespace BrelkEngine::Render
