#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Hub {

/// The sign-in form, and the panel that covers the window while a worker thread signs in.
class LoginPanel : public UIElement {
public:
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Signs in with the saved token if there is one, else with the texts of the fields.
    void StartSignIn();
    bool IsSigningIn() const { return signingIn; }

    /// Shows or hides the busy panel. Its spinner takes time only while it shows.
    void SetBusy(bool busy);

    /// Fills in a name, and leaves the focus in the emptied password field.
    void AskForPassword(const WString& username);

    std::shared_ptr<Panel> formPanel, busyPanel;
    std::shared_ptr<TextField> usernameField, passwordField;
    std::shared_ptr<Button> loginButton;

private:
    struct LoginInfo;

    std::shared_ptr<TextField> AddField(const WString& caption, int y, int extraStyle);
    std::shared_ptr<Widget> AddLink(const WString& caption, int y);
    void BuildBusyPanel(const std::shared_ptr<Widget>& root);
    void PlaceSpinner();
    void AdvanceSpinner();
    void UpdateLoginButton();
    void FinishSignIn(const LoginInfo& info);

    std::shared_ptr<Widget> lostPasswordLink, createAccountLink;
    bool signingIn = false;
    std::shared_ptr<Timer> spinnerTimer;
    std::shared_ptr<Panel> spinnerPanel;
    std::vector<std::shared_ptr<Icon>> spinnerFrames;
    size_t spinnerFrame = 0;
    uint32_t lastSpinnerTick = 0;
};

} // namespace BrelkEngine::Hub
