#include "Editor/Windows/SplashScreen.h"

#include "Classes/Files/Path.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Timer.h"
#include "Classes/GUI/Window.h"
#include "Editor/EditorEvents.h"
#include "Editor/Windows/Artwork.h"

namespace BrelkEngine::Editor {
namespace {

constexpr iVec2 SPLASH_SIZE(782, 413);
constexpr int LINGER_MILLISECONDS = 500;

} // namespace

bool SplashScreen::Initialize(const std::shared_ptr<Window>& mainWindow) {
    owner = mainWindow;
    const auto display = mainWindow->GetDisplay();
    const float scale = display->GetScale();
    window = CreateWindow("", 0, 0, int(SPLASH_SIZE.x * scale), int(SPLASH_SIZE.y * scale), display,
                          WINDOW_CENTER | WINDOW_HIDDEN);
    CreateArtwork(AppDir() + "/splashscreen.dds", CreateInterface(window)->GetRoot());
    Listen(EVENT_PROGRAMSTART, nullptr);
    window->SetHidden(false);
    return true;
}

bool SplashScreen::ProcessEvent(const Event& event) {
    if (event.id == EVENT_PROGRAMSTART && !window->GetHidden()) {
        window->Activate(); // the main window has just covered it
        timer = CreateTimer(LINGER_MILLISECONDS);
        Listen(EVENT_TIMERTICK, timer);
    } else if (event.id == EVENT_TIMERTICK && event.source == timer) {
        timer = nullptr;
        if (const auto mainWindow = owner.lock(); mainWindow && ActiveWindow() == window) mainWindow->Activate();
        window->SetHidden(true);
    }
    return true;
}

} // namespace BrelkEngine::Editor
