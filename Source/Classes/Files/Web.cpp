#include "Classes/Files/Web.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Platform/System/Http.h"

namespace BrelkEngine {

namespace {

WString WebCacheRoot() {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine/WebCache";
}

} // namespace

String FetchUrl(const String& url) {
    Platform::HttpRequest request;
    request.url = url.Replace(" ", "%20");
    Platform::HttpResponse response = Platform::SendHttpRequest(request);
    return response.complete ? std::move(response.body) : std::string();
}

bool DownloadFile(const WString& url, const WString& destination, const DownloadCallback& callback,
                  std::shared_ptr<Object> extra) {
    Platform::HttpRequest request;
    request.url = String(url).Replace("\\", "//").Replace(" ", "%20").Replace("+", "%2B");
    if (callback) {
        request.progress = [&](uint64_t received, uint64_t total) {
            return callback(total == 0 ? 0.0f : static_cast<float>(received) / static_cast<float>(total), extra);
        };
    }
    return SaveFile(destination, [&](const std::shared_ptr<Stream>& file) {
        request.receive = [&](std::string_view bytes) {
            return file->Write(bytes.data(), bytes.size()) == bytes.size();
        };
        return Platform::SendHttpRequest(request).Succeeded();
    });
}

WString WebCachePath(const WString& url) {
    if (!IsUrl(url)) return {};
    const size_t schemeLength = url.find(u':');
    WString path = JoinPath(WebCacheRoot(), url.substr(0, schemeLength));
    for (const WString& name : SplitPath(url.substr(schemeLength + 1)))
        path = JoinPath(path, name == "." || name == ".." ? name.Replace(".", "%2E") : name);
    return path;
}

WString CacheUrl(const WString& url, bool refresh) {
    const WString path = WebCachePath(url);
    if (path.empty() || (!refresh && FileType(path, false) == FILE_FILE)) return path;
    if (const WString folder = ExtractDir(path); !CreateDir(folder, true)) {
        Print("Error: Failed to create directory \"" + folder + "\".");
        return {};
    }
    return DownloadFile(url, path) ? path : WString();
}

bool ClearWebCache() {
    const WString root = WebCacheRoot();
    return FileType(root, false) != FILE_FOLDER || DeleteDir(root, true);
}

} // namespace BrelkEngine
