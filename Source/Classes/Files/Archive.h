#pragma once

#include "Classes/Core/String.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace BrelkEngine {

class Buffer;

/// The file format behind a Package, which serialises the calls.
class Archive {
public:
    struct Entry {
        WString path; ///< As stored, and not to be trusted. A folder ends with "/".
        uint64_t size;
    };

    virtual ~Archive() = default;

    /// An entry's position in this list is its number, until the next Write().
    virtual std::vector<Entry> List() = 0;

    /// Null when the entry is damaged or the password wrong.
    virtual std::shared_ptr<Buffer> Read(size_t entry, const String& password) = 0;

    virtual bool Write(const WString& path, const Buffer& contents, bool compress, const String& password) = 0;
};

/// Each gives null when the file is not of its kind.
std::unique_ptr<Archive> OpenZipArchive(const WString& path, int flags);
std::unique_ptr<Archive> OpenPluginArchive(const WString& path);

} // namespace BrelkEngine
