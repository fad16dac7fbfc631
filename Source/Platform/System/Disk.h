#pragma once

#include "Platform/System/Descriptor.h"

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

// What std::filesystem lacks. Paths are UTF-8.

namespace BrelkEngine::Platform {

constexpr int64_t NANOSECONDS_PER_SECOND = 1'000'000'000;

struct FileStatus {
    bool isFile;
    bool isFolder;
    int mode;
    int64_t size;
    int64_t modified; ///< Nanoseconds since 1970.
};

/// Follows links.
std::optional<FileStatus> GetFileStatus(const std::string& path);
bool SetModificationTime(const std::string& path, int64_t seconds);

/// Whether any process has the file open for writing. False where the system does not tell, as for other users' files.
bool IsBeingWritten(const std::string& path);

/// Whether another process holds a flock on the file or folder that shuts others out.
bool IsLocked(const std::string& path);

/// Makes the file if need be, and shuts other processes out for as long as the result lives. Empty while one is there.
/// Throws std::system_error when the file cannot be made.
Descriptor LockFile(const std::string& path);

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using FileHandle = std::unique_ptr<std::FILE, FileCloser>;

enum class FileAccess { Read, Truncate, Update };

/// Null on failure; Read takes regular files only. Child processes do not inherit the handle.
FileHandle OpenFileHandle(const std::string& path, FileAccess access);

/// Returns once what was written has reached the disk.
bool SyncFile(std::FILE* file);

/// False for a file that is marked read-only, even if the system would let this user write it.
bool IsWritable(const std::string& path);
bool IsExecutableFile(const std::string& path);

} // namespace BrelkEngine::Platform
