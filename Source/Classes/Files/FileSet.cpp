#include "Classes/Files/FileSet.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"
#include "Platform/System/ScratchFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <filesystem>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

constexpr const char* TEMPORARY_PREFIX = ".saving-";

/// Not a String, since some files are only saved while the process exits.
thread_local std::array<char, 512> saveError;

/// For right after a system call has failed.
bool FailInSystem() {
    return FailSave(errno == 0 ? "The file could not be written" : std::strerror(errno));
}

/// The file that saving to `path` replaces; empty when there can be none.
fs::path ResolveTarget(const WString& path, int flags) {
    if (IsUrl(path) || DiskPath(path).empty()) return {};
    const WString absolute = FromDiskPath(DiskPathInFolder(AbsolutePath(path))), target = RealPath(absolute);
    if (!(flags & SAVE_IN_FOLDER)) return DiskPath(target);
    const WString folder = RealPath(ExtractDir(absolute));
    return DiskPath(IsInsideDir(target, folder) ? target : JoinPath(folder, StripDir(absolute)));
}

/// The same for every save of one file, so that the next save clears away what a killed one has left.
std::string TemporaryStem(const fs::path& target) {
    const size_t hash = std::hash<std::string>()(target.filename());
    return target.parent_path() / (TEMPORARY_PREFIX + std::to_string(hash));
}

/// Renaming would replace even a read-only file or a device.
bool CanReplace(const Platform::FileStatus& existing, const fs::path& target) {
    const std::string name = '"' + target.filename().string() + '"';
    if (!existing.isFile) return FailSave(name + " is not a file");
    return Platform::IsWritable(target) || FailSave(name + " is read-only");
}

} // namespace

struct FileSet::Entry {
    Platform::ScratchFile temporary;
    std::string target;
};

FileSet::FileSet() {
    saveError[0] = 0;
}

FileSet::~FileSet() = default;

bool FileSet::Add(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write, int flags) {
    const fs::path target = ResolveTarget(path, flags);
    if (target.empty()) return FailSave("Not a path on disk");
    if (std::ranges::count(entries, target.string(), &Entry::target) > 0)
        return FailSave("Another file of the same save has that name");

    std::error_code ignored;
    const auto existing = Platform::GetFileStatus(target);
    const bool replacesLink = fs::is_symlink(fs::symlink_status(target, ignored));
    if (existing && !replacesLink && !CanReplace(*existing, target)) return false;

    Platform::ScratchFile temporary(TemporaryStem(target));
    if (!temporary) return FailInSystem();
    const auto stream = FileStream::Open(temporary.GetPath(), Platform::FileAccess::Truncate, path);
    if (!stream) return FailInSystem();
    if (existing && existing->isFile)
        fs::permissions(temporary.GetPath(), fs::perms(existing->mode) & fs::perms::all, ignored);
    entries.push_back({std::move(temporary), target});
    errno = 0;
    const bool complete = write(stream);
    return stream->Commit() ? complete : FailInSystem();
}

bool FileSet::Add(const WString& path, std::string_view bytes, int flags) {
    return Add(
        path,
        [&](const std::shared_ptr<Stream>& stream) {
            return stream->Write(bytes.data(), bytes.size()) == bytes.size();
        },
        flags);
}

bool FileSet::Add(const WString& path, std::span<const uint8_t> bytes, int flags) {
    return Add(path, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()), flags);
}

bool FileSet::Commit() {
    if (entries.size() > 1) {
        timespec now;
        timespec_get(&now, TIME_UTC);
        for (const Entry& entry : entries) entry.temporary.Announce(entry.target, now);
    }
    for (Entry& entry : entries)
        if (!entry.temporary.MoveTo(entry.target)) return FailInSystem();
    entries.clear();
    return true;
}

void FileSet::FinishInterrupted(const WString& first, const WString& later) {
    const fs::path target = ResolveTarget(later, SAVE_IN_FOLDER);
    if (!target.empty()) Platform::ScratchFile::Recover(TemporaryStem(target), DiskPath(first), target);
}

bool SaveFile(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write, int flags) {
    FileSet files;
    return files.Add(path, write, flags) && files.Commit();
}

bool SaveFile(const WString& path, std::string_view bytes, int flags) {
    FileSet files;
    return files.Add(path, bytes, flags) && files.Commit();
}

bool SaveFile(const WString& path, const void* data, uint64_t size) {
    return SaveFile(path, std::string_view(static_cast<const char*>(data), size));
}

bool FailSave(std::string_view reason) {
    saveError[reason.copy(saveError.data(), saveError.size() - 1)] = 0;
    return false;
}

WString TakeSaveError() {
    const WString error = saveError.data();
    saveError[0] = 0;
    return error;
}

WString GetPathAside(const WString& path) {
    return JoinPath(ExtractDir(path), TEMPORARY_PREFIX + StripDir(path));
}

bool IsTemporarySaveFile(const WString& path) {
    return String(StripDir(path)).starts_with(TEMPORARY_PREFIX);
}

} // namespace BrelkEngine
