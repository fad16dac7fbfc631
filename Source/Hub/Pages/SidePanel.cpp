#include "Hub/Pages/SidePanel.h"

#include "Classes/Files/Path.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/Background.h"
#include "Hub/Client.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Launcher.h"
#include "Hub/Style.h"
#include "Hub/WebClient.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

/// By PageIndex. Each is also the name of its icon.
constexpr const char* ENTRIES[] = {"Projects", "Updates", "Community", "Learn", "Settings"};

constexpr int ENTRY_LEFT = 30;
constexpr int ENTRY_TOP = 100;
constexpr int ENTRY_HEIGHT = 36;
constexpr int INDICATOR_WIDTH = 4;
constexpr int PHOTO_SIZE = 50;
constexpr int FADE_MILLISECONDS = 50;

constexpr Vec4 HOVERED_COLOR(0.2f, 0.2f, 0.2f, 1);
constexpr Vec4 SELECTED_COLOR(0.2f, 0.2f, 0.2f, 0.75f);
constexpr Vec4 RESTING_COLOR(0.2f, 0.2f, 0.2f, 0);

enum Group { GROUP_ADMIN = 4, GROUP_STAFF = 23, GROUP_PARTNER = 25 };

const char* AccountKind(int group) {
    switch (group) {
    case GROUP_ADMIN: return "Admin account";
    case GROUP_STAFF: return "Staff account";
    case GROUP_PARTNER: return "Partner account";
    default: return "Personal account";
    }
}

/// The largest square from the middle of a photo, since the panel that shows it is round.
std::shared_ptr<Pixmap> CutToSquare(const Pixmap& photo) {
    const int side = std::min(photo.size.x, photo.size.y);
    return photo.ExtractRect((photo.size.x - side) / 2, (photo.size.y - side) / 2, side, side);
}

std::optional<WString> TextOf(const Json& object, const char* key) {
    const Json& value = Member(object, key);
    return value.is_string() ? std::optional<WString>(ShownText(value)) : std::nullopt;
}

} // namespace

void SidePanel::BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    columnPanel = CreatePanel(x, y, width, height, parent);
    columnPanel->SetColor(TRANSPARENT_COLOR);
    columnPanel->SetLayout(1, 0, 1, 1);
    columnPanel->Hide();

    photoPanel = CreatePanel(20, 20, PHOTO_SIZE, PHOTO_SIZE, columnPanel, PANEL_BORDER);
    photoPanel->SetCornerRadius(PHOTO_SIZE / 2);
    photoPanel->SetCursor(CURSOR_HAND);
    Listen(EVENT_MOUSEDOWN, photoPanel);

    nameLabel = CreateLabel("", 80, 20, 150, 40, columnPanel, LABEL_ELLIPSIS);
    nameLabel->SetFontScale(1.5f);
    nameLabel->SetFontBold(true);
    groupLabel = CreateLabel("", 80, 50, 150, 40, columnPanel);
    groupLabel->SetFontScale(1.1f);

    for (const char* caption : ENTRIES) AddEntry(caption);
    entryPanels[selectedIndex]->SetColor(SELECTED_COLOR);
    UpdateIndicators();

    const auto version = CreateLabel("Client v" + WString(ClientVersion), 4, height - 16, width - 4, 20, columnPanel);
    version->SetLayout(1, 0, 0, 1);
    version->SetColor(MUTED_TEXT_COLOR, COLOR_FOREGROUND);
    version->SetFontScale(0.8f);
}

