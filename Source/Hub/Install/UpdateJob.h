#pragma once

#include "Hub/Install/Channels.h"
#include "Hub/Install/Installation.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace BrelkEngine::Hub {

/// Downloads what changed in a release channel into the update cache, and composes the patch script that installs it.
/// It never writes into the install folder. While DownloadUpdate() runs, other threads may only call Cancel() and
/// GetProgress().
class UpdateJob {
public:
    /// Archives no newer than `lastUpdateTime` count as installed.
    UpdateJob(WString installPath, ChannelRecord channel, String token, uint64_t lastUpdateTime);

    /// Blocks; call it once. On failure `errorText` says why.
    bool DownloadUpdate();

    void Cancel();

    /// From 0 to 1; moves once for each completed file.
    float GetProgress() const { return progress; }

    const WString installPath;
    const ChannelRecord channel;

    /// The pause before a failed transfer is tried again. It doubles each time.
    std::chrono::milliseconds firstRetryDelay{1000};

    bool succeeded = false;
    WString errorText;
    InstallScript script;

    /// What the script installs and what it deletes, as the release no longer has it. Relative to the install folder.
    std::set<String> installedFiles, obsoleteFiles;

private:
    struct Entry {
        WString name; // as the service lists it, with the platform's folder in front
        WString path; // below the install folder
        uint64_t time, size;

        bool IsArchive() const;
        WString CachePath() const;

        /// Whether a file is there with the service's own size and time.
        bool IsAt(const WString& file) const;
        String GetNote() const { return ReleaseNote(path, size, time); }
    };

    Json FetchFileList() const;
    std::vector<Entry> SelectEntries(const Json& list);

    /// Whether an earlier update has brought just this. The user may have changed it since.
    bool IsInstalled(const Entry& entry) const;
    void Fetch(const Entry& entry);
    bool Transfer(const Entry& entry) const;
    void ListContents(const Entry& entry);
    void AddPath(const WString& path, bool isFolder);

    /// The script copies and unpacks everything first, and gives the files their final names once all are whole.
    void ComposeScript(const std::vector<Entry>& entries);
    void Stage(const Entry& entry);

    void MoveStagedFiles();

    void FindObsoleteFiles();

    /// Lets files become folders, and the reverse. Only what was installed earlier is deleted for that.
    void MakeWay();
    void DeleteObstacle(const String& path);
    void StopIfCancelled(std::chrono::milliseconds patience = {});

    /// From earlier updates.
    std::set<String> earlierFiles, earlierNotes;

    /// What the release has unchanged: single files, and the folders of archives.
    std::set<String> unchangedFiles, unchangedArchives;

    /// Of all that is installed once the script has run.
    std::set<String> notes;

    /// All that the new files need, relative to the install folder.
    std::set<String> folders;

    const String token;
    const uint64_t lastUpdateTime;
    std::atomic<float> progress = 0;
    std::atomic<bool> cancelled = false;
    std::mutex mutex;
    std::condition_variable cancellation;
};

} // namespace BrelkEngine::Hub
