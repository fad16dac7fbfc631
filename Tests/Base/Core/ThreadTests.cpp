#include "Classes/Core/GameEngine.h"
#include "Classes/Core/IDSystem.h"
#include "Classes/Core/ObjectPool.h"
#include "Classes/Core/Thread.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Core/Time.h"
#include "Platform/System/FatalSignals.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <csignal>
#include <filesystem>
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
    worker->Release(std::make_shared<Mirror>(log));
    worker->Publish();
    EXPECT_TRUE(worker->WaitResult());
    EXPECT_TRUE(printed.Contains("Error: broken"));

    worker->Post(&Mirror::Append, std::move(mirror), "unpublished");
    worker->Finish();
    EXPECT_EQ(log, "ab(worker)(worker)");
    EXPECT_FALSE(worker->WaitResult());
}

TEST(ThreadManager, WhoeverWaitsForAResultHearsThatItStops) {
    for (int round = 0; round < 50; ++round) { // the wait must begin before the end, as it nearly always does
        const auto worker = std::make_shared<Worker>();
        worker->AddCommand([&] { worker->Stop(); });
        worker->Publish();
        EXPECT_FALSE(worker->WaitResult());
    }
}

TEST(GameEngine, StartsBesideADeeplyNestedProjectFile) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto start = [] {
        const Testing::TempFolder folder;
        folder.Write("Brelk.json", "{\"project\": {\"a\": 1, \"b\": /* \" */ " + std::string(200000, '[') +
                                       std::string(200000, ']') + "}}");
        std::filesystem::current_path(folder.Path().c_str());
        std::exit(GetEngine()->GetProjectInteger("a", 0));
    };
    EXPECT_EXIT(start(), testing::ExitedWithCode(1), "");
}

TEST(ObjectPool, HandsOutAgainWhatOtherThreadsReturn) {
    constexpr size_t SIZE = 192, COUNT = 2000;
    Core::ObjectPool pool(SIZE);
    std::set<std::byte*> first;
    for (int round = 0; round < 5; ++round) {
        std::vector<std::byte*> blocks;
        for (size_t i = 0; i < COUNT; ++i) {
            blocks.push_back(static_cast<std::byte*>(pool.Take()));
            std::ranges::fill_n(blocks.back(), SIZE, std::byte(i));
        }
        for (size_t i = 0; i < COUNT; ++i)
            ASSERT_EQ(std::ranges::count(blocks[i], blocks[i] + SIZE, std::byte(i)), SIZE) << "blocks overlap";

        const std::set<std::byte*> taken(blocks.begin(), blocks.end());
        if (round == 0) first = taken;
        EXPECT_EQ(taken, first) << "the pool grows";

        std::jthread other(
            [&] { std::for_each_n(blocks.begin(), COUNT / 2, [&](void* block) { pool.Return(block); }); });
        std::for_each(blocks.begin() + COUNT / 2, blocks.end(), [&](void* block) { pool.Return(block); });
    }
}

TEST(CommandBatch, RunsCallsOfAnySizeInOrderAndDestroysThoseLeft) {
    const auto witness = std::make_shared<int>();
    std::vector<int> order;
    const auto fill = [&](int first) {
        Core::CommandBatch batch;
        for (int i = first; i < first + 500; ++i) {
            batch.Add([&order, i, witness] { order.push_back(i); });
            batch.Add([&order, witness, large = std::array<int, 999>{i}] { order.push_back(-large[0]); });
        }
        batch.Add([witness, huge = std::array<char, 100'000>()] { EXPECT_EQ(huge[0], 0); });
        return batch;
    };
    Core::CommandBatch batch = fill(0);
    batch.Append(fill(500));
    batch.Consume([&](Core::CommandBatch::Command& command) {
        command.Run();
        return order.size() < 1500;
    });
    ASSERT_EQ(order.size(), 1500u);
    for (int i = 0; i < 1500; ++i) ASSERT_EQ(order[i], i % 2 ? -(i / 2) : i / 2);
    EXPECT_TRUE(batch.IsEmpty());
    EXPECT_EQ(witness.use_count(), 1);
}

TEST(ThreadManager, ExitJoinsARunningWorker) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto exitWhileBusy = [] {
        const auto worker = std::make_shared<Worker>();
        worker->AddCommand([] {
            while (!GetEngine()->IsShuttingDown()) std::this_thread::yield();
            Sleep(100); // so that an exit which does not wait is over first
            std::fputs("joined", stderr);
        });
        worker->Publish();
        std::exit(3);
    };
    EXPECT_EXIT(exitWhileBusy(), testing::ExitedWithCode(3), "joined");
}

TEST(Thread, OneMoreActsBeforeASignalEndsTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto die = [](int signal) {
        Platform::RunBeforeFatalSignals([] { std::fputs("the last act", stderr); });
        raise(signal);
    };
    for (const int signal : {SIGTERM, SIGABRT}) EXPECT_EXIT(die(signal), testing::KilledBySignal(signal), "last act");
}

TEST(Thread, StartsOnWaitAndHandsBackItsResult) {
    const auto extra = std::make_shared<Object>();
    const auto thread = CreateThread([](std::shared_ptr<Object> object) { return object; }, extra, false);
    EXPECT_EQ(thread->GetState(), THREAD_READY);
    thread->Wait();
    EXPECT_EQ(thread->GetState(), THREAD_FINISHED);
    EXPECT_EQ(thread->GetResult(), extra);
}

TEST(Thread, AnExceptionEndsOnlyItsFunctionWhichLetsGoOfWhatItHolds) {
    Testing::PrintCapture printed;
    const auto held = std::make_shared<int>();
    const auto thread = CreateThread([held] { throw std::runtime_error("broken"); });
    thread->Wait();
    EXPECT_TRUE(printed.Contains("Error: broken"));
    EXPECT_FALSE(thread->GetResult());
    EXPECT_EQ(held.use_count(), 1);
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
