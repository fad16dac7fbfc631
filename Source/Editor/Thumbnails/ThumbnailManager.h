#pragma once

#include "Classes/Core/Object.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <tuple>

namespace BrelkEngine {

class Package;
class Pixmap;
class Timer;
class Widget;

namespace Editor {

class ThumbnailGenerator;
class ThumbnailReceiver;
struct ThumbnailJob;

/// Stands for an image that is being made. Letting go of it cancels the work.
class ThumbnailRequest : public Object {
    friend class ThumbnailManager;

    std::shared_ptr<ThumbnailJob> job;
    std::set<std::shared_ptr<ThumbnailReceiver>> receivers;
};

/// Makes preview images of files one after the other on a thread of its own, and hands them out on the main thread, a
/// few at a time. Finished images are kept in memory and written to the cache folder. Main thread only.
class ThumbnailManager : public Object {
public:
    /// The sets hold lower-case extensions, are read at each request and must outlive the manager.
    ThumbnailManager(const std::set<WString>& materialExtensions, const std::set<WString>& modelExtensions);
    ~ThumbnailManager() override;

    /// Listens for its timer; nothing is delivered before.
    void Start();

    /// Gives up the image in progress and ends the thread for good.
    void Stop();

    /// Gives the Pixmap, at most `size` pixels wide and high, when it is known. Otherwise gives a ThumbnailRequest
    /// that calls the receiver later, provided that the caller keeps it. `path` lies in `package` when one is given.
    std::shared_ptr<Object> Request(const WString& path, std::shared_ptr<Package> package, int size,
                                    std::shared_ptr<Object> receiver);

    /// Shows a file's thumbnail on any widget, whose attached object keeps the request.
    void RequestForWidget(const std::shared_ptr<Widget>& widget, const WString& path, std::shared_ptr<Package> package);

    /// Drops the work that has not begun. Requesting such an image again resumes it.
    void CancelPending();
    void ClearCompleted() { completed.clear(); }

    /// Drops the images of a file, package or folder on disk that has changed.
    void Forget(const WString& path);

    /// Whether the image is drawn with other files as well: that of a material or a model, with its
    /// textures and geometry.
    bool IsDrawn(const WString& path) const;

    /// Drops all images of that kind, after such a file has changed.
    void ForgetDrawn();

private:
    /// The file on disk, the entry when that is a package, and the size.
    using Key = std::tuple<WString, WString, int>;

    struct QueueEntry {
        std::weak_ptr<ThumbnailRequest> request; // never locked by the worker, which must not destroy receivers
        std::shared_ptr<ThumbnailJob> job;
    };

    void Enqueue(const std::shared_ptr<ThumbnailRequest>& request);
    std::shared_ptr<ThumbnailJob> WaitForJob();
    void Work();
    void Deliver();

    const std::set<WString>& materialExtensions;
    const std::set<WString>& modelExtensions;
    const std::shared_ptr<ThumbnailGenerator> materialGenerator, modelGenerator;

    std::map<Key, std::weak_ptr<ThumbnailRequest>> inFlight;
    std::map<Key, std::shared_ptr<Pixmap>> completed;

    /// Runs only while something is in flight.
    std::shared_ptr<Timer> timer;

    std::mutex mutex; // guards `queue`, `stopping` and the state of every job
    std::condition_variable wake;
    std::deque<QueueEntry> queue;
    bool stopping = false;
    std::thread worker;
};

/// Where made images are written.
WString GetThumbnailCacheFolder();

/// The file in that folder for an image of a file; empty when the path would lead out of the folder.
WString GetThumbnailCacheFile(const WString& path, const std::shared_ptr<Package>& package, int size);

} // namespace Editor
} // namespace BrelkEngine
