#include "Editor/Program.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/Icon.h"
#include "Editor/FileTypes.h"
#include "Editor/Project.h"
#include "Editor/Thumbnails/ThumbnailManager.h"

namespace BrelkEngine::Editor {
namespace {

WString GetCacheRoot() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine";
}

void EmptyFolder(const WString& folder) {
    for (const WString& name : LoadDir(folder, false))
        if (const WString path = folder + "/" + name; !DeleteFile(path)) DeleteDir(path, true);
}

} // namespace

WString ExpandPathVariables(const WString& path) {
    return path.Replace("$DOCUMENTS", GetPath(PATH_DOCUMENTS))
        .Replace("$DESKTOP", GetPath(PATH_DESKTOP))
        .Replace("$APP_DATA", GetPath(PATH_PROGRAMDATA))
        .Replace("$APP_DIR", AppDir())
        .Replace("$CURRENT_DIR", CurrentDir())
        .Replace("$APP_TITLE", program ? JsonToWString(Member(program->config, "appTitle")) : WString())
        .Replace("$PROJECT_DIR", program && program->project ? program->project->path : WString());
}

bool Program::LoadIcons() {
    WString folder = ExpandPathVariables(JsonToWString(Member(config, "iconsPath")));
    if (folder.empty()) folder = AppDir() + "/Icons";
    if (FileType(folder) != FILE_FOLDER) return false;

    icons.clear();
    for (const WString& name : LoadDir(folder))
        if (ExtractExt(name) == "svg") icons[StripExt(name)] = LoadIcon(folder + "/" + name, LOAD_QUIET);
    return true;
}

std::shared_ptr<Icon> Program::GetIcon(const WString& name) const {
    const auto found = icons.find(name);
    return found == icons.end() ? nullptr : found->second;
}

bool Program::LoadPlugins() {
    const std::pair<std::set<WString>&, const char*> lists[] = {
        {textureExtensions, "loadTextureExtensions"},
        {materialExtensions, "loadMaterialExtensions"},
        {packageExtensions, "loadPackageExtensions"},
        {modelExtensions, "loadModelExtensions"},
    };
    const WString folder = AppDir() + "/Plugins";
    for (const WString& name : LoadDir(folder)) {
        const auto plugin = ExtractExt(name).Lower() == "so" ? LoadPlugin(folder + "/" + name, LOAD_QUIET) : nullptr;
        if (!plugin) continue;
        Print("Plugin \"" + name + "\" loaded");
        plugins.push_back(plugin);

        materialExtensions.insert("json");
        packageExtensions.insert({"zip", "pk3"});
        for (const auto& [extensions, list] : lists)
            for (const FileFormat& format : GetPluginFormats(*plugin, list)) AddExtensions(extensions, format);
    }
    return true;
}

std::shared_ptr<Object> Program::RequestThumbnail(const WString& path, int size, std::shared_ptr<Package> package,
                                                  std::shared_ptr<Object> receiver) {
    return thumbnailManager->Request(path, std::move(package), size, std::move(receiver));
}

void Program::ClearThumbnailCache() {
    Print("Clearing thumbnail cache");
    EmptyFolder(GetThumbnailCacheFolder());
}

void Program::ClearWebCache() {
    Print("Clearing web cache");
    EmptyFolder(GetCacheRoot() + "/WebCache");
}

} // namespace BrelkEngine::Editor
