#include "Classes/Core/Event.h"
#include "Classes/GUI/Window.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/GarbageCollection.h"
#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

using ObjectPointer = std::shared_ptr<Object>;

/// A listener consumes the event by returning false or 0. One that returns nothing passes it on.
bool CallListener(const Reference& listener, const Event& event, const Reference& extra) {
    if (!listener) return true;
    const StackGuard guard;
    listener.Push();
    Push(event);
    extra.Push();
    if (!Call(2, 1)) return true;
    return To<bool>().value_or(To<double>().value_or(1) != 0);
}

Reference GetPart(const Reference& table, const char* name) {
    const StackGuard guard;
    table.Push();
    GetField(name, -1);
    return Reference(-1);
}

void Listen(int id, const ObjectPointer& source, const Callback& listener, const Reference& extra) {
    if (!source || Cast<Window>(source))
        return ListenEvent(id, source, [=](const Event& event) { return CallListener(listener, event, extra); });

    // A component that listens to its own entity must not keep that alive. A window may, since the user sees it.
    const Detail::OwnedTable parts(*source, Table().Set("listener", listener).Set("extra", extra));
    ListenEvent(id, source, [parts](const Event& event) {
        const Reference table = parts.Get();
        return !table || CallListener(GetPart(table, "listener"), event, GetPart(table, "extra"));
    });
}

void Emit(int id, const ObjectPointer& source, int data, int x, int y, int width, int height,
          const ObjectPointer& extra) {
    EmitEvent(id, source, data, x, y, width, height, extra);
}

bool Peek() {
    CollectGarbageWhenDue();
    FlushDebuggerPrints();
    return PeekEvent();
}

/// Scripts count items from 1.
Event Wait() {
    CollectGarbageWhenDue();
    FlushDebuggerPrints();
    Event event = WaitEvent();
    if (event.id == EVENT_WIDGETSELECT || event.id == EVENT_WIDGETDESELECT) ++event.data;
    return event;
}

void Describe(Event& event, const Table& table) {
    table.Set("id", event.id).Set("source", event.source).Set("data", event.data).Set("extra", event.extra);
    table.Set("position", event.position).Set("size", event.size);
}

} // namespace

void BindEvents() {
    Class<Event>("Event")
        .Constructor<>()
        .Owns<&Event::source, &Event::extra>()
        .Field("id", &Event::id)
        .Field("source", &Event::source)
        .Field("data", &Event::data)
        .Field("position", &Event::position)
        .Field("size", &Event::size)
        .Debug(Describe);

    Function("ListenEvent", &Listen, nullptr);
    Function("EmitEvent", [](const Event& event) { EmitEvent(event); });
    Function("EmitEvent", &Emit, nullptr, 0, 0, 0, 0, 0, nullptr);
    Function("PeekEvent", &Peek);
    Function("WaitEvent", &Wait);

    Constants({
        BRELK_CONSTANT(EVENT_WINDOWCLOSE),  BRELK_CONSTANT(EVENT_WINDOWPAINT), BRELK_CONSTANT(EVENT_WINDOWSIZE),
        BRELK_CONSTANT(EVENT_QUIT),         BRELK_CONSTANT(EVENT_MOUSEMOVE),   BRELK_CONSTANT(EVENT_MOUSEUP),
        BRELK_CONSTANT(EVENT_MOUSEDOWN),    BRELK_CONSTANT(EVENT_KEYUP),       BRELK_CONSTANT(EVENT_KEYDOWN),
        BRELK_CONSTANT(EVENT_WINDOWMOVE),   BRELK_CONSTANT(EVENT_MOUSEWHEEL),  BRELK_CONSTANT(EVENT_KEYCHAR),
        BRELK_CONSTANT(EVENT_TIMERTICK),    BRELK_CONSTANT(EVENT_DOUBLECLICK), BRELK_CONSTANT(EVENT_TRIPLECLICK),
        BRELK_CONSTANT(EVENT_MOUSELEAVE),   BRELK_CONSTANT(EVENT_MOUSEENTER),  BRELK_CONSTANT(EVENT_WIDGETDESELECT),
        BRELK_CONSTANT(EVENT_WIDGETOPEN),   BRELK_CONSTANT(EVENT_WIDGETCLOSE), BRELK_CONSTANT(EVENT_WIDGETACTION),
        BRELK_CONSTANT(EVENT_WIDGETSELECT), BRELK_CONSTANT(EVENT_WIDGETMENU),
    });
}

} // namespace BrelkEngine::Lua
