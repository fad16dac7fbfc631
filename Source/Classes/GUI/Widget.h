#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/GUI/ColorScheme.h"
#include "Classes/GUI/WidgetBlock.h"
#include "Classes/GUI/WidgetItem.h"
#include "Classes/Math/Vector.h"
#include "Platform/Desktop/Input.h"

#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace BrelkEngine {

struct Event;
class Font;
class Interface;
class Timer;
class TreeViewNode;
class WidgetSprites;
class Window;

/// How a panel places its pixmap. All but PIXMAP_STRETCH keep the proportions and centre it.
enum PixmapAlignment : int {
    PIXMAP_CENTER,  ///< at its own size
    PIXMAP_FIT,     ///< shrunk into the client area, never enlarged
    PIXMAP_COVER,   ///< covering the panel, the excess cut off
    PIXMAP_STRETCH, ///< at the panel's size
    PIXMAP_CONTAIN, ///< as large as fits
};

/// One value for each edge of a rectangle.
struct Edges {
    int left = 0, right = 0, top = 0, bottom = 0;

    bool operator==(const Edges&) const = default;
};

/// The base of every GUI element. A widget owns its kids and refers weakly to its parent and its interface.
/// It draws by filling `blocks`, and emits events for what the user does, never for what its own setters do.
/// Positions and sizes are pixels; item indices count from 0, with -1 for none. Main thread only.
class Widget : public Object {
public:
    /// Has the last word on a drop in a tree; `accepted` is what the built-in rules say.
    using DropCallback = std::function<bool(std::shared_ptr<Widget> dragged, std::shared_ptr<Widget> target,
                                            int position, bool accepted)>;

    /// `className` must be a literal; layout files hold it in upper case.
    explicit Widget(const char* className = "Widget");
    ~Widget() override;

    /// Attaches a new widget to its parent, takes the colour scheme, calls RefreshIcons() and has the widget painted.
    /// False without a parent.
    virtual bool Initialize(const WString& text, int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                            int style);

    /// The same for a top-level widget, which the caller must keep alive.
    bool Initialize(const WString& text, int x, int y, int width, int height, std::shared_ptr<Interface> parent,
                    int style);

    int GetStyle() const { return style; }

    /// One object that belongs to whoever made the widget.
    void SetAttachedObject(std::shared_ptr<Object> object) { attachedObject = std::move(object); }
    const std::shared_ptr<Object>& GetAttachedObject() const { return attachedObject; }

    /// @name Hierarchy
    /// Null once the interface is gone.
    std::shared_ptr<Interface> GetInterface() const { return interface.lock(); }

    /// Null in a world interface.
    std::shared_ptr<Window> GetWindow() const;
    std::shared_ptr<Widget> GetParent() const { return parent.lock(); }

    /// In drawing order, the topmost last.
    const std::vector<std::shared_ptr<Widget>>& GetKids() const { return kids; }

    /// Moves the widget to the end of a parent's kids; null detaches it. A move into its own subtree is ignored.
    virtual void SetParent(std::shared_ptr<Widget> newParent);

    /// Moves the widget in front of the kid that is at `index` now, without laying it out again.
    virtual void SetParent(std::shared_ptr<Widget> newParent, int index);

    /// Whether `widget` is this one or one of its descendants.
    bool Contains(const std::shared_ptr<Widget>& widget) const;

    /// The first kid, or descendant, with this text in any letter case.
    virtual std::shared_ptr<Widget> FindChild(const WString& name, bool recursive = true);

    /// Both wrap around, and give null for an only child.
    std::shared_ptr<Widget> GetNextSibling() const;
    std::shared_ptr<Widget> GetPrevSibling() const;

    /// @name Shape
    virtual void SetShape(int x, int y, int width, int height);
    void SetShape(const iVec2& newPosition, const iVec2& newSize);

    /// In the parent's client area or, with `global`, in the window's.
    iVec2 GetPosition(bool global = false) const;
    iVec2 GetSize() const { return size; }

