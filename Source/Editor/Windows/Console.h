#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Editor {

/// The log of every printed line, with pages for errors and warnings, and the Lua prompt.
class Console : public UIElement {
public:
    using UIElement::Initialize;
    bool Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    /// Also shows its ancestors, and selects the tabs that lead to it.
    void Show() override;
    bool ProcessEvent(const Event& event) override;

    /// Files one printed line. An error brings the errors page to the front.
    virtual void AddLine(const WString& line);

    /// Runs a command now.
    virtual void ExecuteInput(const WString& command);

    /// Takes a line of the prompt: prints the value of a plain name, and keeps anything else for Update().
    virtual void SubmitInput(const WString& input);

    /// Files the lines and runs the commands that have arrived, then announces their errors in one message box.
    /// The main loop calls it whenever it is idle.
    virtual void Update();

    std::shared_ptr<Widget> log, inputfield, errorlog, warninglog;

private:
    std::shared_ptr<Widget> CreatePageButton(int x, const WString& iconName);
    void ShowPage(const std::shared_ptr<Widget>& button);
    void BrowseHistory(int key);

    std::shared_ptr<Widget> logButton, warningsButton, errorsButton;
    bool unseenWarnings = false;

    /// Oldest first. The cursor is -1 unless the user is browsing.
    std::vector<WString> history;
    int historyCursor = -1;

    /// Needs no lock: listeners only run on the main thread.
    std::vector<Event> pendingEvents;
    std::vector<WString> passErrors;
};

} // namespace BrelkEngine::Editor
