#include "Hub/Utilities.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

const char* ParseDateTime(const char* text, const char* format, std::tm* time) {
    return strptime(text, format, time);
}

bool IsFileNameChar(char16_t character) {
    return std::u16string_view(u"\"\\/:<>?|").find(character) == std::u16string_view::npos;
}

WString GetBackupName(const WString& folder, const WString& file) {
    const WString stem = "backup/" + file + ".bak";
    int number = 1;
    while (FileType(JoinPath(folder, stem + WString(number)), false) != FILE_NONE) ++number;
    return stem + WString(number);
}

uint64_t NewestFileTime(const WString& folder, bool recursive) {
    uint64_t newest = 0;
    for (const WString& name : LoadDir(folder, false)) {
        const WString path = JoinPath(folder, name);
        const int kind = FileType(path, false);
        if (kind == FILE_FILE) newest = std::max<uint64_t>(newest, std::max<int64_t>(FileTime(path, false), 0));
        if (kind == FILE_FOLDER && recursive) newest = std::max(newest, NewestFileTime(path, true));
    }
    return newest;
}

bool JsonArrayContains(const Json& array, const WString& text) {
    return array.is_array() &&
           std::ranges::any_of(array, [&](const Json& element) { return JsonToWString(element) == text; });
}

WString StripFolderPrefix(const WString& path, const WString& folder) {
    const WString prefix = folder + "/";
    return path.starts_with(prefix) ? WString(path.substr(prefix.size())) : path;
}

} // namespace BrelkEngine::Hub
