#include "Editor/Project.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Editor/Converter.h"
#include "Editor/JsonDocument.h"

namespace BrelkEngine::Editor {
namespace {

constexpr const char* FAILURES = "failedConversions";

/// No value when there is no file; null when it is damaged.
std::optional<Json> ReadProjectFile(const WString& file) {
    if (FileType(file, false) == FILE_NONE) return std::nullopt;
    Json contents = LoadJson(file);
    return contents.is_object() ? std::move(contents) : Json();
}

bool IsRecordOf(const Json& record, const WString& relativePath) {
    return JsonToWString(Member(record, "path")) == relativePath;
}

} // namespace

Project::~Project() {
    Core::ReportExceptions([this] { Project::Save(); });
}

bool Project::Load() {
    const auto contents = ReadProjectFile(GetFilePath());
    const bool usable = contents && contents->is_object();
    document = unchanged = usable ? *contents : Json::object();
    if (contents && !usable) Print("Error: Failed to read project file \"" + GetFilePath() + "\"");
    if (!usable) return false;

    converters.clear();
    if (const Json& entries = Member(document, "converters"); entries.is_array())
        for (const Json& entry : entries)
            if (auto converter = CreateConverter(entry)) converters.push_back(std::move(converter));
    return true;
}

bool Project::Save() {
    Json contents = ReadProjectFile(GetFilePath()).value_or(unchanged);
    if (!contents.is_object()) {
        Print("Error: Project file \"" + GetFilePath() + "\" is damaged and was not overwritten");
        return false;
    }
    for (const Json* version : {&unchanged, &document})
        for (const auto& member : version->items())
            if (const Json& value = Member(document, member.key()); value != Member(unchanged, member.key()))
                contents[member.key()] = value;
    RemoveEmptyMembers(contents);

    if (!SaveJson(contents, GetFilePath(), SAVE_IN_FOLDER)) {
        Print("Warning: Failed to save project file \"" + GetFilePath() + "\"");
        return false;
    }
    unchanged = document;
    return true;
}

bool Project::HasFailedConversion(const WString& source) const {
    const Json& records = Member(document, FAILURES);
    const WString path = RelativePath(source);
    return records.is_array() && std::any_of(records.begin(), records.end(), [&](const Json& record) {
               return IsRecordOf(record, path) && Member(record, "time") == FileTime(source);
           });
}

void Project::RecordFailedConversion(const WString& source) {
    Json& records = document[FAILURES];
    if (!records.is_array()) records = Json::array();
    const WString path = RelativePath(source);
    auto record = std::find_if(records.begin(), records.end(), [&](const Json& r) { return IsRecordOf(r, path); });
    if (record == records.end()) record = records.insert(record, Json::object({{"path", WStringToJson(path)}}));
    (*record)["time"] = FileTime(source);
}

} // namespace BrelkEngine::Editor
