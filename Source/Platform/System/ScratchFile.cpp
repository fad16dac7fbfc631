#include "Platform/System/ScratchFile.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

constexpr mode_t NEW_FILE_MODE = 0666;

/// Another process may have renamed or deleted the file between its opening and its locking.
bool IsStillAt(const Descriptor& file, const std::string& path) {
    struct stat opened, named;
    return fstat(file.Get(), &opened) == 0 && lstat(path.c_str(), &named) == 0 && opened.st_ino == named.st_ino;
}

/// Closed when there is no such file, or its owner is alive.
Descriptor LockAbandoned(const std::string& path) {
    Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file && flock(file.Get(), LOCK_EX | LOCK_NB) == 0 && IsStillAt(file, path)) return file;
    return Descriptor();
}

/// On a file system without locks nobody can take the file for abandoned, so it needs none.
bool Claim(const Descriptor& file, const std::string& path) {
    return flock(file.Get(), LOCK_EX | LOCK_NB) == 0 ? IsStillAt(file, path) : errno != EWOULDBLOCK;
}

/// How an announced file and what it replaces are marked. Files that are copied together may get equal times.
constexpr time_t MARK_SECONDS = 1;

bool IsOlderBy(time_t seconds, const timespec& time, const timespec& other) {
    return time.tv_sec == other.tv_sec - seconds && time.tv_nsec == other.tv_nsec;
}

} // namespace

ScratchFile::ScratchFile(const std::string& stem) {
    constexpr int MAX_NAMES = 1000;
    for (int number = 0; number < MAX_NAMES && !lock; ++number) {
        path = stem + "-" + std::to_string(number);
        if (const Descriptor leftover = LockAbandoned(path)) unlink(path.c_str());
        Descriptor file(open(path.c_str(), O_RDONLY | O_CREAT | O_EXCL | O_CLOEXEC, NEW_FILE_MODE));
        if (!file && errno != EEXIST) return;
        if (file && Claim(file, path)) lock = std::move(file);
    }
}

ScratchFile::~ScratchFile() {
    if (lock) unlink(path.c_str());
}

bool ScratchFile::MoveTo(const std::string& target) {
    if (!lock || std::rename(path.c_str(), target.c_str()) != 0) return false;
    lock = Descriptor();
    return true;
}

void ScratchFile::Announce(const std::string& target, const timespec& now) const {
    // A file with a second name, in a snapshot for instance, lives on under that.
    const timespec replaced[] = {{0, UTIME_OMIT}, {now.tv_sec - MARK_SECONDS, now.tv_nsec}};
    struct stat present;
    if (lstat(target.c_str(), &present) == 0 && present.st_nlink == 1)
        utimensat(AT_FDCWD, target.c_str(), replaced, AT_SYMLINK_NOFOLLOW);

    // So that one, and another user's, is known by its change time, which nobody can set or foresee.
    timespec own[] = {now, now};
    if (lstat(target.c_str(), &present) == 0) own[0] = {present.st_ctim.tv_sec - MARK_SECONDS, present.st_ctim.tv_nsec};
    utimensat(AT_FDCWD, path.c_str(), own, 0);
}

void ScratchFile::Recover(const std::string& stem, const std::string& sibling, const std::string& target) {
    const std::string path = stem + "-0";
    const Descriptor leftover = LockAbandoned(path);
    struct stat own, other, replaced;
    if (!leftover || fstat(leftover.Get(), &own) != 0 || stat(sibling.c_str(), &other) != 0) return;

    // Where a file system keeps whole seconds only, equal times prove nothing.
    const bool isFree = lstat(target.c_str(), &replaced) != 0;
    if (own.st_mtim.tv_nsec != 0 && IsOlderBy(0, other.st_mtim, own.st_mtim) &&
        (isFree || IsOlderBy(MARK_SECONDS, replaced.st_mtim, own.st_mtim) ||
         IsOlderBy(MARK_SECONDS, own.st_atim, replaced.st_ctim)))
        std::rename(path.c_str(), target.c_str());
}

} // namespace BrelkEngine::Platform
