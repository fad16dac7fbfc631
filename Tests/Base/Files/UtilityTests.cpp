#include "Classes/Core/Time.h"
#include "Classes/Files/Clock.h"
#include "Classes/Files/Utilities.h"
#include "Tests/Base/Files/InTempFolder.h"

#include <nlohmann/json.hpp>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

TEST(CommandLine, BecomesTypedOptions) {
    const std::pair<std::vector<const char*>, const char*> cases[] = {
        {{"-program", "-", "word", "+dangling"}, "null"},
        {{"p", "+width", "1280", "-full", "+n", "-5", "+on", "false"},
         R"({"width":1280,"full":true,"n":-5,"on":false})"},
        {{"p", "+a", "007", "+b", "3000000000", "+c", "-y", "+d", ""},
         R"({"a":"007","b":"3000000000","c":"-y","d":""})"},
        {{"p", "+openfolder", "/€"}, R"({"openfolder":[47,8364]})"},
    };
    for (const auto& [arguments, options] : cases)
        EXPECT_EQ(ParseCommandLine(static_cast<int>(arguments.size()), arguments.data()), Json::parse(options));
}

TEST(Uuids, AreWellFormedAndDistinct) {
    std::set<std::string> uuids;
    for (int i = 0; i < 100; ++i) uuids.insert(CreateUuid());
    EXPECT_THAT(
        uuids,
        AllOf(SizeIs(100), Each(MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"))));
}

TEST(Clocks, PaceUpdatesAndLeavePausesOut) {
    const uint32_t start = Millisecs();
    const auto clock = CreateClock(100);
    for (int i = 0; i < 3; ++i) clock->Update();
    const uint64_t time = clock->GetTime();
    EXPECT_GE(time, 30u);

    clock->Pause();
    const uint32_t pause = Millisecs();
    for (int i = 0; i < 5; ++i) clock->Update();
    EXPECT_GE(Millisecs() - pause, 40u) << "a paused loop keeps its pace";
    EXPECT_EQ(clock->GetTime(), time);
    clock->Resume();
    clock->Update(0);
    EXPECT_LE(clock->GetTime() + 40, Millisecs() - start + 1);
}
