#pragma once

#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Widgets/Popup.h"

namespace BrelkEngine {

class ListBox;

/// A drop-down list. Emits EVENT_WIDGETSELECT with the index of the item that the user chose.
/// In a world interface no list opens; the keys and the wheel still choose.
class ComboBox : public Widget {
public:
    ComboBox() : Widget("ComboBox") {}

    void ShowPopup();
    void HidePopup();
    bool IsPopupOpen() const { return popupOpen; }

    /// Like SetColor(); the list takes the box's colours whenever it opens.
    void SetColorWithPopup(float r, float g, float b, float a, int role) { SetColor(r, g, b, a, role); }

    int AddItem(const WString& itemText, bool selected = false) override;
    void RemoveItem(int index) override;
    void ClearItems() override;
    void ModifyItem(int index, const WString& itemText) override;
    void SetFilter(const WString& filter) override;
    void RefreshIcons() override;
    void ResetColor(int role = COLOR_ALL) override;

    void MouseEnter(int, int) override {}
    void MouseLeave(int, int) override {}
    void MouseDown(int button, int x, int y) override;
    void MouseUp(int, int, int) override {}
    void MouseWheel(int delta, int x, int y) override;
    void KeyDown(int key) override;
    bool HandleEnter() override { return HandleWhileOpen(KEY_ENTER); }
    bool HandleEscape() override { return HandleWhileOpen(KEY_ESCAPE); }
    void LoseFocus() override { HidePopup(); }
    void ClosePopup() override { HidePopup(); }

protected:
    void Draw(int x, int y, int width, int height) override;
    void RefreshItems() override;

private:
    friend class ListBox;

    /// Selects an item as the user's choice.
    void Choose(int index);
    bool IsSelectable(int index) const;
    bool HandleWhileOpen(int key);
    void FillList();
    void PlacePopup();

    Popup popup;
    std::shared_ptr<ListBox> popupList;
    bool popupOpen = false;
};

/// Null without a parent.
std::shared_ptr<ComboBox> CreateComboBox(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style = 0);

} // namespace BrelkEngine
