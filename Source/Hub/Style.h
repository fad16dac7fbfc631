#pragma once

#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Panel.h"

// What makes the pages look alike. Pages are built at scale 1; the window's scale is applied afterwards.

namespace BrelkEngine::Hub {

inline constexpr Vec4 WINDOW_COLOR(0.12f, 0.12f, 0.12f, 1);
inline constexpr Vec4 TRANSPARENT_COLOR(0, 0, 0, 0);
inline constexpr Vec4 MUTED_TEXT_COLOR(0.6f, 0.6f, 0.6f, 1);

/// Pages keep this distance from the window's right edge.
inline constexpr int PAGE_MARGIN = 20;

/// A panel that follows all four edges of its parent.
std::shared_ptr<Panel> CreatePage(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent,
                                  const Vec4& color = WINDOW_COLOR);

/// The same, filling its parent.
std::shared_ptr<Panel> CreatePage(const std::shared_ptr<Widget>& parent, const Vec4& color = WINDOW_COLOR);

/// The heading in the top-left corner of a page.
std::shared_ptr<Label> CreatePageTitle(const WString& text, const std::shared_ptr<Widget>& page);

/// "UI/Icons/<name>.svg" of the program's data.
std::shared_ptr<Icon> LoadUIIcon(const WString& name);

/// A transparent panel with such an icon in its middle.
std::shared_ptr<Panel> CreateIconPanel(const WString& name, float scale, int x, int y, int width, int height,
                                       const std::shared_ptr<Widget>& parent);

void SetButtonEnabled(Widget& button, bool enabled);

/// The critical message box titled "Error".
void ShowError(const WString& text);

/// Shows a page in the browser, and no second time for the second half of a double click.
void OpenWebPage(const WString& url);

/// Hands a file to its application, or shows that there is none. Never runs it.
void OpenInApplication(const WString& path);

} // namespace BrelkEngine::Hub
