#include "Hub/Mods/DownloadsPanel.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Process.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Timer.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/DownloadInfo.h"
#include "Hub/Launcher.h"
#include "Hub/Mods/ModFiles.h"
#include "Hub/Style.h"
#include "Platform/Desktop/WindowSystem.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

/// The dialog's largest and smallest size, and what it leaves free of the backdrop in between.
constexpr iVec2 LARGEST(800, 600), SMALLEST(500, 400), MARGINS(200, 100);
constexpr int PICTURE_HEIGHT = 300;
constexpr int PROGRESS_MILLISECONDS = 16;

/// An array of the "mod" object of a mod's record; empty when there is none.
Json LoadRecordList(int id, const char* key) {
    const Json list = Member(Member(LoadJson(ModFiles(id).record), "mod"), key);
    return list.is_array() ? list : Json::array();
}

} // namespace

String DescriptionToText(const String& html) {
    constexpr std::pair<const char*, const char*> TAGS[] = {
        {"<p>", "\n"}, {"<br>", "\n"}, {"<li>", "\n- "}, {"<ul>", ""}, {"</ul>", "\n"}, {"</li>", "\n"}, {"</p>", ""},
    };
    String lines = html, text;
    for (const auto& [tag, replacement] : TAGS) lines = lines.Replace(tag, replacement);
    for (const String& line : lines.Split("\n"))
        if (const String paragraph = line.Trim(); !paragraph.empty()) text += (text.empty() ? "" : "\n\n") + paragraph;
    return text;
}

void DownloadsPanel::CreateDetailsPanel() {
    const int width = LARGEST.x, height = LARGEST.y;
    detailsPanel = CreatePanel(0, 0, width, height, BackdropPanel, PANEL_BORDER);
    detailsPanel->SetLayout(1, 1, 1, 1);

    actionButton = CreateButton("Download", 10, height - 50, 140, 40, detailsPanel, BUTTON_OK);
    actionButton->SetLayout(1, 0, 0, 1);
    Listen(EVENT_WIDGETACTION, actionButton);
    uninstallButton = CreateButton("Uninstall", width - 160, height - 50, 140, 40, detailsPanel);
    uninstallButton->SetLayout(0, 1, 0, 1);
    Listen(EVENT_WIDGETACTION, uninstallButton);

    picturePanel = CreatePanel(0, 0, width, PICTURE_HEIGHT, detailsPanel);
    picturePanel->SetColor(0, 0, 0, 1);
    picturePanel->SetLayout(1, 1, 1, 0);
    progressBar = CreateProgressBar(0, PICTURE_HEIGHT - 10, width, 10, picturePanel);
    progressBar->SetLayout(1, 1, 0, 1);

    titleLabel = CreateLabel("", 10, PICTURE_HEIGHT + 10, width - 20, 50, detailsPanel, LABEL_ELLIPSIS);
    titleLabel->SetLayout(1, 1, 1, 0);
    titleLabel->SetFontScale(2);
    descriptionArea =
        CreateTextArea(10, PICTURE_HEIGHT + 60, width - 320, height - 430, detailsPanel, TEXTAREA_WORDWRAP);
    descriptionArea->SetLayout(1, 1, 1, 1);
    mapList = CreateComboBox(170, height - 45, 200, 30, detailsPanel);
    mapList->SetLayout(1, 0, 0, 1);
}

void DownloadsPanel::LayoutDetailsPanel() {
    const iVec2 backdrop = detailsPanel->GetParent()->GetSize();
    const float scale = detailsPanel->GetInterface()->GetScale();
    iVec2 extent;
    for (const int axis : {0, 1})
        extent[axis] = std::clamp<int>(backdrop[axis] - MARGINS[axis] * scale, std::lround(SMALLEST[axis] * scale),
                                       std::lround(LARGEST[axis] * scale));
    detailsPanel->SetShape((backdrop.x - extent.x) / 2, (backdrop.y - extent.y) / 2, extent.x, extent.y);
}

