#pragma once

#include "Editor/Windows/Dialog.h"

namespace BrelkEngine::Editor {

/// The "Project Settings" form. It reads nothing from the project and writes nothing back.
class ProjectDialog : public Dialog {
public:
    using Dialog::Initialize;
    bool Initialize(const std::shared_ptr<Window>& parentWindow) override;
    bool ProcessEvent(const Event& event) override;

private:
    std::shared_ptr<Widget> okButton;
};

} // namespace BrelkEngine::Editor
