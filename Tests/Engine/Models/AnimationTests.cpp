#include "Classes/Animation/AnimSkeleton.h"
#include "Classes/Animation/AnimationScheduler.h"
#include "Classes/Animation/AnimationThreadManager.h"
#include "Classes/Animation/SkeletonBuffer.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/World.h"
#include "PluginSDK/HalfFloat.h"
#include "Tests/Engine/Support/Skeletons.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/Raises.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Animation;

BoneRecord UploadedRecord(const Buffer& upload, int skeletonId, int bone) {
    return upload.Peek<BoneRecord>(skeletonId * SkeletonBuffer::BLOCK_SIZE + bone * sizeof(BoneRecord));
}

/// Where the vertex shader puts a vertex that is bound to the record alone.
Vec3 Skin(const BoneRecord& record, const Vec3& vertex) {
    const auto at = [&](int i) { return HalfToFloat(record.halves[i]); };
    return Quat(at(4), at(5), at(6), at(7)) * vertex * at(3) + Vec3(at(0), at(1), at(2));
}

TEST(Bone, LocalAndGlobalPosesStayInStep) {
    const auto arm = CreateArm();
    const auto shoulder = arm->root, hand = arm->FindBone("HAND");
    shoulder->SetRotation(0, 450, 0);
    shoulder->SetScale(2);
    hand->SetScale(3);
    EXPECT_EQ(shoulder->GetRotation(), Vec3(0, 450, 0));
    EXPECT_THAT(hand->GetPosition(true), IsNear(Vec3(2, 0, 0)));

    hand->SetPosition(0, 0, 4, true);
    hand->SetRotation(0, 30, 0, true);
    EXPECT_THAT(hand->GetPosition(), IsNear(Vec3(-2, 0, 0)));
    EXPECT_THAT(hand->GetRotation(), IsNear(Vec3(0, -60, 0), 1e-3));
    EXPECT_THAT(hand->GetMatrix().GetScale(), IsNear(Vec3(6)));

    const Mat4 facingRight(Vec3(1, 2, 3), Quat(Vec3(0, 90, 0)));
    hand->SetMatrix(facingRight);
    EXPECT_NEAR(hand->GetScale(), 0.5f, 1e-5);
    hand->Turn(90, 0, 0, true);
    EXPECT_THAT(hand->GetMatrix().k.xyz(), IsNear(Vec3(1, 0, 0)));
    hand->SetMatrix(facingRight);
    hand->Turn(90, 0, 0);
    EXPECT_THAT(hand->GetMatrix().k.xyz(), IsNear(Vec3(0, -1, 0)));
    EXPECT_THAT(hand->GetPosition(true), IsNear(Vec3(1, 2, 3)));
}

TEST(Skeleton, PosesReachTheRendererTwice) {
    const auto arm = CreateArm();
    auto& buffer = SkeletonBuffer::Get();
    while (buffer.TakeUpload()) {
    }
    arm->root->SetMatrix(Mat4(Vec3(0, 5, 0), Quat(Vec3(0, 90, 0)), Vec3(2)));
    Skeleton::WriteChanged();

    const auto byHand = buffer.TakeUpload();
    EXPECT_TRUE(buffer.TakeUpload());
    EXPECT_FALSE(buffer.TakeUpload());
    arm->UpdateBoneData();
    for (const auto& upload : {byHand, buffer.TakeUpload()}) {
        EXPECT_THAT(Skin(UploadedRecord(*upload, arm->GetId(), 2), Vec3(0, 0, 1)), IsNear(Vec3(2, 5, 0), 0.01));
        EXPECT_EQ(UploadedRecord(*upload, arm->GetId(), 1), BoneRecord());
    }
}

