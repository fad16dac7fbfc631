#include "Hub/Launcher.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Plugin.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Hub/Background.h"
#include "Hub/Client.h"
#include "Hub/ClientSettings.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Keyring.h"
#include "Hub/Pages/LinkPanel.h"
#include "Hub/Pages/LoginPanel.h"
#include "Hub/Pages/SettingsPanel.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/Projects/ProjectsPanel.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"
#include "Platform/System/Disk.h"
#include "Platform/System/Http.h"

#include <cstdlib>
#include <nlohmann/json.hpp>
#include <system_error>

namespace BrelkEngine::Hub {

std::shared_ptr<Window> MainWindow;
std::shared_ptr<Panel> BackgroundPanel, ContentPanel, BackdropPanel;
std::shared_ptr<LoginPanel> LoginPage;
std::shared_ptr<SidePanel> SideColumn;
std::shared_ptr<ProjectsPanel> ProjectsPage;
std::shared_ptr<InstallPanel> InstallPage;
std::shared_ptr<LinkPanel> CommunityPage, LearnPage;
std::shared_ptr<SettingsPanel> SettingsPage;

namespace {

enum ExitCode { EXIT_QUIT = 0, EXIT_ALREADY_RUNNING = 1, EXIT_NO_DISPLAY = -1 };

constexpr iVec2 WINDOW_SIZE(960, 600);
constexpr int LOGIN_WIDTH = 300;

/// How long a launcher may take to show its window or to end, and how often another that has just been started looks.
constexpr uint32_t START_MILLISECONDS = 30000, PLACE_MILLISECONDS = 50;
constexpr int COLUMN_WIDTH = 240;
constexpr int CONTENT_LEFT = COLUMN_WIDTH + PAGE_MARGIN;

/// On a scaled display, the part of its size that the window can be shrunk to.
constexpr float SCALED_MINIMUM = 0.75f;

void CreatePages() {
    LoginPage = std::make_shared<LoginPanel>();
    SideColumn = std::make_shared<SidePanel>();
    ProjectsPage = std::make_shared<ProjectsPanel>();
    InstallPage = std::make_shared<InstallPanel>();
    CommunityPage = std::make_shared<CommunityPanel>();
    LearnPage = std::make_shared<LearnPanel>();
    SettingsPage = std::make_shared<SettingsPanel>();
}

void BuildPages(const std::shared_ptr<Widget>& root) {
    const iVec2 size = root->ClientSize();
    LoginPage->BuildUI(0, 0, LOGIN_WIDTH, size.y, root);
    BackgroundPanel = CreatePage(LOGIN_WIDTH, 0, size.x - LOGIN_WIDTH, size.y, root, Vec4(0, 0, 0, 1));
    BackgroundPanel->SetPixmap(LoadPixmap(AppDir() + "/background.jpg", LOAD_QUIET), PIXMAP_COVER);

    SideColumn->BuildUI(0, 0, COLUMN_WIDTH, size.y, root);
    const int width = size.x - CONTENT_LEFT;
    ContentPanel = CreatePage(CONTENT_LEFT, 0, width, size.y, root);
    ContentPanel->Hide();
    ProjectsPage->BuildUI(0, 0, width, size.y, ContentPanel);
    InstallPage->BuildUI(0, 0, width, size.y, ContentPanel);
    CommunityPage->BuildUI(0, 0, width, size.y, ContentPanel);
    LearnPage->BuildUI(0, 0, width, size.y, ContentPanel);
    SettingsPage->BuildUI(0, 0, width, size.y, ContentPanel);
    ProjectsPage->RebuildProjectTiles();

    BackdropPanel = CreatePage(root, TRANSPARENT_COLOR);
    BackdropPanel->Hide();
}

bool OnDpiChanged(const Event& event, Interface& ui) {
    ui.SetScale(float(event.data) / 100);
    MainWindow->SetShape(event.position, event.size);
    return true;
}

void FollowDisplayScale(const std::shared_ptr<Interface>& ui, const Display& display) {
    if (const float scale = display.GetScale(); scale != 1) {
        ui->SetScale(scale);
        const iVec2 size(Vec2(MainWindow->GetSize()) * scale);
        MainWindow->SetMinSize(int(float(size.x) * SCALED_MINIMUM), int(float(size.y) * SCALED_MINIMUM));
        MainWindow->SetShape(display.GetPosition() + (display.GetSize() - size) / 2, size);
    }
    ListenEvent(EVENT_DPICHANGE, MainWindow, ui,
                [ui = ui.get()](const Event& event) { return OnDpiChanged(event, *ui); });
}

void CheckVersion() {
    RunInBackground(MainWindow, [] {
        return [info = GetApplicationInfo()] {
            if (!info.defaultChannel.empty()) DefaultChannel = info.defaultChannel;
            if (info.supportsClient) return;
            MainWindow->Hide();
            Notify("This client version is no longer supported. Please download a newer version.", ClientName, true);
            EmitEvent(EVENT_QUIT);
        };
    });
}

/// Keeps others from starting on this display for as long as `place` lives. False when one runs; its window is then in
/// front. One that is about to show its window, or to end, is waited for.
bool TakePlace(Platform::Descriptor& place) {
    const char* display = std::getenv("DISPLAY");
    const WString folder = GetClientFolder(), name = WString(display ? display : "").Replace("/", "_");
    CreateDir(folder, true);
    for (const uint32_t start = Millisecs(); Millisecs() - start < START_MILLISECONDS; Sleep(PLACE_MILLISECONDS)) {
        if (ActivateWindowByText(ClientName)) return false;
        try {
            place = Platform::LockFile(DiskPath(folder + "/launcher" + name + ".lock"));
        } catch (const std::system_error&) {
            return true; // nothing can be saved either, which the user will hear about
        }
        // Where the data folder is another one, only the window tells.
        if (place) return !ActivateWindowByText(ClientName);
    }
    return false;
}

template <class... Kind>
void Release(std::shared_ptr<Kind>&... objects) {
    (objects.reset(), ...);
}

} // namespace

int RunLauncher() {
    Platform::Descriptor place;
    if (!TakePlace(place)) return EXIT_ALREADY_RUNNING;
    if (!InitWebClient(LoadWebService())) ShowError("CURL failed to initialze.");

    const auto texturePlugin = LoadPlugin(AppDir() + "/Plugins/FITextureLoader", LOAD_QUIET);
    LoadClientSettings();
    if (!LoadUserData()) Print("Error: Failed to load user data.");

    const auto displays = GetDisplays();
    if (displays.empty() || !OpenLauncher(displays.front())) {
        Print("Error: No display was found.");
        return EXIT_NO_DISPLAY;
    }
    while (HandleLauncherEvent(WaitEvent())) {
    }
    CloseLauncher();
    return EXIT_QUIT;
}

bool OpenLauncher(const std::shared_ptr<Display>& display) {
    MainWindow = CreateWindow(ClientName, 0, 0, WINDOW_SIZE.x, WINDOW_SIZE.y, display,
                              WINDOW_TITLEBAR | WINDOW_RESIZABLE | WINDOW_HIDDEN | WINDOW_CENTER);
    if (!MainWindow) return false;
    MainWindow->SetMinSize(WINDOW_SIZE.x, WINDOW_SIZE.y);
    MainWindow->SetDarkTitleBar(true);

    const auto ui = CreateInterface(MainWindow);
    ui->GetRoot()->SetColor(WINDOW_COLOR);
    CreatePages();
    BuildPages(ui->GetRoot());
    FollowDisplayScale(ui, *display);
    CheckVersion();
    if ((GetAuthenticationToken() || IsTokenInKeyring()) && IsOnline()) LoginPage->StartSignIn();

    MainWindow->Show();
    MainWindow->Activate();
    if (!LoginPage->IsSigningIn()) LoginPage->usernameField->Activate();
    return true;
}

bool HandleLauncherEvent(const Event& event) {
    switch (event.id) {
    case EVENT_QUIT: return false;
    case EVENT_WINDOWCLOSE:
        if (event.source == MainWindow) EmitEvent(EVENT_QUIT);
        break;
    case EVENT_MOUSEDOWN:
        if (event.source == BackdropPanel) BackdropPanel->Hide();
        break;
    case EVENT_WIDGETACTION:
        if (event.source == SettingsPage->signOutButton && Confirm("Sign out of your account?", "Sign out")) SignOut();
        break;
    case EVENT_SIGNEDIN: ShowArrangement(Arrangement::SignedIn); break;
    }
    return true;
}

void CloseLauncher() {
    // A settings field reports its text when it loses the focus.
    ContentPanel->GetInterface()->SetFocus(nullptr);
    MainWindow->Hide();
    SaveClientSettings();
    SaveUserData();
    AwaitKeyring();

    // The threads end before the pages, and a server or a question may keep them waiting.
    const Platform::HttpBlock hangUp;
    const Keyring::Hush hush;
    EndBackgroundWork();
    Release(InstallPage, LoginPage, SideColumn, ProjectsPage, CommunityPage, LearnPage, SettingsPage, BackgroundPanel,
            ContentPanel, BackdropPanel, MainWindow);
}

void ShowArrangement(Arrangement arrangement) {
    LoginPage->formPanel->SetHidden(arrangement != Arrangement::SignedOut);
    BackgroundPanel->SetHidden(arrangement != Arrangement::SignedOut);
    LoginPage->SetBusy(arrangement == Arrangement::SigningIn);
    SideColumn->columnPanel->SetHidden(arrangement != Arrangement::SignedIn);
    ContentPanel->SetHidden(arrangement != Arrangement::SignedIn);
}

void SignOut() {
    InstallPage->CancelUpdate();
    UserData.erase("authenticationToken");
    SaveUserData();
    ShowArrangement(Arrangement::SignedOut);
    LoginPage->AskForPassword(SideColumn->nameLabel->GetText().Trim().Lower());
}

} // namespace BrelkEngine::Hub