    /// The size less the padding.
    virtual iVec2 ClientSize() const;
    void SetPadding(int left, int right, int top, int bottom);

    /// Left, right, top, bottom.
    iVec4 GetPadding() const;

    /// 1 keeps the present distance to that edge of the parent when the parent is resized.
    void SetLayout(int left, int right, int top, int bottom);

    /// Places the widget in its parent again, and its kids when its size changes.
    virtual void UpdateLayout();

    /// x, y, width and height of what the ancestors leave visible, in the widget's own coordinates.
    iVec4 GetClipRegion() const { return clipRegion; }

    /// The topmost descendant at a point of the window, else this widget; null if not interactive or collapsed.
    virtual std::shared_ptr<Widget> GetWidgetAtPoint(int x, int y);

    /// @name Visibility and availability
    virtual void Hide();
    virtual void Show();
    void SetHidden(bool hide);

    /// With `recursive`, also true when an ancestor is hidden.
    bool GetHidden(bool recursive = false) const;

    /// The kids of a collapsed widget are neither painted nor picked.
    virtual void Expand() { expanded = true; }
    virtual void Collapse() { expanded = false; }
    bool GetCollapsed() const { return !expanded; }

    virtual void Enable();
    virtual void Disable();

    /// Also true when an ancestor is disabled.
    bool GetDisabled() const;

    /// The pointer passes through a widget that is not interactive, and through its descendants.
    void SetInteractive(bool value) { interactive = value; }
    bool GetInteractive() const { return interactive; }

    /// Takes the keyboard focus.
    virtual void Activate();

    /// The CURSOR_ shape shown over the widget.
    void SetCursor(int kind);
    int GetCursor() const { return cursor; }

    /// @name Text, value and state
    virtual void SetText(const WString& value);
    virtual void AddText(const WString& value);

    /// With `selected`, only the selected part.
    virtual WString GetText(bool selected = false) const;
    virtual void SetFontScale(float scale);
    float GetFontScale() const { return fontScale; }
    virtual void SetFontBold(bool value);
    bool GetFontBold() const { return bold; }

    /// Null means the interface's font.
    const std::shared_ptr<Font>& GetFont() const { return font; }

    virtual void SetRange(double minimum, double maximum, double step = 1);
    dVec2 GetRange() const { return range; }

    /// Clamped to the range.
    virtual void SetValue(double newValue);
    virtual double GetValue() const { return value; }
    void SetProgress(double fraction);
    double GetProgress() const { return progress; }

    virtual void SetState(WidgetState newState);
    void SetState(bool on) { SetState(on ? STATE_ON : STATE_OFF); }
    virtual WidgetState GetState() const { return state; }

    /// @name Items
    /// A bad index raises "Index out of range.".
    virtual int AddItem(const WString& itemText, bool selected = false);
    virtual void RemoveItem(int index);
    virtual void ClearItems();
    virtual void ModifyItem(int index, const WString& itemText);
    int CountItems() const { return int(items.size()); }
    const std::vector<WidgetItem>& GetItems() const { return items; }
    virtual void SelectItem(int index);
    virtual int GetSelectedItem() const { return selectedItem; }
    virtual void SetItemText(int index, const WString& itemText);
    WString GetItemText(int index) const;
    virtual void SetItemIcon(int index, std::shared_ptr<Icon> itemIcon, float scale = 1);
    virtual void SetItemPixmap(int index, std::shared_ptr<Pixmap> itemPixmap);
    void SetItemExtra(int index, std::shared_ptr<Object> object);
    std::shared_ptr<Object> GetItemExtra(int index) const;

    /// STATE_ON also selects the item; the other states deselect it.
    virtual void SetItemState(int index, WidgetState itemState);
    void SetItemState(int index, bool on) { SetItemState(index, on ? STATE_ON : STATE_OFF); }

    /// Shows only the items that contain a text, in the same letter case.
    virtual void SetFilter(const WString& filter);

