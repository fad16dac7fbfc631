#include "Classes/Files/FileSet.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"
#include "Platform/System/ScratchFile.h"

#include <algorithm>
#include <filesystem>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

constexpr const char* TEMPORARY_PREFIX = ".saving-";

/// The file that saving to `path` replaces; empty when there can be none.
fs::path ResolveTarget(const WString& path) {
    if (IsUrl(path) || DiskPath(path).empty()) return {};
    std::error_code error;
    return fs::weakly_canonical(fs::absolute(DiskPath(path), error), error);
}

/// The same for every save of one file, so that the next save clears away what a killed one has left.
std::string TemporaryStem(const fs::path& target) {
    const size_t hash = std::hash<std::string>()(target.filename());
    return target.parent_path() / (TEMPORARY_PREFIX + std::to_string(hash));
}

} // namespace

struct FileSet::Entry {
    Platform::ScratchFile temporary;
    std::string target;
};

FileSet::FileSet() = default;
FileSet::~FileSet() = default;

bool FileSet::Add(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write) {
    const fs::path target = ResolveTarget(path);
    if (target.empty() || std::ranges::count(entries, target.string(), &Entry::target) > 0) return false;

    // Renaming would replace even a read-only file or a device.
    const auto existing = Platform::GetFileStatus(target);
    if (existing && !(existing->isFile && Platform::IsWritable(target))) return false;

    Platform::ScratchFile temporary(TemporaryStem(target));
    if (!temporary) return false;
    const auto stream = FileStream::Open(temporary.GetPath(), Platform::FileAccess::Truncate, path);
    if (!stream) return false;
    std::error_code ignored;
    if (existing) fs::permissions(temporary.GetPath(), fs::perms(existing->mode) & fs::perms::all, ignored);
    entries.push_back({std::move(temporary), target});
    return write(stream) && stream->Commit();
}

bool FileSet::Add(const WString& path, std::string_view bytes) {
    return Add(path, [&](const std::shared_ptr<Stream>& stream) {
        return stream->Write(bytes.data(), bytes.size()) == bytes.size();
    });
}

bool FileSet::Add(const WString& path, std::span<const uint8_t> bytes) {
    return Add(path, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
}

bool FileSet::Commit() {
    // One time, exact to the nanosecond, marks the files as complete and as belonging together.
    if (entries.size() > 1) {
        const auto now = fs::file_time_type::clock::now();
        std::error_code ignored;
        for (const Entry& entry : entries) fs::last_write_time(entry.temporary.GetPath(), now, ignored);
    }
    for (Entry& entry : entries)
        if (!entry.temporary.MoveTo(entry.target)) return false;
    entries.clear();
    return true;
}

void FileSet::FinishInterrupted(const WString& first, const WString& later) {
    const fs::path target = ResolveTarget(later);
    if (!target.empty()) Platform::ScratchFile::Recover(TemporaryStem(target), DiskPath(first), target);
}

bool SaveFile(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write) {
    FileSet files;
    return files.Add(path, write) && files.Commit();
}

bool SaveFile(const WString& path, std::string_view bytes) {
    FileSet files;
    return files.Add(path, bytes) && files.Commit();
}

bool SaveFile(const WString& path, const void* data, uint64_t size) {
    return SaveFile(path, std::string_view(static_cast<const char*>(data), size));
}

bool IsTemporarySaveFile(const WString& path) {
    return String(StripDir(path)).starts_with(TEMPORARY_PREFIX);
}

} // namespace BrelkEngine
