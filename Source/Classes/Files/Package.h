#pragma once

#include "Classes/Files/Asset.h"

#include <map>
#include <mutex>
#include <vector>

namespace BrelkEngine {

class Archive;
class Buffer;

/// A zip archive, or one that a plug-in reads. While it lives, its entries appear in the folder that holds its file.
/// Paths inside it use "/" without a leading one, and match in any letter case. Any thread may use it.
class Package : public Asset {
public:
    Package();
    ~Package() override;

    /// Opens the file again and rebuilds the index.
    bool Reload(int flags = LOAD_DEFAULT) override;

    /// A FileKind.
    int FileType(const WString& path) const;

    /// In bytes; 0 when there is no such file.
    int64_t FileSize(const WString& path) const;

    /// The names directly inside a folder; the top level for an empty path.
    std::vector<WString> LoadDir(const WString& folder = {}) const;

    /// A read-only stream, or null when the entry is missing or damaged.
    /// Its path is where the entry appears in the file system, so that relative references resolve.
    std::shared_ptr<Stream> ReadFile(const WString& path);

    /// Adds or replaces an entry and writes the package's file. False when that is read-only.
    bool AddFile(const WString& name, const std::shared_ptr<Buffer>& contents, bool compress = true);

    /// For the encrypted entries of a zip archive.
    void SetPassword(const String& password);

private:
    struct Node {
        WString name; // the last component, as stored
        bool isFolder = true;
        size_t entry = 0;
        uint64_t size = 0;
    };

    void BuildIndex();
    const Node* Find(const WString& path) const;

    mutable std::recursive_mutex mutex; // an archive may print, and a listener then read files
    std::unique_ptr<Archive> archive;
    std::map<std::u16string, Node> index; // by lower-case path
    String password;
};

/// Opens and mounts the package that FindProgramData() finds, or gives null. It stays mounted for as long as it is
/// referenced.
std::shared_ptr<Package> LoadPackage(const WString& path, int flags = LOAD_DEFAULT);

/// In the order of mounting.
std::vector<std::shared_ptr<Package>> GetPackages();

struct PackageLocation {
    std::shared_ptr<Package> package;
    WString path; ///< Inside the package.
};

/// Where a path of the file system would lie in each package that is mounted over it, whether or not it exists there.
std::vector<PackageLocation> LocateInPackages(const WString& path);

} // namespace BrelkEngine
