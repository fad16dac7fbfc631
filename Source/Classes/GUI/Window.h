#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Math/Vector.h"
#include "Platform/Desktop/Input.h"
#include "Platform/Desktop/NativeWindow.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace BrelkEngine {

class Display;
class Font;
class Framebuffer;
class Interface;
class Widget;
struct WidgetBlock;

namespace Desktop {
class Painter;
class Ticker;
} // namespace Desktop

enum WindowStyles {
    WINDOW_TITLEBAR = 1,
    WINDOW_RESIZABLE = 2,
    WINDOW_HIDDEN = 64,
    WINDOW_ACCEPTFILES = 128,    ///< dropped files arrive as EVENT_FILEDROP
    WINDOW_CENTER = 512,         ///< centred on the display
    WINDOW_FULLSCREEN = 1024,    ///< the size must be one of the display's graphics modes
    WINDOW_CHILD = 4096,         ///< inside the parent's client area
    WINDOW_CLIENTCOORDS = 32768, ///< the size given at creation is that of the client area
    WINDOW_DEFAULT = WINDOW_TITLEBAR | WINDOW_CENTER | WINDOW_CLIENTCOORDS,
};

/// A desktop window. Its input goes to its interfaces and is then emitted with the window as source.
/// One with a parent but neither WINDOW_TITLEBAR nor WINDOW_CHILD is a pop-up, which never takes the focus.
/// Main thread only, except for the two handles.
class Window : public Object, private Desktop::WindowListener {
public:
    Window();
    ~Window() override;

    /// Makes the native window; called once, by CreateWindow.
    virtual bool Create(std::shared_ptr<Display> display, const WString& title, int x, int y, int width, int height,
                        int style, std::shared_ptr<Window> parent);

    /// The X11 window id, valid for the life of this object.
    uint64_t GetHandle() const;

    /// The X11 `Display*` that GetHandle() belongs to. It may be used from any thread.
    void* GetDisplayHandle() const;

    int GetStyle() const { return style; }
    std::shared_ptr<Display> GetDisplay() const { return display; }
    const std::vector<std::shared_ptr<Interface>>& GetInterfaces() const { return interfaces; }

    /// The width and height given at creation; for a full-screen window, its display mode.
    iVec2 GetCreationSize() const { return creationSize; }

    std::shared_ptr<Framebuffer> GetFramebuffer() const { return framebuffer.lock(); }

    /// Held weakly. While the framebuffer lives, the window paints nothing itself.
    void SetFramebuffer(const std::shared_ptr<Framebuffer>& value) { framebuffer = value; }

    void SetText(const WString& title);
    WString GetText() const { return text; }

    /// Asks the window manager for the dark variant of the title bar.
    void SetDarkTitleBar(bool dark);

    std::shared_ptr<Window> GetParent() const { return parent.lock(); }

    /// A parent keeps its kids alive.
    const std::vector<std::shared_ptr<Window>>& GetKids() const { return kids; }

    /// Moves the window under another one or, with null, to the top level. Its own descendants are refused.
    void SetParent(std::shared_ptr<Window> window);

    /// Hides the window and takes it out of its parent's kids, so that it goes with the caller's reference.
    void Discard();

    /// The top-left corner of the frame, in screen pixels.
    iVec2 GetPosition() const;

    /// The size including the frame.
    iVec2 GetSize() const;
    iVec2 ClientSize() const;

    /// Left, top, right and bottom widths of the invisible part of the frame. X11 frames have none.
    iVec4 GetFrameMargins() const { return iVec4(0, 0, 0, 0); }

    /// Places the frame: in screen pixels, or for a child window in its parent's client area.
    void SetShape(int x, int y, int width, int height);
    void SetShape(const iVec2& position, const iVec2& size);
    void SetSize(int width, int height);

    /// The smallest size, including the frame, that the user can drag the window to.
    void SetMinSize(int width, int height);
    iVec2 GetMinSize() const { return minimumSize; }

    /// Shows the window without giving it the focus.
    void Show();
    void Hide();
    void SetHidden(bool hide);
    bool GetHidden() const { return hidden; }

    /// Brings the window to the front and gives it the keyboard focus.
    void Activate();

    void Maximize();
    void Minimize();
    void Restore();
    bool Maximized() const { return state == Desktop::WindowState::Maximized; }
    bool Minimized() const { return state == Desktop::WindowState::Minimized; }

    /// A disabled window and its child windows get no mouse or keyboard input and cannot be closed.
    void Enable();
    void Disable();

