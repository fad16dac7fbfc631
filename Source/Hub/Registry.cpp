#include "Hub/Registry.h"

#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace BrelkEngine::Hub {

namespace {

constexpr size_t MAX_STRING_BYTES = 4096;
constexpr const char* ROOTS[] = {"HKEY_CLASSES_ROOT", "HKEY_CURRENT_CONFIG", "HKEY_CURRENT_USER", "HKEY_LOCAL_MACHINE",
                                 "HKEY_USERS"};

std::optional<WString> FindValue(const WString& path) {
    const auto parts = path.Split("\\");
    const auto isRoot = [&](const char* root) { return parts.front() == root; };
    if (parts.size() < 2 || std::ranges::none_of(ROOTS, isRoot)) return {};

    const WString wanted = path.Lower();
    WString key;
    for (const WString& rawLine : LoadWString(GetRegistryPath()).Split("\n")) {
        const WString line = rawLine.Trim();
        const int equals = line.Find("=");
        if (line.StartsWith("[") && line.EndsWith("]"))
            key = line.Mid(1, line.GetSize() - 2);
        else if (equals > 0 && (key + "\\" + line.Left(equals).Trim()).Lower() == wanted)
            return line.Mid(equals + 1).Trim();
    }
    return {};
}

template <class Integer>
bool ReadInteger(const WString& path, Integer& value) {
    const String text = FindValue(path).value_or(WString());
    Integer number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return false;
    value = number;
    return true;
}

} // namespace

WString GetRegistryPath() {
    return GetClientFolder() + "/registry.ini";
}

bool ReadRegistryString(const WString& path, WString& value) {
    const auto text = FindValue(path);
    if (!text || text->size() * sizeof(char16_t) >= MAX_STRING_BYTES) return false;
    value = *text;
    return true;
}

bool ReadRegistryInt(const WString& path, int& value) {
    return ReadInteger(path, value);
}

bool ReadRegistryInt64(const WString& path, int64_t& value) {
    return ReadInteger(path, value);
}

} // namespace BrelkEngine::Hub
