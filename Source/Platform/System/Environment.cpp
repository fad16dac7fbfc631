#include "Platform/System/Environment.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <pwd.h>
#include <sstream>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

std::string BaseFolder(const char* variable, const char* belowHome) {
    const char* value = std::getenv(variable);
    if (value && value[0] == '/') return value;
    const std::string home = GetHomeFolder();
    return home.empty() ? home : home + belowHome;
}

/// Reads a line such as XDG_DESKTOP_DIR="$HOME/Desktop".
std::string UserFolder(const std::string& key, const char* usualName) {
    constexpr std::string_view HOME = "$HOME";
    const std::string home = GetHomeFolder();
    std::ifstream settings(BaseFolder("XDG_CONFIG_HOME", "/.config") + "/user-dirs.dirs");
    for (std::string line; std::getline(settings, line);) {
        if (!line.starts_with(key + "=")) continue;
        std::string folder;
        std::istringstream(line.substr(key.size() + 1)) >> std::quoted(folder);
        if (folder.starts_with(HOME)) return home + folder.substr(HOME.size());
        if (folder.starts_with('/')) return folder;
    }
    return home.empty() ? home : home + usualName;
}

} // namespace

std::string GetExecutablePath() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::string GetHomeFolder() {
    if (const char* home = std::getenv("HOME"); home && *home) return home;
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_dir : "";
}

std::string GetDataFolder() {
    return BaseFolder("XDG_DATA_HOME", "/.local/share");
}

std::string GetDesktopFolder() {
    return UserFolder("XDG_DESKTOP_DIR", "/Desktop");
}

std::string GetDocumentsFolder() {
    return UserFolder("XDG_DOCUMENTS_DIR", "/Documents");
}

uint64_t GetResidentMemory() {
    uint64_t totalPages = 0, residentPages = 0;
    std::ifstream("/proc/self/statm") >> totalPages >> residentPages;
    return residentPages * sysconf(_SC_PAGESIZE);
}

} // namespace BrelkEngine::Platform
