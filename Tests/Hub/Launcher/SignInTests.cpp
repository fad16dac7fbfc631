#include "Classes/Files/FileSystem.h"
#include "Hub/Client.h"
#include "Hub/Install/Channels.h"
#include "Hub/Keyring.h"
#include "Hub/Pages/LoginPanel.h"
#include "Hub/Pages/SettingsPanel.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"
#include "Tests/GUI/Support/FrozenBus.h"
#include "Tests/Hub/Support/LauncherTest.h"
#include "Tests/Hub/Support/RunningKeyring.h"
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

/// As a profile: a reply that never stops.
constexpr const char* ENDLESS = "endless";

/// For tests in which the keyring does not answer anyway.
class ShortAnswerTime {
public:
    ShortAnswerTime() { Keyring::answerTime = std::chrono::milliseconds(200); }
    ~ShortAnswerTime() { Keyring::answerTime = usual; }

private:
    const std::chrono::milliseconds usual = Keyring::answerTime;
};

enum class Manner { Healthy, Silent, Trickling };

/// A service whose replies the test chooses, between requests.
class SignInTest : public LauncherTest {
protected:
    SignInTest() {
        server.set_pre_routing_handler([this](const httplib::Request& request, httplib::Response& reply) {
            sawToken =
                sawToken || request.target.find(TOKEN) != std::string::npos || request.has_header("Authorization");
            if (manner == Manner::Healthy || request.target.find(slowRequest) == std::string::npos)
                return httplib::Server::HandlerResponse::Unhandled;
            ++slowRequests;
            if (manner == Manner::Silent) KeepWaiting([] { return true; });
            reply.set_chunked_content_provider("text/plain", [this](size_t, httplib::DataSink& sink) {
                KeepWaiting([&] { return sink.write("    ", 4); });
                return false;
            });
            return httplib::Server::HandlerResponse::Handled;
        });
        server.Get("/appdata/brelkengine/appinfo.json", [this](auto&, auto& reply) { reply.body = appInfo; });
        server.Post("/community/oauth/token/", [](const httplib::Request& request, auto& reply) {
            const bool valid = request.get_param_value("username") == "Zoë" &&
                               request.get_param_value("password") == PASSWORD &&
                               request.get_param_value("grant_type") == "password";
            reply.body = Json{{"access_token", valid ? Json(TOKEN) : Json(7)}}.dump();
        });
        server.Get("/community/api/core/me", [this](const httplib::Request& request, auto& reply) {
            const bool valid = request.get_header_value("Authorization") == std::string("Bearer ") + TOKEN;
            reply.status = valid ? profileStatus : 401;
            reply.body = profile;
            if (profile != ENDLESS) return;
            reply.set_chunked_content_provider("text/plain", [](size_t, httplib::DataSink& sink) {
                const std::string piece(1 << 20, ' ');
                return sink.write(piece.data(), piece.size());
            });
        });
        server.Post("/moved/community/oauth/token/",
                    [](auto&, auto& reply) { reply.set_redirect("/community/oauth/token/", 307); });
        address = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1"));
        thread = std::jthread([this] { server.listen_after_bind(); });
        EXPECT_TRUE(WaitUntil([&] { return server.is_running(); }));
    }
    ~SignInTest() override {
        manner = Manner::Healthy;
        server.stop();
    }

    /// Until the test has seen enough, unless it is itself waiting for the end of the reply.
    void KeepWaiting(const std::function<bool()>& goOn) {
        const Manner current = manner;
        const bool enough = WaitUntil([&] { return manner != current || !goOn(); });
        if (!enough) wasWaitedFor = true;
    }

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
    std::atomic<Manner> manner = Manner::Healthy;
    std::string slowRequest = "/"; ///< What the address of a request holds that is not answered in a healthy manner.
    std::atomic<int> slowRequests = 0;
    std::atomic<bool> wasWaitedFor = false, sawToken = false;
    httplib::Server server;
    std::jthread thread;
};

TEST_F(SignInTest, TheWindowNeverWaitsForASlowService) {
    Start(address);
    SignIn("Zoë", PASSWORD);
    Quit();
    for (const Manner slow : {Manner::Silent, Manner::Trickling}) {
        for (const char* request : {"/", "getversions"}) {
            SCOPED_TRACE(request);
            manner = slow, slowRequest = request, slowRequests = 0;
            Start(address);
            EXPECT_FALSE(MainWindow->GetHidden());
            EXPECT_TRUE(RunUntil([&] { return slowRequests > 0 && (slowRequest == "/" || ShowsPages()); }));
            Quit();
            ASSERT_FALSE(wasWaitedFor);
            manner = Manner::Healthy;
        }
    }
    Start(address);
    EXPECT_TRUE(RunUntil(ShowsPages));
}