TEST(Skeleton, BonesWithoutASlotOrBeyondTheBlockHarmNoNeighbour) {
    const auto large = CreateSkeleton();
    const auto group = large->AddBone(nullptr, -1);
    for (int id = 0; id < 300; ++id) large->AddBone(group, id);
    group->SetPosition(1, 2, 3);
    const auto copy = large->Copy();
    EXPECT_EQ(copy->CountBones(), 300);
    EXPECT_EQ(copy->GetBone(255)->GetParent(), copy->root);
    EXPECT_EQ(copy->GetBoneMatrix(299).GetPosition(), Vec3(1, 2, 3));

    SkeletonBuffer buffer;
    buffer.WriteSkeletonData(64, copy->GetBoneData());
    const auto upload = buffer.TakeUpload();
    EXPECT_EQ(Skin(UploadedRecord(*upload, 64, 255), Vec3()), Vec3(1, 2, 3));
    EXPECT_EQ(UploadedRecord(*upload, 65, 0), BoneRecord());
}

TEST(Skeleton, LooksBonesUpAndReusesIdsOldestFirst) {
    auto first = CreateArm(), second = CreateArm();
    EXPECT_FALSE(first->FindBone("hand", true));
    EXPECT_FALSE(first->GetBone(3));
    EXPECT_THAT([&] { first->GetBone(256); }, Raises("Index out of range."));
    EXPECT_THAT([&] { first->GetBoneMatrix(3); }, Raises("Index out of range."));
    EXPECT_THAT([&] { first->GetBoneMatrix(1); }, Raises("Bone does not exist."));

    const int firstId = first->GetId(), secondId = second->GetId();
    second.reset();
    first.reset();
    EXPECT_FALSE(Skeleton::Find(firstId));
    std::vector<std::shared_ptr<Skeleton>> later;
    while (!Skeleton::Find(secondId)) later.push_back(CreateSkeleton());
    EXPECT_EQ(CreateSkeleton()->GetId(), firstId);
}

TEST(Sequence, TimeWrapsInBothDirections) {
    const auto at = [](float x) { return KeyFrame{Vec3(x, 0, 0), 1, Quat()}; };
    const auto track = MakeTrack("", 2, {at(1), at(3), at(7)});
    for (const auto& [time, x] : {std::pair(500.0, 2.0f), {1500, 5}, {2500, 2}, {-500, 5}, {-1e-30, 1}, {NAN, 1}})
        EXPECT_NEAR(track->SampleTime(time).position.x, x, 1e-5) << time;
    EXPECT_EQ(track->SampleFrame(-0.5).position.x, 4);
    EXPECT_EQ(MakeTrack("", 0, {at(1), at(3)})->SampleTime(700).position.x, 1);
    EXPECT_EQ(MakeTrack("", 1, {at(6)})->SampleTime(700).position.x, 6);
}

class AnimationTest : public testing::Test {
protected:
    AnimationTest() { scheduler.SetVisibleSkeletons({arm->GetId(), 9999}); }

    /// Brings the world to `time` milliseconds in one step.
    void StepTo(int time) { scheduler.AddStep(60, time - scheduler.GetWorldTime()->clock); }

    /// Runs a pass and gives the shoulder's position.
    Vec3 PoseAt(int time) {
        StepTo(time);
        scheduler.Dispatch(60);
        scheduler.Collect();
        return arm->root->GetPosition();
    }

    std::shared_ptr<Skeleton> arm = CreateArm();
    AnimationManager& manager = arm->animSkeleton->manager;
    AnimationScheduler scheduler;
};

