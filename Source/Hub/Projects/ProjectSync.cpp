#include "Hub/Projects/ProjectSync.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Hub/ClientSettings.h"

#include <algorithm>
#include <set>

namespace BrelkEngine::Hub {

namespace {

class OutdatedFileSearch {
public:
    OutdatedFileSearch(const Project& project, const WString& templateFolder, bool firstOnly)
        : project(project), templateFolder(templateFolder), firstOnly(firstOnly) {
        for (const WString& name : GetListSetting("neverCopyFiles")) skipped.insert(name.Lower());
        Walk({});
    }

    std::vector<WString> found;

private:
    void Walk(const WString& folder) {
        for (const WString& name : LoadDir(JoinPath(templateFolder, folder), false)) {
            if (firstOnly && !found.empty()) return;
            if (skipped.contains(name.Lower())) continue;

            const WString relative = JoinPath(folder, name), path = JoinPath(templateFolder, relative);
            const int kind = FileType(path, false);
            if (kind == FILE_FOLDER) Walk(relative);
            if (kind == FILE_FILE && IsNewer(path, JoinPath(project.path, ProjectSideName(relative, project))))
                found.push_back(relative);
        }
    }

    static bool IsNewer(const WString& templateFile, const WString& projectFile) {
        return FileType(projectFile, false) != FILE_FILE ||
               FileTime(templateFile, false) > FileTime(projectFile, false);
    }

    const Project& project;
    const WString& templateFolder;
    const bool firstOnly;
    std::set<WString> skipped;
};

bool CopyFromTemplate(const WString& source, const WString& target, const Project& project) {
    if (!CreateExactDir(ExtractDir(target))) {
        Print("Error: Failed to create directory \"" + ExtractDir(target) + "\"");
        return false;
    }
    return ReplaceProjectVariables(source, target, project) && SetFileTime(target, FileTime(source, false));
}

/// A reference to a shell variable that gives one word at a place where `quote`, or with 0 no quote, is open.
WString VariableReference(const WString& name, char16_t quote) {
    const WString reference = "${" + name + "}";
    if (quote == u'"') return reference;
    return quote == u'\'' ? "'\"" + reference + "\"'" : "\"" + reference + "\"";
}

} // namespace

bool IsProjectOutdated(const Project& project, const WString& templateFolder) {
    return !OutdatedFileSearch(project, templateFolder, true).found.empty();
}

std::vector<WString> FindOutdatedFiles(const Project& project, const WString& templateFolder) {
    return OutdatedFileSearch(project, templateFolder, false).found;
}

bool UpdateProjectFiles(const Project& project, const WString& templateFolder) {
    bool complete = true;
    for (const WString& file : FindOutdatedFiles(project, templateFolder)) {
        const WString name = ProjectSideName(file, project), target = JoinPath(project.path, name);
        if (!BackUpProjectFile(project, name)) return false;
        if (!CopyFromTemplate(JoinPath(templateFolder, file), target, project)) complete = false;
    }
    return complete;
}

WString FormatDiffCommand(const WString& pattern, const WString& templateFile, const WString& projectFile) {
    // The paths travel in variables, because a shell does not parse what a variable expands to.
    const WString names[] = {"TEMPLATEFILE", "PROJECTFILE"};
    WString command =
        names[0] + "=" + QuoteArgument(templateFile) + " " + names[1] + "=" + QuoteArgument(projectFile) + "; ";

    char16_t quote = 0;
    for (size_t at = 0; at < pattern.size(); ++at) {
        const char16_t character = pattern[at];
        const auto name = std::ranges::find_if(names, [&](const WString& candidate) {
            return character == u'$' && pattern.compare(at + 1, candidate.size(), candidate) == 0;
        });
        if (name != std::end(names)) {
            command += VariableReference(*name, quote);
            at += name->size();
            continue;
        }

        command += character;
        if (character == u'\\' && quote != u'\'' && at + 1 < pattern.size())
            command += pattern[++at];
        else if (character == quote)
            quote = 0;
        else if (!quote && (character == u'"' || character == u'\''))
            quote = character;
    }
    return command;
}

} // namespace BrelkEngine::Hub
