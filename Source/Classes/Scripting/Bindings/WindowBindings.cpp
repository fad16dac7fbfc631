#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

/// Lets scripts pass a native handle on without being able to make one up.
struct LuaWindowHandle {
    uint64_t value = 0;
};

void BindDisplay() {
    Class<Display>("Display")
        .Method("GetPosition", &Display::GetPosition)
        .Method("GetSize", &Display::GetSize)
        .Method("GetScale", &Display::GetScale)
        .Property("position", &Display::GetPosition)
        .Property("size", &Display::GetSize)
        .Property("scale", &Display::GetScale)
        .Property("graphicsmodes", &Display::GetGraphicsModes);
    Function("GetDisplays", &GetDisplays);
}

void BindInputCodes() {
    Constants({
        BRELK_CONSTANT(MOUSE_LEFT),
        BRELK_CONSTANT(MOUSE_RIGHT),
        BRELK_CONSTANT(MOUSE_MIDDLE),
        BRELK_CONSTANT(KEY_LBUTTON),
        BRELK_CONSTANT(KEY_RBUTTON),
        BRELK_CONSTANT(KEY_MBUTTON),
        BRELK_CONSTANT(KEY_BACKSPACE),
        BRELK_CONSTANT(KEY_TAB),
        BRELK_CONSTANT(KEY_ENTER),
        BRELK_CONSTANT(KEY_SHIFT),
        BRELK_CONSTANT(KEY_CONTROL),
        BRELK_CONSTANT(KEY_ALT),
        BRELK_CONSTANT(KEY_CAPSLOCK),
        BRELK_CONSTANT(KEY_ESCAPE),
        BRELK_CONSTANT(KEY_SPACE),
        BRELK_CONSTANT(KEY_PAGEUP),
        BRELK_CONSTANT(KEY_PAGEDOWN),
        BRELK_CONSTANT(KEY_END),
        BRELK_CONSTANT(KEY_HOME),
        BRELK_CONSTANT(KEY_LEFT),
        BRELK_CONSTANT(KEY_UP),
        BRELK_CONSTANT(KEY_RIGHT),
        BRELK_CONSTANT(KEY_DOWN),
        BRELK_CONSTANT(KEY_INSERT),
        BRELK_CONSTANT(KEY_DELETE),
        BRELK_CONSTANT(KEY_NUMLOCK),
        BRELK_CONSTANT(KEY_SUBTRACT),
        BRELK_CONSTANT(KEY_TILDE),
        BRELK_CONSTANT(KEY_EQUALS),
        BRELK_CONSTANT(KEY_OPENBRACKET),
        BRELK_CONSTANT(KEY_CLOSEBRACKET),
        BRELK_CONSTANT(KEY_BACKSLASH),
        BRELK_CONSTANT(KEY_SEMICOLON),
        BRELK_CONSTANT(KEY_QUOTES),
        BRELK_CONSTANT(KEY_COMMA),
        BRELK_CONSTANT(KEY_SLASH),
        BRELK_CONSTANT(KEY_PERIOD),
        BRELK_CONSTANT(KEY_NUMPADPERIOD),
        BRELK_CONSTANT(KEY_NUMPADDIVIDE),
        BRELK_CONSTANT(KEY_NUMPADMULTIPLY),
        BRELK_CONSTANT(KEY_NUMPADSUBTRACT),
        BRELK_CONSTANT(KEY_NUMPADADDITION),
    });
    for (int i = 0; i < 26; ++i) Global(("KEY_" + Chr('A' + i)).c_str(), KEY_A + i);
    for (int i = 0; i < 12; ++i) Global(("KEY_F" + String(i + 1)).c_str(), KEY_F1 + i);
    for (int i = 0; i < 10; ++i) {
        Global(("KEY_D" + String(i)).c_str(), KEY_D0 + i);
        Global(("KEY_NUMPAD" + String(i)).c_str(), KEY_NUMPAD0 + i);
    }
}

bool Closed(Window& window) {
    FlushDebuggerPrints();
    return window.Closed();
}

void Describe(Window& window, const Table& table) {
    table.Set("text", window.GetText()).Set("display", window.GetDisplay()).Set("style", window.GetStyle());
    table.Set("position", window.GetPosition()).Set("size", window.GetSize());
}

} // namespace

void BindWindows() {
    BindDisplay();
    BindInputCodes();

    Class<LuaWindowHandle>("HWND").Constructor<>();
    Class<Window>("WindowClass")
        .Method("SetMousePosition", Overload<int, int>(&Window::SetMousePosition))
        .Method("SetMousePosition", Overload<const iVec2&>(&Window::SetMousePosition))
        .Method("GetMousePosition", &Window::GetMousePosition)
        .Method("MouseHit", &Window::MouseHit)
        .Method("MouseDown", &Window::MouseDown)
        .Method("KeyHit", &Window::KeyHit)
        .Method("KeyDown", &Window::KeyDown)
        .Method("ShowMouse", &Window::ShowMouse)
        .Method("HideMouse", &Window::HideMouse)
        .Method("Activate", &Window::Activate)
        .Method("Closed", &Closed)
        .Method("Show", &Window::Show)
        .Method("Hide", &Window::Hide)
        .Method("SetShape", Overload<int, int, int, int>(&Window::SetShape))
        .Method("GetPosition", &Window::GetPosition)
        .Method("GetSize", &Window::GetSize)
        .Method("ClientSize", &Window::ClientSize)
        .Method("GetParent", &Window::GetParent)
        .Method("GetFramebuffer", &Window::GetFramebuffer)
        .Method("GetHandle", [](Window& window) { return LuaWindowHandle{window.GetHandle()}; })
        .Property("parent", &Window::GetParent)
        .Property("framebuffer", &Window::GetFramebuffer)
        .Property("size", &Window::GetSize)
        .Property("position", &Window::GetPosition)
        .Property("display", &Window::GetDisplay)
        .Debug(Describe);

    Function("CreateWindow", Overload<const WString&, int, int, int, int, std::shared_ptr<Display>, int>(&CreateWindow),
             WINDOW_DEFAULT);
    Function("CreateWindow", Overload<const WString&, int, int, int, int, std::shared_ptr<Window>, int>(&CreateWindow),
             WINDOW_DEFAULT);
    Function("ActiveWindow", &ActiveWindow);
    Function("Window", [](const Reference& object) { return ToObject<Window>(object); });
    Constants({
        BRELK_CONSTANT(WINDOW_TITLEBAR),
        BRELK_CONSTANT(WINDOW_RESIZABLE),
        BRELK_CONSTANT(WINDOW_HIDDEN),
        BRELK_CONSTANT(WINDOW_ACCEPTFILES),
        BRELK_CONSTANT(WINDOW_CENTER),
        BRELK_CONSTANT(WINDOW_FULLSCREEN),
        BRELK_CONSTANT(WINDOW_CHILD),
        BRELK_CONSTANT(WINDOW_CLIENTCOORDS),
    });

    Function("RequestFile", [](const WString& title) { return RequestFile(title); });
    Function("RunFile", [](const WString& path) { RunFile(path); });
}

} // namespace BrelkEngine::Lua