TEST_F(AnimationTest, ALayerFadesInOverThoseBeneathIt) {
    manager.Animate(0, ARM_SLIDE, 800, 0, ANIMATION_STOP);
    manager.Animate(1000, ARM_SWING, 1, 1000, ANIMATION_ONCE);
    EXPECT_THAT(PoseAt(1000), IsNear(Vec3(8, 0, 0)));

    // Halfway from (8, 0, 0), 0 degrees, scale 1 to the middle of the swing: (0, 2, 0), 45 degrees, scale 2.
    EXPECT_THAT(PoseAt(1500), IsNear(Vec3(4, 1, 0)));
    const Vec3 hand = Vec3(4, 1, 0) + Vec3(0.382683f, 0, 0.923880f) * 1.5f;
    EXPECT_THAT(arm->root->GetRotation(), IsNear(Vec3(0, 22.5f, 0), 1e-3));
    EXPECT_THAT(arm->GetBoneMatrix(2).GetPosition(), IsNear(hand));
    EXPECT_THAT(Skin(arm->GetBoneData()[2], Vec3(0, 0, 1)), IsNear(hand, 0.01));

    for (const int time : {5000, 5100}) EXPECT_THAT(PoseAt(time), IsNear(Vec3(0, 4, 0), 0.01)) << time;
    EXPECT_EQ(manager.CountLayers(), 0u);
}

TEST_F(AnimationTest, WhatWasCoveredNeverShowsAgain) {
    manager.Animate(0, ARM_SLIDE, 800, 0, ANIMATION_STOP); // lying
    PoseAt(0);
    manager.Animate(0, ARM_SWING, 0, 100, ANIMATION_LOOP); // idling
    PoseAt(200);
    manager.Animate(200, ARM_SLIDE, 0.1f, 100, ANIMATION_ONCE); // a blow that takes ten seconds
    PoseAt(400);
    manager.Animate(400, ARM_SWING, 1, 100, ANIMATION_ONCE); // falling dead
    for (const int time : {600, 1500, 1600, 20000}) PoseAt(time);
    EXPECT_THAT(arm->root->GetPosition(), IsNear(Vec3(0, 4, 0), 0.01));
    EXPECT_EQ(manager.CountLayers(), 0u);
}

TEST_F(AnimationTest, ALayerGoesOnWhereTheOneAboveItHasNoKeys) {
    const auto hand = arm->FindBone("Hand");
    hand->InitAnimation(MakeTrack("Slide", 1, {{}, {Vec3(0, 2, 0), 1, Quat()}}));
    manager.Animate(0, ARM_SLIDE, 1, 0, ANIMATION_ONCE);
    PoseAt(100);
    manager.Animate(100, ARM_SWING, 5, 0, ANIMATION_ONCE); // moves the shoulder only
    PoseAt(200);
    PoseAt(400);
    EXPECT_THAT(PoseAt(500), IsNear(Vec3(0, 4, 0), 0.05));
    EXPECT_THAT(hand->GetPosition(), IsNear(Vec3(0, 1, 0), 0.01));
}

TEST_F(AnimationTest, ALoopStepsPerPassAndEndsWithTheOneShotAboveIt) {
    manager.Animate(0, ARM_SLIDE, 1, 0, ANIMATION_LOOP);
    const float start = PoseAt(0).x;
    manager.Animate(0, ARM_SLIDE, -6, 500, ANIMATION_LOOP);
    EXPECT_NEAR(Mod(start - PoseAt(1).x, 10), 1, 1e-3);
    EXPECT_EQ(manager.CountLayers(), 1u);

    manager.Animate(0, ARM_SWING, 2, 9000, ANIMATION_ONCE);
    EXPECT_THAT(PoseAt(500), IsNear(Vec3(0, 4, 0), 0.01));
    EXPECT_EQ(manager.CountLayers(), 0u);

    arm->root->SetPosition(1, 1, 1);
    EXPECT_EQ(PoseAt(600), Vec3(1, 1, 1)) << "with nothing playing, a pose set by hand stays";

    manager.Animate(1000, ARM_SLIDE, -1, 0, ANIMATION_ONCE);
    EXPECT_NEAR(PoseAt(1300).x, 7, 0.02);
    EXPECT_EQ(PoseAt(3000).x, 0);
    EXPECT_EQ(manager.CountLayers(), 0u);
}

