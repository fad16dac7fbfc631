#include "Classes/Rendering/Vulkan/SoftwareDriver.h"

#include "Classes/Files/Path.h"

#include <cstdlib>
#include <filesystem>

namespace BrelkEngine::Render {

void OfferSoftwareDriver() {
    const std::string manifest = (AppDir() + "/Drivers/Software.json").ToUtf8();
    constexpr bool REPLACE = false;
    if (std::filesystem::exists(manifest)) setenv("VK_ADD_DRIVER_FILES", manifest.c_str(), REPLACE);
}

} // namespace BrelkEngine::Render
