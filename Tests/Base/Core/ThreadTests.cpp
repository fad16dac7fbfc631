#include "Classes/Core/GameEngine.h"
#include "Classes/Core/IDSystem.h"
#include "Classes/Core/Thread.h"
#include "Classes/Core/ThreadManager.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

using namespace BrelkEngine;

namespace {

struct Worker : Core::ThreadManager {
    Worker() : ThreadManager(true) {}
    ~Worker() override { Finish(); }
    void EndUpdate() override { PostResult(std::make_shared<Object>()); }
};

struct Mirror {
    explicit Mirror(std::string& log) : log(log) {}
    ~Mirror() { log += Core::IsMainThread() ? "(main)" : "(worker)"; }
    void Append(const std::string& text) { log += text; }
    std::string& log;
};

} // namespace

TEST(ThreadManager, RunsPublishedCommandsInOrderAndSurvivesAFailure) {
    Testing::PrintCapture printed;
    std::string log;
    const auto worker = std::make_shared<Worker>();
    auto mirror = std::make_shared<Mirror>(log);
    worker->Post(&Mirror::Append, mirror, "a");
    worker->AddCommand([] { throw std::runtime_error("broken"); });
    worker->Post(&Mirror::Append, mirror, "b");
    worker->Publish();
    EXPECT_TRUE(worker->WaitResult());
    EXPECT_TRUE(printed.Contains("Error: broken"));

    worker->Post(&Mirror::Append, std::move(mirror), "unpublished");
    worker->Finish();
    EXPECT_EQ(log, "ab(worker)");
    EXPECT_FALSE(worker->WaitResult());
}

TEST(ThreadManager, ExitJoinsARunningWorker) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto exitWhileBusy = [] {
        const auto worker = std::make_shared<Worker>();
        worker->AddCommand([] {
            while (!GetEngine()->IsShuttingDown()) std::this_thread::yield();
            std::fputs("joined", stderr);
        });
        worker->Publish();
        std::exit(3);
    };
    EXPECT_EXIT(exitWhileBusy(), testing::ExitedWithCode(3), "joined");
}

TEST(Thread, StartsOnWaitAndHandsBackItsResult) {
    const auto extra = std::make_shared<Object>();
    const auto thread = CreateThread([](std::shared_ptr<Object> object) { return object; }, extra, false);
    EXPECT_EQ(thread->GetState(), THREAD_READY);
    thread->Wait();
    EXPECT_EQ(thread->GetState(), THREAD_FINISHED);
    EXPECT_EQ(thread->GetResult(), extra);
}

TEST(Thread, GivesWayToOthersWhenAsked) {
    int nice = 0;
    const auto thread = CreateThread([&] { nice = getpriority(PRIO_PROCESS, gettid()); }, false);
    EXPECT_FALSE(thread->SetPriority(2));
    EXPECT_TRUE(thread->SetPriority(-1));
    thread->Wait();
    EXPECT_GT(nice, getpriority(PRIO_PROCESS, gettid()));
    EXPECT_FALSE(thread->SetPriority(0));
}

TEST(IDSystem, ReusesTheBestFitAndMergesNeighbours) {
    const auto ids = CreateIDSystem(10);
    for (int count : {4, 1, 2, 1}) ids->AllocateRange(count);
    ids->Free(0);
    ids->Free(5);
    EXPECT_EQ(ids->Allocate(2)->GetID(), 5);
    EXPECT_FALSE(ids->Allocate(5));
    ids->Free(4);
    EXPECT_EQ(ids->AllocateRange(7), 0);
    ids->Free(0);
    ids->Free(7);
    EXPECT_EQ(ids->GetEnd(), 0);
}
