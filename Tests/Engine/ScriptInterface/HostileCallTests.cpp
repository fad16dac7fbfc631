// Calls every bound form with bad arguments; HostileCalls.lua makes the calls. To run only some, set BRELK_CALLS to a
// regular expression for their names, such as "EntityClass.SetScale".

#include "Brelk.h"
#include "Classes/Scripting/Catalogue.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Engine/Support/Skeletons.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/Folders.h"

#include <csignal>
#include <filesystem>
#include <nlohmann/json.hpp>
#include <regex>
#include <thread>

namespace BrelkEngine::Testing {
namespace {

constexpr int SHARDS = 4;
constexpr uint32_t CALL_DEADLINE = 240000; // milliseconds; sanitizers make large windows slow
constexpr uint64_t CALL_MEMORY_LIMIT = uint64_t(3) << 30;

char currentCall[256];
std::atomic<uint32_t> callStart;
std::atomic<uint64_t> memoryAtCallStart;

void Announce(const std::string& call) {
    std::snprintf(currentCall, sizeof currentCall, "%s", call.c_str());
    memoryAtCallStart = GetMemoryUsage();
    callStart = Millisecs();
}

/// Names the call that crashes the process, and ends the process when a call hangs or takes all memory.
class Watchdog {
public:
    Watchdog() {
        Announce("the set-up");
        for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT}) {
            struct sigaction action = {};
            action.sa_handler = OnCrash;
            sigaction(signal, &action, &earlierActions[signal]);
        }
        thread = std::jthread([](std::stop_token stop) {
            for (; !stop.stop_requested(); Sleep(20)) {
                const uint32_t start = callStart;
                if (Millisecs() - start > CALL_DEADLINE) Abort("A call hangs.");
                if (GetMemoryUsage() > memoryAtCallStart + CALL_MEMORY_LIMIT) Abort("A call takes too much memory.");
            }
        });
    }

private:
    static void OnCrash(int signal) {
        std::fprintf(stderr, "Signal %d during %s\n", signal, currentCall);
        sigaction(signal, &earlierActions[signal], nullptr);
        std::raise(signal);
    }

    static void Abort(const char* reason) {
        std::fprintf(stderr, "%s\n", reason);
        std::abort();
    }

    static inline struct sigaction earlierActions[NSIG];
    std::jthread thread;
};

Json ListForms(const Lua::Catalogue& catalogue, int shard) {
    constexpr const char* ROLES[] = {"function", "constructor", "getter", "setter", "method"};
    const char* pattern = std::getenv("BRELK_CALLS");
    const std::regex wanted(pattern ? pattern : "");

    Json forms = Json::array();
    for (size_t i = shard; i < catalogue.forms.size(); i += SHARDS) {
        const Lua::Catalogue::Form& form = catalogue.forms[i];
        const std::string title = (form.owner.empty() ? "" : form.owner + ".") + form.name;
        if (!std::regex_search(title, wanted)) continue;
        Json parameters = Json::array();
        for (const auto& parameter : form.parameters)
            parameters.push_back({{"type", parameter.type}, {"optional", !parameter.defaultValue.empty()}});
        forms.push_back({{"role", ROLES[int(form.role)]},
                         {"owner", form.owner},
                         {"name", form.name},
                         {"title", title},
                         {"parameters", parameters}});
    }
    return forms;
}

/// Objects that scripts can be handed but cannot make.
void BindSampleMakers() {
    Lua::Function("MakeSkeleton", &CreateArm);
    Lua::Function("MakeSprite", [](std::shared_ptr<World> world) { return CreateSprite(world, 1, 1); });
    Lua::Function("LoadPostEffect", [](const WString& path) { return LoadPostEffect(path); });
    Lua::Function("BaseOf", [](Model& model) { return model.GetModelBase(); });
    Lua::Function("RootOf", [](Interface& interface) { return interface.GetRoot(); });
}

class HostileCalls : public testing::TestWithParam<int> {};

TEST_P(HostileCalls, GiveAnErrorOrAHarmlessResult) {
    const TempFolder folder;
    std::filesystem::current_path(folder.Path().c_str());
    folder.Write("Language.json", R"({"language": {}})");
    for (const char* proxy : {"http_proxy", "https_proxy", "ftp_proxy"}) setenv(proxy, "http://127.0.0.1:1", true);
    StartDesktop();
    SetMultithreading(false);
    SetPrintEnabled(false);

    const Lua::Catalogue catalogue = Lua::GetCatalogue();
    Lua::Global("FORMS", ListForms(catalogue, GetParam()));
    Lua::Global("BASES", catalogue.classes);
    Lua::Global("EXAMPLES", RepositoryFolder() + "/Examples/");
    Lua::Function("Announce", &Announce);
    BindSampleMakers();

    const Watchdog watchdog;
    EXPECT_TRUE(RunLua(ReadBytes(RepositoryFolder() + "/Tests/Engine/ScriptInterface/HostileCalls.lua")));
    Announce("the shutdown");
    Lua::Shutdown();
    std::filesystem::current_path(BinFolder().c_str());
}

INSTANTIATE_TEST_SUITE_P(Shard, HostileCalls, testing::Range(0, SHARDS));

} // namespace
} // namespace BrelkEngine::Testing
