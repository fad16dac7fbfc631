#include "Editor/Converter.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Editor/Project.h"
#include "Platform/System/Disk.h"

#include <filesystem>

namespace BrelkEngine::Editor {
namespace {

using Variables = std::vector<std::pair<String, String>>;

/// One pass, so that a file name which looks like a variable stays as it is.
String Substitute(std::string_view text, const Variables& variables) {
    String result;
    while (!text.empty()) {
        const auto found = std::ranges::find_if(variables, [&](auto& entry) { return text.starts_with(entry.first); });
        result.append(found == variables.end() ? text.substr(0, 1) : std::string_view(found->second));
        text.remove_prefix(found == variables.end() ? 1 : found->first.size());
    }
    return result;
}

WString FindProgram(const Converter& converter, const WString& source) {
    const Variables variables{{"$FILEPATH", source}, {"$APPDIR", AppDir()}, {"$CURRENTDIR", CurrentDir()}};
    return FindExecutable(Substitute(String(converter.programPath), variables));
}

/// Split before the names go in, so that no name can add an argument.
std::vector<String> MakeArguments(const Converter& converter, const WString& source) {
    const Variables variables{{"$FILEPATH", source}, {"$FILEDIR", ExtractDir(source)}, {"$FILENAME", StripAll(source)}};
    std::vector<String> arguments = SplitArguments(converter.commandLine);
    for (String& argument : arguments) argument = Substitute(argument, variables);
    return arguments;
}

bool IsOnDisk(const WString& path) {
    return FileType(path, false) == FILE_FILE;
}

bool ReportMissingProgram(const Converter& converter) {
    Print("Warning: Failed to start converter \"" + converter.programPath + "\"");
    return false;
}

} // namespace

bool Converter::IsDue(const WString& source) const {
    if (!extensions.contains(ExtractExt(source).Lower()) || FileType(source) != FILE_FILE) return false;
    if (Platform::IsBeingWritten(DiskPath(source))) return false; // its last change is yet to come
    const WString destination = GetDestination(source);
    return !IsOnDisk(destination) || ExactFileTime(destination) < ExactFileTime(source);
}

WString Converter::GetDestination(const WString& source) const {
    return StripExt(source) + "." + saveExtension;
}

std::shared_ptr<Converter> CreateConverter(const Json& entry) {
    const auto converter = std::make_shared<Converter>();
    converter->programPath = JsonToWString(Member(Member(entry, "path"), "linux"));
    converter->commandLine = JsonToWString(Member(entry, "commandLine"));
    converter->saveExtension = JsonToWString(Member(entry, "saveExtension"));
    const Json& extensions = Member(entry, "extensions");
    if (converter->programPath.empty() || converter->commandLine.empty() || converter->saveExtension.empty() ||
        !extensions.is_array())
        return nullptr;
    for (const Json& extension : extensions) converter->extensions.insert(JsonToWString(extension));
    return converter;
}

bool RunConverter(const Converter& converter, const WString& sourcePath, Project& project) {
    const WString source = AbsolutePath(sourcePath), destination = converter.GetDestination(source);
    const WString route = ShownPath(source) + " to " + ShownPath(destination);
    Print("Converting " + route);

    const WString programPath = FindProgram(converter, source);
    if (!IsOnDisk(programPath)) return ReportMissingProgram(converter);

    // The old result is only given up for a new one.
    const WString aside = GetPathAside(destination);
    if (destination == source || (IsOnDisk(destination) && !RenameFile(destination, aside))) {
        Print("Error: Failed to overwrite file \"" + destination + "\"");
        return false;
    }

    std::error_code ignored;
    const auto sourceTime = std::filesystem::last_write_time(DiskPath(source), ignored);
    const auto process = CreateProcess(programPath, MakeArguments(converter, source));
    if (!process) {
        RenameFile(aside, destination);
        return ReportMissingProgram(converter);
    }
    process->Wait();
    for (const auto& output : {process->outputStream, process->errorStream})
        while (!output->Eof()) Print(output->ReadLine());
    if (IsOnDisk(destination)) {
        // What the source becomes meanwhile is newer than the result.
        std::filesystem::last_write_time(DiskPath(destination), sourceTime, ignored);
        DeleteFile(aside);
        return true;
    }
    RenameFile(aside, destination);

    Print("Error: Failed to convert " + route);
    project.RecordFailedConversion(source);
    return false;
}

} // namespace BrelkEngine::Editor
