#pragma once

#include "Classes/Core/Report.h"
#include "Hub/Launcher.h"
#include "Platform/Desktop/SystemDialogs.h"
#include "Tests/GUI/Support/WidgetTest.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {

/// In milliseconds. As a double click's time it leaves no doubt that two presses are one.
inline constexpr uint32_t ONE_MINUTE = 60000;

/// In seconds. So long a query may take, which leaves no doubt about whether something waits for it.
inline constexpr int ONE_HOUR = 3600;

/// The whole launcher on a FakeDesktop, with an empty install folder as its current folder and fresh settings.
/// Input goes to its window. Message boxes are recorded, and dialogs answered from the fields below.
class LauncherTest : public WidgetTest, private Desktop::SystemDialogs {
protected:
    LauncherTest();
    ~LauncherTest() override;

    /// Loads the saved settings and sign-in, and opens the window. Nothing listens on the default address.
    void Start(const String& serviceAddress = "http://127.0.0.1:1");

    /// Closes the window as the user would.
    void Quit();

    /// Fills in the form, presses its button and waits for the outcome.
    void SignIn(const WString& username, const WString& password);

    /// Runs the launcher's event loop until the condition holds.
    [[nodiscard]] bool RunUntil(const std::function<bool()>& condition);

    /// The texts of the message boxes since the last call.
    std::vector<String> TakeMessages() { return std::exchange(messages, {}); }

    TempFolder installFolder, dataFolder;
    Core::MessageAnswer answer = Core::MessageAnswer::Yes;

    /// Empty cancels the dialog.
    String chosenPath;

private:
    std::optional<Desktop::FileChoice> ChooseFile(const Desktop::FileRequest& request) override;
    std::optional<Desktop::Rgb> ChooseColor(Desktop::Rgb) override { return {}; }

    std::vector<String> messages;
    Core::MessageBoxHandler previousHandler;
    WString previousFolder;
    String previousDataFolder;
};

} // namespace BrelkEngine::Testing
