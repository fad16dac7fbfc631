#include "Hub/Pages/LoginPanel.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"
#include "Classes/Core/Time.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/LinkLabel.h"
#include "Classes/GUI/Window.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Launcher.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Hub {

namespace {

constexpr int FIELD_WIDTH = 260;
constexpr int FIELD_HEIGHT = 26;
constexpr int POLL_MILLISECONDS = 200;

constexpr int SPINNER_FRAMES = 12;
constexpr int SPINNER_MILLISECONDS = 100;
constexpr int SPINNER_SIZE = 64;
constexpr float SPINNER_SCALE = 0.75f;

/// Belongs to the sign-in thread until that has finished.
struct LoginInfo : Object {
    WString username, password;
    String token;
    WString error; ///< empty on success
    Json profile;
};

bool FetchUserProfile(const String& token, Json& profile) {
    profile = WebApiRequest("/core/me", token);
    return profile.is_object();
}

WString Authenticate(LoginInfo& info) {
    if (!IsOnline()) return "No Internet connection.";
    if (info.token.empty()) info.token = RequestAccessToken(info.username.Trim(), info.password.Trim(), "profile");
    if (info.token.empty()) return "Authentication failed.";
    return FetchUserProfile(info.token, info.profile) ? "" : "Failed to retrieve user info.";
}

std::shared_ptr<Object> SignInThread(std::shared_ptr<Object> extra) {
    LoginInfo& info = *Cast<LoginInfo>(extra);
    info.error = Authenticate(info);
    return extra;
}

void RememberUser(const LoginInfo& info) {
    const auto idOf = [](const Json& owner) {
        const Json& id = Member(owner, "id");
        return id.is_number() ? Json(ValueOr(id, 0)) : Json();
    };
    UserData["authenticationToken"] = info.token.c_str();
    UserData["id"] = idOf(info.profile);
    UserData["group"] = idOf(Member(info.profile, "primaryGroup"));
    SaveUserData();
}

} // namespace

void LoginPanel::BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    formPanel = CreatePanel(x, y, width, height, parent);
    formPanel->SetLayout(1, 0, 1, 1);
    CreateIconPanel("brelkengine", 0.2f, width / 2 - 100, 12, 200, 48, formPanel);
    usernameField = AddField("Username:", 120, 0);
    passwordField = AddField("Password:", 184, TEXTFIELD_PASSWORD);
    lostPasswordLink = AddLink("Lost password?", 228);
    createAccountLink = AddLink("Create account", 260);

    loginButton = CreateButton("Log in", (width - 120) / 2, 300, 120, 32, formPanel, BUTTON_OK);
    UpdateLoginButton();
    Listen(EVENT_WIDGETACTION, loginButton);

    BuildBusyPanel(parent);
    Listen(EVENT_WINDOWSIZE, MainWindow);
}

std::shared_ptr<TextField> LoginPanel::AddField(const WString& caption, int y, int extraStyle) {
    const int x = (formPanel->GetSize().x - FIELD_WIDTH) / 2;
    CreateLabel(caption, x, y - 20, FIELD_WIDTH, 20, formPanel);
    auto field = CreateTextField(x, y, FIELD_WIDTH, FIELD_HEIGHT, formPanel,
                                 TEXTFIELD_DEFAULT | TEXTFIELD_TEXTCHANGEACTIONEVENT | extraStyle);
    Listen(EVENT_WIDGETACTION, field);
    return field;
}

std::shared_ptr<Widget> LoginPanel::AddLink(const WString& caption, int y) {
    auto link = CreateLinkLabel(caption, 0, y, FIELD_WIDTH, FIELD_HEIGHT, formPanel, LABEL_CENTER);
    link->SetShape(iVec2((formPanel->GetSize().x - link->GetSize().x) / 2, y), link->GetSize());
    Listen(EVENT_WIDGETACTION, link);
    return link;
}

