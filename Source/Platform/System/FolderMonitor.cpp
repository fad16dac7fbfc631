#include "Platform/System/FolderMonitor.h"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <set>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

/// IN_MASK_ADD, since changes could be missed in the moment in which the kernel replaces the mask of a known watch.
constexpr uint32_t WATCHED =
    IN_CREATE | IN_DELETE | IN_MOVE | IN_MOVE_SELF | IN_CLOSE_WRITE | IN_ATTRIB | IN_ONLYDIR | IN_MASK_ADD;

/// How often to look for a folder that is gone, since the one that held it may be gone too.
constexpr int ROOT_SEARCH_MILLISECONDS = 500;

bool IsAtOrBelow(const std::string& path, const std::string& folder) {
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

/// What tells a file or folder from every other; 0 when there is none. The file system gives the inode of one that was
/// replaced to the next new one, so the time of birth counts too.
uint64_t GetNumber(const std::string& path) {
    struct statx status;
    if (statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status) != 0) return 0;
    const uint64_t facts[] = {status.stx_ino, uint64_t(status.stx_btime.tv_sec), status.stx_btime.tv_nsec};
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(facts), sizeof facts});
}

/// Removes and returns the entries below a folder. They sort between "folder/" and "folder0".
template <class Entries>
Entries ExtractBelow(Entries& entries, const std::string& folder) {
    const auto first = entries.lower_bound(folder + '/'), last = entries.lower_bound(folder + '0');
    Entries below(first, last);
    entries.erase(first, last);
    return below;
}

} // namespace

struct FolderMonitor::Notice {
    int watch;
    uint32_t mask;
    uint32_t cookie;
    std::string name;
};

