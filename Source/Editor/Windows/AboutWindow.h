#pragma once

#include "Editor/Windows/Dialog.h"

namespace BrelkEngine::Editor {

/// Shows the program's title and version. It hides as soon as it loses the focus.
class AboutWindow : public Dialog {
public:
    using Dialog::Initialize;
    bool Initialize(const std::shared_ptr<Window>& parentWindow) override;
    void Show() override;

    /// Gives the focus back to the window that had it before.
    void Hide() override;
    bool ProcessEvent(const Event& event) override;

private:
    std::weak_ptr<Window> previousWindow;
};

} // namespace BrelkEngine::Editor
