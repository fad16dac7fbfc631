#include "Editor/Browser/PopupPreview.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Program.h"
#include "Editor/Thumbnails/ThumbnailManager.h"
#include "Editor/Windows/Placement.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {
namespace {

// Pixels before scaling.
constexpr iVec2 WINDOW_SIZE(600, 438);
constexpr int MARGIN = 12, TITLE_HEIGHT = 42, IMAGE_SIZE = 384, LINE_HEIGHT = 24, TILE_GAP = 4;

constexpr int INFO_LINES = 13;
constexpr float HEADING_SCALE = 1.5f;

void MakeHeading(Label& label) {
    label.SetFontBold(true);
    label.SetFontScale(HEADING_SCALE);
}

} // namespace

bool PopupPreview::Build(std::shared_ptr<Window> parent) {
    window = CreateWindow("", 0, 0, WINDOW_SIZE.x, WINDOW_SIZE.y, std::move(parent), WINDOW_HIDDEN);
    if (!window) return false;
    ui = CreateMatchingInterface(window);
    const auto& root = ui->GetRoot();

    const auto background = CreatePanel(0, 0, root->GetSize().x, root->GetSize().y, root, PANEL_BORDER);
    background->AdaptColors([](ColorScheme& colors) {
        colors[COLOR_BACKGROUND] = colors[COLOR_POPUP];
        colors[COLOR_BORDER] = colors[COLOR_HIGHLIGHT];
    });
    background->SetLayout(1, 1, 1, 1);
    image = CreatePanel(MARGIN, TITLE_HEIGHT, IMAGE_SIZE, IMAGE_SIZE, background);
    image->AdaptColors(ClearBackground);
    title =
        CreateLabel("", MARGIN, 0, WINDOW_SIZE.x - 2 * MARGIN, TITLE_HEIGHT, background, LABEL_MIDDLE | LABEL_ELLIPSIS);
    MakeHeading(*title);

    auto addLine = [&, y = TITLE_HEIGHT](const WString& caption) mutable {
        const int x = IMAGE_SIZE + 2 * MARGIN;
        return CreateLabel(caption, x, std::exchange(y, y + LINE_HEIGHT), WINDOW_SIZE.x - x, LINE_HEIGHT, background,
                           LABEL_MIDDLE | LABEL_ELLIPSIS);
    };
    dateLabel = addLine("");
    sizeLabel = addLine("");
    header = addLine("File Properties");
    MakeHeading(*header);
    while (lines.size() < INFO_LINES) lines.push_back(addLine(""));

    ui->SetScale(window->GetDisplay()->GetScale());
    PlaceWindow(*window, FitToDisplay(*window, WINDOW_SIZE));
    return true;
}

void PopupPreview::PlaceBeside(const iVec4& tileRect) {
    const int gap = Round(TILE_GAP * ui->GetScale());
    const iVec2 low = TransformCoord(tileRect.x - gap, tileRect.y - gap, window->GetParent(), nullptr);
    const iVec2 high = low + iVec2(tileRect.z, tileRect.w) + 2 * gap, extent = window->GetSize();
    const auto display = GetDisplayAt((low.x + high.x) / 2, (low.y + high.y) / 2);
    const iVec4 area = (display ? display : window->GetDisplay())->GetWorkArea();
    const iVec2 limit = area.xy() + iVec2(area.z, area.w) - extent;

    const iVec2 preferred(high.x > limit.x ? low.x - extent.x : high.x, low.y > limit.y ? high.y - extent.y : low.y);
    window->SetShape(Max(area.xy(), Min(preferred, limit)), extent);
}

void PopupPreview::Show(const FilePath& file, const iVec4& tileRect) {
    const auto& package = file.package;
    title->SetText(StripDir(file.path));
    sizeLabel->SetText(FormatBytes(Max<int64_t>(0, package ? package->FileSize(file.path) : FileSize(file.path))));
    dateLabel->SetText(FormatDate(FileTime(package ? package->GetPath() : file.path), true));
    PlaceBeside(tileRect);

    const int wanted = Max(image->GetSize().x, image->GetSize().y);
    request = thumbnails->Request(file.path, package, wanted, Self());
    ReceiveThumbnail(Cast<Pixmap>(request), file.path, wanted);
    window->Show();
}

bool PopupPreview::ReceiveThumbnail(std::shared_ptr<Pixmap> thumbnail, const WString&, int) {
    image->SetPixmap(thumbnail, PIXMAP_CONTAIN, TEXTUREFILTER_NEAREST);
    const Json info = thumbnail ? Member(thumbnail->GetMetaData(), "fileInfo") : Json();
    header->Hide();
    for (size_t i = 0; i < lines.size(); ++i) {
        lines[i]->SetText(info.is_array() && i < info.size() ? JsonToWString(info[i]) : WString());
        if (!lines[i]->GetText().empty()) header->Show();
    }
    return true;
}

void PopupPreview::Hide() {
    if (window) window->Hide();
    request.reset();
}

} // namespace BrelkEngine::Editor