    /// The items that keys and the wheel reach in a drop-down list; -1, -1 means all.
    void SetSelectableRange(int first, int count) { selectableRange = iVec2(first, count); }

    /// @name For text fields
    virtual void SetSelection(int /*start*/, int /*end*/) {}
    virtual void Cut() {}
    virtual void Copy() {}
    virtual void Paste() {}
    virtual void Undo() {}

    /// @name For trees
    virtual std::shared_ptr<TreeViewNode> AddNode(const WString& /*text*/, std::shared_ptr<Icon> /*icon*/ = nullptr) {
        return nullptr;
    }
    virtual std::shared_ptr<TreeViewNode> GetNodeAtPoint(int /*x*/, int /*y*/) { return nullptr; }
    virtual void SelectNode(std::shared_ptr<TreeViewNode> /*node*/, bool /*selected*/ = true) {}
    virtual std::shared_ptr<TreeViewNode> GetSelectedNode() { return nullptr; }
    virtual std::vector<std::shared_ptr<TreeViewNode>> GetSelectedNodes() { return {}; }
    virtual void BeginDrag(std::shared_ptr<TreeViewNode> /*node*/) {}
    virtual void SetDropCallback(DropCallback /*callback*/) {}
    void SetDraggable(bool value) { draggable = value; }
    bool GetDraggable() const { return draggable; }

    /// @name Appearance
    /// Gives the widget a colour of its own for a ColorRole, at once or fading over `fade` milliseconds.
    virtual void SetColor(float r, float g, float b, float a = 1, int role = COLOR_BACKGROUND, int fade = 0);
    void SetColor(const Vec4& color, int role = COLOR_BACKGROUND, int fade = 0);

    /// During a fade, the colour it ends with.
    virtual Vec4 GetColor(int role = COLOR_BACKGROUND) const;

    /// Takes the scheme's colours again, down the tree, stopping at widgets with colours of their own.
    virtual void ResetColor(int role = COLOR_ALL);

    /// Gives up the widget's own colours.
    void RestoreColors();

    /// Has the widget show each scheme, from now on, as `adapter` leaves it. Its kids still follow the scheme itself.
    void AdaptColors(ColorAdapter adapter);

    /// Shows an icon at `scale` times the interface's scale, in place of the pixmap. Icons are tinted with the colour
    /// of text, so white ones suit every scheme.
    virtual void SetIcon(std::shared_ptr<Icon> value, PixmapAlignment placement = PIXMAP_CENTER, float scale = 1);
    const std::shared_ptr<Icon>& GetIcon() const { return icon; }
    virtual void SetPixmap(std::shared_ptr<Pixmap> value, PixmapAlignment placement = PIXMAP_CENTER,
                           TextureFilter filter = TEXTUREFILTER_LINEAR);
    const std::shared_ptr<Pixmap>& GetPixmap() const { return pixmap; }

    /// Shows a GPU texture in place of the pixmap. World interfaces only.
    void SetTexture(std::shared_ptr<Texture> value, PixmapAlignment placement = PIXMAP_CENTER);

    /// Before scaling.
    void SetCornerRadius(int radius);

    /// At most half the smaller side.
    int GetCornerRadius() const;

    /// Makes everything that depends on the interface's scale or font again, down the tree.
    virtual void RefreshIcons();

    /// @name Drawing
    virtual void Redraw();

    /// Redraws a rectangle given in the widget's own coordinates.
    void Redraw(int x, int y, int width, int height);

    /// Holds back redrawing of the widget and its descendants until the matching EndUpdate(). Calls nest.
    virtual void BeginUpdate();
    virtual void EndUpdate();

    /// Has the widget and its visible kids inside a rectangle of the window bring their blocks up to date.
    void Paint(int x, int y, int width, int height);

    /// As the last Draw() left them.
    std::vector<WidgetBlock>& GetBlocks() { return blocks; }

    /// The colour that a block is painted with: in a disabled widget, half way to the background.
    Vec4 GetShownColor(const WidgetBlock& block) const;

