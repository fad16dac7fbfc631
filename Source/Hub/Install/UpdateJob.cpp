#include "Hub/Install/UpdateJob.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Hub/Archives.h"
#include "Hub/Client.h"
#include "Hub/Install/Installation.h"
#include "Hub/WebClient.h"
#include "Platform/System/Http.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr int DOWNLOAD_ATTEMPTS = 4;
constexpr int HTTP_OK = 200;
constexpr const char *INSTALL = "INSTALLPATH", *TEMP = "TEMPPATH";

/// Ends the job with a text for the user.
struct UpdateError {
    WString text;
};

/// Even a service on this machine may not hand the download over to plain HTTP, which anybody on the way could answer.
Platform::HttpRequest MakeRequest(const String& url, const std::atomic<bool>& cancelled) {
    Platform::HttpRequest request;
    request.url = url;
    request.redirects = Platform::Redirects::HttpsOnly;
    request.progress = [&cancelled](uint64_t, uint64_t) { return !cancelled; };
    return request;
}

bool IsAtLeastAsNew(const WString& file, uint64_t time) {
    return FileType(file, false) == FILE_FILE && std::cmp_greater_equal(FileTime(file, false), time);
}

/// The file list has no permissions, so programs are known by their first bytes.
bool IsProgram(const WString& path) {
    char start[4] = {};
    const auto file = ReadFile(path, LOAD_QUIET);
    if (file && file->GetSize() >= sizeof start) file->Read(start, sizeof start);
    const std::string_view magic(start, sizeof start);
    return magic == "\177ELF" || magic.starts_with("#!");
}

} // namespace

bool UpdateJob::Entry::IsArchive() const {
    return ExtractExt(path) == "zip";
}

WString UpdateJob::Entry::CachePath() const {
    return GetUpdateCacheFolder() + "/" + path;
}

UpdateJob::UpdateJob(WString installPath, ChannelRecord channel, String token, uint64_t lastUpdateTime)
    : installPath(std::move(installPath)), channel(std::move(channel)), token(std::move(token)),
      lastUpdateTime(lastUpdateTime) {}

void UpdateJob::Cancel() {
    std::scoped_lock lock(mutex);
    cancelled = true;
    cancellation.notify_all();
}

void UpdateJob::StopIfCancelled(std::chrono::milliseconds patience) {
    std::unique_lock lock(mutex);
    if (cancellation.wait_for(lock, patience, [this] { return cancelled.load(); }))
        throw UpdateError{"Update canceled."};
}

bool UpdateJob::DownloadUpdate() try {
    if (!IsServiceSecure())
        throw UpdateError{"Programs are only installed from a service that uses HTTPS or runs on this machine."};
    if (!CreatePrivateDir(GetUpdateFolder()) || !CreateDir(GetUpdateCacheFolder()))
        throw UpdateError{"Failed create directory \"" + GetUpdateCacheFolder() + "\"."};

    const std::vector<Entry> entries = SelectEntries(FetchFileList());
    double total = 0, done = 0;
    for (const Entry& entry : entries) total += entry.size;

    BeginScript(entries);
    for (const Entry& entry : entries) {
        StopIfCancelled();
        Fetch(entry);
        entry.IsArchive() ? AddArchive(entry) : AddFile(entry);
        done += entry.size;
        if (total > 0) progress = static_cast<float>(done / total);
    }
    StopIfCancelled();
    return succeeded = true;
} catch (const UpdateError& error) {
    errorText = error.text;
    return false;
}

Json UpdateJob::FetchFileList() const {
    const String url =
        ReleaseUrl("listfiles", {{"version", channel.name}, {"authtoken", token}, {"clientversion", ClientVersion}});
    const Platform::HttpResponse response = Platform::SendHttpRequest(MakeRequest(url, cancelled));

    const Json reply = ParseJson(response.body);
    if (const Json& list = Member(reply, "results"); response.Succeeded() && list.is_array()) return list;
    const WString reason = JsonToWString(Member(reply, "error"));
    throw UpdateError{reason.empty() ? "Failed to retrieve file info." : reason};
}

