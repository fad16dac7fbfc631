#include "Editor/Panels/Viewport.h"

#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/World.h"
#include "Editor/Panels/ViewPanel.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr Vec4 DEFAULT_BACKGROUND(0.125f, 0.125f, 0.125f, 1);
constexpr Vec3 START_POSITION(0, 0, -10);
constexpr float FIELD_OF_VIEW = 70, NEAR_RANGE = 0.1f, FAR_RANGE = 1000, ORTHOGRAPHIC_ZOOM = 100;
constexpr iVec2 FRAME_BORDER(1, 1);

/// Metres per step of flight and per wheel notch, what Shift multiplies them by, and the zoom's change per notch.
constexpr float FLIGHT_SPEED = 0.1f, WHEEL_SPEED = 1, FAST_FACTOR = 4, ZOOM_STEP = 0.1f;
constexpr float MOUSE_COUNTS_PER_DEGREE = 10;

/// Each step keeps one part in this many of the previous step's motion.
constexpr float MOVE_SMOOTHING = 3, LOOK_SMOOTHING = 2;

/// Slower than this, in metres per step, the camera has come to rest.
constexpr float RESTING_SPEED = 1e-5f;

constexpr int FLIGHT_KEYS[] = {KEY_W, KEY_A, KEY_S, KEY_D, KEY_Q, KEY_E};

Vec4 GetBackground() {
    Vec4 color = DEFAULT_BACKGROUND;
    const Json& saved = Member(Member(program->settings, "colors"), "viewportBackground");
    if (saved.is_array() && saved.size() >= 4)
        for (int i = 0; i < 4; ++i)
            if (saved[i].is_number()) color[i] = saved[i].get<float>();
    return color;
}

bool IsHeld(const std::shared_ptr<SplitterPanel>& splitter) {
    return splitter && splitter->GetState() != STATE_OFF;
}

/// The main loop sleeps until an event is queued, which a consumed one never is.
void WakeMainLoop() {
    EmitEvent(EVENT_NONE);
}

} // namespace

Viewport::~Viewport() {
    if (window) window->Discard();
}

bool Viewport::Initialize(const std::shared_ptr<ViewPanel>& owner, int viewIndex) {
    viewPanel = owner;
    index = viewIndex;
    frame = CreatePanel(0, 0, owner->GetSize().x / 2, owner->GetSize().y / 2, owner, PANEL_BORDER);

    const auto mainWindow = owner->GetWindow();
    window = CreateWindow("", 0, 0, 1, 1, mainWindow, WINDOW_CHILD | WINDOW_HIDDEN);
    framebuffer = CreateFramebuffer(window);
    camera = CreateCamera(program->world);
    program->outsiders.push_back(camera);
    camera->SetProjectionMode(PROJECTION_NONE);

    Listen(EVENT_WINDOWMOVE, mainWindow);
    Listen(EVENT_WINDOWSIZE, mainWindow);
    Listen(EVENT_NONE, window);
    return true;
}

void Viewport::SetViewKind(ViewKind kind) {
    viewKind = kind;
    rotation = Vec3(kind == ViewKind::Top ? 90 : 0, kind == ViewKind::Side ? 90 : 0, 0);
    camera->SetRotation(rotation);

    const bool perspective = kind == ViewKind::Perspective;
    if (perspective)
        camera->SetPosition(START_POSITION);
    else
        camera->SetZoom(ORTHOGRAPHIC_ZOOM);
    frame->SetCursor(perspective ? CURSOR_ARROW : CURSOR_CROSS);
    window->SetCursor(frame->GetCursor());
}

void Viewport::Activate() {
    if (const auto owner = viewPanel.lock()) owner->SetActiveIndex(index);
}

void Viewport::UpdateLayout() {
    const iVec2 extent = frame->ClientSize();
    const bool visible = !frame->GetHidden(true) && extent.x > 0 && extent.y > 0;
    if (visible) {
        if (window->GetHidden() || window->GetSize() != extent) Invalidate();
        window->SetShape(frame->GetPosition(true) + FRAME_BORDER, extent);
    }
    window->SetHidden(!visible);
}

void Viewport::SetToolbarHidden(bool hide) {
    if (toolbar) toolbar->SetHidden(hide);
}

void Viewport::Invalidate() {
    if (!std::exchange(needsRender, true)) WakeMainLoop();
}

void Viewport::SetSuspended(bool suspend) {
    suspended = suspend;
    if (!suspended && needsRender) Render(false);
}

bool Viewport::CanRender() const {
    const auto owner = viewPanel.lock();
    return owner && framebuffer && !suspended && !window->GetHidden() && !owner->IsDragging() &&
           !IsHeld(program->mainsplitter) && !IsHeld(program->subsplitter);
}

