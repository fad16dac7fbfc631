#include "Hub/Mods/DownloadsPanel.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Web.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/Background.h"
#include "Hub/Mods/ModFiles.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr int TILE_WIDTH = 132, TILE_HEIGHT = 211, TILE_GAP = 10, CAPTION_HEIGHT = 40;
constexpr int MAX_COLUMNS = 100; // far beyond the page's edge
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
    auto picture = url.empty() ? nullptr : FetchPicture(url);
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
    for (int row = 0; row < std::ssize(ROWS); ++row)
        CreateLabel(ROWS[row].heading, 0, FIRST_ROW_Y + row * ROW_HEIGHT, 300, 30, rootPanel)->SetFontScale(1.4f);
    const auto token = GetAuthenticationToken();
    if (!token || listing) return;

    listing = true;
    RunInBackground(Self(), [this, token = *token] {
        std::vector<Json> replies;
        for (const auto& row : ROWS) replies.push_back(WebApiRequest(row.request, token));
        return [this, replies] {
            const size_t first = tiles.size();
            for (int row = 0; row < std::ssize(replies); ++row)
                AddTiles(replies[row], FIRST_ROW_Y + row * ROW_HEIGHT + HEADING_HEIGHT);
            LoadPictures(first);
        };
    });
}

void DownloadsPanel::AddTiles(const Json& reply, int y) {
    const Json& results = Member(reply, "results");
    if (!results.is_array()) return;
    int column = 0;
    for (const Json& info : results)
        if (column < MAX_COLUMNS && Member(info, "id").is_number() && Member(info, "title").is_string())
            AddTile(info, column++ * (TILE_WIDTH + TILE_GAP), y);
}

void DownloadsPanel::LoadPictures(size_t first) {
    listing = first < tiles.size();
    if (!listing) return;
    RunInBackground(Self(), [this, first, cached = ModFiles(tiles[first].id).thumbnail, url = tiles[first].pictureUrl] {
        return [this, first, picture = LoadThumbnail(cached, url)] {
            tiles[first].picture->SetPixmap(picture, PIXMAP_COVER);
            if (picturePanel && tiles[first].id == selectedId) picturePanel->SetPixmap(picture, PIXMAP_COVER);
            LoadPictures(first + 1);
        };
    });
}

void DownloadsPanel::AddTile(const Json& info, int x, int y) {
    const int id = ValueOr(info["id"], 0);
    const ModFiles files(id);
    if (CreateDir(ExtractDir(files.info), true)) SaveJson(info, files.info);

    const auto panel = CreatePanel(x, y, TILE_WIDTH, TILE_HEIGHT, rootPanel);
    panel->SetColor(TRANSPARENT_COLOR);
    for (const int event : {EVENT_MOUSEENTER, EVENT_MOUSELEAVE, EVENT_MOUSEDOWN}) Listen(event, panel);

    const auto thumbnail = CreatePanel(0, 0, TILE_WIDTH, TILE_HEIGHT - CAPTION_HEIGHT, panel, PANEL_BORDER);
    thumbnail->SetLayout(1, 1, 1, 1);
    thumbnail->SetInteractive(false);

    const auto label = CreateLabel(ShownText(info["title"]), 0, TILE_HEIGHT - CAPTION_HEIGHT - 3, TILE_WIDTH - TILE_GAP,
                                   CAPTION_HEIGHT, panel, LABEL_MIDDLE | LABEL_ELLIPSIS);
    label->SetLayout(1, 0, 0, 1);
    label->SetInteractive(false);
    label->SetFontBold(true);
    label->SetFontScale(1.1f);

    const Json& archives = Member(info, "files");
    const WString archiveUrl = archives.is_array() && !archives.empty() ? GetWebAddress(archives[0]) : WString();
    const WString pictureUrl = GetWebAddress(Member(info, "primaryScreenshot"));
    tiles.push_back({id, archiveUrl, pictureUrl, panel, thumbnail, CreatePage(thumbnail, TRANSPARENT_COLOR), label});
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