void LoginPanel::BuildBusyPanel(const std::shared_ptr<Widget>& root) {
    busyPanel = CreatePage(root);
    busyPanel->SetIcon(LoadUIIcon("gearicon"), PIXMAP_CENTER, 0.45f);
    busyPanel->Hide();

    for (int frame = 1; frame <= SPINNER_FRAMES; ++frame)
        spinnerFrames.push_back(LoadUIIcon("spinner/" + WString(frame)));
    spinnerPanel = CreateIconPanel("spinner/1", SPINNER_SCALE, 0, 0, SPINNER_SIZE, SPINNER_SIZE, busyPanel);
}

void LoginPanel::SetBusy(bool busy) {
    busyPanel->SetHidden(!busy);
    spinnerTimer = busy ? CreateTimer(SPINNER_MILLISECONDS) : nullptr;
    if (!busy) return;
    lastSpinnerTick = Millisecs();
    PlaceSpinner();
    Listen(EVENT_TIMERTICK, spinnerTimer);
}

void LoginPanel::PlaceSpinner() {
    const iVec2 area = MainWindow->ClientSize(), extent = spinnerPanel->GetSize();
    spinnerPanel->SetShape(iVec2(area.x / 2, area.y * 3 / 4) - extent / 2, extent);
}

void LoginPanel::AdvanceSpinner() {
    // A late tick only restarts the clock; the next may follow at once, and the spinner would jump.
    const uint32_t now = Millisecs();
    if (now - std::exchange(lastSpinnerTick, now) > SPINNER_MILLISECONDS * 3 / 2) return;
    spinnerFrame = (spinnerFrame + 1) % spinnerFrames.size();
    spinnerPanel->SetIcon(spinnerFrames[spinnerFrame], PIXMAP_CENTER, SPINNER_SCALE);
}

void LoginPanel::UpdateLoginButton() {
    SetButtonEnabled(*loginButton, !usernameField->GetText().empty() && !passwordField->GetText().empty());
}

void LoginPanel::AskForPassword(const WString& username) {
    usernameField->SetText(username);
    usernameField->SetSelection(0, 0);
    passwordField->SetText("");
    UpdateLoginButton();
    passwordField->Activate();
}

void LoginPanel::StartSignIn() {
    if (IsSigningIn()) return;
    const auto info = std::make_shared<LoginInfo>();
    info->username = usernameField->GetText();
    info->password = passwordField->GetText();
    info->token = GetAuthenticationToken().value_or("");

    signInThread = CreateThread(SignInThread, info);
    signInTimer = CreateTimer(POLL_MILLISECONDS);
    Listen(EVENT_TIMERTICK, signInTimer);
    ShowArrangement(Arrangement::SigningIn);
}

void LoginPanel::FinishSignIn() {
    const auto info = Cast<LoginInfo>(std::exchange(signInThread, nullptr)->GetResult());
    signInTimer = nullptr;
    SideColumn->SelectPage(PAGE_PROJECTS);

    if (info && info->error.empty()) {
        RememberUser(*info);
        SideColumn->SetUserInfo(info->profile);
        ShowArrangement(Arrangement::SignedIn);
        InstallPage->QueryChannels();
    } else {
        ClearUserData();
        SideColumn->SetUserInfo(nullptr);
        ShowArrangement(Arrangement::SignedOut);
        Notify(info ? info->error : WString("Authentication failed."), "Connection Error", true);
        (usernameField->GetText().empty() ? usernameField : passwordField)->Activate();
    }
}

bool LoginPanel::ProcessEvent(const Event& event) {
    const auto& source = event.source;
    if (source == MainWindow) {
        PlaceSpinner();
        return true;
    }

    if (source == spinnerTimer)
        AdvanceSpinner();
    else if (source == signInTimer && signInThread->GetState() == THREAD_FINISHED)
        FinishSignIn();
    else if (source == usernameField || source == passwordField)
        UpdateLoginButton();
    else if (source == loginButton)
        StartSignIn();
    else if (source == lostPasswordLink)
        RunFile(ServiceUrl("/community/lostpassword/"));
    else if (source == createAccountLink)
        RunFile(ServiceUrl("/community/register/"));
    return false;
}

} // namespace BrelkEngine::Hub
