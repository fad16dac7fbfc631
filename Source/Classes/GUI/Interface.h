#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/GUI/ColorScheme.h"
#include "Classes/Math/Vector.h"

#include <memory>
#include <set>
#include <vector>

namespace BrelkEngine {

struct Event;
class Font;
class Icon;
class SpriteCanvas;
class Stream;
class Widget;
class Window;

/// The white icons that widgets are drawn with.
struct DefaultIcons {
    std::shared_ptr<Icon> knobRightIcon, knobDownIcon;
    std::shared_ptr<Icon> arrowRightIcon, arrowLeftIcon, arrowUpIcon, arrowDownIcon;
    std::shared_ptr<Icon> nodeExpandedIcon, nodeCollapsedIcon;
    std::shared_ptr<Icon> comboArrowIcon, checkIcon;
};

/// Built on first use and shared by all interfaces.
const DefaultIcons& GetDefaultIcons();

/// The thickness of the scrollbars of lists, text areas and trees, before scaling.
inline constexpr int defaultRowHeight = 16;

/// The root of one GUI, shown in a window or as sprites in a world. It owns the root panel, keeps the colour scheme,
/// scale, hover and focus, and routes input to the widgets. A window keeps its interfaces alive. Main thread only.
class Interface : public Object {
public:
    Interface();
    ~Interface() override;

    /// The panel that fills the interface; the usual parent of other widgets.
    const std::shared_ptr<Widget>& GetRoot() const { return root; }

    /// Null for a world interface.
    std::shared_ptr<Window> GetWindow() const { return window.lock(); }

    /// Null for a window interface.
    SpriteCanvas* GetCanvas() const { return canvas.get(); }

    /// The window's client size, or the pixel size of a world interface.
    iVec2 GetSize() const;

    /// World interfaces only.
    void SetSize(const iVec2& value);

    /// Lays all widgets out again at a new factor on their pixel metrics.
    void SetScale(float value);
    float GetScale() const { return scale; }

    /// A hidden interface gets no events from its window.
    void SetHidden(bool hide);
    bool GetHidden() const { return hidden; }

    /// Changes one ColorRole of the scheme and of every widget without colours of its own.
    void SetColor(const Vec4& color, int role = COLOR_BACKGROUND);
    void SetColorScheme(const ColorScheme& colors);
    const ColorScheme& GetColorScheme() const { return schemeColors; }

    /// Reads a JSON file of the form {"colorScheme": {"background": "#202020", ...}}.
    bool LoadColorScheme(const WString& path);

    /// The font of a world interface. A window interface draws with the system font.
    std::shared_ptr<Font> GetFont() const { return font; }
    void SetFont(std::shared_ptr<Font> value);

    /// Text metrics in pixels at the interface's scale. A null font means the interface's own.
    int GetLineHeight(const std::shared_ptr<Font>& face, float fontScale, bool bold = false) const;
    int GetFontHeight(const std::shared_ptr<Font>& face, float fontScale, bool bold = false) const;
    int GetTextWidth(const std::shared_ptr<Font>& face, float fontScale, const WString& text, bool bold = false) const;

    /// The pixel size of text in a world interface.
    int GetSpriteTextSize(float fontScale) const;

    /// Routes an event whose source is a window. Positions are in its client pixels.
    void ProcessEvent(const Event& event);
    void ProcessEvent(int id, std::shared_ptr<Object> source, int data = 0, int x = 0, int y = 0, int width = 0,
                      int height = 0);

    /// The focused widget gets the keys, and pointer moves and releases wherever they happen. Null clears the focus.
    void SetFocus(std::shared_ptr<Widget> widget);

    /// Null, and forgotten, once the focused widget is hidden.
    std::shared_ptr<Widget> GetFocus();
    std::shared_ptr<Widget> GetHoveredWidget() const { return hoveredWidget.lock(); }
    std::shared_ptr<Widget> GetWidgetAtPoint(int x, int y) const;

    /// Where the last routed pointer move was; z is 0.
    iVec3 GetMousePosition() const;

    /// Whether the window holds a mouse button down; false without a window.
    bool MouseDown(int button) const;
    void SetCursor(int kind);

    /// Holds back redrawing until the matching EndUpdate(). Calls nest.
    void BeginUpdate();
    void EndUpdate();
    void Redraw(int x, int y, int width, int height);

    /// The clip rectangle of the window, if there is one.
    void SetClipRect(int x, int y, int width, int height);
    void UpdateLayout();

    /// Writes the shapes and contents of all widgets.
    bool Save(Json& json, int flags = 0);
    bool Save(const WString& path, int flags = 0);
    bool Save(const std::shared_ptr<Stream>& stream, int flags = 0);

    /// Applies saved shapes to widgets arranged like the saved ones; creates none.
    bool Load(const Json& json);

    /// The render mask of a world interface's sprites.
    void SetRenderMask(int mask) { renderMask = mask; }
    int GetRenderMask() const { return renderMask; }

    /// Rebuilds the sprites of the widgets that changed. The world calls it before it renders.
    void UpdateSprites();
    void UpdateSpriteDepths();

    // What GetRoot() and GetScale() tell, for reading only.
    const std::shared_ptr<Widget>& root = ownRoot;
    const float& scale = ownScale;

private:
    friend class Widget;
    friend std::shared_ptr<Interface> CreateInterface(std::shared_ptr<Window> window);
    friend std::shared_ptr<Interface> CreateInterface(std::unique_ptr<SpriteCanvas> canvas, std::shared_ptr<Font> font,
                                                      const iVec2& size);

    void CreateRoot();
    std::vector<std::shared_ptr<Widget>> GetTopLevelWidgets() const;
    std::shared_ptr<Widget> GetEnabledWidgetAtPoint(int x, int y) const;
    void RedrawAll();
    void Paint(int x, int y, int width, int height);
    void RouteMove(int x, int y);
    void RoutePress(int button, int x, int y);
    void RouteRelease(int button, int x, int y);
    void RouteLeave(int screenX, int screenY);
    void RouteKey(int key);
    void RouteCharacter(int character);
    bool RouteDialogKey(bool (Widget::*handle)(), bool (Widget::*press)());
    void FocusNextField();

    std::weak_ptr<Window> window;
    std::unique_ptr<SpriteCanvas> canvas;
    std::shared_ptr<Font> font;
    iVec2 size, mousePosition;
    ColorScheme schemeColors = DefaultColorScheme();
    float ownScale = 1;
    bool hidden = false;
    int updateCounter = 0;
    int renderMask = 1;
    int64_t spriteOrder = 0;

    std::weak_ptr<Widget> hoveredWidget, focusedWidget;
    std::vector<std::weak_ptr<Widget>> topLevelWidgets;
    std::set<std::weak_ptr<Widget>, std::owner_less<>> spriteQueue;
    std::shared_ptr<Widget> ownRoot;
};

/// An interface that fills a window's client area. Null for a null window.
std::shared_ptr<Interface> CreateInterface(std::shared_ptr<Window> window);

/// An interface of a fixed pixel size that is shown as sprites. It gets input only through ProcessEvent().
std::shared_ptr<Interface> CreateInterface(std::unique_ptr<SpriteCanvas> canvas, std::shared_ptr<Font> font,
                                           const iVec2& size);

} // namespace BrelkEngine
