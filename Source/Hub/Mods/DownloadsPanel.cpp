#include "Hub/Mods/DownloadsPanel.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Web.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/Mods/ModFiles.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr int TILE_WIDTH = 132, TILE_HEIGHT = 211, TILE_GAP = 10, CAPTION_HEIGHT = 40;
constexpr int FIRST_ROW_Y = 80, ROW_HEIGHT = 280, HEADING_HEIGHT = 40;

constexpr struct {
    const char *heading, *request;
} ROWS[] = {
    {"Most Recent", "/downloads/files?sortBy=updated&sortDir=desc"},
    {"Highest Rated", "/downloads/files?sortBy=popular&sortDir=desc"},
};

/// The "url" of an object from the service; empty unless it is a web address, since loaders open local paths too.
WString GetWebAddress(const Json& object) {
    const WString url = JsonToWString(Member(object, "url"));
    const bool web = url.StartsWith("https://") || url.StartsWith("http://");
    return web && std::ranges::count(SplitPath(url), WString("..")) == 0 ? url : WString();
}

std::shared_ptr<Pixmap> LoadThumbnail(const WString& cached, const WString& url) {
    if (FileType(cached, false) == FILE_FILE)
        if (auto picture = LoadPixmap(cached)) return picture;

    // Quietly, since the address may hold a key.
    auto picture = url.empty() ? nullptr : LoadPixmap(url, LOAD_QUIET);
    if (picture && CreateDir(ExtractDir(cached), true)) picture->Save(cached);
    return picture;
}

void Highlight(const DownloadsPanel::ImageBox& tile, bool on) {
    const float text = on ? 1 : 0.75f;
    tile.cover->SetColor(1, 1, 1, on ? 0.05f : 0);
    tile.label->SetColor(text, text, text, 1, COLOR_FOREGROUND);
}

} // namespace

DownloadsPanel::~DownloadsPanel() {
    StopDownload();
}

void DownloadsPanel::BuildUI(int, int, int width, int height, const std::shared_ptr<Widget>& parent) {
    manager.gameName = "Quake";
    manager.searchFolders = {"Quake"};
    manager.appId = 2310;
    manager.gameSubFolder = "rerelease";
    manager.defaultModFolder = "id1";

    rootPanel = CreatePage(0, 0, width, height, parent, TRANSPARENT_COLOR);
    CreatePageTitle("Mods", rootPanel);
    rootPanel->Hide();
    Listen(EVENT_WINDOWSIZE, parent->GetWindow());
    Listen(EVENT_QUIT, nullptr);
}

void DownloadsPanel::ListMods() {
    const auto token = GetAuthenticationToken();
    int y = FIRST_ROW_Y;
    for (const auto& [heading, request] : ROWS) {
        CreateLabel(heading, 0, y, 300, 30, rootPanel)->SetFontScale(1.4f);
        const Json reply = token ? WebApiRequest(request, *token) : Json();
        if (const Json& results = Member(reply, "results"); results.is_array()) {
            int column = 0;
            for (const Json& info : results)
                if (Member(info, "id").is_number() && Member(info, "title").is_string())
                    AddTile(info, column++ * (TILE_WIDTH + TILE_GAP), y + HEADING_HEIGHT);
        }
        y += ROW_HEIGHT;
    }
}

void DownloadsPanel::AddTile(const Json& info, int x, int y) {
    const int id = ValueOr(info["id"], 0);
    const ModFiles files(id);
    if (CreateDir(ExtractDir(files.info), true)) SaveJson(info, files.info);

    const auto panel = CreatePanel(x, y, TILE_WIDTH, TILE_HEIGHT, rootPanel);
    panel->SetColor(TRANSPARENT_COLOR);
    for (const int event : {EVENT_MOUSEENTER, EVENT_MOUSELEAVE, EVENT_MOUSEDOWN}) Listen(event, panel);

    const auto thumbnail = CreatePanel(0, 0, TILE_WIDTH, TILE_HEIGHT - CAPTION_HEIGHT, panel, PANEL_BORDER);
    thumbnail->SetPixmap(LoadThumbnail(files.thumbnail, GetWebAddress(Member(info, "primaryScreenshot"))),
                         PIXMAP_COVER);
    thumbnail->SetLayout(1, 1, 1, 1);
    thumbnail->SetInteractive(false);

    const auto label = CreateLabel(JsonToWString(info["title"]), 0, TILE_HEIGHT - CAPTION_HEIGHT - 3,
                                   TILE_WIDTH - TILE_GAP, CAPTION_HEIGHT, panel, LABEL_MIDDLE | LABEL_ELLIPSIS);
    label->SetLayout(1, 0, 0, 1);
    label->SetInteractive(false);
    label->SetFontBold(true);
    label->SetFontScale(1.1f);

    const Json& archives = Member(info, "files");
    const WString archiveUrl = archives.is_array() && !archives.empty() ? GetWebAddress(archives[0]) : WString();
    tiles.push_back({id, archiveUrl, panel, CreatePage(thumbnail, TRANSPARENT_COLOR), label});
}

bool DownloadsPanel::IsModDownloaded(int id) const {
    return FileType(ModFiles(id).archive, false) != FILE_NONE;
}

const DownloadsPanel::ImageBox* DownloadsPanel::FindTile(int id) const {
    const auto found = std::ranges::find(tiles, id, &ImageBox::id);
    return found == tiles.end() ? nullptr : &*found;
}

bool DownloadsPanel::ProcessEvent(const Event& event) {
    switch (event.id) {
    case EVENT_QUIT: StopDownload(); return true;
    case EVENT_WINDOWSIZE:
        if (detailsPanel) LayoutDetailsPanel();
        return true;
    case EVENT_TIMERTICK:
        if (event.source == restTimer) {
            restTimer = nullptr;
            UpdateActions();
        } else if (job) {
            FollowDownload();
        }
        return false;
    case EVENT_WIDGETACTION:
        if (event.source == actionButton)
            RunAction();
        else if (manager.UninstallMod(selectedId))
            UpdateActions();
        else
            ShowError("Failed to uninstall mod. Please remove files manually or reinstall the game.");
        return false;
    default: return HandleTileEvent(event);
    }
}

bool DownloadsPanel::HandleTileEvent(const Event& event) {
    const auto tile = std::ranges::find_if(tiles, [&](const ImageBox& box) { return box.panel == event.source; });
    if (tile == tiles.end() || rootPanel->GetWindow() != ActiveWindow()) return true;

    if (event.id == EVENT_MOUSEDOWN) {
        ClearWebCache();
        ShowModDetails(tile->id);
    } else if (event.id == EVENT_MOUSEENTER) {
        for (const ImageBox& box : tiles) Highlight(box, &box == &*tile);
    } else {
        Highlight(*tile, false);
    }
    return false;
}

} // namespace BrelkEngine::Hub
