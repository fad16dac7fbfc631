#include "Platform/Desktop/DesktopShell.h"

#include "Platform/Desktop/Handle.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/ChildProcess.h"

#include <cstdio>
#include <fstream>
#include <gio/gio.h>
#include <unistd.h>

namespace BrelkEngine::Desktop {
namespace {

constexpr std::chrono::seconds BUS_TIMEOUT(2);
constexpr int FILE_MANAGER_TIMEOUT_MILLISECONDS = 5000;

using Text = Handle<char, g_free>;

std::string ToUri(const std::string& location) {
    if (!location.starts_with('/')) return location;
    const Text uri(g_filename_to_uri(location.c_str(), nullptr, nullptr));
    return uri ? uri.get() : "";
}

/// One argument of an Exec key, which has quoting rules of its own.
std::string QuoteForExec(const std::string& argument) {
    std::string quoted = "\"";
    for (const char character : argument) {
        if (std::string_view("\"`$\\").find(character) != std::string_view::npos) quoted += '\\';
        if (character == '%') quoted += '%';
        quoted += character;
    }
    return quoted + '"';
}

} // namespace

bool IsProgram(const std::string& path) {
    if (!g_file_test(path.c_str(), G_FILE_TEST_IS_REGULAR) || access(path.c_str(), X_OK) != 0) return false;
    std::string start(4, '\0');
    std::ifstream(path, std::ios::binary).read(start.data(), std::ssize(start));
    return start == "\177ELF" || start.starts_with("#!");
}

bool StartProgram(const std::string& path, const std::vector<std::string>& arguments) {
    std::vector<char*> vector{const_cast<char*>(path.c_str())};
    for (const auto& argument : arguments) vector.push_back(const_cast<char*>(argument.c_str()));
    vector.push_back(nullptr);
    const auto leaveTerminal = [](gpointer) { setsid(); };
    return g_spawn_async(nullptr, vector.data(), nullptr, G_SPAWN_DEFAULT, leaveTerminal, nullptr, nullptr, nullptr);
}

bool OpenWithDefaultApplication(const std::string& location) {
    // The library tells the session about the launch, and would wait for a frozen bus for ever.
    const Patience patience(BUS_TIMEOUT);
    const auto bus = ConnectToSessionBus(patience);
    if (!bus && g_cancellable_is_cancelled(patience)) return false;
    return g_app_info_launch_default_for_uri(ToUri(location).c_str(), nullptr, nullptr);
}

bool SelectInFileManager(const std::string& path) {
    const auto bus = ConnectToSessionBus(Patience(BUS_TIMEOUT));
    if (!bus) return false;
    const std::string uri = ToUri(path);
    const char* uris[] = {uri.c_str(), nullptr};
    const Handle<GVariant, g_variant_unref> reply(g_dbus_connection_call_sync(
        bus.get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1",
        "ShowItems", g_variant_new("(^ass)", uris, ""), nullptr, G_DBUS_CALL_FLAGS_NONE,
        FILE_MANAGER_TIMEOUT_MILLISECONDS, nullptr, nullptr));
    return reply != nullptr;
}

std::string FormatDesktopEntry(const std::string& name, const std::string& program, const std::string& workingFolder,
                               const std::string& description) {
    const Handle<GKeyFile, g_key_file_unref> file(g_key_file_new());
    const std::pair<const char*, std::string> entries[] = {
        {"Type", "Application"},
        {"Name", name},
        {"Comment", description},
        {"Exec", QuoteForExec(program)},
        {"Path", workingFolder},
        {"Terminal", "false"},
        {"StartupWMClass", Text(g_path_get_basename(program.c_str())).get()},
    };
    const std::string icon = workingFolder + "/" + PROGRAM_ICON;
    if (g_file_test(icon.c_str(), G_FILE_TEST_EXISTS))
        g_key_file_set_string(file.get(), G_KEY_FILE_DESKTOP_GROUP, "Icon", icon.c_str());
    for (const auto& [key, value] : entries)
        g_key_file_set_string(file.get(), G_KEY_FILE_DESKTOP_GROUP, key, value.c_str());
    return Text(g_key_file_to_data(file.get(), nullptr, nullptr)).get();
}

int RunShell(const std::string& commandLine, std::string* output) {
    std::fflush(stdout);
    return Platform::ChildProcess::Run("/bin/sh", {"-c", commandLine}, output).value_or(-1);
}

} // namespace BrelkEngine::Desktop
