#include "Hub/Install/UpdateJob.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/GUI/Shell.h"
#include "Hub/Archives.h"
#include "Hub/Client.h"
#include "Hub/Utilities.h"
#include "Hub/WebClient.h"
#include "Platform/System/Disk.h"
#include "Platform/System/Http.h"

#include <filesystem>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace fs = std::filesystem;

namespace {

constexpr int DOWNLOAD_ATTEMPTS = 4;
constexpr int HTTP_OK = 200;
constexpr int STALL_SECONDS = 60, LIST_SECONDS = 300;
constexpr const char *INSTALL = InstallScript::INSTALL, *STAGE = InstallScript::STAGE, *TEMP = "TEMPPATH";
constexpr std::chrono::milliseconds SCRIPT_CHECK_DELAY{100};

/// What the service may name a file with. Archives are free to use any name.
constexpr std::u16string_view ALLOWED_CHARACTERS =
    u"abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789./_-+#()$ ";

/// Ends the job with a text for the user.
struct UpdateError {
    WString text;
};

/// Takes its time, since the user can cancel it. Even a service on this machine may not hand the download over to plain
/// HTTP, which anybody on the way could answer.
Platform::HttpRequest MakeRequest(const String& url, const std::atomic<bool>& cancelled) {
    auto request = MakeQuery(url);
    request.timeoutSeconds = 0;
    request.stallSeconds = STALL_SECONDS;
    request.redirects = Platform::Redirects::HttpsOnly;
    request.progress = [&cancelled](uint64_t, uint64_t) { return !cancelled; };
    return request;
}

/// The file list has no permissions, so programs are known by their first bytes.
bool IsProgram(const WString& path) {
    char start[4] = {};
    const auto file = ReadFile(path, LOAD_QUIET);
    if (file && file->GetSize() >= sizeof start) file->Read(start, sizeof start);
    const std::string_view magic(start, sizeof start);
    return magic == "\177ELF" || magic.starts_with("#!");
}

/// Deletes what an older release has left in the cache: a file where a folder is needed now, or the reverse.
void ClearCachePath(const WString& path) {
    WString place = GetUpdateCacheFolder();
    for (const WString& folder : SplitPath(ExtractDir(path)))
        if (place += "/" + folder; FileType(place, false) == FILE_FILE) DeleteFile(place);
    if (place = GetUpdateCacheFolder() + "/" + path; FileType(place, false) == FILE_FOLDER) DeleteDir(place, true);
}

} // namespace

bool UpdateJob::Entry::IsArchive() const {
    return ExtractExt(path) == "zip";
}

WString UpdateJob::Entry::CachePath() const {
    return GetUpdateCacheFolder() + "/" + path;
}

bool UpdateJob::Entry::IsAt(const WString& file) const {
    return FileType(file, false) == FILE_FILE && std::cmp_equal(FileSize(file, false), size) &&
           std::cmp_equal(FileTime(file, false), time);
}

UpdateJob::UpdateJob(WString installPath, ChannelRecord channel, String token, uint64_t lastUpdateTime)
    : installPath(std::move(installPath)), channel(std::move(channel)), script(this->installPath),
      token(std::move(token)), lastUpdateTime(lastUpdateTime) {}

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
    if (installPath.empty()) throw UpdateError{"The folder to install into is missing. Please start the program anew."};
    if (!CreatePrivateDir(GetUpdateFolder()) || !CreateDir(GetUpdateCacheFolder()))
        throw UpdateError{"Failed create directory \"" + GetUpdateCacheFolder() + "\"."};

    // A launcher that was killed may have left its script at work.
    while (Platform::IsLocked(DiskPath(installPath))) StopIfCancelled(SCRIPT_CHECK_DELAY);

    earlierFiles = LoadInstalledFiles();
    earlierNotes = LoadReleaseNotes(installPath);
    const std::vector<Entry> entries = SelectEntries(FetchFileList());
    double total = 0, done = 0;
    for (const Entry& entry : entries) total += entry.size;

    for (const Entry& entry : entries) {
        StopIfCancelled();
        Fetch(entry);
        ListContents(entry);
        done += entry.size;
        if (total > 0) progress = static_cast<float>(done / total);
    }
    StopIfCancelled();
    ComposeScript(entries);
    return succeeded = true;
} catch (const UpdateError& error) {
    errorText = error.text;
    return false;
}

Json UpdateJob::FetchFileList() const {
    const String url =
        ReleaseUrl("listfiles", {{"version", channel.name}, {"authtoken", token}, {"clientversion", ClientVersion}});
    Platform::HttpRequest request = MakeRequest(url, cancelled);
    request.timeoutSeconds = LIST_SECONDS;
    const Platform::HttpResponse response = SendSecret(request);

    const Json reply = ParseJson(response.body);
    if (const Json& list = Member(reply, "results"); response.Succeeded() && list.is_array()) return list;
    const WString reason = ShownText(Member(reply, "error"));
    throw UpdateError{reason.empty() ? "Failed to retrieve file info." : reason};
}

