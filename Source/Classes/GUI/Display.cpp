#include "Classes/GUI/Display.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/GUI/Rectangles.h"

#include <map>

namespace BrelkEngine {
namespace {

constexpr int BITS_PER_PIXEL = 32;

struct KnownDisplays {
    std::map<std::string, std::shared_ptr<Display>> byName;
};

} // namespace

Display::Display(Desktop::Monitor monitor) : monitor(std::move(monitor)) {}

iVec2 Display::GetPosition() const {
    return {monitor.area.x, monitor.area.y};
}

iVec2 Display::GetSize() const {
    return {monitor.area.width, monitor.area.height};
}

iVec4 Display::GetWorkArea() const {
    const auto& area = monitor.workArea;
    return {area.x, area.y, area.width, area.height};
}

std::vector<iVec3> Display::GetGraphicsModes() const {
    std::vector<iVec3> modes;
    for (const auto& mode : monitor.modes) modes.emplace_back(mode.width, mode.height, BITS_PER_PIXEL);
    return modes;
}

std::vector<std::shared_ptr<Display>> GetDisplays() {
    std::vector<std::shared_ptr<Display>> displays;
    auto* system = Desktop::GetWindowSystem();
    if (!system) return displays;

    for (const auto& monitor : system->GetMonitors()) {
        auto& display = Core::Global<KnownDisplays>().byName[monitor.name];
        if (display)
            display->monitor = monitor;
        else
            display = std::make_shared<Display>(monitor);
        displays.push_back(display);
    }
    return displays;
}

std::shared_ptr<Display> GetDisplayAt(int x, int y) {
    for (auto& display : GetDisplays())
        if (ToRect(display->GetPosition(), display->GetSize()).Contains(x, y)) return display;
    return nullptr;
}

} // namespace BrelkEngine
