#include "Hub/Install/InstallPanel.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Window.h"
#include "Hub/Background.h"
#include "Hub/Client.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/Installation.h"
#include "Hub/Launcher.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/Projects/ProjectsPanel.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"
#include "Platform/Desktop/WindowSystem.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr int CHECK_MILLISECONDS = 3000, POLL_MILLISECONDS = 60000;
constexpr int MARGIN = 100, CHANNEL_Y = 160, BUTTON_Y = 200, BUTTON_WIDTH = 110, BUTTON_HEIGHT = 32, BUTTON_GAP = 8;

std::shared_ptr<Button> AddButton(const WString& text, const std::shared_ptr<Widget>& parent) {
    return CreateButton(text, 0, BUTTON_Y, BUTTON_WIDTH, BUTTON_HEIGHT, parent);
}

} // namespace

InstallPanel::~InstallPanel() {
    StopWorker();
}

void InstallPanel::BuildUI(int, int, int width, int height, const std::shared_ptr<Widget>& parent) {
    rootPanel = CreatePage(0, 0, width, height, parent, TRANSPARENT_COLOR);
    BuildInstallForm();
    BuildInstalledPanel();
    ReturnToRest();
    rootPanel->Hide();

    checkTimer = CreateTimer(CHECK_MILLISECONDS);
    pollTimer = CreateTimer(POLL_MILLISECONDS);
    Listen(EVENT_QUIT, nullptr);
    Listen(EVENT_WINDOWSIZE, MainWindow);
    for (const auto& timer : {checkTimer, pollTimer}) Listen(EVENT_TIMERTICK, timer);
    for (const auto& button : {installButton, updateButton, uninstallButton, cancelButton})
        Listen(EVENT_WIDGETACTION, button);
    QueryChannels();
}

void InstallPanel::BuildInstallForm() {
    CreatePageTitle("Updates", rootPanel);
    CreateLabel("Channel:", MARGIN, 130, 300, 28, rootPanel);
    channelBox = CreateComboBox(MARGIN, CHANNEL_Y, rootPanel->GetSize().x - 2 * MARGIN, 28, rootPanel);
    channelBox->SetLayout(1, 1, 1, 0);
    installButton = AddButton("Install", rootPanel);
}

void InstallPanel::BuildInstalledPanel() {
    installedPanel = CreatePage(rootPanel);
    CreatePageTitle("Updates", installedPanel);

    const int width = installedPanel->GetSize().x - 2 * MARGIN;
    statusLabel = CreateLabel("", MARGIN, 120, width, 30, installedPanel, LABEL_CENTER);
    channelLabel = CreateLabel("", MARGIN, CHANNEL_Y, width, 30, installedPanel, LABEL_CENTER);
    progressBar = CreateProgressBar(MARGIN, CHANNEL_Y, width, 18, installedPanel);
    statusLabel->SetLayout(1, 1, 1, 0);
    channelLabel->SetLayout(1, 1, 1, 0);
    progressBar->SetLayout(1, 1, 1, 0);

    cancelButton = AddButton("Cancel", installedPanel);
    updateButton = AddButton("Update", installedPanel);
    uninstallButton = AddButton("Uninstall", installedPanel);
}

void InstallPanel::UpdateLayout() {
    if (!uninstallButton) return;
    const iVec2 buttonSize = cancelButton->GetSize();
    const int middle = installedPanel->GetSize().x / 2, y = cancelButton->GetPosition().y;
    for (const auto& button : {installButton, cancelButton, uninstallButton})
        button->SetShape({middle - buttonSize.x / 2, y}, buttonSize);
    if (pageState == PageState::Updating || !updateAvailable) return;
    updateButton->SetShape({middle - buttonSize.x - BUTTON_GAP / 2, y}, buttonSize);
    uninstallButton->SetShape({middle + BUTTON_GAP / 2, y}, buttonSize);
}

bool InstallPanel::IsInstalled() const {
    return FileType(GetInstallRecordPath(), false) == FILE_FILE;
}

bool InstallPanel::RequireInstallation() const {
    if (IsInstalled()) return true;
    ShowError("Application is not installed.");
    return false;
}

