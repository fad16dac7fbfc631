#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"

#include <set>

namespace BrelkEngine::Editor {

class Project;

/// An outside program that turns a project's source files into files that the engine reads, beside them.
class Converter : public Object {
public:
    /// True when it takes this kind of file and its result is missing or older than the file, unless another program is
    /// still writing that.
    bool IsDue(const WString& source) const;
    WString GetDestination(const WString& source) const;

    /// May hold $FILEPATH, $APPDIR and $CURRENTDIR.
    WString programPath;

    /// May hold $FILEPATH, $FILEDIR and $FILENAME. No shell sees it.
    WString commandLine;

    /// Without dots. Only those in lower case ever match.
    std::set<WString> extensions;
    WString saveExtension;
};

/// From an entry of the project file's "converters"; null when the entry lacks something.
std::shared_ptr<Converter> CreateConverter(const Json& entry);

/// Waits for the converter and prints its output. True when the converted file exists afterwards; a run without a
/// result is recorded in the project.
bool RunConverter(const Converter& converter, const WString& source, Project& project);

} // namespace BrelkEngine::Editor
