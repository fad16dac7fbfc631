#include "Hub/Pages/LinkPanel.h"

#include "Classes/GUI/Window.h"
#include "Hub/Style.h"
#include "Hub/WebClient.h"

#include <algorithm>

namespace BrelkEngine::Hub {

namespace {

constexpr int COLUMNS = 2;
constexpr int GRID_TOP = 80;
constexpr int TILE_GAP = 20;
constexpr iVec2 TILE_SIZE(300, 200);
constexpr int CAPTION_HEIGHT = 40;
constexpr int FADE_MILLISECONDS = 100;

constexpr Vec3 ORANGE(217 / 255.f, 80 / 255.f, 0);
constexpr Vec3 GREEN(0, 0.7f, 0.3f);
constexpr Vec3 VIOLET(0.5f, 0, 1);
constexpr Vec3 TEAL(0, 0.75f, 0.75f);

} // namespace

CommunityPanel::CommunityPanel()
    : LinkPanel("Community", {{"Forums", "forums", "/community", ORANGE},
                              {"Blogs", "blogs", "/community/blogs", GREEN},
                              {"Gallery", "gallery", "/community/gallery", VIOLET},
                              {"Videos", "videos", "/community/video", TEAL}}) {}

LearnPanel::LearnPanel()
    : LinkPanel("Learn", {{"Introduction", "intro", "/learn", TEAL},
                          {"Entities", "entity", "/learn/Entity", ORANGE},
                          {"Entity Component System", "ecs", "/learn/EntityComponentSystem", GREEN},
                          {"Plugins", "plugin", "/learn/Plugin", VIOLET}}) {}

void LinkPanel::BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    rootPanel = CreatePage(x, y, width, height, parent, TRANSPARENT_COLOR);
    rootPanel->Hide();
    CreatePageTitle(title, rootPanel);
    for (const Link& link : links) AddTile(link);
}

void LinkPanel::AddTile(const Link& link) {
    const int column = int(tiles.size()) % COLUMNS, row = int(tiles.size()) / COLUMNS;
    const auto tile = CreatePanel(column * (TILE_SIZE.x + TILE_GAP), GRID_TOP + row * (TILE_SIZE.y + TILE_GAP),
                                  TILE_SIZE.x, TILE_SIZE.y, rootPanel, PANEL_BORDER);
    tile->SetCursor(CURSOR_HAND);
    for (int id : {EVENT_MOUSEENTER, EVENT_MOUSELEAVE, EVENT_MOUSEDOWN}) Listen(id, tile);

    const iVec2 inside = tile->ClientSize();
    const int pictureHeight = inside.y - CAPTION_HEIGHT;
    const auto picture = CreatePage(0, 0, inside.x, pictureHeight, tile, Vec4(link.color, 1));
    picture->SetInteractive(false);
    const auto cover = CreateIconPanel(link.icon, 1, 0, 0, inside.x, pictureHeight, picture);

    const auto label = CreateLabel(link.caption, 10, pictureHeight, inside.x - 10, CAPTION_HEIGHT, tile, LABEL_MIDDLE);
    label->SetInteractive(false);
    label->SetFontScale(1.1f);

    tiles.push_back({ServiceUrl(link.path), tile, cover, label});
    tiles.back().Highlight(false, 0);
}

void LinkPanel::ImageBox::Highlight(bool on, int fade) const {
    const float grey = on ? 1 : 0.75f;
    cover->SetColor(Vec4(1, 1, 1, on ? 0.05f : 0), COLOR_BACKGROUND, fade);
    label->SetColor(Vec4(grey, grey, grey, 1), COLOR_FOREGROUND, fade);
}

bool LinkPanel::ProcessEvent(const Event& event) {
    const auto tile = std::ranges::find_if(tiles, [&](const ImageBox& box) { return box.panel == event.source; });
    if (tile == tiles.end()) return true;
    if (event.id == EVENT_MOUSEENTER && ActiveWindow() != rootPanel->GetWindow()) return true;

    tile->Highlight(event.id == EVENT_MOUSEENTER, FADE_MILLISECONDS);
    if (event.id == EVENT_MOUSEDOWN) OpenWebPage(tile->url);
    return false;
}

} // namespace BrelkEngine::Hub
