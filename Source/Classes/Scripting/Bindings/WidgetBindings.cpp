#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Menu.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/ProgressBar.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Font.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

using WidgetPointer = std::shared_ptr<Widget>;

/// A block of a widget, found by its index because drawing may move the blocks, or one that a script made itself.
struct ScriptBlock {
    WidgetPointer widget;
    int index = 0;
    WidgetBlock own;

    WidgetBlock& Get() {
        if (!widget) return own;
        CheckIndex(index, widget->GetBlocks().size());
        return widget->GetBlocks()[index];
    }
};

template <class Value, Value WidgetBlock::* MEMBER>
void BindBlockField(Class<ScriptBlock>& type, const char* name) {
    type.Property(
        name, [](ScriptBlock& block) { return block.Get().*MEMBER; },
        [](ScriptBlock& block, const Value& value) { block.Get().*MEMBER = value; });
}

std::vector<ScriptBlock> GetBlocks(Widget& widget) {
    std::vector<ScriptBlock> blocks;
    for (int index = 0; index < std::ssize(widget.GetBlocks()); ++index)
        blocks.push_back({widget.Self<Widget>(), index, {}});
    return blocks;
}

void BindBlock() {
    Class<ScriptBlock> type("WidgetBlock");
    type.Constructor<>().Owns<&ScriptBlock::widget>();
    BindBlockField<iVec2, &WidgetBlock::position>(type, "position");
    BindBlockField<iVec2, &WidgetBlock::size>(type, "size");
    BindBlockField<bool, &WidgetBlock::hidden>(type, "hidden");
    BindBlockField<int, &WidgetBlock::radius>(type, "radius");
    BindBlockField<Vec4, &WidgetBlock::color>(type, "color");
    BindBlockField<WString, &WidgetBlock::text>(type, "text");
    Constants({
        BRELK_CONSTANT(TEXT_LEFT),
        BRELK_CONSTANT(TEXT_CENTER),
        BRELK_CONSTANT(TEXT_RIGHT),
        BRELK_CONSTANT(TEXT_TOP),
        BRELK_CONSTANT(TEXT_MIDDLE),
        BRELK_CONSTANT(TEXT_BOTTOM),
    });
}

void BindInterface() {
    Class<Interface>("InterfaceClass")
        .Property("font", &Interface::GetFont, &Interface::SetFont)
        .Property("window", &Interface::GetWindow)
        .Method("GetScale", &Interface::GetScale)
        .Method("GetWidgetAtPoint", &Interface::GetWidgetAtPoint)
        .Method("ProcessEvent", Overload<const Event&>(&Interface::ProcessEvent))
        .Method("ProcessEvent",
                Overload<int, std::shared_ptr<Object>, int, int, int, int, int>(&Interface::ProcessEvent), nullptr, 0,
                0, 0, 0, 0)
        .Method("SetFocus", &Interface::SetFocus, nullptr);
    Function("CreateInterface", [](std::shared_ptr<Window> window) { return CreateInterface(std::move(window)); });
}

/// Scripts count items from 1, with 0 for none.
void BindItems(Class<Widget>& type) {
    Class<WidgetItem>("WidgetItemClass").ReadOnlyField("text", &WidgetItem::text);
    type.Property("items", &Widget::GetItems)
        .Method(
            "AddItem",
            [](Widget& widget, const WString& text, bool selected) { return widget.AddItem(text, selected) + 1; },
            false)
        .Method("ClearItems", &Widget::ClearItems)
        .Method("GetSelectedItem", [](Widget& widget) { return widget.GetSelectedItem() + 1; })
        .Method("SelectItem", [](Widget& widget, int index) { widget.SelectItem(Max(index, -1) - 1); });
}

