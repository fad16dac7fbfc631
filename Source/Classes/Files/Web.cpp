#include "Classes/Files/Web.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Platform/System/Http.h"

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>

namespace BrelkEngine {

namespace {

/// A read holds up its caller, often a whole window, so it gives up on a server that does not answer. One that does may
/// take its time, but not for ever.
std::atomic<int> silenceLimit = 5;
constexpr int SHORT_SILENCE_LIMIT = 1, LONGEST_SECONDS = 3600;

constexpr uint64_t MAX_DOWNLOAD_BYTES = uint64_t(1) << 40;

/// Servers that have kept a read waiting in vain. The next reads from them fail at once for a while, since a folder of
/// materials may name one a hundred times.
class SilentServers {
public:
    void Add(const WString& server) {
        const std::scoped_lock lock(mutex);
        ignoredUntil[server] = Clock::now() + std::chrono::minutes(1);
    }

    bool Includes(const WString& server) {
        const std::scoped_lock lock(mutex);
        std::erase_if(ignoredUntil, [](const auto& entry) { return entry.second < Clock::now(); });
        return ignoredUntil.contains(server);
    }

    /// With several of them the network itself may be down, and then every other server would take its time too.
    bool AreSeveral() {
        const std::scoped_lock lock(mutex);
        return ignoredUntil.size() >= SEVERAL;
    }

private:
    static constexpr size_t SEVERAL = 3;
    using Clock = std::chrono::steady_clock;
    std::mutex mutex;
    std::map<WString, Clock::time_point> ignoredUntil;
};

WString WebCacheRoot() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine/WebCache";
}

/// The scheme, host and port.
WString GetServer(const WString& url) {
    return url.substr(0, url.find_first_of(u"/\\", url.find(u"://") + 3));
}

/// On failure or an error status the destination is untouched.
bool Download(const WString& url, const WString& destination, Platform::HttpRequest request,
              Platform::HttpResponse& response) {
    request.url = String(url).Replace("\\", "//").Replace(" ", "%20").Replace("+", "%2B");
    return SaveFile(destination, [&](const std::shared_ptr<Stream>& file) {
        request.receive = [&](std::string_view bytes) {
            return file->Write(bytes.data(), bytes.size()) == bytes.size();
        };
        response = Platform::SendHttpRequest(request);
        return response.Succeeded();
    });
}

/// Makes a folder of the cache, even where the reply to a shorter address lies.
bool MakeCacheFolder(const WString& folder) {
    for (WString above = folder; IsInsideDir(above, WebCacheRoot()); above = ExtractDir(above)) DeleteFile(above);
    return CreateDir(folder, true);
}

} // namespace

String FetchUrl(const String& url) {
    Platform::HttpRequest request;
    request.url = url.Replace(" ", "%20");
    request.timeoutSeconds = LONGEST_SECONDS;
    Platform::HttpResponse response = Platform::SendHttpRequest(request);
    return response.complete ? std::move(response.body) : std::string();
}

bool DownloadFile(const WString& url, const WString& destination, const DownloadCallback& callback,
                  std::shared_ptr<Object> extra) {
    Platform::HttpRequest request;
    request.maxBytes = MAX_DOWNLOAD_BYTES;
    if (callback) {
        request.progress = [&](uint64_t received, uint64_t total) {
            return callback(total == 0 ? 0.0f : static_cast<float>(received) / static_cast<float>(total), extra);
        };
    }
    Platform::HttpResponse response;
    return Download(url, destination, request, response);
}

WString WebCachePath(const WString& url) {
    if (!IsUrl(url)) return {};
    constexpr size_t MAX_NAME_BYTES = 255;
    const size_t schemeLength = url.find(u':');
    WString path = JoinPath(WebCacheRoot(), url.substr(0, schemeLength));
    std::vector<WString> names = WString(url.substr(schemeLength + 3)).Replace("\\", "/").Split("/");
    if (names.size() == 1 || url.ends_with(u'/')) names.emplace_back(); // which Split() leaves out
    for (const WString& name : names) {
        String bytes = name.empty() ? "?" : name == "." || name == ".." ? name.Replace(".", "%2E") : name;
        for (; bytes.size() > MAX_NAME_BYTES; bytes.erase(0, MAX_NAME_BYTES))
            path = JoinPath(path, bytes.substr(0, MAX_NAME_BYTES));
        path = JoinPath(path, bytes);
    }
    return FileType(path, false) == FILE_FOLDER ? JoinPath(path, "?") : path;
}

WString CacheUrl(const WString& url, bool refresh, uint64_t maxBytes) {
    const WString path = WebCachePath(url), server = GetServer(url);
    if (path.empty() || (!refresh && FileType(path, false) == FILE_FILE)) return path;
    if (const WString folder = ExtractDir(path); !MakeCacheFolder(folder)) {
        Print("Error: Failed to create directory \"" + folder + "\".");
        return {};
    }

    auto& silentServers = Core::Global<SilentServers>();
    const bool ignored = silentServers.Includes(server);
    Platform::HttpRequest request;
    request.timeoutSeconds = LONGEST_SECONDS;
    request.stallSeconds = silentServers.AreSeveral() ? SHORT_SILENCE_LIMIT : silenceLimit.load();
    request.maxBytes = maxBytes;
    Platform::HttpResponse response;
    response.error = ignored ? "The server has just kept another request waiting" : "The web cache cannot be written";
    if (!ignored && Download(url, path, request, response)) return path;
    if (response.silent) silentServers.Add(server);
    if (!response.complete) Print("Error: Failed to read \"" + url + "\": " + response.error);
    return {};
}

void SetSilenceLimit(int seconds) {
    silenceLimit = seconds;
}

bool ClearWebCache() {
    const WString root = WebCacheRoot();
    return FileType(root, false) != FILE_FOLDER || DeleteDir(root, true);
}

} // namespace BrelkEngine