void Viewport::Render(bool vsync) {
    needsRender = !CanRender();
    if (needsRender) return;

    World& world = *program->world;
    const auto sky = world.GetEnvironmentMap(ENVIRONMENTMAP_BACKGROUND);
    const bool perspective = viewKind == ViewKind::Perspective;
    camera->SetClearColor(GetBackground());
    camera->SetWireframe(!perspective);
    camera->SetProjectionMode(perspective ? PROJECTION_PERSPECTIVE : PROJECTION_ORTHOGRAPHIC);
    camera->SetRange(perspective ? NEAR_RANGE : -FAR_RANGE, FAR_RANGE);
    if (perspective)
        camera->SetFOV(FIELD_OF_VIEW);
    else
        world.SetEnvironmentMap(nullptr, ENVIRONMENTMAP_BACKGROUND);

    world.Render(framebuffer, vsync);

    if (!perspective) world.SetEnvironmentMap(sky, ENVIRONMENTMAP_BACKGROUND);
    camera->SetProjectionMode(PROJECTION_NONE);
}

bool Viewport::ProcessEvent(const Event& event) {
    if (event.source != window) {
        if (event.id == EVENT_WINDOWSIZE || event.id == EVENT_WINDOWMOVE) UpdateLayout();
        return true;
    }
    const auto [at, extent] = std::pair(event.position, event.size);
    EmitEvent(Event(event.id, Self(), event.data, at.x, at.y, extent.x, extent.y, event.extra, event.text), false);
    switch (event.id) {
    case EVENT_WINDOWPAINT:
        Render(false); // at once, since the main loop stands still behind a dialog
        return false;
    case EVENT_MOUSEDOWN: PressButton(event.data, event.position); return false;
    case EVENT_MOUSEUP:
        if (event.data == MOUSE_RIGHT) rightButtonHeld = false;
        break;
    case EVENT_KEYDOWN: PressKey(event.data); break;
    case EVENT_KEYUP: heldKeys.erase(event.data); break;
    case EVENT_MOUSEWHEEL:
        if (IsInWindow(event.position)) TurnWheel(event.data);
        break;
    case EVENT_WINDOWDEACTIVATE:
        // The releases will go to another window, and the axes start again at 0.
        heldKeys.clear();
        rightButtonHeld = false;
        lastMouseAxis = Vec2();
        break;
    }
    return true;
}

bool Viewport::IsInWindow(const iVec2& point) const {
    const iVec2 extent = window->ClientSize();
    return point.x >= 0 && point.y >= 0 && point.x < extent.x && point.y < extent.y;
}

bool Viewport::IsPointerInWindow() const {
    return IsInWindow(window->GetMousePosition().xy());
}

void Viewport::PressButton(int button, const iVec2& point) {
    Activate();
    window->Activate();
    if (viewKind != ViewKind::Perspective || button != MOUSE_RIGHT) return;

    navigation = Navigation::MouseLook;
    rightButtonHeld = true;
    pressPosition = point;
    lastMouseAxis = window->GetMouseAxis(MOUSE_COUNTS_PER_DEGREE).xy();
    WakeMainLoop();
}

void Viewport::PressKey(int key) {
    heldKeys.insert(key);
    if (!IsNavigating() && std::ranges::count(FLIGHT_KEYS, key) && IsPointerInWindow()) navigation = Navigation::Flight;
}

void Viewport::TurnWheel(int notches) {
    const float direction = float(Sign(notches));
    const float speed = WHEEL_SPEED * (heldKeys.contains(KEY_SHIFT) ? FAST_FACTOR : 1);
    for (int i = 0; i < std::abs(notches); ++i) {
        if (viewKind == ViewKind::Perspective)
            camera->Move(0, 0, -direction * speed);
        else
            camera->SetZoom(camera->GetZoom() * (1 - direction * ZOOM_STEP));
    }
    camera->Sync();
    Render(false);
}

Vec3 Viewport::GetWantedVelocity() const {
    const auto axis = [&](int plus, int minus) { return float(heldKeys.contains(plus) - heldKeys.contains(minus)); };
    Vec3 direction(axis(KEY_D, KEY_A), 0, axis(KEY_W, KEY_S));
    if (direction != Vec3()) direction = TransformNormal(direction, camera, nullptr);
    direction.y += axis(KEY_E, KEY_Q);
    return direction * (FLIGHT_SPEED * (heldKeys.contains(KEY_SHIFT) ? FAST_FACTOR : 1));
}

bool Viewport::HasNavigationEnded() const {
    return navigation == Navigation::MouseLook ? !rightButtonHeld : velocity == Vec3() || !IsPointerInWindow();
}

void Viewport::Update() {
    if (!IsNavigating()) return;

    if (navigation == Navigation::MouseLook) {
        const Vec2 axis = window->GetMouseAxis(MOUSE_COUNTS_PER_DEGREE).xy();
        turn = Mix(axis - lastMouseAxis, turn, 1 / LOOK_SMOOTHING);
        lastMouseAxis = axis;
        window->SetMousePosition(pressPosition);
    }
    velocity = Mix(GetWantedVelocity(), velocity, 1 / MOVE_SMOOTHING);
    if (velocity.Length() < RESTING_SPEED) velocity = Vec3();

    if (turn != Vec2() || velocity != Vec3()) {
        rotation += Vec3(turn.y, turn.x, 0);
        camera->Translate(velocity, true);
        camera->SetRotation(rotation);
        camera->Sync();
        Render(false);
    }

    if (!HasNavigationEnded()) return WakeMainLoop();
    navigation = Navigation::None;
    turn = Vec2();
    velocity = Vec3();
}

} // namespace BrelkEngine::Editor
