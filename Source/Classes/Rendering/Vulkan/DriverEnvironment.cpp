#include "Classes/Rendering/Vulkan/DriverEnvironment.h"

#include <cstdlib>
#include <filesystem>

namespace BrelkEngine::Render {

void OfferSoftwareDriver(const std::string& manifest) {
    if (!std::filesystem::exists(manifest)) return;

    // The first of these that is set hides all drivers that it does not name.
    for (const char* list : {"VK_DRIVER_FILES", "VK_ICD_FILENAMES", "VK_ADD_DRIVER_FILES"}) {
        const char* value = std::getenv(list);
        const std::string files = value ? value : "";
        if (files.empty() && list != std::string_view("VK_ADD_DRIVER_FILES")) continue;
        const bool isListed = files.find(manifest) != files.npos; // a parent process has done so
        if (!isListed) setenv(list, (files.empty() ? manifest : files + ":" + manifest).c_str(), true);
        return;
    }
}

void SilenceDeviceSelection() {
    if (!std::getenv("XDG_RUNTIME_DIR")) setenv("NODEVICE_SELECT", "1", false);
}

} // namespace BrelkEngine::Render
