#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"

#include <nlohmann/json.hpp>
#include <vector>

namespace BrelkEngine::Editor {

class Converter;

/// An open folder and its "Brelk.json", which is written back when the project is released.
class Project : public Object {
public:
    static constexpr const char* FILE_NAME = "Brelk.json";
    static constexpr const char* SCENE_FOLDER = "Scenes";

    explicit Project(WString folder) : path(std::move(folder)) {}
    Project(const Project&) = delete;
    ~Project() override;

    /// False, leaving the document empty, when the file is missing or damaged; the latter prints an error.
    virtual bool Load();

    /// Writes the members that were changed here into the file as it is now, so that edits by others are kept. Never
    /// replaces a damaged file. A failure is printed.
    virtual bool Save();

    /// Whether converting this file failed, and it has not changed since.
    bool HasFailedConversion(const WString& source) const;
    void RecordFailedConversion(const WString& source);

    /// The folder, absolute.
    const WString path;

    /// Always an object. The asset browser keeps its folder in "currentPath".
    Json document = Json::object();
    std::vector<std::shared_ptr<Converter>> converters;

private:
    WString GetFilePath() const { return path + "/" + FILE_NAME; }

    /// The document as of the last load or save.
    Json unchanged = Json::object();
};

} // namespace BrelkEngine::Editor