TEST_F(AnimationTest, RequestsDuringAPassWaitForItAndAttachmentsFollow) {
    const auto world = CreateWorld();
    const auto model = CreateModel(world), sword = CreateModel(world);
    model->SetSkeleton(arm);
    model->SetPosition(0, 0, 100);
    sword->SetPosition(0, 1, 0);
    sword->Attach(model, "Hand");
    model->Animate("slide", 200, 0, ANIMATION_STOP);

    scheduler.Dispatch(60);
    arm->root->AddAnimation(MakeTrack("Jump", 1, {{Vec3(0, 9, 0), 2, Quat()}}));
    model->Animate("Jump", 1, 0);
    scheduler.Dispatch(60);
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(2, 1, 101)));

    scheduler.Collect();
    scheduler.Collect();
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(0, 10, 102)));
}

TEST_F(AnimationTest, AttachmentsFollowAModelThatNobodySees) {
    const auto model = CreateModel(), holder = CreateModel(), sword = CreateModel();
    model->SetSkeleton(arm);
    model->SetParent(holder);
    sword->Attach(model, "Hand");
    holder->SetPosition(200, 0, 0);
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(200, 0, 1)));

    holder->Attach(model, "Hand"); // the model carries what it stands on
    holder->SetPosition(5, 0, 0);
    EXPECT_TRUE(std::isfinite(holder->GetPosition().Length()));
}

TEST_F(AnimationTest, ScrubbingKeepsOneHeldPose) {
    for (int time = 0; time <= 500; time += 100) manager.Animate(0, ARM_SLIDE, time, 250, ANIMATION_STOP);
    for (const int time : {250, 260}) EXPECT_THAT(PoseAt(time), IsNear(Vec3(5, 0, 0)));
    EXPECT_EQ(manager.CountLayers(), 1u);
}

TEST_F(AnimationTest, LoopsGoOnInEveryWindow) {
    const std::shared_ptr<Skeleton> shown[] = {arm, CreateArm()};
    for (const auto& skeleton : shown) skeleton->animSkeleton->manager.Animate(0, ARM_SLIDE, 6, 0, ANIMATION_LOOP);
    for (int update = 0; update < 4; ++update) {
        StepTo(update);
        for (const auto& skeleton : shown) {
            const float before = skeleton->root->GetPosition().x;
            scheduler.SetVisibleSkeletons({skeleton->GetId()});
            scheduler.Dispatch(60);
            scheduler.Collect();
            if (update > 0) EXPECT_NEAR(Mod(skeleton->root->GetPosition().x - before + 10, 10), 1, 1e-3);
        }
    }
}

TEST_F(AnimationTest, AOneShotGoesByTheClockOfItsOwnWorld) {
    StepTo(5000);
    const auto younger = CreateWorld();
    const auto model = CreateModel(younger);
    model->SetSkeleton(arm);
    model->Animate("Slide", 1, 0, ANIMATION_ONCE);
    EXPECT_EQ(PoseAt(5100).x, 0);
    younger->Update(20);
    EXPECT_NEAR(PoseAt(5200).x, younger->GetTime() / 100.0f, 1e-3);
}

TEST_F(AnimationTest, ACharacterThatNobodySeesKeepsFewLayers) {
    for (int time = 0; time < 720000; time += 1000)
        for (const int clip : {ARM_SWING, ARM_SLIDE})
            arm->animSkeleton->Animate(time + clip, clip, 0, 250, ANIMATION_LOOP);
    EXPECT_LT(manager.CountLayers(), 40u);
}

TEST_F(AnimationTest, AClipFadesInFromThePoseThatAScriptHasSet) {
    manager.Animate(0, ARM_SLIDE, 1, 0, ANIMATION_ONCE);
    PoseAt(2000);
    arm->root->SetPosition(0, 0, 8);
    manager.Animate(2000, ARM_SLIDE, 800, 1000, ANIMATION_STOP);
    EXPECT_THAT(PoseAt(2000), IsNear(Vec3(0, 0, 8)));
    EXPECT_THAT(PoseAt(2500), IsNear(Vec3(4, 0, 4)));
}

