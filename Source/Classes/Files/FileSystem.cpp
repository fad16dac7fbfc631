#include "Classes/Files/FileSystem.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Stream.h"
#include "Classes/Files/Web.h"
#include "Platform/System/Disk.h"

#include <algorithm>
#include <filesystem>
#include <set>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

constexpr uint64_t COPY_BLOCK_SIZE = 65536;

/// What a path leads to, if anything: a file or folder on disk, or else an entry of a package.
struct Found {
    explicit operator bool() const { return status || entry; }
    bool IsFileOnDisk() const { return status && status->isFile; }

    std::optional<Platform::FileStatus> status;
    std::optional<PackageLocation> entry;
};

/// Without `searchPackages`, only exactly that path on disk.
Found Find(const WString& path, bool searchPackages = true) {
    if (const auto status = Platform::GetFileStatus(DiskPath(path)); status || !searchPackages) return {status, {}};
    const auto inOtherCase = FindOnDisk(path);
    const Found found{inOtherCase ? Platform::GetFileStatus(*inOtherCase) : std::nullopt, {}};
    if (found.IsFileOnDisk()) return found;
    for (const PackageLocation& location : LocateInPackages(path))
        if (location.package->FileType(location.path) != FILE_NONE) return {{}, location};
    return found;
}

WString HiddenListPath(const WString& path) {
    return ExtractDir(AbsolutePath(path)) + "/.hidden";
}

std::vector<WString> LoadHiddenList(const WString& path) {
    const WString list = HiddenListPath(path);
    return FileType(list, false) == FILE_FILE ? LoadWString(list).Split("\n") : std::vector<WString>();
}

bool SetHidden(const WString& path, bool hidden) {
    if (GetFileMode(path) < 0) return false;
    if (FileHidden(path) == hidden) return true;
    const WString name = StripDir(AbsolutePath(path));
    if (name.starts_with(u'.') || name.find(u'\n') != WString::npos) return false;

    std::vector<WString> names = LoadHiddenList(path);
    std::erase(names, name);
    if (hidden) names.push_back(name);
    String text;
    for (const WString& listed : names) text += String(listed) + "\n";
    const WString list = HiddenListPath(path);
    return names.empty() ? DeleteFile(list) : SaveFile(list, text, SAVE_IN_FOLDER);
}

bool CopyStream(Stream& source, Stream& destination) {
    std::vector<char> block(COPY_BLOCK_SIZE);
    while (!source.Eof()) {
        const uint64_t count = source.Read(block.data(), std::min(COPY_BLOCK_SIZE, source.GetRemaining()));
        if (count == 0 || destination.Write(block.data(), count) != count) return false;
    }
    return true;
}

/// `ancestors` are the folders being copied, so that a link back to one of them is not followed for ever.
bool CopyContents(const WString& source, const WString& destination, bool recursive, std::set<WString> ancestors) {
    if (!ancestors.insert(RealPath(source)).second) return false;
    if (recursive && IsInsideDir(RealPath(destination), RealPath(source))) return false;

    for (const WString& name : LoadDir(source)) {
        const WString from = JoinPath(source, name), to = JoinPath(destination, name);
        const int type = FileType(from);
        if (type == FILE_FILE && !CopyFile(from, to, SAVE_IN_FOLDER)) return false;
        if (type == FILE_FOLDER && recursive && !(CreateExactDir(to) && CopyContents(from, to, true, ancestors)))
            return false;
    }
    return true;
}

} // namespace

WString RealPath(const WString& path) {
    constexpr int MAX_LINKS = 40;
    std::error_code error, missing;
    fs::path real = fs::weakly_canonical(DiskPath(path), error);
    for (int links = 0; !error && links < MAX_LINKS && fs::is_symlink(fs::symlink_status(real, missing)); ++links)
        real = fs::weakly_canonical(real.parent_path() / fs::read_symlink(real, error), error);
    return error ? path : FromDiskPath(real.string());
}

int FileType(const WString& path, bool searchPackages) {
    if (IsUrl(path)) return CacheUrl(path).empty() ? FILE_NONE : FILE_FILE;
    if (path.empty()) return FILE_NONE;
    const auto [status, entry] = Find(path, searchPackages);
    if (entry) return entry->package->FileType(entry->path);
    if (!status) return FILE_NONE;
    return status->isFolder ? FILE_FOLDER : status->isFile ? FILE_FILE : FILE_NONE;
}

bool CanReadFile(const WString& path) {
    if (FileType(path) == FILE_FILE) return true;
    const auto beside = IsUrl(path) ? std::nullopt : PathBesideProgram(path);
    return beside && FileType(*beside) == FILE_FILE;
}

int64_t FileSize(const WString& path, bool searchPackages) {
    if (IsUrl(path)) return FileType(path) == FILE_FILE ? -1 : 0;
    const Found found = Find(path, searchPackages);
    if (found.IsFileOnDisk()) return found.status->size;
    return found.entry ? found.entry->package->FileSize(found.entry->path) : 0;
}

int64_t FileTime(const WString& path, bool searchPackages) {
    return ExactFileTime(path, searchPackages) / Platform::NANOSECONDS_PER_SECOND;
}

