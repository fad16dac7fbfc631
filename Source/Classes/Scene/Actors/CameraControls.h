#pragma once

#include "Classes/Scene/Actors/Component.h"

namespace BrelkEngine {

class Window;

/// Flies its entity from the active window: the mouse looks, W, A, S and D move, E and Q rise and sink. Shift is fast
/// and Control slow.
class CameraControls : public Component {
public:
    void Update() override;
    bool Load(const Json& json) override;
    std::shared_ptr<Component> Copy() const override { return std::make_shared<CameraControls>(*this); }

    float mousesmoothing = 0; ///< Weight of the previous look change, 0 to 1.
    float mouselookspeed = 1;
    float movespeed = 4; ///< Units per second.

    bool freelookstarted = false; ///< The first update has taken the two values below.
    Vec2 freelookmousepos;        ///< The previous reading of the mouse axes.
    Vec3 freelookrotation;        ///< Degrees, in world space.
    Vec2 lookchange;              ///< Pitch and yaw added by the last update.

protected:
    std::vector<SavedField> GetSavedFields() override;

private:
    void Look(const Vec2& mouse);
    void Fly(Window& window);

    std::weak_ptr<Window> mouseWindow; ///< The one that `freelookmousepos` was read from.
    int mouseResets = 0;               ///< Of that window, by then.
};

} // namespace BrelkEngine
