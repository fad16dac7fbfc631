#pragma once

#include <memory>

namespace BrelkEngine {

struct Event;
class Widget;

/// The nearest property grid or scroll panel around a widget, or null.
std::shared_ptr<Widget> FindScrollContainer(const Widget& widget);

/// Scrolls that container, if there is one, so that the widget is in its view.
void ScrollIntoView(const Widget& widget);

/// Whether the wheel was turned over something in `container`, and in no other container within it.
bool IsWheelFor(const Widget& container, const Event& event);

/// Gives the wheel to the property grid or scroll panel around a widget. What lies in one slides past the pointer, and
/// would otherwise be changed by the way. False when there is none.
bool ScrollContainerOf(const Widget& widget, int delta);

/// Closes the list that a widget in a container has open, because the widget is about to move away from it.
void ClosePopupIn(const Widget& container);

} // namespace BrelkEngine
