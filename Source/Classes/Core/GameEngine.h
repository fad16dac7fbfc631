#pragma once

#include "Classes/Core/Json.h"

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace BrelkEngine {

namespace Core {

class ThreadManager;

/// Process-wide state of an area, made on first use and never destroyed, so that destructors which run during exit can
/// still reach it. State that holds engine objects lets go of them in a GameEngine::AtShutdown handler.
template <class State>
State& Global() {
    static State& state = *new State;
    return state;
}

/// The one engine object of the process: project settings, and the order in which things end. Each area keeps its own
/// state (see Global), so that this class needs to know none of them.
class GameEngine {
public:
    GameEngine();
    ~GameEngine();

    /// The member `key` of the object "project" in the "Brelk.json" read at start-up; null when it is missing.
    const Json& GetProjectSetting(const String& key) const;

    /// A project setting of the right type, else the fallback.
    int GetProjectInteger(const String& key, int fallback) const;
    bool GetProjectFlag(const String& key, bool fallback) const;

    /// False when rendering and culling run on the calling thread. See SetMultithreading.
    bool IsMultithreaded() const;

    /// Handlers run once on the main thread as the process exits, latest first, before any static object is destroyed.
    void AtShutdown(std::function<void()> handler);

    /// The manager's thread is joined at shutdown, after the handlers, if it is still running then.
    void AddThreadManager(std::weak_ptr<ThreadManager> manager);

    /// Runs the handlers and joins the threads. Happens by itself on exit.
    void Shutdown();
    bool IsShuttingDown() const;

private:
    struct State;
    std::unique_ptr<State> state;
};

/// True on the thread that started the process.
bool IsMainThread();

} // namespace Core

/// Creates the engine on the first call. Never null, not even during exit.
Core::GameEngine* GetEngine();

/// Shuts the engine down now. For programs that leave without running exit handlers.
void ShutdownEngine();

/// With false, rendering and culling run inside World::Render. Takes effect only before they are first used.
void SetMultithreading(bool enabled);

} // namespace BrelkEngine
