#include "Classes/Core/Event.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"
#include "Classes/Files/BufferStream.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;
using testing::ElementsAre;

namespace {

struct Events : testing::Test {
    Events() { Core::ClearEvents(); }
    ~Events() override { Core::ClearEvents(); }

    EventListener Log(char name, bool result = true) {
        return [=, this](const Event&) {
            calls += name;
            return result;
        };
    }

    std::shared_ptr<Object> source = std::make_shared<Object>();
    std::string calls;
};

} // namespace

TEST_F(Events, ListenersRunInRegistrationOrderUntilOneConsumes) {
    const auto other = std::make_shared<Object>();
    ListenEvent(EVENT_KEYUP, source, Log('a'));
    ListenEvent(EVENT_NONE, nullptr, Log('b'));
    ListenEvent(EVENT_KEYUP, other, Log('x'));
    ListenEvent(EVENT_KEYDOWN, source, Log('y'));
    ListenEvent(EVENT_NONE, source, Log('c', false));
    ListenEvent(EVENT_KEYUP, nullptr, Log('z'));
    EmitEvent(EVENT_KEYUP, source);
    EXPECT_EQ(calls, "abc");
    EXPECT_FALSE(PeekEvent());
}

TEST_F(Events, ListenersEndWithTheirSourceOrOwner) {
    auto owner = std::make_shared<Object>(), extra = std::make_shared<Object>();
    ListenEvent(EVENT_KEYUP, nullptr, owner, Log('a'));
    ListenEvent(EVENT_KEYUP, source, [](const Event&, std::shared_ptr<Object>) { return true; }, extra);
    owner = source = nullptr;
    EmitEvent(EVENT_KEYUP);
    EXPECT_EQ(calls, "");
    EXPECT_EQ(Core::CountListeners(), 0u);
    EXPECT_EQ(extra.use_count(), 1);
}

TEST_F(Events, TheQueueKeepsTheLatestThousandAndWarnsOnceOfWhatItLost) {
    Testing::PrintCapture printed;
    for (int i = 0; i < 1005; ++i) Print("line"), EmitEvent(EVENT_MOUSEMOVE);
    WaitEvent();
    EXPECT_FALSE(printed.Contains("Warning"));

    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < 1005; ++i) EmitEvent(EVENT_KEYUP, nullptr, i);
        EXPECT_EQ(WaitEvent().data, 5);
    }
    EXPECT_EQ(printed.Count("Events are lost"), 1);
}

TEST_F(Events, AnotherThreadWakesTheMainThreadWhichRunsTheListeners) {
    ListenEvent(EVENT_QUIT, nullptr, [this](const Event&) {
        calls = Core::IsMainThread() ? "main" : "worker";
        return true;
    });
    const auto thread = CreateThread([] { EmitEvent(EVENT_QUIT); });
    EXPECT_EQ(WaitEvent().id, EVENT_QUIT);
    EXPECT_EQ(calls, "main");
}

TEST_F(Events, WarningsPrintOnceAndUnattendedErrorsThrow) {
    Testing::PrintCapture printed;
    for (const char* text : {"x", "x", "X"}) Warn(text);
    ClearWarnings();
    Warn("x");
    EXPECT_THROW(Assert(std::shared_ptr<Object>()), std::runtime_error);
    EXPECT_EQ(ConfirmOrCancel("Save?"), 0);
    EXPECT_THAT(printed.Lines(), ElementsAre("x", "X", "x", "Assert failed.", "Save?"));
}

TEST_F(Events, AProgramThatPrintsWhatItTakesFindsTheQueueEmptyAtLast) {
    EmitEvent(EVENT_KEYUP);
    std::vector<int> taken;
    while (taken.size() < 10 && PeekEvent()) {
        taken.push_back(WaitEvent().id);
        Print(taken.back());
    }
    EXPECT_THAT(taken, ElementsAre(EVENT_KEYUP, EVENT_PRINT));
    Print("still announced");
    EXPECT_EQ(WaitEvent().text, "still announced");
}

TEST_F(Events, APrintStreamThatFailsRaisesItsErrorOnceAndHidesNoLine) {
    const auto log = CreateBufferStream(), broken = CreateBufferStream();
    broken->SetPermissions(true, false);
    AddPrintStream(broken);
    AddPrintStream(log);
    testing::internal::CaptureStdout();
    EXPECT_THROW(Print("a"), ReportedError);
    Print("b");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Stream does not have write permission.\na\nb\n");
    log->SetPermissions(true, false);
    EXPECT_THROW(Print("c"), ReportedError);
}

TEST_F(Events, APrintFromAPrintListenerIsOnlyWritten) {
    std::vector<String> heard;
    ListenEvent(EVENT_NONE, nullptr, [&](const Event& event) {
        heard.push_back(event.text);
        Print("heard " + event.text);
        return true;
    });
    testing::internal::CaptureStdout();
    Print("a");
    CreateThread([] { Print("b"); })->Wait();
    Core::DispatchThreadEvents();
    Print("c");
    EXPECT_THAT(heard, ElementsAre("a", "b", "c"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "heard a\na\nb\nheard b\nheard c\nc\n");
}
