#include "Hub/Projects/Project.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Hub/ClientSettings.h"
#include "Hub/Utilities.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <set>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* COMMON_TEMPLATE = "Common";

using Variables = std::vector<std::pair<String, String>>;

bool IsTemplateName(const WString& name) {
    return !name.empty() && !name.Contains("/") && !name.Contains("\\") && !name.Contains("..");
}

/// Works on bytes, so the file keeps its encoding, and its mode.
bool CopyText(const WString& source, const WString& destination, const Variables& variables) {
    if (!ReadFile(source)) return false;
    String text = LoadString(source);
    for (const auto& [name, value] : variables) text = text.Replace(name, value);
    if (!SaveFile(destination, text, SAVE_IN_FOLDER)) return false;

    constexpr int EXECUTE_BITS = 0111, PERMISSION_BITS = 0777;
    const int execute = GetFileMode(source) & EXECUTE_BITS;
    return !execute || SetFileMode(destination, (GetFileMode(destination) | execute) & PERMISSION_BITS);
}

bool CopyTemplateFile(const WString& source, const WString& target, const Project& project) {
    const WString extension = ExtractExt(source).Lower();
    if (IsTextExtension(extension) || StripDir(source).Lower() == "makefile") {
        const WString enginePath = extension == "pbxproj" ? CurrentDir().Replace(" ", R"(\\ )") : CurrentDir();
        if (!CopyText(source, target, {{"$PROJECTNAME", project.title}, {"$BRELKENGINEPATH", enginePath}})) {
            Print("Error: Failed to write file \"" + StripDir(target) + "\".");
            return false;
        }
    } else if (!CopyFile(source, target, SAVE_IN_FOLDER)) {
        Print("Error: Failed to copy \"" + source + "\" to \"" + StripDir(target) + "\".");
        return false;
    }
    SetFileTime(target, FileTime(source, false));
    return true;
}

/// `written` holds the project's files that came from a template, and need no backup.
bool CopyTemplateFiles(const WString& source, const WString& destination, const Project& project,
                       std::set<WString>& written) {
    if (!CreateExactDir(destination)) {
        Print("Error: Failed to create folder \"" + destination + "\".");
        return false;
    }
    return std::ranges::all_of(LoadDir(source, false), [&](const WString& name) {
        const WString path = JoinPath(source, name), target = JoinPath(destination, ProjectSideName(name, project));
        switch (FileType(path, false)) {
        case FILE_FILE:
            return (!written.insert(target).second || BackUpProjectFile(project, *PathBelow(target, project.path))) &&
                   CopyTemplateFile(path, target, project);
        case FILE_FOLDER: return CopyTemplateFiles(path, target, project, written);
        default: return true;
        }
    });
}

bool SaveProjectFile(const Project& project, const WString& templateName) {
    Json file;
    Json& settings = file["project"];
    settings["name"] = WStringToJson(project.title);
    settings["templates"] = Json::array({WStringToJson(templateName), COMMON_TEMPLATE});
    settings["validationLayers"]["debug"] = Json::array({"VK_LAYER_KHRONOS_validation"});
    settings["validationLayers"]["release"] = Json::array();
    if (SaveJson(file, JoinPath(project.path, PROJECT_FILE), SAVE_IN_FOLDER)) return true;
    Print("Error: Failed to write file \"" + String(PROJECT_FILE) + "\".");
    return false;
}

bool FillProject(const Project& project, const WString& templateName) {
    std::set<WString> written;
    const auto copy = [&](const WString& name) {
        return CopyTemplateFiles(GetTemplateFolder(name), project.path, project, written);
    };
    return copy(COMMON_TEMPLATE) && copy(templateName) && SaveProjectFile(project, templateName);
}

} // namespace

bool IsProjectTitle(const WString& title) {
    return !title.empty() && title != "." && title != ".." && !title.Contains("/") && !title.Contains("\\");
}

WString MakeBuildable(const WString& folder) {
    // CMake's makefiles quote a path either for "#" or for the likes of "&" and "'", and any folder above may hold
    // those.
    std::u16string unbuildable = u"\"#$:;?|\\\t\n";

    // In a path with unpaired brackets CMake crashes.
    if (std::ranges::count(folder, u'[') != std::ranges::count(folder, u']')) unbuildable += u"[]";

    WString name = folder;
    std::ranges::replace_if(
        name, [&](char16_t character) { return unbuildable.find(character) != unbuildable.npos; }, u'_');
    return name;
}

WString GetTemplateFolder(const WString& templateName) {
    return CurrentDir() + "/Templates/" + templateName;
}

WString ProjectSideName(const WString& name, const Project& project) {
    return name.Replace("$PROJECTNAME", project.title).Replace("plist.txt", "plist");
}

bool IsTextExtension(const WString& extension) {
    return std::ranges::count(GetListSetting("textFileExtensions"), extension) > 0;
}

std::optional<std::vector<WString>> ReadProjectTemplates(const WString& folder) {
    const Json file = LoadJson(JoinPath(folder, PROJECT_FILE));
    const Json& list = Member(Member(file, "project"), "templates");
    if (!list.is_array()) return {};

    std::vector<WString> names;
    for (const Json& entry : list)
        if (WString name = JsonToWString(entry); IsTemplateName(name)) names.push_back(std::move(name));
    return names;
}

bool CreateProject(const Project& project, const WString& templateName) {
    if (!IsProjectTitle(project.title)) {
        Print("Error: \"" + project.title + "\" cannot be the name of a project.");
        return false;
    }
    for (const WString& folder : {GetTemplateFolder(COMMON_TEMPLATE), GetTemplateFolder(templateName)}) {
        if (FileType(folder, false) == FILE_FOLDER) continue;
        Print("Error: The template \"" + folder + "\" is missing.");
        return false;
    }

    if (FileType(project.path, false) != FILE_NONE) return FillProject(project, templateName);

    // A launcher that is killed leaves no half of a project under that name, which would then be refused.
    const Project unnamed{project.title, GetPathAside(JoinPath(ExtractDir(project.path), "project"))};
    DeleteDir(unnamed.path, true);
    if (FillProject(unnamed, templateName) && RenameFile(unnamed.path, project.path)) return true;
    DeleteDir(unnamed.path, true);
    return false;
}

bool BackUpProjectFile(const Project& project, const WString& name) {
    const WString original = JoinPath(project.path, name);
    if (FileType(original, false) != FILE_FILE) return true;
    const WString backup = JoinPath(project.path, GetBackupName(project.path, name));
    if (!CreateDir(ExtractDir(backup), true)) {
        Print("Error: Failed to create folder \"" + ExtractDir(backup) + "\"");
        return false;
    }
    if (CopyFile(original, backup, SAVE_IN_FOLDER)) return true;
    Notify("Error: Failed to copy backup file \"" + original + "\" to \"" + backup + "\"", "");
    return false;
}

bool ReplaceProjectVariables(const WString& source, const WString& destination, const Project& project) {
    if (!IsTextExtension(ExtractExt(source))) return CopyFile(source, destination, SAVE_IN_FOLDER);
    return CopyText(
        source, destination,
        {{"$BRELKENGINEPATH", CurrentDir()}, {"$PROJECTPATH", project.path}, {"$PROJECTNAME", project.title}});
}

} // namespace BrelkEngine::Hub