void BindWidget() {
    const auto getText = [](Widget& widget) { return widget.GetText(); };
    const auto setPixmap = [](Widget& widget, const Reference& value) { widget.SetPixmap(ToObject<Pixmap>(value)); };
    const auto setColor = [](Widget& widget, float r, float g, float b, float a) { widget.SetColor(r, g, b, a); };

    Class<Widget> type("WidgetClass");
    type.Property("style", &Widget::GetStyle)
        .Property("kids", &Widget::GetKids)
        .Property("blocks", &GetBlocks)
        .Property("range", &Widget::GetRange)
        .Property("text", getText, &Widget::SetText)
        .Property("pixmap", &Widget::GetPixmap, setPixmap)
        .Method("FindChild", &Widget::FindChild, true)
        .Method("GetParent", &Widget::GetParent)
        .Method("SetParent", Overload<WidgetPointer>(&Widget::SetParent))
        .Method("SetParent", Overload<WidgetPointer, int>(&Widget::SetParent))
        .Method("GetPosition", &Widget::GetPosition, false)
        .Method("GetSize", &Widget::GetSize)
        .Method("ClientSize", &Widget::ClientSize)
        .Method("SetShape", Overload<int, int, int, int>(&Widget::SetShape))
        .Method("SetPadding", &Widget::SetPadding)
        .Method("SetLayout", &Widget::SetLayout)
        .Method("SetHidden", &Widget::SetHidden)
        .Method("GetHidden", &Widget::GetHidden, false)
        .Method("Activate", &Widget::Activate)
        .Method("Redraw", Overload<>(&Widget::Redraw))
        .Method("GetText", getText)
        .Method("SetPixmap", &Widget::SetPixmap, PIXMAP_CENTER, TEXTUREFILTER_LINEAR)
        .Method("GetPixmap", &Widget::GetPixmap)
        .Method("SetColor", setColor, 1)
        .Method("SetState", Overload<bool>(&Widget::SetState))
        .Method("SetState", Overload<WidgetState>(&Widget::SetState))
        .Method("GetState", &Widget::GetState)
        .Method("SetRange", &Widget::SetRange, 1)
        .Method("GetRange", &Widget::GetRange)
        .Method("SetValue", &Widget::SetValue)
        .Method("GetValue", &Widget::GetValue);
    BindItems(type);
    Function("Widget", [](const Reference& object) { return ToObject<Widget>(object); });
}

std::shared_ptr<Button> MakeButton(const WString& text, int x, int y, int width, int height,
                                   std::shared_ptr<Object> parent, int style) {
    if (!parent) RuntimeError("Parent must not be NULL");
    return CreateButton(text, x, y, width, height, Cast<Widget>(parent), style);
}

std::shared_ptr<Label> MakeLabel(const WString& text, int x, int y, int width, int height,
                                 std::shared_ptr<Object> parent, int style) {
    return CreateLabel(text, x, y, width, height, Cast<Widget>(parent), style);
}

std::shared_ptr<Menu> MakeMenu(const WString& text, std::shared_ptr<Object> parent, int style) {
    return CreateMenu(text, Cast<Widget>(parent), style);
}

std::shared_ptr<ComboBox> MakeComboBox(int x, int y, int width, int height, std::shared_ptr<Object> parent, int) {
    return CreateComboBox(x, y, width, height, Cast<Widget>(parent));
}

/// A factory without a text, for which any object may stand as the parent.
template <auto CREATE>
auto Make(int x, int y, int width, int height, std::shared_ptr<Object> parent, int style) {
    return CREATE(x, y, width, height, Cast<Widget>(parent), style);
}

void BindChoosers() {
    Class<ComboBox, Widget>("ComboBoxClass");
    Function("CreateComboBox", &MakeComboBox, 0);

    Class<ListBox, Widget>("ListBoxClass");
    Function("CreateListBox", &Make<CreateListBox>, LISTBOX_DEFAULT);
    Constants({BRELK_CONSTANT(LISTBOX_DEFAULT), BRELK_CONSTANT(LISTBOX_MULTISELECT)});

    Class<Menu, Widget>("MenuClass");
    Function("CreateMenu", &MakeMenu, MENU_DEFAULT);
    Constants({BRELK_CONSTANT(MENU_DEFAULT)});

    // The table's odd name is the one that scripts know it by.
    Class<Tabber, Widget>("Tabberlass");
    Function("CreateTabber", &Make<CreateTabber>, TABBER_DEFAULT);
    Constants({BRELK_CONSTANT(TABBER_DEFAULT)});

    Class<TreeView, Widget>("TreeViewClass");
    Function("CreateTreeView", &Make<CreateTreeView>, TREEVIEW_DEFAULT);
    Constants({
        BRELK_CONSTANT(TREEVIEW_DEFAULT),
        BRELK_CONSTANT(TREEVIEW_MULTISELECT),
        BRELK_CONSTANT(TREEVIEW_DRAGANDDROP),
        BRELK_CONSTANT(TREEVIEW_SORT),
        BRELK_CONSTANT(TREEVIEW_DRAGINSERT),
    });
}

