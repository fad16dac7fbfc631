#include "Tests/Hub/Support/LauncherTest.h"

#include "Classes/Files/Path.h"
#include "Classes/GUI/Display.h"
#include "Hub/ClientSettings.h"
#include "Hub/Pages/LoginPanel.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"
#include "Tests/Support/WaitUntil.h"

namespace BrelkEngine::Testing {

using namespace Hub;

LauncherTest::LauncherTest() : previousFolder(CurrentDir()), previousDataFolder(getenv("XDG_DATA_HOME")) {
    setenv("XDG_DATA_HOME", dataFolder.Path().c_str(), true);
    ChangeDir(installFolder.Path());
    LoadClientSettings();
    LoadUserData();
    Desktop::SetSystemDialogs(this);
    previousHandler = Core::SetMessageBoxHandler([this](const Core::MessageBox& box) {
        messages.push_back(box.text);
        return answer;
    });
}

LauncherTest::~LauncherTest() {
    if (MainWindow) Quit();
    Core::SetMessageBoxHandler(previousHandler);
    Desktop::SetSystemDialogs(nullptr);
    ChangeDir(previousFolder);
    setenv("XDG_DATA_HOME", previousDataFolder.c_str(), true);
}

void LauncherTest::Start(const String& serviceAddress) {
    InitWebClient({serviceAddress, LoadWebService().clientId, ONE_HOUR});
    LoadClientSettings();
    LoadUserData();
    ASSERT_TRUE(OpenLauncher(GetDisplays().front()));
    target = MainWindow;
}

void LauncherTest::Quit() {
    MainWindow->Close();
    while (HandleLauncherEvent(WaitEvent())) {
    }
    CloseLauncher();
    target = window;
}

void LauncherTest::SignIn(const WString& username, const WString& password) {
    LoginPage->AskForPassword(username);
    Type(password);
    Click(LoginPage->loginButton);
    ASSERT_TRUE(LoginPage->IsSigningIn());
    ASSERT_TRUE(RunUntil([] { return !LoginPage->IsSigningIn(); }));
}

bool LauncherTest::RunUntil(const std::function<bool()>& condition) {
    return WaitUntil([&] {
        while (PeekEvent()) HandleLauncherEvent(WaitEvent());
        return condition();
    });
}

std::optional<Desktop::FileChoice> LauncherTest::ChooseFile(const Desktop::FileRequest&) {
    if (chosenPath.empty()) return {};
    return Desktop::FileChoice{chosenPath};
}

} // namespace BrelkEngine::Testing
