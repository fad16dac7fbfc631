#include "Platform/Desktop/DesktopShell.h"

#include "Platform/Desktop/Handle.h"

#include <cerrno>
#include <cstdio>
#include <fstream>
#include <gio/gio.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace BrelkEngine::Desktop {
namespace {

constexpr int FILE_MANAGER_TIMEOUT_MILLISECONDS = 5000;
constexpr int SIGNAL_EXIT_BASE = 128;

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

int ToExitCode(int status) {
    if (status == -1) return -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : SIGNAL_EXIT_BASE + WTERMSIG(status);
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
    return g_app_info_launch_default_for_uri(ToUri(location).c_str(), nullptr, nullptr);
}

bool SelectInFileManager(const std::string& path) {
    const Handle<GDBusConnection, g_object_unref> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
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
    if (!output) return ToExitCode(std::system(commandLine.c_str()));

    // A file, because a pipe stays open for as long as a job that the command leaves behind.
    const Handle<FILE, std::fclose> capture(std::tmpfile());
    const char* arguments[] = {"/bin/sh", "-c", commandLine.c_str(), nullptr};
    const auto flags = GSpawnFlags(G_SPAWN_DO_NOT_REAP_CHILD | G_SPAWN_CHILD_INHERITS_STDIN);
    GPid shell;
    if (!capture || !g_spawn_async_with_fds(nullptr, const_cast<char**>(arguments), nullptr, flags, nullptr, nullptr,
                                            &shell, -1, fileno(capture.get()), -1, nullptr))
        return -1;
    int status = 0;
    while (waitpid(shell, &status, 0) < 0 && errno == EINTR) continue;

    // Such a job shares the file's position, and may go on writing.
    struct stat file {};
    fstat(fileno(capture.get()), &file);
    output->resize(size_t(file.st_size));
    output->resize(size_t(std::max<ssize_t>(pread(fileno(capture.get()), output->data(), output->size(), 0), 0)));
    return ToExitCode(status);
}

} // namespace BrelkEngine::Desktop
