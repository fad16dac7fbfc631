#include "Hub/Style.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Shell.h"
#include "Classes/Images/Icon.h"
#include "Platform/Desktop/WindowSystem.h"

namespace BrelkEngine::Hub {

namespace {

constexpr float TITLE_FONT_SCALE = 1.8f;

} // namespace

std::shared_ptr<Panel> CreatePage(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                  const Vec4& color) {
    auto page = CreatePanel(x, y, width, height, parent);
    page->SetLayout(1, 1, 1, 1);
    page->SetColor(color);
    return page;
}

std::shared_ptr<Panel> CreatePage(const std::shared_ptr<Widget>& parent, const Vec4& color) {
    const iVec2 size = parent->ClientSize();
    return CreatePage(0, 0, size.x, size.y, parent, color);
}

std::shared_ptr<Label> CreatePageTitle(const WString& text, const std::shared_ptr<Widget>& page) {
    auto title = CreateLabel(text, 0, 20, 400, 40, page);
    title->SetFontScale(TITLE_FONT_SCALE);
    title->SetInteractive(false);
    return title;
}

std::shared_ptr<Icon> LoadUIIcon(const WString& name) {
    return LoadIcon(AppDir() + "/UI/Icons/" + name + ".svg", LOAD_QUIET);
}

std::shared_ptr<Panel> CreateIconPanel(const WString& name, float scale, int x, int y, int width, int height,
                                       const std::shared_ptr<Widget>& parent) {
    auto panel = CreatePanel(x, y, width, height, parent);
    panel->SetColor(TRANSPARENT_COLOR);
    panel->SetIcon(LoadUIIcon(name), PIXMAP_CENTER, scale);
    return panel;
}

void SetButtonEnabled(Widget& button, bool enabled) {
    enabled ? button.Enable() : button.Disable();
}

void ShowError(const WString& text) {
    Notify(text, "Error", true);
}

void OpenWebPage(const WString& url) {
    static WString lastUrl;
    static uint32_t lastTime = 0;
    const uint32_t now = Millisecs();
    const bool again = url == lastUrl && now - lastTime <= Desktop::GetWindowSystem()->GetDoubleClickTime();
    lastUrl = url;
    lastTime = now;
    if (!again) OpenDocument(url);
}

void OpenInApplication(const WString& path) {
    if (!OpenDocument(path)) ShowError("No application opens \"" + path + "\".");
}

} // namespace BrelkEngine::Hub
