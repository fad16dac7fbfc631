#include "Classes/Files/FileSystemWatcher.h"

#include "Classes/Core/Event.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Platform/System/FolderMonitor.h"

namespace BrelkEngine {

namespace {

using Platform::FolderChange;

/// Lets the steps of one save or copy arrive together.
constexpr int SETTLE_MILLISECONDS = 400;

Event ToEvent(const FolderChange& change, const std::shared_ptr<Object>& watcher) {
    constexpr int IDS[] = {EVENT_FILECREATE, EVENT_FILEDELETE, EVENT_FILERENAME, EVENT_FILECHANGE};
    Event event(IDS[change.kind], watcher);
    event.text = FromDiskPath(change.path);
    if (change.kind == FolderChange::Renamed) {
        event.data = event.text.GetSize();
        event.text += FromDiskPath(change.oldPath);
    }
    return event;
}

void Watch(const std::shared_ptr<Platform::FolderMonitor>& monitor, const std::weak_ptr<Object>& owner) {
    while (monitor->Wait(SETTLE_MILLISECONDS))
        for (const FolderChange& change : monitor->TakeChanges())
            if (const auto watcher = owner.lock()) EmitEvent(ToEvent(change, watcher));
}

} // namespace

FileSystemWatcher::~FileSystemWatcher() {
    if (!thread.joinable()) return;
    monitor->Interrupt();
    // The thread holds a reference while it emits, and that may turn out to be the last.
    if (thread.get_id() == std::this_thread::get_id())
        thread.detach();
    else
        thread.join();
}

std::shared_ptr<FileSystemWatcher> CreateFileSystemWatcher(const WString& folder, bool subfolders) {
    auto watcher = std::make_shared<FileSystemWatcher>();
    watcher->monitor = Platform::FolderMonitor::Open(DiskPath(AbsolutePath(folder)), subfolders,
                                                     [](const std::string& name) { return IsTemporarySaveFile(name); });
    if (!watcher->monitor) return nullptr;
    watcher->thread = std::thread(Watch, watcher->monitor, watcher->weak_from_this());
    return watcher;
}

} // namespace BrelkEngine
