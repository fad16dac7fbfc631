#include "Editor/Windows/Artwork.h"

#include "Classes/Files/Path.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"

namespace BrelkEngine::Editor {

std::shared_ptr<Widget> CreateArtwork(const WString& picturePath, const std::shared_ptr<Widget>& parent) {
    constexpr int LOGO_HEIGHT = 60, LOGO_RISE = 40;
    const iVec2 area = parent->GetSize();
    const auto background = CreatePanel(0, 0, area.x, area.y, parent, PANEL_BORDER);
    background->SetLayout(1, 1, 1, 1);
    background->AdaptColors(SinkBackground);
    if (const auto picture = LoadPixmap(picturePath, LOAD_QUIET)) background->SetPixmap(picture, PIXMAP_COVER);

    const auto logo = CreatePanel(0, area.y / 2 - LOGO_RISE, area.x / 2, LOGO_HEIGHT, background);
    logo->SetColor(1, 1, 1, 0);
    logo->SetColor(Vec4(1), COLOR_FOREGROUND);
    if (const auto icon = LoadIcon(AppDir() + "/Icons/BrelkEngine.svg", LOAD_QUIET)) logo->SetIcon(icon);
    return background;
}

} // namespace BrelkEngine::Editor
