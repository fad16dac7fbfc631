#include "Classes/Scene/Actors/CameraControls.h"

#include "Classes/GUI/Window.h"
#include "Classes/Scene/Entity.h"

#include <utility>

namespace BrelkEngine {
namespace {

constexpr float MOUSE_DIVISOR = 1000;
constexpr float DEGREES_PER_MOUSE_UNIT = 100;
constexpr float SMALLEST_LOOK_CHANGE = 0.001f;
constexpr float FAST_FACTOR = 10;
constexpr float SLOW_FACTOR = 0.25f;

} // namespace

void CameraControls::Update() {
    const auto window = ActiveWindow();
    const auto lastWindow = std::exchange(mouseWindow, window).lock();
    if (!window) return;

    // Each window counts the mouse's motion from its own start, and now and then from a new one.
    const Vec2 mouse = window->GetMouseAxis(MOUSE_DIVISOR).xy();
    const int lastResets = std::exchange(mouseResets, window->CountMouseResets());
    if (lastWindow != window || lastResets != mouseResets) freelookmousepos = mouse;
    Look(mouse);
    Fly(*window);
}

bool CameraControls::Load(const Json& json) {
    mouseWindow.reset(); // the mouse has moved since the save, or this is another run
    return Component::Load(json);
}

void CameraControls::Look(const Vec2& mouse) {
    if (!freelookstarted) {
        freelookstarted = true;
        freelookrotation = entity->GetRotation(true);
        freelookmousepos = mouse;
    }

    const Vec2 motion = (mouse - freelookmousepos) * DEGREES_PER_MOUSE_UNIT * mouselookspeed;
    freelookmousepos = mouse;
    lookchange = Mix(Vec2(motion.y, motion.x), lookchange, mousesmoothing);
    if (Abs(lookchange.x) < SMALLEST_LOOK_CHANGE) lookchange.x = 0;
    if (Abs(lookchange.y) < SMALLEST_LOOK_CHANGE) lookchange.y = 0;
    if (lookchange == Vec2()) return;

    freelookrotation += Vec3(lookchange, 0);
    entity->SetRotation(freelookrotation, true);
}

void CameraControls::Fly(Window& window) {
    float step = movespeed / UPDATES_PER_SECOND;
    if (window.KeyDown(KEY_SHIFT))
        step *= FAST_FACTOR;
    else if (window.KeyDown(KEY_CONTROL))
        step *= SLOW_FACTOR;

    if (window.KeyDown(KEY_E)) entity->Translate(0, step, 0);
    if (window.KeyDown(KEY_Q)) entity->Translate(0, -step, 0);
    if (window.KeyDown(KEY_D)) entity->Move(step, 0, 0);
    if (window.KeyDown(KEY_A)) entity->Move(-step, 0, 0);
    if (window.KeyDown(KEY_W)) entity->Move(0, 0, step);
    if (window.KeyDown(KEY_S)) entity->Move(0, 0, -step);
}

std::vector<Component::SavedField> CameraControls::GetSavedFields() {
    return {
        {"freelookstarted", &freelookstarted},
        {"mousesmoothing", &mousesmoothing},
        {"mouselookspeed", &mouselookspeed},
        {"movespeed", &movespeed},
        {"freelookmousepos", &freelookmousepos},
        {"freelookrotation", &freelookrotation},
        {"lookchange", &lookchange},
    };
}

} // namespace BrelkEngine
