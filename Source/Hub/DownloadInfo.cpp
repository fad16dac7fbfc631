#include "Hub/DownloadInfo.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Web.h"

namespace BrelkEngine::Hub {

std::shared_ptr<DownloadInfo> DownloadInfo::Start(const WString& url, const WString& file) {
    const auto job = std::make_shared<DownloadInfo>();
    job->thread = CreateThread([job, url, file] { job->ThreadMain(url, file); }, false);
    job->thread->Start();
    return job;
}

void DownloadInfo::ThreadMain(const WString& url, const WString& file) {
    const auto report = [this](float fraction, std::shared_ptr<Object>) {
        progress = fraction;
        return !cancelled;
    };
    result = DownloadFile(url, file, report) && !cancelled;
    if (!result && FileType(file, false) == FILE_FILE) DeleteFile(file);
}

} // namespace BrelkEngine::Hub
