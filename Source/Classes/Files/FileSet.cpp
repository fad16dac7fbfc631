#include "Classes/Files/FileSet.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Utilities.h"

#include <algorithm>
#include <filesystem>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

constexpr const char* TEMPORARY_PREFIX = ".saving-";

} // namespace

FileSet::~FileSet() {
    std::error_code ignored;
    for (const Entry& entry : entries) fs::remove(entry.temporary, ignored);
}

bool FileSet::Add(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write) {
    if (IsUrl(path) || DiskPath(path).empty()) return false;
    std::error_code error;
    const fs::path target = fs::weakly_canonical(fs::absolute(DiskPath(path), error), error);
    if (error || std::ranges::count(entries, target.string(), &Entry::target) > 0) return false;

    // Renaming would replace even a read-only file or a device.
    const auto existing = Platform::GetFileStatus(target);
    if (existing && !(existing->isFile && Platform::IsWritable(target))) return false;

    const fs::path temporary = target.parent_path() / std::string(TEMPORARY_PREFIX).append(CreateUuid());
    const auto stream = FileStream::Open(temporary, Platform::FileAccess::CreateNew, path);
    if (!stream) return false;
    entries.push_back({temporary, target});
    if (existing) fs::permissions(temporary, static_cast<fs::perms>(existing->mode) & fs::perms::all, error);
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
    for (const Entry& entry : entries) {
        std::error_code error;
        fs::rename(entry.temporary, entry.target, error);
        if (error) return false;
    }
    entries.clear();
    return true;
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
