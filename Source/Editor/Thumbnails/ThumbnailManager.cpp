#include "Editor/Thumbnails/ThumbnailManager.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Timer.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Browser/FilePath.h"
#include "Editor/Thumbnails/MaterialThumbnailGenerator.h"
#include "Editor/Thumbnails/ModelThumbnailGenerator.h"
#include "Editor/Thumbnails/ThumbnailImages.h"
#include "Editor/Thumbnails/ThumbnailReceiver.h"
#include "Platform/Desktop/FileIcons.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {

/// The part of a request that the worker sees.
struct ThumbnailJob {
    FilePath file;
    int size = 0;
    WString cacheFile;

    /// Null for a file that is neither a material nor a model.
    std::shared_ptr<ThumbnailGenerator> generator;

    bool scheduled = false;
    std::shared_ptr<Pixmap> result;
};

namespace {

constexpr int TICK_MILLISECONDS = 10;
constexpr int BLANK_SIZE = 16;

class WidgetThumbnailReceiver : public ThumbnailReceiver {
public:
    explicit WidgetThumbnailReceiver(const std::shared_ptr<Widget>& widget) : widget(widget) {}

    bool ReceiveThumbnail(std::shared_ptr<Pixmap> image, const WString&, int) override {
        if (const auto target = widget.lock()) target->SetPixmap(std::move(image));
        return true;
    }

private:
    std::weak_ptr<Widget> widget; // it owns the request, which owns this
};

/// Reading an entry of a package unpacks all of it into memory.
bool IsWorthUnpacking(const FilePath& file) {
    constexpr int64_t MAX_BYTES = 256 << 20;
    return !file.package || file.package->FileSize(file.path) <= MAX_BYTES;
}

std::shared_ptr<Pixmap> MakeThumbnail(const ThumbnailJob& job) {
    std::shared_ptr<Pixmap> image;
    try {
        if (IsWorthUnpacking(job.file))
            image = job.generator ? job.generator->Render(job.file, job.size) : GetImageThumbnail(job.file, job.size);
    } catch (const std::exception&) {
        // A file that is too large, or that changes while it is read, gets its icon like any other without a picture.
    }
    if (!image) image = GetShellThumbnail(job.file.path, job.size);
    return image ? image : CreatePixmap(BLANK_SIZE, BLANK_SIZE, TEXTURE_BGRA);
}

void WriteCacheFiles(Pixmap& image, const Json& metaData, const WString& cacheFile) {
    if (cacheFile.empty() || !CreateDir(ExtractDir(cacheFile), true)) return;
    image.Save(cacheFile, SAVE_QUIET);
    SaveFile(StripExt(cacheFile) + ".json", metaData.dump(1, '\t', false, Json::error_handler_t::replace));
}

} // namespace

WString GetThumbnailCacheFolder() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine/Thumbnails";
}

WString GetThumbnailCacheFile(const WString& path, const std::shared_ptr<Package>& package, int size) {
    const WString folder =
        AbsolutePath(GetThumbnailCacheFolder() + "/" + WString(size) + "_" + ExtractExt(path).Lower());
    const WString source = package ? JoinPath(package->GetPath(), path) : AbsolutePath(path);
    const WString file = AbsolutePath(folder + StripExt(source) + ".dds");
    return !source.empty() && !file.empty() && IsInsideDir(file, folder) ? file : WString();
}

ThumbnailManager::ThumbnailManager(const std::set<WString>& materialExtensions,
                                   const std::set<WString>& modelExtensions)
    : materialExtensions(materialExtensions), modelExtensions(modelExtensions),
      materialGenerator(std::make_shared<MaterialThumbnailGenerator>()),
      modelGenerator(std::make_shared<ModelThumbnailGenerator>()) {}

ThumbnailManager::~ThumbnailManager() {
    Stop();
}

void ThumbnailManager::Start() {
    ListenEvent(EVENT_TIMERTICK, nullptr, Self(), [this](const Event& event) {
        if (!timer || event.source != timer) return true;
        Deliver();
        return false;
    });
}

void ThumbnailManager::Stop() {
    materialGenerator->Cancel();
    modelGenerator->Cancel();
    {
        const std::lock_guard lock(mutex);
        stopping = true;
    }
    wake.notify_one();
    if (worker.joinable()) worker.join();

    timer.reset();
    // A receiver usually holds its request, so both would stay for ever.
    for (const auto& [key, pending] : std::exchange(inFlight, {}))
        if (const auto request = pending.lock()) request->receivers.clear();
}