TEST_F(SignInTest, OnlyARefusalOfTheServiceForgetsTheSignIn) {
    Start(address);
    SignIn("Zoë", PASSWORD);
    const std::string healthy = profile;
    const std::pair<int, const char*> accidents[] = {
        {200, "<html>Welcome to our network</html>"},
        {403, "<html>Forbidden</html>"},
        {502, "<html>Bad gateway</html>"},
        {503, R"({"errorMessage": "Back soon"})"},
        {200, ENDLESS},
    };
    for (const auto& [status, body] : accidents) {
        profileStatus = status, profile = body;
        Restart();
        EXPECT_TRUE(ShowsForm()) << body;
        EXPECT_THAT(TakeMessages(), ElementsAre("Failed to retrieve user info."));
    }

    profileStatus = 200, profile = healthy;
    Restart();
    EXPECT_TRUE(ShowsPages());
    profile = R"({"errorMessage": "BANNED"})";
    Restart();
    profile = healthy;
    Restart();
    EXPECT_TRUE(ShowsForm());
}

TEST_F(SignInTest, ATokenGoesOnlyToTheServiceThatGaveIt) {
    Start(address);
    SignIn("Zoë", PASSWORD);
    Quit();
    sawToken = false;
    const String other = address.Replace("127.0.0.1", "localhost"); // would do as another service, were it asked
    Start(other);
    EXPECT_TRUE(ShowsForm());
    Quit();
    EXPECT_FALSE(sawToken);

    Start(address);
    EXPECT_TRUE(RunUntil(ShowsPages));
}

TEST_F(SignInTest, AKeyringThatIsAwayOrFrozenKeepsItsToken) {
    const Json record = {{"id", 12}, {"service", address}, {"tokenInKeyring", true}};
    const String file = dataFolder.Write("Brelk Engine/userdata.json", record.dump());
    Start(address);
    EXPECT_TRUE(RunUntil(ShowsForm));
    Quit();
    EXPECT_EQ(Json::parse(ReadBytes(file)), record);

    const FrozenBus frozen;
    const ShortAnswerTime impatient;
    Start(address);
    EXPECT_TRUE(LoginPage->IsSigningIn());
    EXPECT_TRUE(RunUntil(ShowsForm));
    Quit();
    EXPECT_EQ(Json::parse(ReadBytes(file)), record);
}

TEST_F(SignInTest, TheKeyringKeepsTheTokenUntilSignOut) {
    RunningKeyring keyring;
    const String record = dataFolder / "Brelk Engine/userdata.json";
    Start(address);
    SignIn("Zoë", PASSWORD);
    ASSERT_TRUE(RunUntil(IsTokenInKeyring));
    Restart();
    EXPECT_TRUE(ShowsPages());
    EXPECT_THAT(ReadBytes(record), testing::Not(testing::HasSubstr(TOKEN)));

    const auto expectForm = [&] {
        const ShortAnswerTime impatient;
        Restart();
        EXPECT_TRUE(ShowsForm());
        EXPECT_THAT(TakeMessages(), ElementsAre("The keyring does not give the saved sign-in."));
    };
    keyring.Freeze();
    expectForm();
    keyring.Thaw();
    Restart();
    EXPECT_TRUE(ShowsPages());

    keyring.Stop();
    expectForm();
    keyring.Restart();
    Restart();
    EXPECT_TRUE(ShowsPages());

    SignOut();
    Quit();
    EXPECT_FALSE(Keyring::Find(record));

    // Nor does the launcher end with its message bus.
    Start(address);
    keyring.EndBus();
    SignIn("Zoë", PASSWORD);
    EXPECT_TRUE(ShowsPages());
}

TEST_F(SignInTest, ANameOfMillionsOfCharactersIsCut) {
    profile = Json{{"name", std::string(6'000'000, 'W')}}.dump();
    Start(address);
    SignIn("Zoë", PASSWORD);
    EXPECT_TRUE(ShowsPages());
    MainWindow->Paint(0, 0, MainWindow->GetSize().x, MainWindow->GetSize().y);
    EXPECT_LT(SideColumn->nameLabel->GetText().GetSize(), 10000);
}

TEST_F(SignInTest, ARefusedVersionQuits) {
    appInfo = R"({"appInfo": {"clientVersions": ["0.9"]}})";
    Start(address);
    while (HandleLauncherEvent(WaitEvent())) {
    }
    EXPECT_THAT(TakeMessages(), ElementsAre(testing::StartsWith("This client version is no longer supported.")));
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
        EXPECT_EQ(GetApplicationInfo().supportsClient, accepted) << reply;
    }
    EXPECT_EQ(GetApplicationInfo().defaultChannel, "Beta");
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

TEST_F(SignInTest, ChannelsNeedANameAndHaveALimit) {
    Json results = {nullptr, {{"time", 1}}, {{"name", ""}}, {{"name", "Beta"}, {"time", 1e300}}};
    for (int number = 0; number < 5000; ++number) results.push_back({{"name", std::to_string(number)}});
    server.Get("/appdata/brelkengine/", [&](auto&, auto& reply) { reply.body = Json{{"results", results}}.dump(); });
    InitWebClient({address, ""});
    const auto channels = GetChannels(TOKEN);
    ASSERT_TRUE(channels);
    EXPECT_EQ(channels->size(), 1000u);
    EXPECT_EQ(channels->front().name, "Beta");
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
    EXPECT_FALSE(GetChannels(TOKEN));
    EXPECT_EQ(printed.Count("Error: Passwords and tokens only go to"), 2);
}

} // namespace