std::vector<UpdateJob::Entry> UpdateJob::SelectEntries(const Json& list) {
    std::vector<Entry> entries;
    std::set<WString> paths;
    for (const Json& item : list) {
        if (Member(item, "type") != FILE_FILE) continue;
        const WString name = JsonToWString(Member(item, "name")), place = PathInFolder(name).value_or("");
        const Entry entry{name, place.Mid(place.Find("/") + 1), JsonToUnsigned(Member(item, "time")),
                          JsonToUnsigned(Member(item, "size"))};

        const WString platform = place.substr(0, place.find(u'/'));
        if (platform != "common" && platform != "linux") continue;
        if (StripDir(name) != StripDir(place)) continue; // "a/" and "a/." are folders
        if (!MayInstall(entry.path) || entry.path.Contains("..")) continue;
        if (name.find_first_not_of(ALLOWED_CHARACTERS) != WString::npos) continue;
        if (Member(item, "size").is_number() && !IsInstalled(entry)) {
            if (!paths.insert(entry.path).second) continue;
            entries.push_back(entry);
        } else if (entry.IsArchive()) {
            unchangedArchives.insert(ExtractDir(entry.path));
        } else {
            unchangedFiles.insert(entry.path);
        }
        notes.insert(entry.GetNote());
    }
    return entries;
}

bool UpdateJob::IsInstalled(const Entry& entry) const {
    const bool noted = earlierNotes.contains(entry.GetNote());
    if (entry.IsArchive()) return noted && entry.time <= lastUpdateTime;
    const WString file = installPath + "/" + entry.path;
    return entry.IsAt(file) || (noted && earlierFiles.contains(entry.path) && FileType(file, false) == FILE_FILE);
}

void UpdateJob::Fetch(const Entry& entry) {
    const WString file = entry.CachePath();
    ClearCachePath(entry.path);
    CreateExactDir(ExtractDir(file));
    if (entry.size == 0) {
        if (!CreateFile(file)) throw UpdateError{"Failed to create file \"" + file + "\""};
    } else if (!entry.IsAt(file)) {
        auto delay = firstRetryDelay;
        for (int attempt = 1; !Transfer(entry); ++attempt, delay *= 2) {
            const WString failure = "Failed to download file \"" + StripDir(entry.path) + "\"";
            if (const WString reason = TakeSaveError(); !reason.empty()) throw UpdateError{failure + ": " + reason};
            if (attempt == DOWNLOAD_ATTEMPTS) throw UpdateError{failure};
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
        request.maxBytes = UINT64_MAX; // but for the listed size
        request.receive = [&](std::string_view bytes) {
            received += bytes.size();
            return received <= entry.size && file->Write(bytes.data(), bytes.size()) == bytes.size();
        };
        const Platform::HttpResponse response = SendSecret(request);
        return response.complete && response.status == HTTP_OK && received == entry.size;
    });
}

void UpdateJob::ListContents(const Entry& entry) {
    if (!entry.IsArchive()) return AddPath(entry.path, false);

    const auto members = ScreenArchive(entry.CachePath(), ArchiveLinks::AllowDownward);
    const auto findPlace = [folder = ExtractDir(entry.path)](const String& member) {
        const WString inside = PathInFolder(member).value_or("");
        return inside.empty() ? folder : JoinPath(folder, inside);
    };
    const auto isRefused = [&](const String& member) {
        const WString place = findPlace(member);
        return FindIllegalCharacter(member) || (!place.empty() && !MayInstall(place));
    };
    if (!members || std::ranges::any_of(*members, isRefused)) {
        DeleteFile(entry.CachePath());
        throw UpdateError{"The archive \"" + StripDir(entry.path) + "\" is damaged or unsafe."};
    }
    for (const String& member : *members) AddPath(findPlace(member), member.EndsWith("/"));
}

void UpdateJob::AddPath(const WString& path, bool isFolder) {
    if (!path.empty()) (isFolder ? folders : installedFiles).insert(path);
    for (WString folder = ExtractDir(path); !folder.empty(); folder = ExtractDir(folder)) folders.insert(folder);
}

