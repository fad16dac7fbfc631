#pragma once

#include "Classes/Core/Object.h"

namespace BrelkEngine {

class Package;
class Stream;

namespace Editor {

/// A path together with the package that it lies in.
class FilePath : public Object {
public:
    FilePath(WString path = {}, std::shared_ptr<Package> package = nullptr)
        : path(std::move(path)), package(std::move(package)) {}

    bool operator==(const FilePath& other) const { return path == other.path && package == other.package; }

    /// Null, without a message, when the file cannot be read. Any thread.
    std::shared_ptr<Stream> Open() const;

    /// Relative to the top of the package when there is one.
    WString path;

    /// Null for a file on disk.
    std::shared_ptr<Package> package;
};

} // namespace Editor
} // namespace BrelkEngine
