#include "Classes/Files/Package.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Archive.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/LiveList.h"
#include "Platform/System/Disk.h"

#include <algorithm>

namespace BrelkEngine {

namespace {

/// Keeps the index, which holds every parent of an entry, in proportion to the archive.
constexpr size_t MAX_FOLDER_DEPTH = 128;

/// The names along an entry's path; none for a path that could lead out of the folder that it is copied to.
std::vector<WString> SafeNames(const WString& path) {
    std::vector<WString> names = SplitPath(path);
    std::erase(names, WString("."));
    if (names.size() > MAX_FOLDER_DEPTH || std::ranges::count(names, WString("..")) > 0) names.clear();
    return names;
}

WString Normalized(const WString& path) {
    WString result;
    for (const WString& name : SafeNames(path)) result = JoinPath(result, name);
    return result;
}

WString MountFolder(const Package& package) {
    const WString folder = ExtractDir(package.GetPath());
    return folder.empty() ? WString("/") : folder;
}

} // namespace

Package::Package() = default;
Package::~Package() = default;

bool Package::Reload(int flags) {
    auto opened = OpenZipArchive(path, flags);
    if (!opened) opened = OpenPluginArchive(path);
    if (!opened) return false;
    exactFileTime = ExactFileTime(path);

    const std::scoped_lock lock(mutex);
    archive = std::move(opened);
    BuildIndex();
    return true;
}

void Package::BuildIndex() {
    index.clear();
    const std::vector<Archive::Entry> entries = archive->List();
    for (size_t number = 0; number < entries.size(); ++number) {
        const Archive::Entry& entry = entries[number];
        const bool isFolder = StripDir(entry.path).empty();
        const std::vector<WString> names = SafeNames(entry.path);
        WString key;
        for (const WString& name : names) {
            key = JoinPath(key, name.Lower());
            if (isFolder || &name != &names.back())
                index.try_emplace(key, Node{name});
            else
                index[key] = {name, false, number, entry.size};
        }
    }
}

const Package::Node* Package::Find(const WString& inside) const {
    const auto found = index.find(Normalized(inside).Lower());
    return found == index.end() ? nullptr : &found->second;
}

int Package::FileType(const WString& inside) const {
    const std::scoped_lock lock(mutex);
    const Node* node = Find(inside);
    if (!node) return FILE_NONE;
    return node->isFolder ? FILE_FOLDER : FILE_FILE;
}

int64_t Package::FileSize(const WString& inside) const {
    const std::scoped_lock lock(mutex);
    const Node* node = Find(inside);
    return node ? static_cast<int64_t>(node->size) : 0;
}

std::vector<WString> Package::LoadDir(const WString& folder) const {
    const WString prefix = JoinPath(Normalized(folder).Lower(), {});
    std::vector<WString> names;
    const std::scoped_lock lock(mutex);
    for (auto node = index.lower_bound(prefix); node != index.end() && node->first.starts_with(prefix); ++node)
        if (node->first.find(u'/', prefix.size()) == WString::npos) names.push_back(node->second.name);
    return names;
}

std::shared_ptr<Stream> Package::ReadFile(const WString& inside) {
    std::shared_ptr<Buffer> contents;
    {
        const std::scoped_lock lock(mutex);
        const Node* node = Find(inside);
        if (!node || node->isFolder) return nullptr;
        contents = archive->Read(node->entry, password);
    }
    if (!contents) {
        Print("Error: Failed to read file \"" + inside + "\" from package \"" + path + "\".");
        return nullptr;
    }
    auto stream = CreateBufferStream(std::move(contents), JoinPath(MountFolder(*this), Normalized(inside)));
    stream->SetPermissions(true, false);
    stream->SetPackage(Self<Package>());
    return stream;
}

bool Package::AddFile(const WString& inside, const std::shared_ptr<Buffer>& contents, bool compress) {
    WString stored = Normalized(inside);
    const std::scoped_lock lock(mutex);
    if (!archive || !contents || stored.empty()) return false;
    if (const auto file = FindDiskFile(path); file && !Platform::IsWritable(*file)) return false;
    if (const Node* existing = Find(stored)) {
        if (existing->isFolder) return false;
        stored = archive->List().at(existing->entry).path; // which may be spelled in another letter case
    }
    if (!archive->Write(stored, *contents, compress, password)) return false;
    BuildIndex();
    return true;
}

void Package::SetPassword(const String& value) {
    const std::scoped_lock lock(mutex);
    password = value;
}

std::shared_ptr<Package> LoadPackage(const WString& path, int flags) {
    const bool managed = !(flags & LOAD_UNMANAGED);
    if (const auto cached = managed ? FindCachedAsset(path) : nullptr) return cached->As<Package>();

    auto package = std::make_shared<Package>();
    package->SetPath(FindProgramData(path));
    if (!package->Reload(flags)) {
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load package \"" + path + "\"");
        return nullptr;
    }
    if (!(flags & LOAD_QUIET)) Print("Loading package \"" + package->GetPath() + "\"");
    if (managed) package->AddToCache();
    LiveList<Package>::Add(package);
    return package;
}

std::vector<std::shared_ptr<Package>> GetPackages() {
    return LiveList<Package>::Snapshot();
}

std::vector<PackageLocation> LocateInPackages(const WString& path) {
    const auto packages = GetPackages();
    const WString absolute = packages.empty() ? WString() : AbsolutePath(path), key = absolute.Lower();
    std::vector<PackageLocation> locations;
    for (const auto& package : packages)
        if (const auto inside = PathBelow(key, MountFolder(*package).Lower()))
            locations.push_back({package, absolute.Right(inside->GetSize())});
    return locations;
}

} // namespace BrelkEngine
