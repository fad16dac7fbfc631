#pragma once

#include "Classes/Core/Event.h"

// The launcher's one window and its pages. Main thread only.

namespace BrelkEngine {
class Display;
class Panel;
class Window;
} // namespace BrelkEngine

namespace BrelkEngine::Hub {

class InstallPanel;
class LinkPanel;
class LoginPanel;
class ProjectsPanel;
class SettingsPanel;
class SidePanel;

/// Any code may emit this to switch to the signed-in arrangement.
inline constexpr int EVENT_SIGNEDIN = 1001;

/// The entries of the side column, and the kids of ContentPanel: each page's BuildUI makes exactly one.
enum PageIndex { PAGE_PROJECTS, PAGE_UPDATES, PAGE_COMMUNITY, PAGE_LEARN, PAGE_SETTINGS };

enum class Arrangement { SignedOut, SigningIn, SignedIn };

/// These exist from OpenLauncher() to CloseLauncher(). All pages exist before the first is built.
extern std::shared_ptr<Window> MainWindow;
extern std::shared_ptr<Panel> BackgroundPanel, ContentPanel;
extern std::shared_ptr<LoginPanel> LoginPage;
extern std::shared_ptr<SidePanel> SideColumn;
extern std::shared_ptr<ProjectsPanel> ProjectsPage;
extern std::shared_ptr<InstallPanel> InstallPage;
extern std::shared_ptr<LinkPanel> CommunityPage, LearnPage;
extern std::shared_ptr<SettingsPanel> SettingsPage;

/// Covers the window behind a page's dialog. A mouse press on it hides it again.
extern std::shared_ptr<Panel> BackdropPanel;

/// The whole program. Gives 0 after a quit or a refused version, 1 when a launcher already runs, -1 without a display.
int RunLauncher();

/// Builds and shows the window, and resumes a saved sign-in. The settings and the sign-in must have been loaded.
/// The program quits later if the service does not support its version.
bool OpenLauncher(const std::shared_ptr<Display>& display);

/// Handles an event that no page has consumed. False when it is time to quit.
bool HandleLauncherEvent(const Event& event);

/// Saves the settings and the sign-in, and releases the window and the pages.
void CloseLauncher();

void ShowArrangement(Arrangement arrangement);

/// Cancels a running update, forgets the token and returns to the sign-in form. The service is not told.
void SignOut();

} // namespace BrelkEngine::Hub