void SidePanel::AddEntry(const WString& caption) {
    const int y = ENTRY_TOP + ENTRY_HEIGHT * int(entryPanels.size()), width = columnPanel->GetSize().x - ENTRY_LEFT;
    const auto entry = CreatePanel(ENTRY_LEFT, y, width, ENTRY_HEIGHT, columnPanel);
    entry->SetColor(RESTING_COLOR);
    CreateIconPanel(caption, 1, 0, 0, ENTRY_HEIGHT, ENTRY_HEIGHT, entry)->SetInteractive(false);
    const auto label = CreateLabel(caption, 40, 0, width, ENTRY_HEIGHT, entry, LABEL_MIDDLE);
    label->SetInteractive(false);
    label->SetFontScale(1.1f);

    for (int id : {EVENT_MOUSEDOWN, EVENT_MOUSEENTER, EVENT_MOUSELEAVE}) Listen(id, entry);
    entryPanels.push_back(entry);
    indicatorPanels.push_back(CreatePanel(ENTRY_LEFT - INDICATOR_WIDTH, y, INDICATOR_WIDTH, ENTRY_HEIGHT, columnPanel));
}

void SidePanel::SetUserInfo(const Json& profile) {
    if (const auto name = TextOf(profile, "name")) nameLabel->SetText(*name);
    if (const auto address = TextOf(profile, "profileUrl")) profileUrl = *address;

    photoUrl = TextOf(profile, "photoUrl").value_or("");
    photoPanel->SetPixmap(nullptr);
    if (Member(profile, "photoUrl").is_string()) ShowPhoto(photoUrl);

    const Json& group = Member(Member(profile, "primaryGroup"), "id");
    if (group.is_number()) groupLabel->SetText(AccountKind(ValueOr(group, 0)));
}

void SidePanel::ShowPhoto(const WString& address) {
    // The service gives a user's own photo as an address without a scheme.
    if (!address.StartsWith("//")) {
        const auto photo = LoadPixmap(AppDir() + "/Icons/defaultphoto.png", LOAD_QUIET);
        return photoPanel->SetPixmap(photo ? CutToSquare(*photo) : nullptr, PIXMAP_COVER);
    }
    RunInBackground(Self(), [this, address] {
        const auto photo = FetchPicture("https:" + address);
        return [this, address, square = photo ? CutToSquare(*photo) : nullptr] {
            if (address == photoUrl) photoPanel->SetPixmap(square, PIXMAP_COVER);
        };
    });
}

void SidePanel::SelectPage(int index) {
    const auto& pages = ContentPanel->GetKids();
    if (index != selectedIndex) {
        entryPanels[selectedIndex]->SetColor(RESTING_COLOR);
        entryPanels[index]->SetColor(SELECTED_COLOR);
    }
    selectedIndex = index;
    for (int page = 0; page < int(pages.size()); ++page) pages[page]->SetHidden(page != index);
    UpdateIndicators();
}

void SidePanel::UpdateIndicators() {
    for (int page = 0; page < int(indicatorPanels.size()); ++page) {
        const bool current = page == selectedIndex, offersUpdate = page == PAGE_UPDATES && InstallPage->updateAvailable;
        indicatorPanels[page]->SetColor(columnPanel->GetColor(current ? COLOR_SELECTION : COLOR_HIGHLIGHT));
        indicatorPanels[page]->SetHidden(!current && !offersUpdate);
    }
}

bool SidePanel::ProcessEvent(const Event& event) {
    if (event.source == photoPanel) {
        if (profileUrl.StartsWith("https://") || profileUrl.StartsWith("http://")) OpenWebPage(profileUrl);
        return false;
    }

    const auto entry = std::find(entryPanels.begin(), entryPanels.end(), event.source);
    if (entry == entryPanels.end()) return true;
    const int index = int(entry - entryPanels.begin());

    if (event.id == EVENT_MOUSEDOWN) SelectPage(index);
    const Vec4& unhovered = index == selectedIndex ? SELECTED_COLOR : RESTING_COLOR;
    (*entry)->SetColor(event.id == EVENT_MOUSELEAVE ? unhovered : HOVERED_COLOR, COLOR_BACKGROUND, FADE_MILLISECONDS);
    return false;
}

} // namespace BrelkEngine::Hub