std::unique_ptr<FolderMonitor> FolderMonitor::Open(const std::string& folder, bool subfolders, Filter ignore) {
    std::unique_ptr<FolderMonitor> monitor(new FolderMonitor);
    monitor->notifications = Descriptor(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    monitor->interruption = Descriptor(eventfd(0, EFD_CLOEXEC));
    monitor->root = folder;
    monitor->subfolders = subfolders;
    monitor->ignore = ignore;
    if (!monitor->interruption || !monitor->Watch(folder)) return nullptr;
    monitor->changes.clear();
    return monitor;
}

bool FolderMonitor::Wait(int settleMilliseconds) {
    pollfd requests[] = {{interruption.Get(), POLLIN, 0}, {notifications.Get(), POLLIN, 0}};
    poll(requests, std::size(requests), isRootThere ? -1 : ROOT_SEARCH_MILLISECONDS);
    return poll(requests, 1, settleMilliseconds) <= 0;
}

void FolderMonitor::Interrupt() {
    eventfd_write(interruption.Get(), 1);
}

std::vector<FolderMonitor::Notice> FolderMonitor::ReadNotices() {
    std::vector<Notice> notices;
    char bytes[16384];
    for (ssize_t size; (size = read(notifications.Get(), bytes, sizeof bytes)) > 0;) {
        inotify_event event;
        for (ssize_t at = 0; at < size; at += sizeof event + event.len) {
            std::memcpy(&event, bytes + at, sizeof event);
            Notice notice{event.wd, event.mask, event.cookie, event.len ? bytes + at + sizeof event : ""};
            if (!ignore(notice.name)) notices.push_back(std::move(notice));
        }
    }
    return notices;
}

std::vector<FolderChange> FolderMonitor::TakeChanges() {
    const std::vector<Notice> notices = ReadNotices();
    std::set<uint32_t> arrivals;
    for (const Notice& notice : notices)
        if (notice.mask & IN_MOVED_TO) arrivals.insert(notice.cookie);
    departed.clear();
    for (const Notice& notice : notices)
        if ((notice.mask & IN_MOVED_FROM) && !arrivals.contains(notice.cookie) && folders.contains(notice.watch))
            if (const auto entry = entries.find(folders[notice.watch] + '/' + notice.name); entry != entries.end())
                departed[entry->second.number] = entry->first;

    std::map<uint32_t, std::string> departures;
    for (const Notice& notice : notices) {
        if (notice.mask & IN_Q_OVERFLOW) Rescan();
        if (notice.mask & IN_IGNORED) folders.erase(notice.watch);
        if (notice.name.empty() || !folders.contains(notice.watch)) continue;

        const std::string path = std::filesystem::path(folders[notice.watch]) / notice.name;
        const bool isFolder = notice.mask & IN_ISDIR;
        if ((notice.mask & IN_MOVED_FROM) && arrivals.contains(notice.cookie))
            departures[notice.cookie] = path;
        else if (notice.mask & (IN_MOVED_FROM | IN_DELETE))
            Remove(path);
        else if (notice.mask & IN_MOVED_TO)
            Move(departures[notice.cookie], path, isFolder);
        else if (notice.mask & IN_CREATE)
            Add(path, isFolder);
        else if (!isFolder && entries.contains(path))
            Report({FolderChange::Modified, path, {}});
    }
    if (isRootThere && !IsRootWatched()) DropRoot();
    if (!isRootThere) Watch(root);
    return std::exchange(changes, {});
}

// Listing after the watch is set catches what was made in a new folder before anyone was looking.
bool FolderMonitor::Watch(const std::string& folder) {
    const int watch = inotify_add_watch(notifications.Get(), folder.c_str(), WATCHED);
    if (watch < 0) return false;
    folders[watch] = folder;
    if (folder == root && !std::exchange(isRootThere, true)) Report({FolderChange::Created, root, {}});

    std::error_code error, ignored;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (!ignore(entry->path().filename()))
            Add(entry->path(), std::filesystem::is_directory(entry->symlink_status(ignored)));
    return true;
}

void FolderMonitor::Add(const std::string& path, bool isFolder) {
    if (!entries.contains(path)) {
        const uint64_t number = GetNumber(path);
        const auto left = departed.find(number);
        const auto entry = left == departed.end() ? entries.end() : entries.find(left->second);
        if (number != 0 && entry != entries.end() && entry->second.number == number) // or else a new file has got it
            return Move(left->second, path, isFolder);
        entries[path] = {isFolder, number};
        Report({FolderChange::Created, path, {}});
    }
    if (isFolder && subfolders) Watch(path);
}

void FolderMonitor::Remove(const std::string& path) {
    const auto entry = entries.extract(path);
    if (!entry) return;
    Report({FolderChange::Deleted, path, {}});
    if (!entry.mapped().isFolder) return;

    ExtractBelow(entries, path);
    std::erase_if(folders, [&](const auto& watch) {
        if (!IsAtOrBelow(watch.second, path)) return false;
        inotify_rm_watch(notifications.Get(), watch.first);
        return true;
    });
}

void FolderMonitor::Move(const std::string& from, const std::string& to, bool isFolder) {
    if (!isFolder && entries.contains(to)) {
        Remove(from);
        entries[to].number = GetNumber(to);
        Report({FolderChange::Modified, to, {}});
        return;
    }
    const auto entry = entries.extract(from);
    if (!entry) return Add(to, isFolder);

    entries[to] = entry.mapped();
    Report({FolderChange::Renamed, to, from});
    auto moved = ExtractBelow(entries, from);
    moved[from] = entry.mapped();
    for (auto& [watch, folder] : folders)
        if (IsAtOrBelow(folder, from)) folder = to + folder.substr(from.size());

    // What was renamed right after its creation has no watch yet. Listing the others would take what was renamed in
    // them meanwhile for new files.
    for (const auto& [path, known] : moved) {
        const std::string place = to + path.substr(from.size());
        entries[place] = known;
        const uint64_t number = GetNumber(place);
        if (number == 0 || number == known.number) continue;
        entries[place].number = number;
        if (known.isFolder && subfolders) Watch(place);
    }
}

// The kernel dropped notices, so the disk is compared with what is known.
void FolderMonitor::Rescan() {
    std::error_code ignored;
    for (const auto& [path, known] : std::map(entries))
        if (!std::filesystem::exists(std::filesystem::symlink_status(path, ignored))) Remove(path);
    Watch(root);
}

// No notice tells of the deletion of a folder that is still in use, such as a program's current one. Adding a watch
// again gives the same number while the path leads to the same folder.
bool FolderMonitor::IsRootWatched() const {
    const auto watched = folders.find(inotify_add_watch(notifications.Get(), root.c_str(), WATCHED));
    return watched != folders.end() && watched->second == root;
}

void FolderMonitor::DropRoot() {
    for (const auto& [path, known] : std::map(entries)) Remove(path);
    for (const auto& [watch, folder] : folders) inotify_rm_watch(notifications.Get(), watch);
    folders.clear();
    isRootThere = false;
    Report({FolderChange::Deleted, root, {}});
}

void FolderMonitor::Report(FolderChange change) {
    if (changes.empty() || changes.back() != change) changes.push_back(std::move(change));
}

} // namespace BrelkEngine::Platform