    void QueueSpriteUpdate(bool recursive);
    void BuildSprites();
    void UpdateSpriteDepth(bool recursive);

    /// @name Layout files
    virtual bool Save(Json& json, int flags = 0);

    /// Applies the saved shapes at the present scale. False when the number of kids differs.
    virtual bool Load(const Json& json);

    /// @name Input
    /// Called by the interface with positions in the widget's own coordinates. The base emits the matching event.
    virtual void MouseMove(int x, int y);
    virtual void MouseEnter(int x, int y);
    virtual void MouseLeave(int x, int y);
    virtual void MouseDown(int button, int x, int y);
    virtual void MouseUp(int button, int x, int y);
    virtual void DoubleClick(int button, int x, int y);
    virtual void TripleClick(int button, int x, int y);
    virtual void MouseWheel(int delta, int x, int y);
    virtual void KeyDown(int key);
    virtual void KeyUp(int key);

    /// One UTF-16 unit. A widget with a character filter applies it here.
    virtual void KeyChar(int character);
    virtual void GainFocus() {}
    virtual void LoseFocus() {}

    /// True when the focused widget uses the key itself, which keeps it from the OK or cancel button.
    virtual bool HandleEnter() { return false; }
    virtual bool HandleEscape();

    /// Presses the first visible, enabled OK or cancel button in this subtree; false when there is none.
    virtual bool PressOkButton();
    virtual bool PressCancelButton();

    /// The window is about to be moved or resized.
    virtual void ClosePopup() {}

    /// True for the fields that the Tab key moves the focus to.
    virtual bool IsTabStop() const { return false; }

    // What the getters tell, for reading only.
    const int& style = ownStyle;
    const std::vector<std::shared_ptr<Widget>>& kids = ownKids;
    const iVec2& position = ownPosition; ///< in the parent's client area
    const iVec2& size = ownSize;
    const WString& text = ownText;
    const std::vector<WidgetItem>& items = ownItems;
    const std::shared_ptr<Icon>& icon = ownIcon;
    const std::shared_ptr<Pixmap>& pixmap = ownPixmap;

protected:
    /// Rebuilds `blocks`. The rectangle being painted is in window coordinates.
    virtual void Draw(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}

    /// Where a composite widget makes its parts; called once, by Initialize().
    virtual void CreateKids() {}

    /// Where it places them; called, if there are kids, after every layout and every change of shape or scale.
    virtual void ArrangeKids() {}

    /// Where it gives them colours that differ from the scheme's; called after CreateKids() and for each new scheme.
    virtual void ColorKids() {}

    /// Called after an item changed.
    virtual void RefreshItems();

    /// True keeps the text out of layout files.
    virtual bool HasSecretText() const { return false; }

    /// Each appends a visible block and returns its index; the image forms return -1 when there is nothing to show.
    int AddBlock(const WString& blockText, const iVec2& at, const iVec2& extent, const Vec4& color,
                 int textflags = TEXT_LEFT);
    int AddBlock(const iVec2& at, const iVec2& extent, const Vec4& color, bool outline = false, float radius = 0,
                 float gradient = 1);
    int AddBlock(std::shared_ptr<Pixmap> image, const iVec2& at, const Vec4& color);
    int AddBlock(std::shared_ptr<Icon> image, const iVec2& at, float scale, const Vec4& color);

    /// The interface's scale, and a pixel metric multiplied by it and rounded. Like the helpers below, they are safe
    /// to call after the interface is gone.
    float GetScale() const;
    int Scaled(float pixels) const;

    /// The colour of text, with a share of the background's mixed in.
    Vec4 MutedInk(float share) const {
        return colors[COLOR_FOREGROUND] * (1 - share) + colors[COLOR_BACKGROUND] * share;
    }

    /// What the interface shows of a caption, unless it is TEXT_VERBATIM: in a world, its translation.
    WString Translated(const WString& caption) const;

