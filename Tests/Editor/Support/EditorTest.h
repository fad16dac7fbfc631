#pragma once

#include "Classes/Core/Report.h"
#include "Editor/Program.h"
#include "Platform/Desktop/SystemDialogs.h"
#include "Tests/GUI/Support/FakeDesktop.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// The whole editor on a FakeDesktop, with its own home folder and recorded dialogs. Call Start() to bring it up.
class EditorTest : public testing::Test, private Desktop::SystemDialogs {
protected:
    EditorTest();
    ~EditorTest() override;

    /// Closes the editor if one is running, and starts it with the saved settings.
    void Start();

    /// Runs the main loop until it is idle.
    void Settle();

    /// Picks an entry of the main menu and settles.
    void Choose(const WString& command);

    String SettingsPath() const;

    TempFolder home;

    /// For a project; nothing opens it by itself.
    TempFolder folder;
    FakeDesktop desktop;
    PrintCapture printed;

    /// The message boxes shown so far, and what they answer.
    std::vector<Core::MessageBox> boxes;
    Core::MessageAnswer answer = Core::MessageAnswer::Yes;

    /// The file dialogs shown so far, and the path that they choose; empty cancels.
    std::vector<Desktop::FileRequest> fileRequests;
    String chosenPath;

private:
    std::optional<Desktop::FileChoice> ChooseFile(const Desktop::FileRequest& request) override;
    std::optional<Desktop::Rgb> ChooseColor(Desktop::Rgb) override { return {}; }
    void Stop();

    WString previousFolder;
    String previousHome;
    Core::MessageBoxHandler previousHandler;
};

} // namespace BrelkEngine::Testing
