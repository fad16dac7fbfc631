#include "Classes/Scene/Actors/Actor.h"
#include "Classes/Scene/Actors/ActorFactory.h"
#include "Classes/Scene/Actors/CollisionCallback.h"
#include "Classes/Scene/Actors/Mover.h"
#include "Tests/Engine/Scene/SceneTest.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using Actors = SceneTest;

/// Adds `remaining` more of its kind, each from the Start of the one before.
struct Spawner : Component {
    Spawner(int& starts, int remaining) : starts(starts), remaining(remaining) {}

    void Start() override {
        ++starts;
        if (remaining > 0) actor->AddComponent(std::make_shared<Spawner>(starts, remaining - 1));
    }

    int& starts;
    int remaining;
};

TEST_F(Actors, ComponentsStartOnceEvenInAPausedWorld) {
    int starts = 0;
    const auto actor = CreateActor(At({}));
    actor->AddComponent(std::make_shared<Spawner>(starts, 2));
    EXPECT_EQ(starts, 0);
    world->Pause();
    for (int i = 0; i < 2; ++i) {
        world->Update(FAST);
        EXPECT_EQ(starts, 3);
    }
    EXPECT_THAT([&] { actor->AddComponent(nullptr); }, Raises("Component is NULL"));
}

TEST_F(Actors, AMoverRunsWhileItsActorLives) {
    const auto entity = At({});
    entity->SetRotation(0, 90, 0);
    auto actor = CreateActor(entity);
    const auto mover = std::make_shared<Mover>();
    mover->movement = Vec3(0, 0, 60);
    actor->AddComponent(mover);
    const auto twin = actor->Instantiate();
    twin->GetComponent<Mover>()->globalcoords = true;

    world->Update(FAST);
    actor.reset();
    world->Update(FAST);
    EXPECT_THAT(entity->GetPosition(), IsNear(Vec3(1, 0, 0)));
    EXPECT_THAT(twin->GetEntity()->GetPosition(), IsNear(Vec3(0, 0, 2)));
    EXPECT_EQ(mover->actor, nullptr);
}

TEST_F(Actors, ContactsReachComponentsOrSwitchReportingOff) {
    const auto entity = At({}), other = At({});
    auto actor = CreateActor(entity);
    const auto counter = std::make_shared<CollisionCallback>();
    actor->AddComponent(counter);
    EXPECT_TRUE(entity->Collide(other, {}, {}, 1));
    EXPECT_EQ(counter->collision_count, 1);
    EXPECT_EQ(GetActor(other), nullptr);
    EXPECT_TRUE(entity->GetCollisionReporting());

    actor.reset();
    EXPECT_FALSE(entity->Collide(other, {}, {}, 1));
    EXPECT_FALSE(entity->GetCollisionReporting());
}

TEST_F(Actors, LoadTakesWhatItUnderstandsAndSaveWritesInOrder) {
    const auto actor = Core::GetActorFactory()->Create();
    actor->SetEntity(At({}));
    ASSERT_TRUE(actor->Load(Json::parse(R"({"components": [
        {"class": "Mover", "movement": [1, 2, 3], "rotation": [1, 2], "globalcoords": 1},
        {"class": "Unknown"}, {"class": 3}, 7,
        {"class": "CollisionCallback", "collision_count": 2.9, "collided": true},
        {"class": "CameraControls", "movespeed": 1},
        {"class": "CameraControls", "lookchange": [4, 5]}]})")));

    Json saved;
    ASSERT_TRUE(actor->Save(saved));
    EXPECT_EQ(saved, Json::parse(R"({"components": [
        {"class": "CameraControls", "freelookstarted": false, "mousesmoothing": 0, "mouselookspeed": 1,
         "movespeed": 4, "freelookmousepos": [0, 0], "freelookrotation": [0, 0, 0], "lookchange": [4, 5]},
        {"class": "CollisionCallback", "collided": true, "collision_count": 2},
        {"class": "Mover", "movement": [1, 2, 3], "rotation": [0, 0, 0], "globalcoords": false}]})"));

    const auto mover = Cast<Actor>(actor)->GetComponent<Mover>();
    mover->movement = {};
    ASSERT_TRUE(actor->Load(saved));
    EXPECT_EQ(mover->movement, Vec3(1, 2, 3));
    EXPECT_EQ(actor->GetComponents().size(), 4u);

    EXPECT_FALSE(actor->Load(Json::parse(R"({"components": [{"class": "Mover", "movement": [1, "2", 3]}]})")));
}

} // namespace
} // namespace BrelkEngine::Testing
