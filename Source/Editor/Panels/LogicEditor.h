#pragma once

#include "Editor/Windows/Dialog.h"

namespace BrelkEngine::Editor {

/// The resizable "Logic Editor" window, around one panel for its owner to fill.
class LogicEditor : public Dialog {
public:
    using Dialog::Initialize;
    bool Initialize(const std::shared_ptr<Window>& parentWindow) override;

    std::shared_ptr<Panel> panel;
};

} // namespace BrelkEngine::Editor
