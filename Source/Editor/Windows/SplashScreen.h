#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Editor {

/// The picture that is shown from the beginning of start-up until half a second after EVENT_PROGRAMSTART.
class SplashScreen : public UIElement {
public:
    using UIElement::Initialize;

    /// Builds the window and shows it.
    virtual bool Initialize(const std::shared_ptr<Window>& mainWindow);
    bool ProcessEvent(const Event& event) override;

    std::shared_ptr<Window> window;

private:
    std::weak_ptr<Window> owner;
    std::shared_ptr<Timer> timer;
};

} // namespace BrelkEngine::Editor
