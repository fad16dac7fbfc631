#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine::Testing {

/// A new, empty folder that is removed with its contents on destruction.
class TempFolder {
public:
    TempFolder();
    TempFolder(const TempFolder&) = delete;
    ~TempFolder();

    const String& Path() const { return path; }
    String operator/(const String& name) const { return path + "/" + name; }

    /// Writes a file, making its folders, and returns its full path.
    String Write(const String& name, std::string_view bytes) const;

private:
    String path;
};

/// The bytes of a file, read without the engine; empty when there is none.
std::string ReadBytes(const String& path);

/// The folder of the programs and their data.
String BinFolder();
String BuildFolder();
String RepositoryFolder();

} // namespace BrelkEngine::Testing
