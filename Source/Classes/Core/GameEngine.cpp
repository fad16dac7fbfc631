#include "Classes/Core/GameEngine.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/JsonNesting.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"

#include <atomic>
#include <fstream>
#include <nlohmann/json.hpp>
#include <thread>

namespace BrelkEngine {

namespace {

std::atomic<Core::GameEngine*> instance;
std::atomic<bool> multithreading = true;

// Reads the file directly: the file layer itself needs the engine. What is nested too deeply to be copied is left out.
Json ReadProjectSettings() {
    std::ifstream file("Brelk.json");
    const auto isShallow = [](int depth, Json::parse_event_t, const Json&) { return depth < Core::MAX_JSON_NESTING; };
    return Member(Json::parse(file, isShallow, false, true), "project");
}

// On exit the main thread's thread-local objects are destroyed before every static object and exit handler, those of
// GPU and sound drivers included. That is the last moment at which our threads can be stopped safely.
struct ExitGuard {
    ~ExitGuard() { ShutdownEngine(); }
};

[[maybe_unused]] const bool exitGuarded = [] {
    thread_local ExitGuard guard;
    return Core::IsMainThread();
}();

} // namespace

namespace Core {

struct GameEngine::State {
    const Json project = ReadProjectSettings();
    std::atomic<bool> shuttingDown = false;
    std::mutex mutex;
    std::vector<std::function<void()>> shutdownHandlers;
    std::vector<std::weak_ptr<ThreadManager>> threadManagers;

    template <class Item>
    bool TakeLast(std::vector<Item>& list, Item& item) {
        Item previous = std::move(item);
        std::scoped_lock lock(mutex);
        if (list.empty()) return false;
        item = std::move(list.back());
        list.pop_back();
        return true;
    }
};

GameEngine::GameEngine() {
    if (instance) RuntimeError("Only one instance of GameEngine class can be created.");
    state = std::make_unique<State>();
    instance = this;
}

GameEngine::~GameEngine() = default;

const Json& GameEngine::GetProjectSetting(const String& key) const {
    return Member(state->project, key);
}

int GameEngine::GetProjectInteger(const String& key, int fallback) const {
    return ValueOr(GetProjectSetting(key), fallback);
}

bool GameEngine::GetProjectFlag(const String& key, bool fallback) const {
    return ValueOr(GetProjectSetting(key), fallback);
}

bool GameEngine::IsMultithreaded() const {
    // Settled on first use: threads that are running cannot become synchronous.
    static const bool settled = multithreading;
    return settled;
}

void GameEngine::AtShutdown(std::function<void()> handler) {
    std::scoped_lock lock(state->mutex);
    state->shutdownHandlers.push_back(std::move(handler));
}

void GameEngine::AddThreadManager(std::weak_ptr<ThreadManager> manager) {
    std::scoped_lock lock(state->mutex);
    std::erase_if(state->threadManagers, [](const auto& entry) { return entry.expired(); });
    state->threadManagers.push_back(std::move(manager));
}

void GameEngine::Shutdown() {
    if (state->shuttingDown.exchange(true)) return;
    ClearEvents();
    for (std::function<void()> handler; state->TakeLast(state->shutdownHandlers, handler);) handler();
    for (std::weak_ptr<ThreadManager> entry; state->TakeLast(state->threadManagers, entry);)
        if (const auto manager = entry.lock()) manager->Finish();
}

bool GameEngine::IsShuttingDown() const {
    return state->shuttingDown;
}

bool IsMainThread() {
    static const std::thread::id mainThread = std::this_thread::get_id();
    return std::this_thread::get_id() == mainThread;
}

} // namespace Core

Core::GameEngine* GetEngine() {
    return &Core::Global<Core::GameEngine>();
}

void ShutdownEngine() {
    if (instance) GetEngine()->Shutdown();
}

void SetMultithreading(bool enabled) {
    multithreading = enabled;
}

} // namespace BrelkEngine