void DownloadsPanel::ShowModDetails(int id) {
    if (!FindTile(id)) return;
    selectedId = id;
    BackdropPanel->SetColor(0, 0, 0, 0.5f);
    BackdropPanel->Show();
    if (!detailsPanel) CreateDetailsPanel();

    const ModFiles files(id);
    const Json info = LoadJson(files.info);
    titleLabel->SetText(JsonToWString(Member(info, "title")));
    descriptionArea->SetText(DescriptionToText(JsonToWString(Member(info, "description"))));
    const bool hasPicture = FileType(files.thumbnail, false) == FILE_FILE;
    picturePanel->SetPixmap(hasPicture ? LoadPixmap(files.thumbnail) : nullptr, PIXMAP_COVER);
    LayoutDetailsPanel();
    UpdateActions();
}

void DownloadsPanel::UpdateActions() {
    const bool installed = IsModInstalled(selectedId);
    const char* action = installed ? "Play" : IsModDownloaded(selectedId) ? "Install" : "Download";
    actionButton->SetText(job ? "Downloading..." : action);
    SetButtonEnabled(*actionButton, !job && !restTimer);
    progressBar->SetHidden(!job);
    uninstallButton->SetHidden(!manager.HasModFiles(selectedId));

    mapList->ClearItems();
    if (installed) {
        for (const Json& map : LoadRecordList(selectedId, "maps"))
            mapList->AddItem(JsonToWString(map), mapList->CountItems() == 0 || map == "start");
    }
    mapList->SetHidden(mapList->CountItems() == 0);
}

void DownloadsPanel::RunAction() {
    if (IsModInstalled(selectedId))
        StartGame();
    else if (!IsModDownloaded(selectedId))
        StartDownload();
    else if (!manager.InstallMod(selectedId))
        ShowError("Mod failed to install.");

    // The second half of a double click is not meant for what the button offers next.
    restTimer = CreateTimer(int(Desktop::GetWindowSystem()->GetDoubleClickTime()));
    Listen(EVENT_TIMERTICK, restTimer);
    UpdateActions();
}

void DownloadsPanel::StartDownload() {
    const WString url = FindTile(selectedId)->archiveUrl, archive = ModFiles(selectedId).archive;
    if (job || url.empty() || !CreateDir(ExtractDir(archive), true)) return;
    job = DownloadInfo::Start(url, archive);
    progressBar->SetProgress(0);
    progressTimer = CreateTimer(PROGRESS_MILLISECONDS);
    Listen(EVENT_TIMERTICK, progressTimer);
}

void DownloadsPanel::FollowDownload() {
    progressBar->SetProgress(job->GetProgress());
    if (!job->Finished()) return;
    if (!job->Succeeded()) Print("Error: Failed to download mod.");
    StopDownload();
    UpdateActions();
}

void DownloadsPanel::StopDownload() {
    if (!job) return;
    job->Cancel();
    job->Wait();
    job = nullptr;
    progressTimer = nullptr;
}

void DownloadsPanel::StartGame() {
    for (const Json& dependency : LoadRecordList(selectedId, "dependencies")) {
        if (!dependency.is_number() || IsModInstalled(ValueOr(dependency, 0))) continue;
        Notify("This mod requires additional files to be installed before it can be run.", "Additional Dependencies");
        return ShowModDetails(ValueOr(dependency, 0));
    }
    const WString steam = manager.GetSteamPath();
    if (steam.empty()) return;

    std::vector<String> arguments = {"-applaunch", String(manager.appId), "-skipmovies"};
    const WString folder = GetModFolder(Member(LoadJson(ModFiles(selectedId).record), "mod"));
    if (!folder.empty() && folder != manager.defaultModFolder) arguments.insert(arguments.end(), {"-game", folder});
    if (const int map = mapList->GetSelectedItem(); map >= 0)
        arguments.insert(arguments.end(), {"+map", mapList->GetItemText(map)});

    const WString command = FindExecutable("steam");
    RunFile(command.empty() ? steam + "/steam.sh" : command, arguments);
}

} // namespace BrelkEngine::Hub
