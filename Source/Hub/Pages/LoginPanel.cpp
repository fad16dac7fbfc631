#include "Hub/Pages/LoginPanel.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Widgets/LinkLabel.h"
#include "Classes/GUI/Window.h"
#include "Hub/Background.h"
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

constexpr int SPINNER_FRAMES = 12;
constexpr int SPINNER_MILLISECONDS = 100;
constexpr int SPINNER_SIZE = 64;
constexpr float SPINNER_SCALE = 0.75f;

/// The "id" of an object from the service; null unless it is a number.
Json IdOf(const Json& owner) {
    const Json& id = Member(owner, "id");
    return id.is_number() ? Json(ValueOr(id, 0)) : Json();
}

} // namespace

/// Belongs to the worker until that has finished.
struct LoginPanel::LoginInfo {
    WString username, password;
    String token;

    /// The keyring holds the token, which may have to be fetched from there.
    bool inKeyring = false;

    WString error = "Authentication failed."; ///< empty on success
    bool savedTokenRefused = false;
    Json profile;

    WString SignIn() {
        if (!IsOnline()) return "No Internet connection.";
        const bool saved = inKeyring || !token.empty();
        if (!saved) token = RequestAccessToken(username.Trim(), password.Trim(), "profile");
        if (inKeyring && token.empty()) token = RecallToken().value_or("");
        if (token.empty()) return saved ? "The keyring does not give the saved sign-in." : "Authentication failed.";

        bool refused = false;
        profile = WebApiRequest("/core/me", token, {}, &refused);
        savedTokenRefused = saved && refused;
        if (!profile.is_object()) return "Failed to retrieve user info.";
        return {};
    }
};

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
    if (signingIn) return;
    const auto info = std::make_shared<LoginInfo>();
    info->username = usernameField->GetText();
    info->password = passwordField->GetText();
    info->token = GetAuthenticationToken().value_or("");
    info->inKeyring = IsTokenInKeyring();

    signingIn = true;
    ShowArrangement(Arrangement::SigningIn);
    RunInBackground(Self(), [this, info] {
        Core::ReportExceptions([&] { info->error = info->SignIn(); });
        return [this, info] { FinishSignIn(*info); };
    });
}

void LoginPanel::FinishSignIn(const LoginInfo& info) {
    signingIn = false;
    SideColumn->SelectPage(PAGE_PROJECTS);
    if (info.error.empty()) {
        RememberUser(info.token, info.inKeyring, IdOf(info.profile), IdOf(Member(info.profile, "primaryGroup")));
        SideColumn->SetUserInfo(info.profile);
        ShowArrangement(Arrangement::SignedIn);
        InstallPage->QueryChannels();
        return;
    }

    // Whatever else went wrong may be over at the next start.
    info.savedTokenRefused ? ClearUserData() : SetUserDataAside();
    SideColumn->SetUserInfo(nullptr);
    ShowArrangement(Arrangement::SignedOut);
    Notify(info.error, "Connection Error", true);
    (usernameField->GetText().empty() ? usernameField : passwordField)->Activate();
}

bool LoginPanel::ProcessEvent(const Event& event) {
    const auto& source = event.source;
    if (source == MainWindow) {
        PlaceSpinner();
        return true;
    }

    if (source == spinnerTimer)
        AdvanceSpinner();
    else if (source == usernameField || source == passwordField)
        UpdateLoginButton();
    else if (source == loginButton && !signingIn) {
        SetUserDataAside(); // what was typed counts
        StartSignIn();
    } else if (source == lostPasswordLink)
        OpenWebPage(ServiceUrl("/community/lostpassword/"));
    else if (source == createAccountLink)
        OpenWebPage(ServiceUrl("/community/register/"));
    return false;
}

} // namespace BrelkEngine::Hub
