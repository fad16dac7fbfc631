#include "Platform/Desktop/SessionBus.h"

#include <filesystem>
#include <gio/gio.h>

namespace BrelkEngine::Desktop {

namespace {

/// Without this test, a session that has no bus would get one started for it.
bool HasSessionBus() {
    std::error_code ignored;
    return g_getenv("DBUS_SESSION_BUS_ADDRESS") ||
           std::filesystem::is_socket(std::filesystem::path(g_get_user_runtime_dir()) / "bus", ignored);
}

} // namespace

Patience::Patience(std::chrono::milliseconds limit, std::function<bool()> isEnough)
    : cancellable(g_cancellable_new(), g_object_unref),
      watch([cancellable = cancellable, isEnough = std::move(isEnough),
             end = std::chrono::steady_clock::now() + limit](std::stop_token done) {
          constexpr std::chrono::milliseconds INTERVAL(20);
          while (!done.stop_requested() && !isEnough() && std::chrono::steady_clock::now() < end)
              std::this_thread::sleep_for(INTERVAL);
          if (!done.stop_requested()) g_cancellable_cancel(cancellable.get());
      }) {}

std::shared_ptr<GDBusConnection> ConnectToSessionBus(const Patience& patience) {
    auto* bus = HasSessionBus() ? g_bus_get_sync(G_BUS_TYPE_SESSION, patience, nullptr) : nullptr;
    if (!bus) return nullptr;
    g_dbus_connection_set_exit_on_close(bus, false);
    return {bus, g_object_unref};
}

} // namespace BrelkEngine::Desktop
