#include "Classes/GUI/Widget.h"

#include "Classes/Core/Report.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Rectangles.h"
#include "Classes/GUI/SpriteCanvas.h"

#include <algorithm>
#include <climits>

namespace BrelkEngine {

Widget::Widget(const char* className) : className(className) {}

Widget::~Widget() {
    ownKids.clear();
}

bool Widget::Initialize(const WString& newText, int x, int y, int width, int height, std::shared_ptr<Widget> container,
                        int newStyle) {
    if (!container) {
        Print("Error: A widget needs a parent.");
        return false;
    }
    parent = container;
    interface = container->interface;
    container->ownKids.push_back(Self<Widget>());
    Attach(newText, x, y, width, height, newStyle);
    return true;
}

bool Widget::Initialize(const WString& newText, int x, int y, int width, int height, std::shared_ptr<Interface> owner,
                        int newStyle) {
    if (!owner) return false;
    interface = owner;
    std::erase_if(owner->topLevelWidgets, [](const auto& entry) { return entry.expired(); });
    owner->topLevelWidgets.push_back(Self<Widget>());
    Attach(newText, x, y, width, height, newStyle);
    return true;
}

void Widget::Attach(const WString& newText, int x, int y, int width, int height, int newStyle) {
    ownText = newText;
    ownPosition = LimitPixels(x, y);
    ownSize = LimitPixels(width, height);
    ownStyle = newStyle;
    MeasureEdgeDistances();
    if (const auto ui = GetInterface()) colors = ui->GetColorScheme();
    RefreshIcons();
    UpdateClipRegion();
    CreateKids();
    ColorKids();
    if (!kids.empty()) ArrangeKids();
    Invalidate();
}

std::shared_ptr<Window> Widget::GetWindow() const {
    const auto ui = GetInterface();
    return ui ? ui->GetWindow() : nullptr;
}

bool Widget::Contains(const std::shared_ptr<Widget>& widget) const {
    for (auto ancestor = widget; ancestor; ancestor = ancestor->GetParent())
        if (ancestor.get() == this) return true;
    return false;
}

void Widget::SetParent(std::shared_ptr<Widget> newParent) {
    const auto oldParent = GetParent();
    if (newParent == oldParent || Contains(newParent)) return;

    const auto self = Self<Widget>();
    if (!newParent || newParent->GetInterface() != GetInterface()) ReleaseFocus();
    Invalidate();
    BeginUpdate();
    if (oldParent) std::erase(oldParent->ownKids, self);
    parent = newParent;
    if (newParent) newParent->ownKids.push_back(self);
    AdoptInterface(newParent ? newParent->GetInterface() : GetInterface());
    ForceShape(position, size);
    EndUpdate();
}

void Widget::SetParent(std::shared_ptr<Widget> newParent, int index) {
    if (!newParent) return Widget::SetParent(nullptr);
    CheckIndex(index, newParent->kids.size() + 1);
    if (Contains(newParent)) return;

    const auto self = Self<Widget>();
    if (newParent->GetInterface() != GetInterface()) ReleaseFocus();
    Invalidate();
    Redraw(); // menus are painted by their bar
    const auto oldParent = GetParent();
    if (oldParent) {
        auto& siblings = oldParent->ownKids;
        if (oldParent == newParent && std::ranges::find(siblings, self) - siblings.begin() < index) --index;
        std::erase(siblings, self);
    }
    newParent->ownKids.insert(newParent->ownKids.begin() + index, self);
    parent = newParent;
    if (oldParent != newParent) AdoptInterface(newParent->GetInterface());
    Redraw();
}

/// Follows a change of parent, which may have taken the subtree out of sight or into another interface.
void Widget::AdoptInterface(const std::shared_ptr<Interface>& owner) {
    interface = owner;
    sprites.reset();
    QueueSpriteUpdate(false);
    for (const auto& kid : kids) kid->AdoptInterface(owner);
}

std::shared_ptr<Widget> Widget::FindChild(const WString& name, bool recursive) {
    const WString wanted = name.Lower();
    for (const auto& kid : kids)
        if (kid->text.Lower() == wanted) return kid;
    if (!recursive) return nullptr;
    for (const auto& kid : kids)
        if (auto found = kid->FindChild(name, true)) return found;
    return nullptr;
}

std::shared_ptr<Widget> Widget::GetNextSibling() const {
    return GetSibling(1);
}

std::shared_ptr<Widget> Widget::GetPrevSibling() const {
    return GetSibling(-1);
}

std::shared_ptr<Widget> Widget::GetSibling(int step) const {
    const auto container = GetParent();
    if (!container || container->kids.size() < 2) return nullptr;
    const auto& siblings = container->kids;
    const auto index = std::ranges::find(siblings, this, &std::shared_ptr<Widget>::get) - siblings.begin();
    return siblings[(index + std::ssize(siblings) + step) % siblings.size()];
}

std::shared_ptr<Widget> Widget::GetWidgetAtPoint(int x, int y) {
    if (!interactive || !expanded) return nullptr;
    if (GlobalClientRect(*this).Contains(x, y)) {
        for (auto kid = kids.rbegin(); kid != kids.rend(); ++kid) {
            if ((*kid)->hidden || !GlobalRect(**kid).Contains(x, y)) continue;
            if (auto found = (*kid)->GetWidgetAtPoint(x, y)) return found;
        }
    }
    return Self<Widget>();
}

/// A field reports what was being typed when it loses the focus.
void Widget::ReleaseFocus() {
    const auto ui = GetInterface();
    const auto focus = ui ? ui->GetFocus() : nullptr;
    if (!Contains(focus)) return;
    focus->ClosePopup();
    ui->SetFocus(nullptr);
}

void Widget::Hide() {
    if (hidden) return;
    const auto self = Self<Widget>();
    const auto ui = GetInterface();
    const iVec2 pointer = ui ? ui->mousePosition : iVec2();
    if (ui) {
        ReleaseFocus();
        if (hidden) return;
        const auto pointed = GetWidgetAtPoint(pointer.x, pointer.y);
        (pointed ? pointed : self)->MouseLeave(INT_MAX, INT_MAX);
    }

    Invalidate();
    hidden = true;
    if (sprites) sprites->Hide();
    QueueSpriteUpdate(true);
    if (const auto uncovered = ui ? ui->GetWidgetAtPoint(pointer.x, pointer.y) : nullptr;
        uncovered && Contains(ui->GetHoveredWidget()))
        ui->SetCursor(uncovered->cursor);
    if (const auto container = GetParent(); container && !container->GetHidden(true)) container->Redraw();
}

void Widget::Show() {
    if (!hidden) return;
    const auto self = Self<Widget>();
    hidden = false;
    if (const auto ui = GetInterface()) {
        // With nothing hovered the pointer may never have been here, and its position means nothing.
        const iVec2 pointer = ui->GetHoveredWidget() ? ui->mousePosition : iVec2(-1, -1);
        if (Contains(ui->GetWidgetAtPoint(pointer.x, pointer.y))) {
            ui->RouteMove(pointer.x, pointer.y);
        } else {
            const iVec2 local = pointer - GetPosition(true);
            MouseLeave(local.x, local.y);
            MouseMove(local.x, local.y);
        }
    }

    const auto container = GetParent();
    (container ? container : self)->Redraw();
    if (sprites && !GetHidden(true)) sprites->Show(*this);
    QueueSpriteUpdate(true);
}

void Widget::SetHidden(bool hide) {
    hide ? Hide() : Show();
}

bool Widget::GetHidden(bool recursive) const {
    if (hidden || !recursive) return hidden;
    const auto container = GetParent();
    return container && container->GetHidden(true);
}

void Widget::Enable() {
    if (!std::exchange(disabled, false)) return;
    QueueSpriteUpdate(true);
    Redraw();
}

void Widget::Disable() {
    if (std::exchange(disabled, true)) return;
    QueueSpriteUpdate(true);
    Redraw();
}

bool Widget::GetDisabled() const {
    const auto container = GetParent();
    return disabled || (container && container->GetDisabled());
}

} // namespace BrelkEngine