TEST_F(AnimationTest, WorldsTakeTurnsAndMayEndMidPass) {
    int changes = 0;
    const auto change = [&] { ++changes; };
    manager.Animate(0, ARM_SLIDE, 1, 0, ANIMATION_ONCE);
    auto doomed = CreateArm();
    doomed->animSkeleton->manager.Animate(0, ARM_SWING, 1, 0, ANIMATION_LOOP);
    {
        AnimationScheduler other;
        other.SetVisibleSkeletons({doomed->GetId()});
        StepTo(100);
        scheduler.Dispatch(60);
        other.Dispatch(60);
        doomed.reset();
        scheduler.Collect();
        EXPECT_NEAR(arm->root->GetPosition().x, 1, 1e-5);
        AnimationScheduler::Defer(change);
        EXPECT_EQ(changes, 0);
    }
    AnimationScheduler::Defer(change);
    ASSERT_EQ(changes, 2) << "still waits for a world that has ended";
    EXPECT_NEAR(PoseAt(300).x, 3, 1e-5);
}

TEST(AnimationThreads, PoseCopiesThatShareTracksSideBySide) {
    const auto source = CreateArm();
    std::array<AnimationThreadManager, 4> workers;
    std::vector<std::shared_ptr<Skeleton>> arms;
    for (size_t worker = 0; worker < workers.size(); ++worker) {
        std::vector<std::shared_ptr<AnimSkeleton>> share;
        for (int i = 0; i < 25; ++i) {
            share.push_back(arms.emplace_back(source->Copy())->animSkeleton);
            share.back()->manager.Animate(0, ARM_SLIDE, arms.size() / 100.0f, 0, ANIMATION_ONCE);
            share.back()->now.clock = 500;
        }
        workers[worker].StartPass(share);
    }
    for (auto& worker : workers) {
        const auto result = Cast<AnimationThreadResult>(worker.WaitResult());
        for (const auto& posed : result->skeletons) posed.lock()->TakeAnimatedPose();
    }
    for (size_t i = 0; i < arms.size(); ++i) EXPECT_NEAR(arms[i]->root->GetPosition().x, (i + 1) * 0.05, 1e-4);
    EXPECT_EQ(source->root->GetPosition(), Vec3());
}

TEST(AnimationThreads, PoseEverySkeletonThatTheyShare) {
    const auto source = CreateArm();
    std::vector<std::shared_ptr<Skeleton>> arms;
    std::vector<int> ids;
    for (int i = 0; i < 2999; ++i) {
        ids.push_back(arms.emplace_back(source->Copy())->GetId());
        arms.back()->animSkeleton->manager.Animate(0, ARM_SLIDE, 1, 0, ANIMATION_ONCE);
    }
    AnimationScheduler scheduler;
    scheduler.SetVisibleSkeletons(ids);
    for (const int time : {100, 200, 300}) {
        constexpr int FREQUENCY = 480; // leaves so little time that the later passes get all threads
        scheduler.AddStep(FREQUENCY, 100);
        scheduler.Dispatch(FREQUENCY);
        scheduler.Collect();
        for (const auto& arm : arms) ASSERT_NEAR(arm->root->GetPosition().x, time / 100.0f, 1e-4);
    }
}

TEST(AnimationThreads, AreAsFewAsFitTheFrame) {
    EXPECT_EQ(AnimationScheduler::ChooseThreadCount(20, 60, 8), 2);
    EXPECT_EQ(AnimationScheduler::ChooseThreadCount(900, 60, 8), 7);
    EXPECT_EQ(AnimationScheduler::ChooseThreadCount(9000, 60, 256), 64);
    EXPECT_EQ(AnimationScheduler::ChooseThreadCount(20, 60, 1), 1);
}

} // namespace
} // namespace BrelkEngine::Testing
