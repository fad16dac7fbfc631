#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Vector.h"

#include <functional>

namespace BrelkEngine {

/// Programs may use any other number for events of their own.
enum EventId : int {
    EVENT_NONE = 0, ///< To ListenEvent: every id.
    EVENT_WINDOWCLOSE = 1,
    EVENT_WINDOWPAINT = 2,
    EVENT_WINDOWSIZE = 3,
    EVENT_QUIT = 4,
    EVENT_MOUSEMOVE = 5,
    EVENT_MOUSEUP = 6,
    EVENT_MOUSEDOWN = 7,
    EVENT_KEYUP = 8,
    EVENT_KEYDOWN = 9,
    EVENT_WINDOWMOVE = 10,
    EVENT_MOUSEWHEEL = 11,
    EVENT_KEYCHAR = 12,
    EVENT_TIMERTICK = 13,
    EVENT_DOUBLECLICK = 14,
    EVENT_TRIPLECLICK = 15,
    EVENT_MOUSELEAVE = 16,
    EVENT_MOUSEENTER = 17,
    EVENT_WIDGETDESELECT = 18,
    EVENT_WIDGETOPEN = 19,
    EVENT_WIDGETCLOSE = 20,
    EVENT_WIDGETACTION = 21,
    EVENT_WIDGETSELECT = 22,
    EVENT_WIDGETMENU = 23,
    EVENT_FILEDROP = 24,
    EVENT_MOUSEWHEELFRACTION = 25,
    EVENT_COPYDATA = 26,
    EVENT_WINDOWACTIVATE = 27,
    EVENT_WINDOWDEACTIVATE = 28,
    EVENT_KEYREPEAT = 29,
    EVENT_SIZEMOVEBEGIN = 30,
    EVENT_SIZEMOVEEND = 31,
    EVENT_WIDGETGAINFOCUS = 32,
    EVENT_WIDGETLOSEFOCUS = 33,
    EVENT_WIDGETDROP = 35,
    EVENT_DPICHANGE = 36,
    EVENT_FILECREATE = 37,
    EVENT_FILEDELETE = 38,
    EVENT_FILERENAME = 39,
    EVENT_FILECHANGE = 40,
    EVENT_PRINT = 41,
};

struct Event {
    Event(int id = EVENT_NONE, std::shared_ptr<Object> source = nullptr, int data = 0, int x = 0, int y = 0,
          int width = 0, int height = 0, std::shared_ptr<Object> extra = nullptr, WString text = {});

    int id;
    std::shared_ptr<Object> source;
    int data;
    iVec2 position;
    iVec2 size;
    std::shared_ptr<Object> extra;
    WString text;
};

/// Listeners return false to consume the event: later listeners and the queue never see it.
using EventListener = std::function<bool(const Event&)>;
using EventCallback = std::function<bool(const Event&, std::shared_ptr<Object> extra)>;

/// Calls the listeners in the order of their registration, then queues the event unless it was consumed or `queue` is
/// false. The queue keeps the latest 1000 events; WaitEvent() warns once if it lost others. Any thread may emit, but
/// listeners only run on the main thread: an event from another thread reaches them when the main thread next handles
/// its messages.
void EmitEvent(const Event& event, bool queue = true);
void EmitEvent(int id, std::shared_ptr<Object> source = nullptr, int data = 0, int x = 0, int y = 0, int width = 0,
               int height = 0, std::shared_ptr<Object> extra = nullptr, const WString& text = {});

/// EVENT_NONE stands for every id and a null source for every source. The source is held weakly and the listener is
/// dropped once it has expired. `extra` is held strongly until then, so it must not own the source. Main thread only.
void ListenEvent(int id, const std::shared_ptr<Object>& source, EventListener listener);
void ListenEvent(int id, const std::shared_ptr<Object>& source, EventCallback callback, std::shared_ptr<Object> extra);

/// Listens only while `owner` lives, without keeping it alive; it is kept for the length of each call. The listener
/// may therefore capture the owner's `this`.
void ListenEvent(int id, const std::shared_ptr<Object>& source, const std::shared_ptr<Object>& owner,
                 EventListener listener);

/// Handles pending window messages, then tells whether an event is queued.
bool PeekEvent();

/// Takes the oldest queued event, sleeping until there is one.
Event WaitEvent();

namespace Core {

/// The window system's message loop, installed by the GUI layer.
class EventPump {
public:
    virtual ~EventPump() = default;

    /// Handles the messages that have arrived. Never blocks.
    virtual void Poll() = 0;

    /// Sleeps until a message arrives or Wake is called, then handles what has arrived.
    virtual void Wait() = 0;

    /// Has the loop call DispatchThreadEvents, which ends the current or the next Wait. Any thread.
    virtual void Wake() = 0;
};

/// The pump must live until the process ends.
void SetEventPump(EventPump* pump);

/// Hands the events that other threads have emitted to their listeners. The message loop calls it.
void DispatchThreadEvents();

/// Whether this thread is in a listener of EVENT_PRINT.
bool IsDeliveringPrint();

/// Whether events wait for the program to take them. Handles no messages, unlike PeekEvent().
bool HasQueuedEvents();

/// The number of listeners whose source and owner still live.
size_t CountListeners();

/// Drops every listener and every queued event.
void ClearEvents();

} // namespace Core

} // namespace BrelkEngine
