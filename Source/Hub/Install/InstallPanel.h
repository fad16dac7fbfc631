#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/ProgressBar.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Hub/Install/Channels.h"

namespace BrelkEngine {
class Thread;
}

namespace BrelkEngine::Hub {

class UpdateJob;

/// The "Updates" page: installs the editor from a release channel into the current folder, updates and removes it.
class InstallPanel : public UIElement {
public:
    ~InstallPanel() override;

    /// The page starts hidden.
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;
    void UpdateLayout() override;

    bool IsInstalled() const;

    /// The same, and tells the user when it is not.
    bool RequireInstallation() const;
    bool IsUpdating() const { return job != nullptr; }

    /// Asks for the channels, and shows whether there is an update once they are there. False when signed out.
    bool QueryChannels();

    /// Replaces the known channels without changing what the page shows. Blocks. False when signed out.
    bool FetchChannels();

    /// Stops a running update and returns the page to rest. Does nothing when none runs.
    void CancelUpdate();

    bool updateAvailable = false;

    std::shared_ptr<Panel> rootPanel;

    /// Covers the install form while the editor is installed or being installed.
    std::shared_ptr<Panel> installedPanel;
    std::shared_ptr<ComboBox> channelBox;
    std::shared_ptr<Label> statusLabel, channelLabel;
    std::shared_ptr<ProgressBar> progressBar;
    std::shared_ptr<Button> installButton, updateButton, uninstallButton, cancelButton;
    std::shared_ptr<Timer> pollTimer, checkTimer;

private:
    /// What the page shows. Its widgets follow from this and `updateAvailable`.
    enum class PageState { NotInstalled, Installed, Updating };

    void BuildInstallForm();
    void BuildInstalledPanel();
    void UpdateStatus(const std::vector<ChannelRecord>& list);
    void FillChannelBox();
    void SetUpdateAvailable(bool available);
    void SetPageState(PageState value);

    /// Disables the buttons for the length of a double click, or the other way round. They take turns in one place, and
    /// the second click is meant for the button that was there before.
    void HoldButtons(bool hold);

    /// There is nothing to install until the service has listed its channels.
    void UpdateButtons();

    /// Shows whether the editor is installed.
    void ReturnToRest();

    void CheckInstalledState();

    void StartUpdate(const WString& channel);
    void FollowUpdate();
    void CompleteUpdate(const UpdateJob& finished);
    void StopWorker();
    void Uninstall();

    PageState pageState = PageState::NotInstalled;
    std::shared_ptr<Timer> holdTimer;
    std::vector<ChannelRecord> channels;

    /// One query runs at a time. What was asked for meanwhile follows it.
    bool querying = false, queryAgain = false;

    /// These three exist together, while an update downloads.
    std::shared_ptr<UpdateJob> job;
    std::shared_ptr<Thread> updateThread;
    std::shared_ptr<Timer> progressTimer;

    /// Set while an update or a removal is being completed, when message boxes may let timer ticks through.
    bool finishing = false;
};

} // namespace BrelkEngine::Hub
