#pragma once

#include "Classes/Math/Vector.h"

#include <memory>

namespace BrelkEngine {

class Interface;
class Window;

/// The window of a drop-down list or menu. It starts hidden, and is taken from its owner on destruction.
class Popup {
public:
    Popup() = default;
    Popup(const Popup&) = delete;
    Popup& operator=(const Popup&) = delete;
    ~Popup();

    /// Makes the window, unless it exists for this owner already, and takes over the owner's colours and scale.
    /// False when the owner has no window.
    bool Prepare(const std::shared_ptr<Interface>& owner);

    /// In screen pixels; the popup must be prepared.
    void Place(const iVec2& position, const iVec2& size);
    void Show();
    void Hide();
    bool IsShown() const;

    /// Both are null until the first Prepare().
    const std::shared_ptr<Window>& GetWindow() const { return window; }
    const std::shared_ptr<Interface>& GetInterface() const { return interface; }

private:
    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> interface;
};

} // namespace BrelkEngine
