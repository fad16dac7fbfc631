#include "Hub/Install/InstallPanel.h"

#include "Classes/Core/ScopedFlag.h"
#include "Classes/Core/Thread.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Timer.h"
#include "Hub/Client.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/Installation.h"
#include "Hub/Install/UpdateJob.h"
#include "Hub/Launcher.h"
#include "Hub/Pages/SettingsPanel.h"
#include "Hub/Projects/ProjectsPanel.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr int PROGRESS_MILLISECONDS = 100;
constexpr const char* INSTALL_FAILURE = "Installation failed.";

constexpr const char* PATCH_README =
    "Run \"patch.sh\" as administrator to complete the installation. You should leave the contents of this folder "
    "as-is to minimize redundant downloads.";
constexpr const char* REMOVE_README =
    "Run \"remove.sh\" as administrator to uninstall the installation. It's safe to delete this folder when you are "
    "done uninstalling the program.";

/// `complaint` is what the script said last.
WString ExplainFailure(InstallScript::Outcome outcome, const WString& installFolder, const WString& failure,
                       const String& complaint) {
    if (outcome == InstallScript::Outcome::Failed && !complaint.empty()) return failure + "\n\n" + complaint;
    if (outcome != InstallScript::Outcome::NoRights) return failure;
    return "Administrator rights are needed to change \"" + installFolder +
           "\", and \"pkexec\" could not get them. Switch on \"Run install scripts manually\" in the settings to "
           "run the script yourself.";
}

/// Runs the job's script, or hands it to a user who has asked for that, and records what it installs. Gives the reason
/// when that fails.
WString ApplyPatch(const UpdateJob& job) {
    const WString path = GetUpdateFolder() + "/patch.sh";
    const bool manual = SettingsPage->RunsScriptsManually();
    if (!job.script.Save(path, PATCH_README, manual) || !NotePendingFiles(job.installedFiles)) return INSTALL_FAILURE;

    if (manual) {
        RevealFile(path);
        return CommitInstalledFiles() ? "" : INSTALL_FAILURE;
    }
    String complaint;
    const auto outcome = InstallScript::Run(path, job.installPath, &complaint);
    if (outcome != InstallScript::Outcome::Succeeded)
        return ExplainFailure(outcome, job.installPath, INSTALL_FAILURE, complaint);
    return CommitInstalledFiles(job.obsoleteFiles) ? "" : INSTALL_FAILURE;
}

/// The same for a removal. Tells the user why it failed, unless they refused it themselves.
bool RemoveInstalledFiles(const WString& installFolder, const Json& recorded) {
    const WString folder = GetClientFolder() + "/Temp/Remove", path = folder + "/remove.sh";
    const bool manual = SettingsPage->RunsScriptsManually();
    if (!CreatePrivateDir(folder)) {
        ShowError("Failed to create temporary folder.");
        return false;
    }
    if (!ComposeRemovalScript(installFolder, recorded).Save(path, REMOVE_README, manual)) {
        ShowError("Failed to create uninstall script.");
        return false;
    }
    ClearUpdateCache();

    if (manual) {
        RevealFile(path);
        return true;
    }
    String complaint;
    const auto outcome = InstallScript::Run(path, installFolder, &complaint);
    if (outcome == InstallScript::Outcome::Failed || outcome == InstallScript::Outcome::NoRights)
        ShowError(ExplainFailure(outcome, installFolder, "Uninstall failed.", complaint));
    return outcome == InstallScript::Outcome::Succeeded;
}

} // namespace

void InstallPanel::StartUpdate(const WString& name) {
    const uint64_t lastUpdateTime = JsonToUnsigned(Member(ClientSettings, "lastUpdateTime"));
    const auto listed = std::ranges::find(channels, name, &ChannelRecord::name);
    const ChannelRecord channel{name, listed != channels.end() ? listed->time : lastUpdateTime};

    job = std::make_shared<UpdateJob>(CurrentDir(), channel, GetAuthenticationToken().value_or(""), lastUpdateTime);
    updateThread = CreateThread([job = job] { job->DownloadUpdate(); });
    progressTimer = CreateTimer(PROGRESS_MILLISECONDS);
    Listen(EVENT_TIMERTICK, progressTimer);
    progressBar->SetProgress(0);
    SetPageState(PageState::Updating);
}

void InstallPanel::FollowUpdate() {
    progressBar->SetProgress(job->GetProgress());
    if (updateThread->GetState() != THREAD_FINISHED) return;

    const ScopedFlag guard(finishing);
    const auto finished = job;
    StopWorker();
    if (finished->succeeded)
        CompleteUpdate(*finished);
    else
        ShowError(finished->errorText.empty() ? "Update failed." : finished->errorText);
    ReturnToRest();
}

void InstallPanel::CompleteUpdate(const UpdateJob& finished) {
    if (const WString failure = ApplyPatch(finished); !failure.empty()) return ShowError(failure);

    ClientSettings["installChannel"] = WStringToJson(finished.channel.name);
    ClientSettings["lastUpdateTime"] = finished.channel.time;
    ClientSettings["editorInstallPath"] = WStringToJson(finished.installPath);
    SaveClientSettings();
    CreateEditorShortcuts(ValueOr(Member(ClientSettings, "desktopShortcut"), true));

    SetUpdateAvailable(false);
    ProjectsPage->RebuildProjectTiles();
}

void InstallPanel::StopWorker() {
    if (job) job->Cancel();
    updateThread = nullptr;
    progressTimer = nullptr;
    job = nullptr;
}

void InstallPanel::CancelUpdate() {
    if (!job) return;
    StopWorker();
    ReturnToRest();
}

void InstallPanel::Uninstall() {
    const ScopedFlag guard(finishing);
    const WString setting = GetTextSetting("editorInstallPath");
    const WString installFolder = setting.empty() ? CurrentDir() : AbsolutePath(setting);

    const Json record = LoadJson(GetInstallRecordPath());
    if (!Member(record, "files").is_array() || installFolder.empty()) {
        ShowError("Uninstall info was not found for this application. Please manually delete its folder and shortcut.");
        RevealFile(installFolder);
        return;
    }
    if (!RemoveInstalledFiles(installFolder, record["files"])) return;

    ForgetInstalledFiles(SettingsPage->RunsScriptsManually());
    ClientSettings["lastUpdateTime"] = 0;
    ClientSettings.erase("editorInstallPath");
    SaveClientSettings();
    SetUpdateAvailable(false);
    QueryChannels();
    ProjectsPage->RebuildProjectTiles();
}

} // namespace BrelkEngine::Hub
