#include "Classes/Core/Event.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/Core/Semaphore.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <optional>
#include <unordered_map>
#include <utility>

namespace BrelkEngine {

namespace {

constexpr size_t MAX_QUEUED_EVENTS = 1000;
constexpr size_t MAX_THREAD_EVENTS = 65536;
constexpr size_t MIN_SWEEP_INTERVAL = 64;

struct Listener {
    uint64_t order;
    int id;
    std::optional<std::weak_ptr<Object>> source;
    std::optional<std::weak_ptr<Object>> owner;
    EventListener call;

    bool Expired() const { return (source && source->expired()) || (owner && owner->expired()); }
};

using ListenerList = std::vector<std::shared_ptr<Listener>>;

struct ThreadEvent {
    Event event;
    bool queue;
};

// Whatever is removed from these containers is destroyed only after they are consistent again, because the destructor
// of a source, an extra object or a captured value may emit or listen.
struct Events {
    // Creating the engine makes sure that ClearEvents runs on exit.
    Events() { GetEngine(); }

    std::unordered_map<const Object*, ListenerList> listeners; // by source; null holds those for any source
    uint64_t registrations = 0;
    size_t untilSweep = MIN_SWEEP_INTERVAL;
    std::deque<Event> queue;

    /// Events that the program may have waited for were dropped. It hears of it when it takes one: a program that only
    /// listens misses nothing.
    std::atomic<bool> lostSome = false;

    /// The queued events that were there when the pump last ran.
    size_t untilPump = 0;

    /// The program is handling a printed line that it has taken from the queue.
    bool handlingPrint = false;

