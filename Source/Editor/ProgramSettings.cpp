#include "Editor/Program.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/JsonDocument.h"

namespace BrelkEngine::Editor {
namespace {

WString GetSettingsPath() {
    return GetSettingsFolder() + "/Settings.json";
}

std::vector<WString> ReadPaths(const Json& array) {
    std::vector<WString> paths;
    if (!array.is_array()) return paths;
    for (const Json& element : array)
        if (WString path = JsonToWString(element); !path.empty()) paths.push_back(std::move(path));
    return paths;
}

Json WritePaths(const std::vector<WString>& paths) {
    Json array = Json::array();
    for (const WString& path : paths) array.push_back(WStringToJson(path));
    return array;
}

} // namespace

WString GetSettingsFolder() {
    return GetPath(PATH_DOCUMENTS) + "/Brelk Engine";
}

bool Program::LoadSettings() {
    settings = LoadJson(GetSettingsPath());
    recentFolders = ReadPaths(Member(settings, "recentFolders"));
    recentFiles = ReadPaths(Member(settings, "recentFiles"));
    if (settings.is_object()) return true;
    settings = Json::object();
    return false;
}

bool Program::SaveSettings() {
    CreateDir(GetSettingsFolder(), true);
    Json saved = settings;
    ObjectMember(saved, "mainWindow")["maximized"] = window && window->Maximized();
    if (assetbrowser) {
        const Vec2 offsets = Vec2(assetbrowser->splitter->GetOffsets()) / ui->GetScale();
        ObjectMember(ObjectMember(saved, "assetBrowser"), "splitter")["offset"] = {int(Round(offsets.x)),
                                                                                   int(Round(offsets.y))};
    }
    if (subsplitter && subsplitter->GetOffset() > 0)
        ObjectMember(saved, "bottomPanel")["offset"] = subsplitter->GetOffset();
    saved["recentFolders"] = WritePaths(recentFolders);
    saved["recentFiles"] = WritePaths(recentFiles);
    RemoveEmptyMembers(saved);
    return SaveJson(saved, GetSettingsPath(), SAVE_IN_FOLDER);
}

Json& Program::SettingsGroup(const char* name) {
    return ObjectMember(settings, name);
}

} // namespace BrelkEngine::Editor