    /// Metrics of the widget's font, font scale and weight.
    int MeasureText(const WString& sample) const;
    int MeasureCaption(const WString& caption) const { return MeasureText(Translated(caption)); }
    int MeasureFontHeight() const;
    int MeasureLineHeight() const;

    bool HasFocus() const;
    bool IsLeftButtonHeld() const;

    /// Whether a point in the widget's own coordinates lies on it.
    bool IsInside(int x, int y) const { return x >= 0 && y >= 0 && x < size.x && y < size.y; }

    /// Emits an event with this widget as source.
    void Emit(int id, int data = 0, int x = 0, int y = 0);

    /// Listens to a kid or timer without keeping this widget alive; `handler` may capture `this`. Id 0 means every
    /// event, and a handler that returns false consumes it.
    void Listen(int id, std::shared_ptr<Object> source, std::function<bool(const Event&)> handler);

    /// Finds the hovered widget again after this one moved from under the pointer.
    void RefreshHover();
    void UpdateClipRegion();

    int ownStyle = 0;
    std::vector<std::shared_ptr<Widget>> ownKids;
    iVec2 ownPosition, ownSize;
    Edges padding;
    bool hidden = false, disabled = false, expanded = true;
    int cursor = CURSOR_ARROW;

    WString ownText;
    std::shared_ptr<Font> font;
    float fontScale = 1;
    bool bold = false;

    dVec2 range = dVec2(0, 9);
    double rangeStep = 1, value = 0, progress = 0;
    WidgetState state = STATE_OFF;

    std::vector<WidgetItem> ownItems;
    int selectedItem = -1;
    iVec2 selectableRange = iVec2(-1, -1);
    WString filterText;

    /// The indices of the items that pass the filter, all of them without one. Kept up to date by every item change.
    std::vector<int> filteredItems;

    std::vector<WidgetBlock> blocks;
    ColorScheme colors = DefaultColorScheme();
    int cornerRadius = 0;
    std::shared_ptr<Icon> ownIcon;
    float iconScale = 1;
    std::shared_ptr<Pixmap> ownPixmap;
    PixmapAlignment alignment = PIXMAP_CENTER;
    TextureFilter pixmapFilter = TEXTUREFILTER_NEAREST;
    int updateCounter = 0;

private:
    friend class Interface;

    struct Fade {
        Vec4 from, to;
        uint32_t start = 0;
        int duration = 0;
        std::shared_ptr<Timer> timer;
    };

    void Attach(const WString& newText, int x, int y, int width, int height, int newStyle);
    void ReleaseFocus();
    void AdoptInterface(const std::shared_ptr<Interface>& owner);
    std::shared_ptr<Widget> GetSibling(int step) const;
    iVec2 ContainerSize() const;
    void MeasureEdgeDistances();
    void ForceShape(const iVec2& newPosition, const iVec2& newSize);
    void Invalidate();
    void RequestPaint(int x, int y, int width, int height);
    void AdvanceFade(int role);
    void TakeSchemeColors();
    void ApplyFilter();
    bool PassesFilter(const WidgetItem& item) const;
    WidgetItem& ItemAt(int index);

    const char* className;
    std::weak_ptr<Interface> interface;
    std::weak_ptr<Widget> parent;
    std::shared_ptr<Object> attachedObject;
    Edges layout{1, 0, 1, 0}, edgeDistance;
    iVec4 clipRegion;
    bool interactive = true, draggable = true, customColors = false, shapeForced = false;
    ColorAdapter colorAdapter;
    std::map<int, Fade> fades;
    std::shared_ptr<Texture> texture;
    std::unique_ptr<WidgetSprites> sprites;
};

/// Makes and initialises a widget of any kind; null without a parent.
template <typename Kind>
std::shared_ptr<Kind> CreateWidget(const WString& text, int x, int y, int width, int height,
                                   std::shared_ptr<Widget> parent, int style = 0) {
    auto widget = std::make_shared<Kind>();
    Widget& base = *widget;
    return base.Initialize(text, x, y, width, height, std::move(parent), style) ? widget : nullptr;
}

} // namespace BrelkEngine
