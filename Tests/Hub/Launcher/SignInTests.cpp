#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"
#include "Hub/Pages/LoginPanel.h"
#include "Hub/Pages/SettingsPanel.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"
#include "Tests/Hub/Support/LauncherTest.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <httplib.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Hub;
using namespace BrelkEngine::Testing;
using testing::ElementsAre;

namespace {

constexpr const char* PASSWORD = "a&b=c+d% пароль 🔑";
constexpr const char* TOKEN = "secret-token";

/// A service whose replies the test chooses, between requests.
class SignInTest : public LauncherTest {
protected:
    SignInTest() {
        server.Get("/appdata/brelkengine/appinfo.json", [this](auto&, auto& reply) { reply.body = appInfo; });
        server.Post("/community/oauth/token/", [](const httplib::Request& request, auto& reply) {
            const bool valid = request.get_param_value("username") == "Zoë" &&
                               request.get_param_value("password") == PASSWORD &&
                               request.get_param_value("grant_type") == "password";
            reply.body = Json{{"access_token", valid ? Json(TOKEN) : Json(7)}}.dump();
        });
        server.Get("/community/api/core/me", [this](const httplib::Request& request, auto& reply) {
            stalled.wait(true);
            const bool valid = request.get_header_value("Authorization") == std::string("Bearer ") + TOKEN;
            reply.status = valid ? profileStatus : 401;
            reply.body = profile;
        });
        server.Post("/moved/community/oauth/token/",
                    [](auto&, auto& reply) { reply.set_redirect("/community/oauth/token/", 307); });
        address = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1"));
        thread = std::jthread([this] { server.listen_after_bind(); });
        EXPECT_TRUE(WaitUntil([&] { return server.is_running(); }));
    }
    ~SignInTest() override { server.stop(); }

    static bool ShowsPages() { return !ContentPanel->GetHidden() && LoginPage->formPanel->GetHidden(); }
    static bool ShowsForm() { return ContentPanel->GetHidden() && !LoginPage->formPanel->GetHidden(); }

    void Restart() {
        Quit();
        Start(address);
        ASSERT_TRUE(RunUntil([] { return !LoginPage->IsSigningIn(); }));
    }

    String address;
    std::string appInfo;
    std::string profile = R"({"id": 12, "name": " Zoë ", "primaryGroup": {"id": 23.9}})";
    int profileStatus = 200;
    std::atomic<bool> stalled = false;
    httplib::Server server;
    std::jthread thread;
};

TEST_F(SignInTest, ClosingDoesNotWaitForAStalledServiceAndKeepsTheSignIn) {
    Start(address);
    SignIn("Zoë", PASSWORD);
    Quit();
    stalled = true;
    Start(address);
    ASSERT_TRUE(LoginPage->IsSigningIn());
    const uint32_t start = Millisecs();
    Quit();
    EXPECT_LT(Millisecs() - start, 30000u); // of the minute after which a request gives up by itself

    stalled = false;
    stalled.notify_all();
    Start(address);
    EXPECT_TRUE(RunUntil(ShowsPages));
}

TEST_F(SignInTest, ThePasswordFollowsNoRedirect) {
    InitWebClient({address + "/moved", "id"});
    EXPECT_EQ(RequestAccessToken("Zoë", PASSWORD, "profile"), "");
}

TEST_F(SignInTest, OnlyAListWithoutThisVersionRefusesTheClient) {
    InitWebClient({address + "/", ""});
    const std::pair<const char*, bool> cases[] = {
        {R"({"appInfo": {"clientVersions": ["1.0", "1.010", 1.01]}})", false},
        {R"({"appInfo": {"clientVersions": []}})", false},
        {R"({"appInfo": {"clientVersions": "1.0"}})", true},
        {R"({"appInfo": 3})", true},
        {"<html>", true},
        {R"({"appInfo": {"clientVersions": [7, "1.01"], "defaultChannel": "Beta"}})", true},
    };
    for (const auto& [reply, accepted] : cases) {
        appInfo = reply;
        EXPECT_EQ(CheckClientVersion(), accepted) << reply;
    }
    EXPECT_EQ(DefaultChannel, "Beta");
}

TEST_F(SignInTest, LastsUntilSignOutAndKeepsTheTokenPrivate) {
    const PrintCapture printed;
    Start(address);
    Type("name alone");
    EXPECT_TRUE(LoginPage->loginButton->GetDisabled());

    SignIn("  Zoë ", PASSWORD);
    ASSERT_TRUE(ShowsPages());
    EXPECT_EQ(SideColumn->groupLabel->GetText(), "Staff account");
    EXPECT_EQ(UserData["id"], 12);

    Restart();
    ASSERT_TRUE(ShowsPages());
    const WString record = GetClientFolder() + "/userdata.json";
    EXPECT_EQ(GetFileMode(record) & 0777, 0600);
    EXPECT_FALSE(LoadString(GetClientFolder() + "/clientsettings.json").Contains(TOKEN));
    EXPECT_FALSE(printed.Contains(TOKEN));

    Click(SideColumn->entryPanels[PAGE_SETTINGS]);
    Click(SettingsPage->signOutButton);
    ASSERT_TRUE(RunUntil(ShowsForm));
    EXPECT_THAT(TakeMessages(), ElementsAre("Sign out of your account?"));
    EXPECT_EQ(LoginPage->usernameField->GetText(), "zoë");
    EXPECT_TRUE(LoginPage->loginButton->GetDisabled());
    EXPECT_FALSE(LoadString(record).Contains(TOKEN));

    Restart();
    EXPECT_TRUE(ShowsForm());
}

TEST_F(SignInTest, EachFailureGivesItsMessageAndReturnsToTheForm) {
    Start(address);
    const auto expectFailure = [&](const char* message) {
        EXPECT_THAT(TakeMessages(), ElementsAre(message));
        EXPECT_TRUE(ShowsForm());
        EXPECT_FALSE(GetAuthenticationToken());
    };

    SignIn("Zoë", "wrong");
    expectFailure("Authentication failed.");

    // A refusal need not carry an "errorMessage".
    SignIn("Zoë", PASSWORD);
    profileStatus = 403;
    Restart();
    expectFailure("Failed to retrieve user info.");

    const PrintCapture printed;
    profileStatus = 200;
    profile = R"({"errorMessage": "BANNED"})";
    SignIn("Zoë", PASSWORD);
    expectFailure("Failed to retrieve user info.");
    EXPECT_TRUE(printed.Contains("Error: BANNED"));

    server.stop();
    thread.join();
    SignIn("Zoë", PASSWORD);
    expectFailure("Authentication failed.");
}

TEST(WebClient, OnlyThisMachineIsLoopback) {
    for (const char* url : {"http://127.0.0.1:80/x", "http://LOCALHOST", "http://[::1]:8/", "http://127.3.2.1"})
        EXPECT_TRUE(IsLoopbackUrl(url)) << url;
    for (const char* url : {"http://127.0.0.1.example.org", "http://127.0.0.1@example.org", "http://10.0.0.1", ""})
        EXPECT_FALSE(IsLoopbackUrl(url)) << url;
}

TEST(WebClient, KeepsThePasswordFromAPlainServiceElsewhere) {
    PrintCapture printed;
    InitWebClient({"http://service.invalid", "client"});
    EXPECT_EQ(RequestAccessToken("Zoë", PASSWORD, "profile"), "");
    EXPECT_TRUE(printed.Contains("Error: Passwords and tokens only go to"));
}

} // namespace