std::shared_ptr<Object> ThumbnailManager::Request(const WString& path, std::shared_ptr<Package> package, int size,
                                                  std::shared_ptr<Object> receiver) {
    const Key key = package ? Key(package->GetPath(), path, size) : Key(path, {}, size);
    if (const auto known = completed.find(key); known != completed.end()) return known->second;
    if (stopping) return std::make_shared<ThumbnailRequest>();

    auto request = inFlight[key].lock();
    if (!request) {
        inFlight[key] = request = std::make_shared<ThumbnailRequest>();
        ThumbnailJob& job = *(request->job = std::make_shared<ThumbnailJob>());
        const WString extension = ExtractExt(path).Lower();
        if (materialExtensions.contains(extension))
            job.generator = materialGenerator;
        else if (modelExtensions.contains(extension))
            job.generator = modelGenerator;
        job.size = size;
        job.cacheFile = GetThumbnailCacheFile(path, package, size);
        job.file = FilePath(path, std::move(package));
    }
    if (auto listener = Cast<ThumbnailReceiver>(receiver)) request->receivers.insert(std::move(listener));
    Enqueue(request);
    return request;
}

void ThumbnailManager::RequestForWidget(const std::shared_ptr<Widget>& widget, const WString& path,
                                        std::shared_ptr<Package> package) {
    const int size = Max(widget->GetSize().x, widget->GetSize().y);
    const auto receiver = std::make_shared<WidgetThumbnailReceiver>(widget);
    const auto result = Request(path, std::move(package), size, receiver);
    const auto image = Cast<Pixmap>(result);
    widget->SetAttachedObject(image ? nullptr : result);
    if (image) receiver->ReceiveThumbnail(image, path, size);
}

void ThumbnailManager::Enqueue(const std::shared_ptr<ThumbnailRequest>& request) {
    if (!timer) timer = CreateTimer(TICK_MILLISECONDS);
    if (!worker.joinable()) {
        Desktop::UseDesktopIconTheme();
        worker = std::thread(&ThumbnailManager::Work, this);
    }
    const std::lock_guard lock(mutex);
    if (std::exchange(request->job->scheduled, true)) return;
    queue.push_back({request, request->job});
    wake.notify_one();
}

void ThumbnailManager::CancelPending() {
    const std::lock_guard lock(mutex);
    for (const QueueEntry& entry : queue) entry.job->scheduled = false;
    queue.clear();
}

void ThumbnailManager::Forget(const WString& path) {
    const auto erase = [](auto& map, const WString& from, const WString& to) {
        map.erase(map.lower_bound({from, {}, 0}), map.lower_bound({to, {}, 0}));
    };
    erase(inFlight, path, path + u'\0');
    erase(completed, path, path + u'\0');
    erase(completed, path + u'/', path + char16_t(u'/' + 1));
}

bool ThumbnailManager::IsDrawn(const WString& path) const {
    const WString extension = ExtractExt(path).Lower();
    return materialExtensions.contains(extension) || modelExtensions.contains(extension);
}

void ThumbnailManager::ForgetDrawn() {
    const auto isDrawn = [this](const auto& entry) { return IsDrawn(std::get<0>(entry.first)); };
    std::erase_if(inFlight, isDrawn);
    std::erase_if(completed, isDrawn);
}

std::shared_ptr<ThumbnailJob> ThumbnailManager::WaitForJob() {
    std::unique_lock lock(mutex);
    while (true) {
        wake.wait(lock, [&] { return stopping || !queue.empty(); });
        if (stopping) return nullptr;
        const QueueEntry entry = std::move(queue.front());
        queue.pop_front();
        if (!entry.request.expired()) return entry.job;
    }
}

void ThumbnailManager::Work() {
    while (const auto job = WaitForJob()) {
        const auto image = MakeThumbnail(*job);

        // From the moment that it is handed over, the image belongs to the main thread.
        const auto copy = image->Clone();
        const Json metaData = image->GetMetaData();
        {
            const std::lock_guard lock(mutex);
            if (stopping) return;
            job->result = image;
        }
        WriteCacheFiles(*copy, metaData, job->cacheFile);
    }
}

void ThumbnailManager::Deliver() {
    std::erase_if(inFlight, [](const auto& entry) { return entry.second.expired(); });
    const auto isMade = [&](const auto& entry) {
        const auto request = entry.second.lock();
        const std::lock_guard lock(mutex);
        return request && request->job->result;
    };

    // A receiver may make or drop requests, so each search starts afresh.
    for (bool shown = false; !shown;) {
        const auto entry = std::ranges::find_if(inFlight, isMade);
        if (entry == inFlight.end()) break;
        const auto request = entry->second.lock();
        const ThumbnailJob& job = *request->job;
        completed[entry->first] = job.result;
        inFlight.erase(entry);
        for (const auto& receiver : std::exchange(request->receivers, {}))
            shown |= receiver->ReceiveThumbnail(job.result, job.file.path, job.size);
    }
    if (inFlight.empty()) timer.reset();
}

} // namespace BrelkEngine::Editor
