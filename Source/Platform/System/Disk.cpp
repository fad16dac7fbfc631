#include "Platform/System/Disk.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <limits>
#include <sys/file.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

/// Some file systems know years that no count of nanoseconds reaches.
int64_t ToNanoseconds(const timespec& time) {
    constexpr int64_t LAST_SECOND = std::numeric_limits<int64_t>::max() / NANOSECONDS_PER_SECOND - 1;
    return std::clamp<int64_t>(time.tv_sec, -LAST_SECOND, LAST_SECOND) * NANOSECONDS_PER_SECOND + time.tv_nsec;
}

} // namespace

std::optional<FileStatus> GetFileStatus(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return std::nullopt;
    return FileStatus{S_ISREG(status.st_mode), S_ISDIR(status.st_mode), static_cast<int>(status.st_mode),
                      status.st_size, ToNanoseconds(status.st_mtim)};
}

bool SetModificationTime(const std::string& path, int64_t seconds) {
    const timespec accessAndModification[] = {{0, UTIME_OMIT}, {seconds, 0}};
    return utimensat(AT_FDCWD, path.c_str(), accessAndModification, 0) == 0;
}

bool IsBeingWritten(const std::string& path) {
    // A read lease is only given while nobody writes. Should somebody begin before it is returned, the signal that
    // announces this must be one that does no harm.
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && fcntl(file.Get(), F_SETSIG, SIGURG) == 0 && fcntl(file.Get(), F_SETLEASE, F_RDLCK) != 0 &&
           errno == EAGAIN;
}

bool IsLocked(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && flock(file.Get(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

Descriptor LockFile(const std::string& path) {
    constexpr int PRIVATE_MODE = 0600;
    Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, PRIVATE_MODE));
    if (!file) throw std::system_error(errno, std::generic_category(), path);
    return flock(file.Get(), LOCK_EX | LOCK_NB) == 0 ? std::move(file) : Descriptor();
}

FileHandle OpenFileHandle(const std::string& path, FileAccess access) {
    if (access == FileAccess::Read) {
        // A folder would open too, and a named pipe would block.
        const auto status = GetFileStatus(path);
        if (!status || !status->isFile) return nullptr;
    }
    constexpr const char* MODES[] = {"rbe", "wbe", "r+be"};
    return FileHandle(std::fopen(path.c_str(), MODES[static_cast<int>(access)]));
}

bool SyncFile(std::FILE* file) {
    return std::fflush(file) == 0 && (fdatasync(fileno(file)) == 0 || errno == EINVAL);
}

bool IsWritable(const std::string& path) {
    constexpr int WRITE_BITS = 0222;
    const auto status = GetFileStatus(path);
    return status && (status->mode & WRITE_BITS) && access(path.c_str(), W_OK) == 0;
}

bool IsExecutableFile(const std::string& path) {
    const auto status = GetFileStatus(path);
    return status && status->isFile && access(path.c_str(), X_OK) == 0;
}

} // namespace BrelkEngine::Platform