    /// Acts like the close button: emits EVENT_WINDOWCLOSE and leaves the window in place.
    void Close();

    /// True once for each close request. Like the other polling calls below, it pumps messages first.
    bool Closed();
    bool KeyDown(int key);

    /// True once for each press.
    bool KeyHit(int key);
    bool MouseDown(int button);
    bool MouseHit(int button);

    /// Raw mouse motion accumulated since ResetMouse(), divided by `divisor`; z is the wheel position in notches.
    Vec3 GetMouseAxis(float divisor = 1);

    /// How often that motion has started again at 0. Compare it before taking the difference of two readings.
    int CountMouseResets() const { return mouseResets; }

    /// Like MouseDown(), without pumping.
    bool IsButtonHeld(int button) const;

    /// The pointer in client pixels; z is the wheel position in notches.
    iVec3 GetMousePosition();
    void SetMousePosition(int x, int y);
    void SetMousePosition(const iVec2& position);

    /// One of the CURSOR_ shapes.
    void SetCursor(int kind);
    void HideMouse();
    void ShowMouse();
    void ResetKeys();
    void ResetMouse();

    /// Handles the pending messages of all windows and timers. A nested call on the same window does nothing.
    void ProcessMessages();

    /// Gives an event to every interface that is not hidden, then emits it.
    void SendEvent(int id, int data = 0, int x = 0, int y = 0, int width = 0, int height = 0);

    /// Lays out and redraws every interface that is not hidden.
    void Redraw();

    /// Has a client rectangle painted once the pending input is handled.
    void Invalidate(int x, int y, int width, int height);

    /// Paints a client rectangle now: sends EVENT_WINDOWPAINT, then shows what was drawn.
    void Paint(int x, int y, int width, int height);

    /// Paints the blocks of a widget and its kids inside a client rectangle.
    void PaintWidget(const std::shared_ptr<Widget>& widget, int x, int y, int width, int height);

    /// The back buffer with its colour, clip and font state. Listeners of EVENT_WINDOWPAINT may draw on it.
    Desktop::Painter& GetPainter() { return *painter; }

    // Drawing from a program's own code. It shows at once or, from a listener of EVENT_WINDOWPAINT in a double-buffered
    // window, when the painting is done. Any later painting covers it.

    /// On in a window with an interface.
    void SetDoubleBuffer(bool value) { doubleBuffer = value; }

    /// Whether the clip rectangle applies.
    void SetClipping(bool value) { clipping = value; }
    bool GetClipping() const { return clipping; }
    void SetClipRect(int x, int y, int width, int height) { clipRect = iVec4(x, y, width, height); }
    void SetClipRect(const iVec4& rect) { clipRect = rect; }
    iVec4 GetClipRect() const { return clipRect; }

    /// Levels from 0 to 255. Slot 0 is the drawing colour, slot 1 the lower colour of gradients.
    void SetColor(int r, int g, int b, int slot = 0);
    void SetColor(int level, int slot = 0) { SetColor(level, level, level, slot); }

    /// Has DrawRect() fill rounded rectangles with a gradient.
    void SetGradient(bool value) { gradient = value; }

    /// The system font at a multiple of its normal size.
    void SetFont(float scale, bool bold = false);

    void Clear();
    void DrawLine(int x1, int y1, int x2, int y2);
    void DrawPolygon(const std::vector<Vec2>& points, bool outline = false);

    /// Kind 0 fills, 1 draws the outline and 2 fills with a gradient.
    void DrawRect(int x, int y, int width, int height, int kind = 0, int radius = 0);

    /// Takes TEXT_ alignment flags. What does not fit is cut off.
    void DrawText(const WString& text, int x, int y, int width, int height, int flags = 0);

    /// Text metrics in pixels. With a null font, `size` is a factor on the system font; otherwise a pixel size.
    int GetFontHeight(const std::shared_ptr<Font>& font, float size, bool bold = false);
    int GetLineHeight(const std::shared_ptr<Font>& font, float size, bool bold = false);
    int GetTextWidth(const std::shared_ptr<Font>& font, float size, const WString& text, bool bold = false);

private:
    friend std::shared_ptr<Interface> CreateInterface(std::shared_ptr<Window> window);
    friend iVec2 TransformCoord(int x, int y, const std::shared_ptr<Window>& from, const std::shared_ptr<Window>& to);

    static constexpr int KEY_COUNT = 256;
    static constexpr int BUTTON_COUNT = 7;

    struct Click {
        iVec2 position;
        uint32_t time = 0;
        int count = 0;
    };

