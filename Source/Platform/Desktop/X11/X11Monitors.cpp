#include "Platform/Desktop/X11/X11System.h"
#include "Platform/System/FatalSignals.h"

#include <X11/extensions/Xrandr.h>
#include <cmath>
#include <span>

namespace BrelkEngine::Desktop {
namespace {

/// Settings hold dots per inch in 1024ths.
constexpr float DPI_SETTING_AT_SCALE_1 = 96 * 1024;

/// A monitor's connector as XRandR sees it.
class Output {
public:
    Output(::Display* server, const std::string& name) : server(server) {
        int firstEvent = 0, firstError = 0;
        if (!XRRQueryExtension(server, &firstEvent, &firstError)) return;
        resources.reset(XRRGetScreenResourcesCurrent(server, DefaultRootWindow(server)));
        for (int i = 0; resources && i < resources->noutput && !controller; ++i) {
            info.reset(XRRGetOutputInfo(server, resources.get(), resources->outputs[i]));
            if (info && info->crtc && name == info->name)
                controller.reset(XRRGetCrtcInfo(server, resources.get(), info->crtc));
        }
    }

    /// The preferred modes come first. None under XWayland, which only pretends to switch them.
    std::vector<std::pair<RRMode, Size>> GetModes() const {
        std::vector<std::pair<RRMode, Size>> modes;
        if (!controller || IsXWayland()) return modes;
        const bool turned = controller->rotation & (RR_Rotate_90 | RR_Rotate_270);
        for (const RRMode id : std::span(info->modes, info->nmode)) {
            for (const XRRModeInfo& mode : std::span(resources->modes, resources->nmode)) {
                const int width = int(mode.width), height = int(mode.height);
                if (mode.id == id) modes.emplace_back(id, turned ? Size{height, width} : Size{width, height});
            }
        }
        return modes;
    }

    RRMode GetMode() const { return controller ? controller->mode : None; }

    bool SetMode(RRMode mode) {
        return controller &&
               XRRSetCrtcConfig(server, resources.get(), info->crtc, CurrentTime, controller->x, controller->y, mode,
                                controller->rotation, controller->outputs, controller->noutput) == RRSetConfigSuccess;
    }

private:
    bool IsXWayland() const {
        int ignored = 0;
        return std::string_view(info->name).starts_with("XWAYLAND") ||
               XQueryExtension(server, "XWAYLAND", &ignored, &ignored, &ignored);
    }

    ::Display* server;
    Handle<XRRScreenResources, XRRFreeScreenResources> resources;
    Handle<XRROutputInfo, XRRFreeOutputInfo> info;
    Handle<XRRCrtcInfo, XRRFreeCrtcInfo> controller;
};

Rect ToRect(const GdkRectangle& r) {
    return {r.x, r.y, r.width, r.height};
}

} // namespace

/// What GTK's own programs go by. Desktops enlarge the windows, the fonts or both, and the user can overrule them.
float X11System::GetDesktopScale() const {
    const auto readSetting = [this](const char* name) {
        GValue value = G_VALUE_INIT;
        g_value_init(&value, G_TYPE_INT);
        const bool known = gdk_screen_get_setting(gdk_display_get_default_screen(display), name, &value);
        return known ? g_value_get_int(&value) : 0;
    };
    const auto readOverride = [](const char* name) {
        const char* text = g_getenv(name);
        return text ? std::max(float(g_ascii_strtod(text, nullptr)), 0.0f) : 0;
    };
    const auto firstOf = [](float preferred, float otherwise) { return preferred > 0 ? preferred : otherwise; };

    const float windows = firstOf(std::floor(readOverride("GDK_SCALE")), readSetting("gdk-window-scaling-factor"));
    const float fonts = firstOf(readSetting("gdk-unscaled-dpi"), readSetting("gtk-xft-dpi"));
    return firstOf(windows, 1) * firstOf(fonts / DPI_SETTING_AT_SCALE_1, 1) * firstOf(readOverride("GDK_DPI_SCALE"), 1);
}

std::vector<Monitor> X11System::GetMonitors() {
    std::vector<Monitor> monitors;
    for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
        GdkMonitor* source = gdk_display_get_monitor(display, i);
        GdkRectangle area, workArea;
        gdk_monitor_get_geometry(source, &area);
        gdk_monitor_get_workarea(source, &workArea);
        const char* connector = gdk_monitor_get_model(source);

        Monitor monitor{connector ? connector : std::to_string(i),
                        ToRect(area),
                        ToRect(workArea),
                        GetDesktopScale(),
                        {ToRect(area).Extent()}};
        for (const auto& [id, size] : Output(server, monitor.name).GetModes())
            if (std::ranges::find(monitor.modes, size) == monitor.modes.end()) monitor.modes.push_back(size);
        std::ranges::sort(monitor.modes, {}, [](Size size) { return std::pair(size.width, size.height); });
        monitors.insert(gdk_monitor_is_primary(source) ? monitors.begin() : monitors.end(), std::move(monitor));
    }
    return monitors;
}

/// Remembers the mode to go back to, even when a signal ends the program.
void X11System::KeepDesktopMode(const std::string& monitor, XID mode) {
    const std::scoped_lock lock(desktopModesMutex);
    desktopModes.try_emplace(monitor, mode);
    if (std::exchange(guardsDesktopModes, true)) return;
    Platform::RunBeforeFatalSignals([this, address = std::string(DisplayString(server))] {
        // The signal may have stopped a thread that was using the program's own connection.
        ::Display* connection = XOpenDisplay(address.c_str());
        if (!connection) return;
        const std::scoped_lock modesLock(desktopModesMutex);
        for (const auto& [name, id] : desktopModes) Output(connection, name).SetMode(id);
        XCloseDisplay(connection);
    });
}

bool X11System::SetMonitorMode(const std::string& monitor, std::optional<Size> mode) {
    Output output(server, monitor);
    const ErrorTrap trap;
    if (!mode) {
        const std::scoped_lock lock(desktopModesMutex);
        const auto saved = desktopModes.extract(monitor);
        return saved.empty() || output.SetMode(saved.mapped());
    }

    const auto modes = output.GetModes();
    if (std::ranges::count(modes, std::pair(output.GetMode(), *mode))) return true;
    for (const auto& [id, size] : modes) {
        if (size != *mode) continue;
        KeepDesktopMode(monitor, output.GetMode());
        return output.SetMode(id);
    }

    // A scaled or virtual monitor has a size that none of its modes has.
    return std::ranges::any_of(GetMonitors(),
                               [&](const Monitor& m) { return m.name == monitor && m.area.Extent() == *mode; });
}

} // namespace BrelkEngine::Desktop