bool InstallPanel::ProcessEvent(const Event& event) {
    if (event.id == EVENT_QUIT) StopWorker();
    if (event.id == EVENT_WINDOWSIZE) UpdateLayout();
    if (event.id != EVENT_TIMERTICK && event.id != EVENT_WIDGETACTION) return true;
    if (event.id == EVENT_TIMERTICK && event.source == holdTimer) HoldButtons(false);
    if (finishing || (event.id == EVENT_WIDGETACTION && holdTimer)) return false;

    if (job) {
        if (event.source == progressTimer)
            FollowUpdate();
        else if (event.source == cancelButton)
            CancelUpdate();
    } else if (event.source == checkTimer) {
        CheckInstalledState();
    } else if (event.source == pollTimer) {
        QueryChannels();
    } else if (event.source == updateButton) {
        StartUpdate(GetTextSetting("installChannel"));
    } else if (event.source == uninstallButton) {
        Uninstall();
    } else if (event.source == installButton) {
        // A fresh installation unpacks every archive.
        ClientSettings["lastUpdateTime"] = 0;
        SaveClientSettings();
        if (const int item = channelBox->GetSelectedItem(); item >= 0) StartUpdate(channelBox->GetItemText(item));
    }
    return false;
}

bool InstallPanel::FetchChannels() {
    const auto token = GetAuthenticationToken();
    channels = (token ? GetChannels(*token) : std::nullopt).value_or(std::vector<ChannelRecord>());
    return token.has_value();
}

bool InstallPanel::QueryChannels() {
    const auto token = GetAuthenticationToken();
    queryAgain = querying && token;
    if (!token || querying) return token.has_value();

    querying = true;
    RunInBackground(Self(), [this, token = *token, proposed = DefaultChannel] {
        const auto list = GetChannels(token);
        const String channel = proposed.empty() ? GetApplicationInfo().defaultChannel : proposed;
        return [this, list, channel] {
            querying = false;
            DefaultChannel = channel;
            if (list) UpdateStatus(*list);
            if (queryAgain) QueryChannels();
        };
    });
    return true;
}

void InstallPanel::UpdateStatus(const std::vector<ChannelRecord>& list) {
    if (job || finishing) return;
    channels = list;
    FillChannelBox();

    const WString installed = GetTextSetting("installChannel");
    const uint64_t lastUpdateTime = JsonToUnsigned(Member(ClientSettings, "lastUpdateTime"));
    for (const ChannelRecord& channel : channels)
        if (channel.name == installed) SetUpdateAvailable(IsInstalled() && channel.time > lastUpdateTime);
}

void InstallPanel::FillChannelBox() {
    const int selected = channelBox->GetSelectedItem();
    WString wanted = selected >= 0 ? channelBox->GetItemText(selected) : WString(DefaultChannel);
    if (IsInstalled()) wanted = GetTextSetting("installChannel");

    channelBox->ClearItems();
    for (const ChannelRecord& channel : channels)
        channelBox->AddItem(channel.name, channel.name == wanted || channelBox->CountItems() == 0);
    UpdateButtons();
}

void InstallPanel::SetUpdateAvailable(bool available) {
    updateAvailable = available;
    ReturnToRest();
    SideColumn->UpdateIndicators();
}

void InstallPanel::HoldButtons(bool hold) {
    holdTimer = hold ? CreateTimer(int(Desktop::GetWindowSystem()->GetDoubleClickTime())) : nullptr;
    if (holdTimer) Listen(EVENT_TIMERTICK, holdTimer);
    UpdateButtons();
}

void InstallPanel::UpdateButtons() {
    for (const auto& button : {updateButton, uninstallButton, cancelButton}) SetButtonEnabled(*button, !holdTimer);
    SetButtonEnabled(*installButton, !holdTimer && channelBox->CountItems() > 0);
}

void InstallPanel::SetPageState(PageState value) {
    if (value != pageState) HoldButtons(true);
    pageState = value;
    const bool updating = pageState == PageState::Updating;
    const char* status = updateAvailable ? "An update is available" : "Application is up to date";
    statusLabel->SetText(updating ? "Downloading..." : status);
    channelLabel->SetText(GetTextSetting("installChannel"));
    progressBar->SetHidden(!updating);
    cancelButton->SetHidden(!updating);
    channelLabel->SetHidden(updating);
    uninstallButton->SetHidden(updating);
    updateButton->SetHidden(updating || !updateAvailable);
    installedPanel->SetHidden(pageState == PageState::NotInstalled);
    UpdateLayout();
}

void InstallPanel::ReturnToRest() {
    SetPageState(IsInstalled() ? PageState::Installed : PageState::NotInstalled);
}

// The record may come and go behind the launcher's back. Only the page in view asks the service about it.
void InstallPanel::CheckInstalledState() {
    const bool installed = IsInstalled();
    if (installed == (pageState == PageState::Installed)) return;
    if (installed && SideColumn->selectedIndex != PAGE_UPDATES) return;
    SetUpdateAvailable(false);
    if (installed) QueryChannels();
    ProjectsPage->RebuildProjectTiles();
}

} // namespace BrelkEngine::Hub