    /// What happened since the user took hold of the frame.
    struct SizeMove {
        bool moved = false, resized = false, painted = false;
    };

    void OnExpose(const Desktop::Rect& area) override;
    void OnMove() override;
    void OnResize() override;
    void OnState(Desktop::WindowState value) override;
    void OnFramePress() override;
    void OnSizeMoveBegin() override;
    void OnSizeMoveEnd() override;
    void OnFocus(bool focused) override;
    void OnProgramLeft() override;
    void OnCloseRequest() override;
    void OnKey(int key, bool down) override;
    void OnCharacter(char16_t character) override;
    void OnButton(int button, bool down, Desktop::Point point, uint32_t time) override;
    void OnMotion(Desktop::Point point) override;
    void OnRawMotion(float dx, float dy) override;
    void OnLeave() override;
    void OnWheel(float notches, Desktop::Point point) override;
    void OnFileDrop(const std::string& path, Desktop::Point point) override;
    void OnData(int tag, const std::string& bytes) override;
    void OnScaleChange() override;

    bool IsChild() const;
    bool AcceptsInput() const;
    Desktop::WindowRole ChooseRole() const;
    Desktop::Rect InitialShape(int x, int y, int width, int height) const;
    void Reshape(const Desktop::Rect& frame);
    void SetState(Desktop::WindowState value);
    void LeaveParent();
    bool TakeDisplayMode();
    void ReleaseDisplayMode();
    void LeaveFullScreen();
    bool BelongsTo(const std::shared_ptr<Window>& owner) const;
    void ApplyCursor();
    int CountClick(int button, const iVec2& position, uint32_t time);
    void PaintBlock(const WidgetBlock& block, const Vec4& color, const iVec2& origin);

    /// Draws inside `bounds` with the program's colours and font.
    template <class Draw>
    void DrawDirectly(const Desktop::Rect& bounds, Draw draw);

    std::shared_ptr<Desktop::NativeWindow> native;
    std::unique_ptr<Desktop::Painter> painter;
    std::unique_ptr<Desktop::Ticker> pendingPaint;
    Desktop::Rect invalidArea;

    /// What DrawRect() and its neighbours draw with.
    std::array<iVec3, 2> drawingColors{iVec3(255), iVec3(255)};
    float drawingFontScale = 1;
    bool drawingFontBold = false;
    iVec4 clipRect;
    bool clipping = false, gradient = false, doubleBuffer = false;

    std::shared_ptr<Display> display;
    std::weak_ptr<Framebuffer> framebuffer;
    std::weak_ptr<Window> parent;
    std::vector<std::shared_ptr<Window>> kids;
    std::vector<std::shared_ptr<Interface>> interfaces;

    WString text;
    int style = 0;
    float scale = 1;
    iVec2 creationSize, minimumSize;
    Desktop::WindowState state = Desktop::WindowState::Normal;
    std::optional<SizeMove> sizeMove;
    bool hidden = true, closed = false, enabled = true, pumping = false, painting = false, holdsDisplayMode = false;

    std::array<bool, KEY_COUNT> keyDown{}, keyHit{};
    std::array<bool, BUTTON_COUNT> mouseDown{}, mouseHit{};
    std::array<Click, BUTTON_COUNT> lastClicks{};
    std::optional<iVec2> lastMotion;
    Vec2 rawMotion;
    int mouseResets = 0;
    float wheelPosition = 0;
    int cursor = CURSOR_ARROW;
    bool cursorVisible = true;
};

/// A top-level window; x and y count from the display's corner, and a null display means the first.
/// Null without a desktop or when a full-screen size is not offered.
std::shared_ptr<Window> CreateWindow(const WString& title, int x, int y, int width, int height,
                                     std::shared_ptr<Display> display, int style = WINDOW_DEFAULT);

/// A child window, dialog or pop-up of `parent`, which keeps it alive until Discard(). Null without a parent.
std::shared_ptr<Window> CreateWindow(const WString& title, int x, int y, int width, int height,
                                     std::shared_ptr<Window> parent, int style = WINDOW_DEFAULT);

/// The window with the keyboard focus; null while another program has it.
std::shared_ptr<Window> ActiveWindow();

/// Converts a point between the client areas of two windows. A null window stands for the screen.
iVec2 TransformCoord(int x, int y, const std::shared_ptr<Window>& from, const std::shared_ptr<Window>& to);
iVec2 TransformCoord(const iVec2& point, const std::shared_ptr<Window>& from, const std::shared_ptr<Window>& to);

} // namespace BrelkEngine
