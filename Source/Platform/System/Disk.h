#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

// What std::filesystem lacks. Paths are UTF-8.

namespace BrelkEngine::Platform {

struct FileStatus {
    bool isFile;
    bool isFolder;
    int mode;
    int64_t size;
    int64_t modified; ///< Seconds since 1970.
};

/// Follows links.
std::optional<FileStatus> GetFileStatus(const std::string& path);
bool SetModificationTime(const std::string& path, int64_t seconds);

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
