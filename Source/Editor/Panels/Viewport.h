#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

#include <set>

namespace BrelkEngine {

class Camera;
class Framebuffer;

namespace Editor {

class ViewPanel;

/// All but the first are orthographic and drawn in wireframe.
enum class ViewKind { Perspective, Side, Top, Front };

/// One view of the editor's world, drawn only on demand. What is seen is `frame`, and `window` laid over it. The
/// element passes the window's events on to its own listeners, before it acts on them.
class Viewport : public UIElement {
public:
    ~Viewport() override;

    /// Builds the view that has the place `viewIndex` in a panel, which shapes the frame afterwards.
    using UIElement::Initialize;
    bool Initialize(const std::shared_ptr<ViewPanel>& owner, int viewIndex);
    void SetViewKind(ViewKind kind);

    /// Makes it the panel's highlighted view.
    void Activate() override;

    /// Lays the window over the frame, or hides it with the frame.
    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    /// Has the main loop draw the view again.
    void Invalidate();
    bool NeedsRender() const { return needsRender; }

    /// Draws now. While the view is hidden or suspended, or a divider is held, the frame stays due instead.
    void Render(bool vsync);

    /// Resuming draws the frame that was held back.
    void SetSuspended(bool suspend);
    void SetToolbarHidden(bool hide);

    /// One step of keyboard flight or mouse look.
    void Update();
    bool IsNavigating() const { return navigation != Navigation::None; }

    std::shared_ptr<Panel> frame;
    std::shared_ptr<Window> window;

    /// Has a projection only during Render(), since all views share the world.
    std::shared_ptr<Camera> camera;

    /// Null unless the host supplies one.
    std::shared_ptr<Widget> toolbar;

private:
    enum class Navigation { None, Flight, MouseLook };

    bool CanRender() const;
    bool IsInWindow(const iVec2& point) const;
    bool IsPointerInWindow() const;
    void PressButton(int button, const iVec2& point);
    void PressKey(int key);
    void TurnWheel(int notches);
    Vec3 GetWantedVelocity() const;
    bool HasNavigationEnded() const;

    std::weak_ptr<ViewPanel> viewPanel;
    int index = 0;
    ViewKind viewKind = ViewKind::Perspective;
    std::shared_ptr<Framebuffer> framebuffer;
    bool needsRender = true, suspended = false;

    Navigation navigation = Navigation::None;
    std::set<int> heldKeys;
    bool rightButtonHeld = false;
    iVec2 pressPosition;
    Vec2 lastMouseAxis;

    /// Pitch, yaw and roll in degrees.
    Vec3 rotation;

    /// Per step: degrees of yaw and pitch, and metres.
    Vec2 turn;
    Vec3 velocity;
};

} // namespace Editor
} // namespace BrelkEngine
