#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Utilities.h"

#include <filesystem>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

constexpr const char* TEMPORARY_PREFIX = ".saving-";

/// Deletes the file unless it has been renamed.
struct TemporaryFile {
    ~TemporaryFile() {
        std::error_code ignored;
        fs::remove(path, ignored);
    }

    fs::path path;
};

} // namespace

bool SaveFile(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write) {
    if (IsUrl(path) || DiskPath(path).empty()) return false;
    std::error_code error;
    const fs::path target = fs::weakly_canonical(fs::absolute(DiskPath(path), error), error);
    if (error) return false;

    // Renaming would replace even a read-only file or a device.
    const auto existing = Platform::GetFileStatus(target);
    if (existing && !(existing->isFile && Platform::IsWritable(target))) return false;

    const TemporaryFile temporary{target.parent_path() / std::string(TEMPORARY_PREFIX).append(CreateUuid())};
    const auto stream = FileStream::Open(temporary.path, Platform::FileAccess::CreateNew, path);
    if (!stream) return false;
    if (existing) fs::permissions(temporary.path, static_cast<fs::perms>(existing->mode) & fs::perms::all, error);
    if (!write(stream) || !stream->Commit()) return false;

    fs::rename(temporary.path, target, error);
    return !error;
}

bool SaveFile(const WString& path, const void* data, uint64_t size) {
    return SaveFile(path, [&](const std::shared_ptr<Stream>& stream) { return stream->Write(data, size) == size; });
}

bool SaveFile(const WString& path, std::string_view bytes) {
    return SaveFile(path, bytes.data(), bytes.size());
}

bool IsTemporarySaveFile(const WString& path) {
    return String(StripDir(path)).starts_with(TEMPORARY_PREFIX);
}

} // namespace BrelkEngine