    std::mutex threadMutex;
    std::deque<ThreadEvent> threadEvents;
    Semaphore threadEventArrived;
};

std::atomic<Core::EventPump*> eventPump;
thread_local bool deliveringPrint = false;

/// Drops the expired listeners and returns the number that remain.
size_t Sweep(Events& events) {
    ListenerList expired;
    size_t alive = 0;
    for (auto entry = events.listeners.begin(); entry != events.listeners.end();) {
        std::erase_if(entry->second, [&](const auto& listener) {
            if (!listener->Expired()) return false;
            expired.push_back(listener);
            return true;
        });
        alive += entry->second.size();
        entry = entry->second.empty() ? events.listeners.erase(entry) : std::next(entry);
    }
    events.untilSweep = std::max(MIN_SWEEP_INTERVAL, alive);
    return alive;
}

/// Sweeps once per as many steps as there are listeners, which keeps the cost of a step constant.
void SweepWhenDue(Events& events) {
    if (--events.untilSweep == 0) Sweep(events);
}

void AddListener(int id, const std::shared_ptr<Object>& source, const std::shared_ptr<Object>& owner,
                 EventListener call) {
    if (!call) return;
    auto& events = Core::Global<Events>();
    SweepWhenDue(events);
    auto listener = std::make_shared<Listener>(Listener{events.registrations++, id, {}, {}, std::move(call)});
    if (source) listener->source = source;
    if (owner) listener->owner = owner;
    events.listeners[source.get()].push_back(std::move(listener));
}

ListenerList FindListeners(const Events& events, const Event& event) {
    ListenerList found;
    const auto collect = [&](const Object* source) {
        const auto entry = events.listeners.find(source);
        if (entry == events.listeners.end()) return;
        for (const auto& listener : entry->second)
            if (listener->id == EVENT_NONE || listener->id == event.id) found.push_back(listener);
    };
    collect(nullptr);
    const size_t forAnySource = found.size();
    if (event.source) collect(event.source.get());
    std::inplace_merge(found.begin(), found.begin() + forAnySource, found.end(),
                       [](const auto& a, const auto& b) { return a->order < b->order; });
    return found;
}

/// Nobody misses an old line, or where the pointer once was.
bool IsLoss(const Event& dropped) {
    return dropped.id != EVENT_PRINT && dropped.id != EVENT_MOUSEMOVE;
}

void HandToMainThread(Events& events, const Event& event, bool queue) {
    {
        std::scoped_lock lock(events.threadMutex);
        if (events.threadEvents.size() == MAX_THREAD_EVENTS) {
            if (IsLoss(event)) events.lostSome = true;
            return;
        }
        events.threadEvents.push_back({event, queue});
    }
    events.threadEventArrived.Signal();
    if (auto* pump = eventPump.load()) pump->Wake();
}

/// One at a time, because a listener may throw or run a message loop of its own.
std::optional<ThreadEvent> TakeThreadEvent(Events& events) {
    std::scoped_lock lock(events.threadMutex);
    if (events.threadEvents.empty()) return std::nullopt;
    ThreadEvent arrived = std::move(events.threadEvents.front());
    events.threadEvents.pop_front();
    return arrived;
}

Event TakeOldest(Events& events) {
    Event event = std::move(events.queue.front());
    events.queue.pop_front();
    if (events.untilPump > 0) --events.untilPump;
    return event;
}

void Pump(Events& events, bool wait) {
    if (auto* pump = eventPump.load()) {
        wait ? pump->Wait() : pump->Poll();
    } else {
        if (wait) events.threadEventArrived.Wait();
        Core::DispatchThreadEvents();
    }
    events.untilPump = events.queue.size();
}

} // namespace

Event::Event(int id, std::shared_ptr<Object> source, int data, int x, int y, int width, int height,
             std::shared_ptr<Object> extra, WString text)
    : id(id), source(std::move(source)), data(data), position(x, y), size(width, height), extra(std::move(extra)),
      text(std::move(text)) {}

void EmitEvent(const Event& event, bool queue) {
    if (GetEngine()->IsShuttingDown()) return;
    auto& events = Core::Global<Events>();
    if (!Core::IsMainThread()) return HandToMainThread(events, event, queue);

    SweepWhenDue(events);
    std::optional<ScopedFlag> printGuard;
    if (event.id == EVENT_PRINT) printGuard.emplace(deliveringPrint);
    for (const auto& listener : FindListeners(events, event)) {
        const auto owner = listener->owner ? listener->owner->lock() : nullptr;
        if (!listener->Expired() && !listener->call(event)) return;
    }
    // A program that prints what it takes from the queue would never find that empty.
    if (!queue || (event.id == EVENT_PRINT && events.handlingPrint)) return;
    events.queue.push_back(event);
    if (events.queue.size() > MAX_QUEUED_EVENTS && IsLoss(TakeOldest(events))) events.lostSome = true;
}

void EmitEvent(int id, std::shared_ptr<Object> source, int data, int x, int y, int width, int height,
               std::shared_ptr<Object> extra, const WString& text) {
    EmitEvent(Event(id, std::move(source), data, x, y, width, height, std::move(extra), text));
}

void ListenEvent(int id, const std::shared_ptr<Object>& source, EventListener listener) {
    AddListener(id, source, nullptr, std::move(listener));
}

void ListenEvent(int id, const std::shared_ptr<Object>& source, EventCallback callback, std::shared_ptr<Object> extra) {
    if (!callback) return;
    AddListener(id, source, nullptr, [callback = std::move(callback), extra = std::move(extra)](const Event& event) {
        return callback(event, extra);
    });
}

void ListenEvent(int id, const std::shared_ptr<Object>& source, const std::shared_ptr<Object>& owner,
                 EventListener listener) {
    AddListener(id, source, owner, std::move(listener));
}

bool PeekEvent() {
    auto& events = Core::Global<Events>();
    events.handlingPrint = false;
    Pump(events, false);
    return !events.queue.empty();
}

Event WaitEvent() {
    auto& events = Core::Global<Events>();
    events.handlingPrint = false;
    // Even a program that emits an event for each one that it takes must get its input.
    if (events.untilPump == 0) Pump(events, false);
    while (events.queue.empty()) Pump(events, true);
    Event event = TakeOldest(events);
    if (events.lostSome.exchange(false))
        Warn("Warning: Events are lost, as more than 1000 were waiting. Take them more often, or use ListenEvent.");
    events.handlingPrint = event.id == EVENT_PRINT;
    return event;
}

namespace Core {

void SetEventPump(EventPump* pump) {
    eventPump = pump;
}

void DispatchThreadEvents() {
    auto& events = Global<Events>();
    std::unique_lock lock(events.threadMutex);
    size_t count = events.threadEvents.size();
    lock.unlock();

    // Those that arrive meanwhile wait for the next call.
    for (; count > 0; --count)
        if (const auto arrived = TakeThreadEvent(events)) EmitEvent(arrived->event, arrived->queue);
}

bool IsDeliveringPrint() {
    return deliveringPrint;
}

bool HasQueuedEvents() {
    return !Global<Events>().queue.empty();
}

size_t CountListeners() {
    return Sweep(Global<Events>());
}

void ClearEvents() {
    auto& events = Global<Events>();
    const auto listeners = std::exchange(events.listeners, {});
    const auto queue = std::exchange(events.queue, {});
    events.untilPump = 0;
    events.lostSome = false;
    std::unique_lock lock(events.threadMutex);
    const auto threadEvents = std::exchange(events.threadEvents, {});
    lock.unlock();
}

} // namespace Core

} // namespace BrelkEngine