void BindValueWidgets() {
    Class<ProgressBar, Widget>("ProgressBarClass")
        .Method("SetProgress", &Widget::SetProgress)
        .Method("GetProgress", &Widget::GetProgress);
    Function("CreateProgressBar", &Make<CreateProgressBar>, PROGRESSBAR_DEFAULT);
    Constants({BRELK_CONSTANT(PROGRESSBAR_DEFAULT)});

    Class<Slider, Widget>("SliderClass");
    Function("CreateSlider", &Make<CreateSlider>, SLIDER_DEFAULT);
    Constants({
        BRELK_CONSTANT(SLIDER_DEFAULT),
        BRELK_CONSTANT(SLIDER_TRACKBAR),
        BRELK_CONSTANT(SLIDER_SCROLLBAR),
        BRELK_CONSTANT(SLIDER_STEPPER),
        BRELK_CONSTANT(SLIDER_HORIZONTAL),
        BRELK_CONSTANT(SLIDER_VERTICAL),
    });

    Class<TextArea, Widget>("TextAreaClass");
    Function("CreateTextArea", &Make<CreateTextArea>, TEXTAREA_DEFAULT);
    Constants({BRELK_CONSTANT(TEXTAREA_DEFAULT), BRELK_CONSTANT(TEXTAREA_WORDWRAP)});

    Class<TextField, Widget>("TextFieldClass");
    Function("CreateTextField", &Make<CreateTextField>, TEXTFIELD_DEFAULT);
    Constants({
        BRELK_CONSTANT(TEXTFIELD_DEFAULT),
        BRELK_CONSTANT(TEXTFIELD_READONLY),
        BRELK_CONSTANT(TEXTFIELD_READ_ONLY),
        BRELK_CONSTANT(TEXTFIELD_PASSWORD),
    });
}

} // namespace

void BindWidgets() {
    BindBlock();
    BindWidget();
    BindInterface();
    BindChoosers();
    BindValueWidgets();

    Class<Button, Widget>("ButtonClass");
    Function("CreateButton", &MakeButton, BUTTON_DEFAULT);
    Constants({
        BRELK_CONSTANT(BUTTON_DEFAULT),
        BRELK_CONSTANT(BUTTON_TOGGLE),
        BRELK_CONSTANT(BUTTON_RADIO),
        BRELK_CONSTANT(BUTTON_CHECKBOX),
        BRELK_CONSTANT(BUTTON_OK),
        BRELK_CONSTANT(BUTTON_CANCEL),
        BRELK_CONSTANT(BUTTON_TOOLBAR),
    });

    Class<Label, Widget>("LabelClass");
    Function("CreateLabel", &MakeLabel, LABEL_DEFAULT);
    Constants({
        BRELK_CONSTANT(LABEL_DEFAULT),
        BRELK_CONSTANT(LABEL_LEFT),
        BRELK_CONSTANT(LABEL_TOP),
        BRELK_CONSTANT(LABEL_CENTER),
        BRELK_CONSTANT(LABEL_RIGHT),
        BRELK_CONSTANT(LABEL_MIDDLE),
        BRELK_CONSTANT(LABEL_BOTTOM),
        BRELK_CONSTANT(LABEL_BORDER),
    });

    Class<Panel, Widget>("PanelClass");
    Function("CreatePanel", &Make<CreatePanel>, PANEL_DEFAULT);
    Constants({
        BRELK_CONSTANT(PANEL_DEFAULT),
        BRELK_CONSTANT(PANEL_BORDER),
        BRELK_CONSTANT(PANEL_GROUP),
    });
}

} // namespace BrelkEngine::Lua
