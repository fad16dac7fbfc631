#include "Hub/Mods/ModFiles.h"

#include "Classes/Files/Path.h"
#include "Hub/Archives.h"

namespace BrelkEngine::Hub {

ModFiles::ModFiles(int id) {
    const WString root = GetPath(PATH_PROGRAMDATA) + "/Quillet", name(id);
    archive = root + "/Downloads/" + name + ".zip";
    workFolder = root + "/Mods/" + name;
    record = workFolder + ".json";
    thumbnail = workFolder + ".jpg";
    info = root + "/FileInfo/" + name + ".json";
}

bool IsAllowedModName(const WString& name) {
    const auto inside = PathInFolder(name);
    return inside && inside->empty() == name.empty() &&
           std::ranges::none_of(name, [](char16_t unit) { return unit <= ' ' || unit == '"'; });
}

WString GetModFolder(const Json& mod) {
    WString folder = JsonToWString(Member(mod, "subFolder"));
    if (folder.empty()) folder = JsonToWString(Member(mod, "modFolder"));
    return IsAllowedModName(folder) ? folder : WString();
}

} // namespace BrelkEngine::Hub
