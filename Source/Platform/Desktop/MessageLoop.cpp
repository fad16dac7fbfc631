#include "Platform/Desktop/MessageLoop.h"

#include "Classes/Core/Event.h"

#include <atomic>
#include <exception>
#include <glib.h>
#include <utility>

namespace BrelkEngine::Desktop {
namespace {

/// Handlers that keep making new work must not hold up the caller's own loop.
constexpr gint64 LONGEST_PUMP_MICROSECONDS = 50'000;

/// GLib runs everything that is due at the most urgent priority before it looks at the next one. Input comes first.
/// Timers, paints and the events of other threads share the priority at which GTK redraws its dialogs, so that they
/// take turns: none can hold up the others, however long it takes.
constexpr int TURN_PRIORITY = G_PRIORITY_HIGH_IDLE + 20;

std::exception_ptr pendingException;
std::atomic<bool> wakePending;

bool Iterate(bool block) {
    const bool handled = g_main_context_iteration(nullptr, block);
    if (pendingException) std::rethrow_exception(std::exchange(pendingException, nullptr));
    return handled;
}

/// A ticker may be made and ended on another thread than the one that runs it. GLib's lock orders these steps, but the
/// thread sanitizer cannot see that lock, so each hand-over passes through an atomic as well.
void NoteHandOver() {
    static std::atomic<unsigned> count;
    ++count;
}

} // namespace

void PumpMessages() {
    const gint64 deadline = g_get_monotonic_time() + LONGEST_PUMP_MICROSECONDS;
    while (Iterate(false) && g_get_monotonic_time() < deadline) {
    }
}

void WaitForMessage() {
    Iterate(true);
}

void WakeMessageLoop() {
    // A source, unlike a plain wake-up, is not lost when the loop is only about to sleep.
    if (wakePending.exchange(true)) return;
    const auto wake = [](gpointer) {
        wakePending = false;
        bool done = false;
        RunHandler([&] {
            Core::DispatchThreadEvents();
            done = true;
        });
        return gboolean(done ? G_SOURCE_REMOVE : G_SOURCE_CONTINUE);
    };
    g_idle_add_full(TURN_PRIORITY, wake, nullptr, nullptr);
}

void RunHandler(const std::function<void()>& handler) {
    try {
        handler();
    } catch (...) {
        if (!pendingException) pendingException = std::current_exception();
    }
}

Ticker::Ticker(int milliseconds, std::function<void()> callback) {
    using Callback = std::function<void()>;
    const auto tick = [](gpointer data) {
        NoteHandOver();
        RunHandler(*static_cast<Callback*>(data));
        NoteHandOver();
        return gboolean(G_SOURCE_CONTINUE);
    };
    const auto release = [](gpointer data) {
        NoteHandOver();
        delete static_cast<Callback*>(data);
    };
    const auto owned = new Callback(std::move(callback));
    NoteHandOver();
    source = g_timeout_add_full(TURN_PRIORITY, milliseconds, tick, owned, release);
}

Ticker::~Ticker() {
    g_source_remove(source);
}

} // namespace BrelkEngine::Desktop
