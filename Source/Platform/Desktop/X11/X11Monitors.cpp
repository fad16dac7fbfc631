#include "Platform/Desktop/X11/X11System.h"

#include <X11/extensions/Xrandr.h>
#include <span>

namespace BrelkEngine::Desktop {
namespace {

/// GTK holds Xft.dpi in 1024ths.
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

    /// The preferred modes come first.
    std::vector<std::pair<RRMode, Size>> GetModes() const {
        std::vector<std::pair<RRMode, Size>> modes;
        if (!controller) return modes;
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
        const ErrorTrap trap;
        return controller &&
               XRRSetCrtcConfig(server, resources.get(), info->crtc, CurrentTime, controller->x, controller->y, mode,
                                controller->rotation, controller->outputs, controller->noutput) == RRSetConfigSuccess;
    }

private:
    ::Display* server;
    Handle<XRRScreenResources, XRRFreeScreenResources> resources;
    Handle<XRROutputInfo, XRRFreeOutputInfo> info;
    Handle<XRRCrtcInfo, XRRFreeCrtcInfo> controller;
};

Rect ToRect(const GdkRectangle& r) {
    return {r.x, r.y, r.width, r.height};
}

} // namespace

std::vector<Monitor> X11System::GetMonitors() {
    int dpi = 0;
    g_object_get(gtk_settings_get_default(), "gtk-xft-dpi", &dpi, nullptr);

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
                        dpi > 0 ? float(dpi) / DPI_SETTING_AT_SCALE_1 : 1,
                        {ToRect(area).Extent()}};
        for (const auto& [id, size] : Output(server, monitor.name).GetModes())
            if (std::ranges::find(monitor.modes, size) == monitor.modes.end()) monitor.modes.push_back(size);
        std::ranges::sort(monitor.modes, {}, [](Size size) { return std::pair(size.width, size.height); });
        monitors.insert(gdk_monitor_is_primary(source) ? monitors.begin() : monitors.end(), std::move(monitor));
    }
    return monitors;
}

bool X11System::SetMonitorMode(const std::string& monitor, std::optional<Size> mode) {
    Output output(server, monitor);
    if (!mode) {
        const auto saved = desktopModes.extract(monitor);
        return saved.empty() || output.SetMode(saved.mapped());
    }

    const auto modes = output.GetModes();
    if (std::ranges::count(modes, std::pair(output.GetMode(), *mode))) return true;
    for (const auto& [id, size] : modes) {
        if (size != *mode) continue;
        desktopModes.try_emplace(monitor, output.GetMode());
        return output.SetMode(id);
    }

    // A scaled or virtual monitor has a size that none of its modes has.
    return std::ranges::any_of(GetMonitors(),
                               [&](const Monitor& m) { return m.name == monitor && m.area.Extent() == *mode; });
}

} // namespace BrelkEngine::Desktop
