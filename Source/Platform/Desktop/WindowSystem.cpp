#include "Platform/Desktop/WindowSystem.h"

#include "Platform/Desktop/X11/X11System.h"

namespace BrelkEngine::Desktop {
namespace {

WindowSystem* replacementSystem = nullptr;

} // namespace

WindowSystem* GetWindowSystem() {
    return replacementSystem ? replacementSystem : X11System::Connect();
}

void SetWindowSystem(WindowSystem* replacement) {
    replacementSystem = replacement;
}

} // namespace BrelkEngine::Desktop