int64_t ExactFileTime(const WString& path, bool searchPackages) {
    const Found found = Find(path, searchPackages);
    if (found.IsFileOnDisk()) return found.status->modified;
    if (!found.entry) return 0;
    const int64_t time = ExactFileTime(found.entry->package->GetPath(), false);
    return time != 0 ? time : found.entry->package->GetExactFileTime();
}

WString FindProgramData(const WString& path) {
    const WString absolute = AbsolutePath(path);
    const auto beside = Find(absolute) ? std::nullopt : PathBesideProgram(path);
    return beside && Find(*beside) ? *beside : absolute;
}

bool SetFileTime(const WString& path, int64_t time) {
    return Platform::SetModificationTime(DiskPathInFolder(path), time);
}

int GetFileMode(const WString& path) {
    const auto status = Platform::GetFileStatus(DiskPathInFolder(CleanPath(path)));
    return status ? status->mode : -1;
}

bool SetFileMode(const WString& path, int mode) {
    if (mode < 0) return false;
    std::error_code error;
    fs::permissions(DiskPathInFolder(CleanPath(path)), static_cast<fs::perms>(mode) & fs::perms::mask, error);
    return !error;
}

bool FileHidden(const WString& path) {
    if (GetFileMode(path) < 0) return false;
    const WString name = StripDir(AbsolutePath(path));
    return name.starts_with(u'.') || std::ranges::count(LoadHiddenList(path), name) > 0;
}

bool HideFile(const WString& path) {
    return SetHidden(path, true);
}

bool UnhideFile(const WString& path) {
    return SetHidden(path, false);
}

bool CreateDir(const WString& path, bool recursive) {
    if (IsUrl(path)) return false;
    const WString folder = AbsolutePath(path), parent = ExtractDir(folder);
    if (path.empty() || folder.empty()) return false;
    if (recursive && !parent.empty() && !CreateDir(parent, true)) return false;
    if (FindDiskFolder(folder)) return true;
    const std::string place = DiskPathInFolder(folder);
    std::error_code error;
    fs::create_directory(place, error);
    return fs::is_directory(place, error);
}

bool DeleteDir(const WString& path, bool recursive) {
    if (path.empty()) return false;
    const std::string folder = DiskPathInFolder(AbsolutePath(path));
    std::error_code error;
    if (!fs::is_directory(folder, error)) return false;
    if (recursive)
        fs::remove_all(folder, error);
    else
        fs::remove(folder, error);
    return !error;
}

bool CopyDir(const WString& source, const WString& destination, bool recursive) {
    const WString from = FindProgramData(source);
    const auto fromDisk = FindDiskFolder(from), to = FindDiskFolder(AbsolutePath(destination));
    if (FileType(from) != FILE_FOLDER || !to) return false;
    return CopyContents(fromDisk ? FromDiskPath(*fromDisk) : from, FromDiskPath(*to), recursive, {});
}

std::vector<WString> LoadDir(const WString& path, bool searchPackages) {
    const WString folder = AbsolutePath(path);
    std::vector<std::pair<std::u16string, std::u16string>> sorted;
    const auto add = [&](const WString& name) { sorted.emplace_back(name.Lower(), name); };

    std::error_code error;
    const std::string onDisk = searchPackages ? FindDiskFolder(folder).value_or("") : DiskPath(folder);
    for (fs::directory_iterator entry(onDisk, error), end; !error && entry != end; entry.increment(error))
        add(FromDiskPath(entry->path().filename()));
    if (searchPackages && !folder.empty())
        for (const auto& [package, inside] : LocateInPackages(folder))
            for (const WString& name : package->LoadDir(inside)) add(name);

    std::ranges::sort(sorted);
    std::vector<WString> names;
    for (auto& [key, name] : sorted) names.emplace_back(std::move(name));
    return names;
}

bool CreateFile(const WString& path) {
    return WriteFile(path) != nullptr;
}

bool DeleteFile(const WString& path) {
    const std::string file = DiskPathInFolder(AbsolutePath(path));
    std::error_code error;
    return !fs::is_directory(fs::symlink_status(file, error)) && fs::remove(file, error);
}

bool CopyFile(const WString& source, const WString& destination, int flags) {
    if (IsUrl(source)) return !IsUrl(destination) && DownloadFile(source, destination);

    const WString from = CleanPath(source), to = CleanPath(destination);
    std::error_code error;
    if (AbsolutePath(from) == AbsolutePath(to) || fs::equivalent(DiskPath(from), DiskPath(to), error))
        RuntimeError("CopyFile source and destination are the same.");

    const auto input = ReadFile(from);
    if (!input) {
        Print("Error: Failed to read file \"" + from + "\".");
        return false;
    }
    if (!SaveFile(to, [&](const std::shared_ptr<Stream>& output) { return CopyStream(*input, *output); }, flags)) {
        Print("Error: Failed to write file \"" + to + "\".");
        return false;
    }
    if (const int mode = GetFileMode(from); mode >= 0) SetFileMode(to, mode & static_cast<int>(fs::perms::all));
    return true;
}

bool RenameFile(const WString& oldPath, const WString& newPath) {
    std::error_code error;
    fs::rename(DiskPathInFolder(CleanPath(oldPath)), DiskPathInFolder(CleanPath(newPath)), error);
    return !error;
}

bool MoveFile(const WString& oldPath, const WString& newPath) {
    return !oldPath.empty() && RenameFile(AbsolutePath(oldPath), AbsolutePath(newPath));
}

} // namespace BrelkEngine