std::vector<UpdateJob::Entry> UpdateJob::SelectEntries(const Json& list) const {
    std::vector<Entry> entries;
    std::set<WString> paths;
    for (const Json& item : list) {
        if (Member(item, "type") != FILE_FILE || !Member(item, "size").is_number()) continue;
        const WString name = JsonToWString(Member(item, "name"));
        const Entry entry{name, name.Mid(name.Find("/") + 1), JsonToUnsigned(Member(item, "time")),
                          JsonToUnsigned(Member(item, "size"))};

        const WString platform = name.substr(0, name.find(u'/'));
        if (platform != "common" && platform != "linux") continue;
        if (entry.path.empty() || entry.path.Contains("..") || FindIllegalCharacter(entry.path)) continue;
        if (entry.IsArchive() && entry.time <= lastUpdateTime) continue;
        if (IsAtLeastAsNew(installPath + "/" + entry.path, entry.time)) continue;
        if (paths.insert(entry.path).second) entries.push_back(entry);
    }
    return entries;
}

void UpdateJob::BeginScript(const std::vector<Entry>& entries) {
    script.AddSection("Directory where program will be installed");
    script.SetVariable(INSTALL, installPath);
    script.AddSection("Directory where temporary files are stored");
    script.SetVariable(TEMP, GetUpdateCacheFolder());

    script.AddSection("Create directory structure");
    std::set<WString> folders;
    for (const Entry& entry : entries) folders.insert(ExtractDir(entry.path));
    for (const WString& folder : folders) script.AddBatched("mkdir -p", InstallScript::Below(INSTALL, folder));
    script.AddSection("Move and extract files");
}

void UpdateJob::Fetch(const Entry& entry) {
    const WString file = entry.CachePath();
    CreateDir(ExtractDir(file), true);
    if (entry.size == 0) {
        if (!CreateFile(file)) throw UpdateError{"Failed to create file \"" + file + "\""};
    } else if (!IsAtLeastAsNew(file, entry.time) || std::cmp_not_equal(FileSize(file, false), entry.size)) {
        auto delay = firstRetryDelay;
        for (int attempt = 1; !Transfer(entry); ++attempt, delay *= 2) {
            if (attempt == DOWNLOAD_ATTEMPTS)
                throw UpdateError{"Failed to download file \"" + StripDir(entry.path) + "\""};
            StopIfCancelled(delay);
        }
    }
    SetFileTime(file, static_cast<int64_t>(entry.time));
}

bool UpdateJob::Transfer(const Entry& entry) const {
    return SaveFile(entry.CachePath(), [&](const std::shared_ptr<Stream>& file) {
        uint64_t received = 0;
        Platform::HttpRequest request = MakeRequest(
            ReleaseUrl("download", {{"file", entry.name}, {"version", channel.name}, {"authtoken", token}}), cancelled);
        request.receive = [&](std::string_view bytes) {
            received += bytes.size();
            return received <= entry.size && file->Write(bytes.data(), bytes.size()) == bytes.size();
        };
        const Platform::HttpResponse response = Platform::SendHttpRequest(request);
        return response.complete && response.status == HTTP_OK && received == entry.size;
    });
}

void UpdateJob::AddFile(const Entry& entry) {
    const String source = InstallScript::Below(TEMP, entry.path);
    if (IsProgram(entry.CachePath())) script.AddLine("chmod +x " + source);
    script.AddBatched("mv -f -t " + InstallScript::Below(INSTALL, ExtractDir(entry.path)), source);
    installedFiles.insert(entry.path);
}

void UpdateJob::AddArchive(const Entry& entry) {
    const auto members = ScreenArchive(entry.CachePath(), ArchiveLinks::AllowDownward);
    if (!members) {
        DeleteFile(entry.CachePath());
        throw UpdateError{"The archive \"" + StripDir(entry.path) + "\" is damaged or unsafe."};
    }
    const WString folder = ExtractDir(entry.path);
    for (const String& member : *members)
        if (!member.EndsWith("/")) installedFiles.insert(JoinPath(folder, member));

    // Projects are compared with their templates by time, so these must not look changed after every update.
    String line;
    for (const String& word : UnpackCommand(entry.path.StartsWith("Templates/"))) line += word + " ";
    script.AddLine(line + InstallScript::Below(TEMP, entry.path) + " -C " + InstallScript::Below(INSTALL, folder));
}

} // namespace BrelkEngine::Hub
