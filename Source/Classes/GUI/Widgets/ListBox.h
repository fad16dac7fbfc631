#pragma once

#include "Classes/GUI/Widget.h"

namespace BrelkEngine {

class ComboBox;
class Slider;

/// A list selects one item, whatever its style.
enum ListBoxStyle { LISTBOX_DEFAULT = 0, LISTBOX_MULTISELECT = 1 };

/// Shows the items that pass the filter as rows. Emits EVENT_WIDGETSELECT, EVENT_WIDGETACTION (double click, Enter)
/// and EVENT_WIDGETMENU (right click), each with the index of the item, not of the row.
class ListBox : public Widget {
public:
    ListBox() : Widget("ListBox") {}

    int GetRowHeight() const;

    int AddItem(const WString& itemText, bool selected = false) override;
    void RemoveItem(int index) override;
    void ClearItems() override;
    void ModifyItem(int index, const WString& itemText) override;
    void SetFilter(const WString& filter) override;
    void SetFontScale(float scale) override;

    /// Also scrolls the item into view. An index out of range is ignored.
    void SelectItem(int index) override;

    void MouseMove(int x, int y) override;
    void MouseEnter(int x, int y) override { MouseMove(x, y); }
    void MouseLeave(int, int) override {}
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int, int, int) override {}
    void DoubleClick(int button, int x, int y) override;
    void MouseWheel(int delta, int x, int y) override;
    void KeyDown(int key) override;
    bool HandleEnter() override;

protected:
    void Draw(int x, int y, int width, int height) override;
    void CreateKids() override;
    void ArrangeKids() override { UpdateScrollbar(); }
    void RefreshItems() override;

private:
    friend class ComboBox;

    void UpdateScrollbar();
    void DrawRow(int row, int width);
    int GetRowWidth() const;

    /// Each gives -1 when there is none.
    int RowOf(int index) const;
    int ItemAtPoint(int x, int y) const;
    int NeighborOfSelection(int direction) const;

    /// Set in the drop-down list of a combo box, whose selection follows the pointer.
    std::weak_ptr<ComboBox> ownerComboBox;
    std::shared_ptr<Slider> scrollbar;
    int scrollOffset = 0;
};

/// Null without a parent.
std::shared_ptr<ListBox> CreateListBox(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                       int style = LISTBOX_DEFAULT);

} // namespace BrelkEngine