void UpdateJob::ComposeScript(const std::vector<Entry>& entries) {
    script.AddSection("Directory where temporary files are stored");
    script.SetVariable(TEMP, GetUpdateCacheFolder());

    script.AddSection("Put the new files together, for everybody to read");
    script.AddLine("umask 022");
    std::set<WString> stageFolders = {""};
    for (const Entry& entry : entries) stageFolders.insert(ExtractDir(entry.path));
    for (const WString& folder : stageFolders) script.AddBatched("mkdir -p", InstallScript::Below(STAGE, folder));
    for (const Entry& entry : entries) Stage(entry);
    script.AddLine("chmod -R u+rwX,go+rX,go-w \"$STAGEPATH\"");
    script.AddLine("sync -f \"$STAGEPATH\"");

    // A script that does not come to its end leaves files of both releases.
    AddFileCommands(script);
    std::set<String> lastingNotes;
    std::ranges::set_intersection(earlierNotes, notes, std::inserter(lastingNotes, lastingNotes.end()));
    AddReleaseNotes(script, lastingNotes);

    FindObsoleteFiles();
    MakeWay();
    if (!obsoleteFiles.empty()) {
        script.AddSection("Delete what the release no longer has");
        AddRemoval(script, installPath, obsoleteFiles);
    }

    script.AddSection("Move the new files to their places");
    for (const String& folder : folders) script.AddBatched("mkdir -p", InstallScript::Below(INSTALL, folder));
    MoveStagedFiles();
    AddReleaseNotes(script, notes);

    script.AddSection("Delete the downloads that are installed now");
    for (const Entry& entry : entries)
        if (!entry.IsArchive()) script.AddBatched("rm -f", InstallScript::Below(TEMP, entry.path));

    // An empty folder is recorded like a file, so that it goes again.
    const auto isBelow = [](const String& folder, const std::set<String>& paths) {
        const auto next = paths.lower_bound(folder + "/");
        return next != paths.end() && next->StartsWith(folder + "/");
    };
    for (const String& folder : folders)
        if (!isBelow(folder, folders) && !isBelow(folder, installedFiles)) installedFiles.insert(folder);
}

void UpdateJob::Stage(const Entry& entry) {
    const String source = InstallScript::Below(TEMP, entry.path),
                 folder = InstallScript::Below(STAGE, ExtractDir(entry.path));

    // Projects are compared with their templates by time, so these must not look changed after every update. All else
    // gets the time of the installation, or a game would not be built anew with the new headers and libraries.
    const bool keepTime = entry.path.StartsWith("Templates/");
    if (!entry.IsArchive()) {
        const String mode = IsProgram(entry.CachePath()) ? "-m 755" : "-m 644";
        return script.AddBatched("install " + mode + (keepTime ? " -p" : "") + " -t " + folder, source);
    }
    String line;
    for (const String& word : UnpackCommand(keepTime)) line += word + " ";
    script.AddLine(line + source + " -C " + folder);
}

void UpdateJob::MoveStagedFiles() {
    // Few at a time, so that there is no moment for the user to change one between its check and its move.
    constexpr int CLAIM_SIZE = 100;
    for (auto next = installedFiles.begin(); next != installedFiles.end();) {
        auto moved = next;
        for (int count = 0; count < CLAIM_SIZE && next != installedFiles.end(); ++count, ++next)
            script.AddBatched("claim", QuoteArgument(*next));
        for (; moved != next; ++moved)
            script.AddBatched("mv -f -t " + InstallScript::Below(INSTALL, ExtractDir(*moved)),
                              InstallScript::Below(STAGE, *moved));
    }
}

void UpdateJob::FindObsoleteFiles() {
    // A list that offers nothing is a fault of the service, and what an archive held that is not read again is unknown.
    if (installedFiles.empty() && unchangedFiles.empty()) return;
    const auto mayComeFromArchive = [this](const String& path) {
        return std::ranges::any_of(
            unchangedArchives, [&](const String& folder) { return folder.empty() || path.StartsWith(folder + "/"); });
    };
    for (const String& file : earlierFiles) {
        const auto place = PathInFolder(file); // earlier launchers noted "a//b" as it was listed
        if (place && !installedFiles.contains(file) && !unchangedFiles.contains(*place) && !mayComeFromArchive(file) &&
            !FindIllegalCharacter(file))
            obsoleteFiles.insert(file);
    }
}

void UpdateJob::MakeWay() {
    script.AddSection("Delete old files in the place of new folders, and the reverse");
    const fs::path root = DiskPath(installPath);
    std::error_code missing;
    for (const String& folder : folders) {
        const fs::path place = root / folder.c_str();
        const bool usersLink = !earlierFiles.contains(folder) && fs::is_directory(place, missing);
        const fs::file_status status = fs::symlink_status(place, missing);
        if (fs::exists(status) && !fs::is_directory(status) && !usersLink) DeleteObstacle(folder);
    }
    for (const String& file : installedFiles) {
        const fs::path place = root / file.c_str();
        if (!fs::is_directory(fs::symlink_status(place, missing))) continue;
        for (const auto& entry : fs::recursive_directory_iterator(place, missing))
            if (entry.is_symlink() || !entry.is_directory())
                DeleteObstacle(entry.path().lexically_relative(root).string());
        script.AddLine("find " + InstallScript::Below(INSTALL, file) + " -depth -type d -exec rmdir {} +");
    }
}

void UpdateJob::DeleteObstacle(const String& path) {
    if (!earlierFiles.contains(path))
        throw UpdateError{"\"" + installPath + "/" + path +
                          "\" is in the way of a new file. Please move it elsewhere."};
    script.AddBatched("remove", QuoteArgument(path));
}

} // namespace BrelkEngine::Hub
