#include "Classes/Files/FileSystem.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Scene/Actors/Actor.h"
#include "Classes/Scene/Actors/ActorFactory.h"
#include "Classes/Scene/Actors/Mover.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Prefab.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/Lua.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

constexpr int SHORT_STEPS = 600;

/// A game's own actor. Like many, it takes a missing value for a new enemy's.
class Enemy : public ActorBase {
public:
    bool Update() override { return true; }
    bool Load(const Json& json) override {
        health = json.value("health", 2);
        return true;
    }
    bool Save(Json& json) override {
        json["health"] = health;
        return true;
    }
    void Collide(std::shared_ptr<Entity>, const Vec3&, const Vec3&, float, std::shared_ptr<Object>) override {}

    int health = 2;
};

struct EnemyFactory : Core::ActorFactory {
    EnemyFactory() { Core::SetActorFactory(this); }
    ~EnemyFactory() { Core::SetActorFactory(outer); }
    std::shared_ptr<ActorBase> Create() override { return std::make_shared<Enemy>(); }

    Core::ActorFactory* const outer = Core::GetActorFactory();
};

/// What a save holds. The matrices follow from the rest, but for rounding.
Json StateOf(Scene& scene) {
    EXPECT_TRUE(scene.WriteEntities(nullptr));
    const auto strip = [](const auto& self, Json& records) -> void {
        for (Json& record : records) {
            record.erase("matrix");
            if (record.contains("kids")) self(self, record["kids"]);
        }
    };
    Json state = scene.GetDocument()["scene"];
    strip(strip, state["entities"]);
    return state;
}

/// A knight with a sword in his hand, three orcs from one prefab, a hinged door, a lamp on a cart and things to pick
/// up.
class QuickSave : public testing::Test {
protected:
    QuickSave() {
        CreateDir(folder / "Game/Models", true);
        ChangeDir(folder / "Game");
        folder.Write("Game/Models/Knight.glb", MakeSkinnedFile().ToGLB());
        folder.Write("Game/Models/Cart.mdl", MakeLegacyModel());
        folder.Write("Game/Scripts/Knight.lua", R"(
            function entity:Start() self.bag = {"torch", owner = self} end
            function entity:Load() self._loads = (self._loads or 0) + 1 end)");
        EXPECT_TRUE(RunScript(BinFolder() + "/Scripts/Start/AttachScript.lua"));

        const auto orc = CreatePivot(nullptr), body = CreatePivot(nullptr);
        const auto club = CreateBox(nullptr);
        body->SetParent(orc, false);
        club->SetParent(body, false);
        club->SetPosition(0, 1, 0);
        club->SetMass(1);
        EXPECT_TRUE(orc->SaveBinary("Orc.json"));
        Furnish();
    }

    ~QuickSave() override { ChangeDir(outerFolder); }

    void Furnish() {
        knight = LoadModel(world, "Models/Knight.glb");
        EXPECT_TRUE(knight->AttachScript("Scripts/Knight.lua"));
        const auto sword = CreateBox(world), frame = CreateBox(world), cart = LoadModel(world, "Models/Cart.mdl");
        EXPECT_TRUE(sword->Attach(knight, "Knee"));
        cart->SetPosition(0, 0, 30);
        frame->SetPosition(50, 0, 0);
        frame->SetCollider(CreateBoxCollider(0.1f, 2, 0.1f));
        door = CreateBox(world, 1, 2, 0.1f);
        door->SetPosition(50.6f, 0, 0);
        door->SetMass(10);
        hinge = CreateHingeJoint(50, 0, 0, 0, 1, 0, frame, door);
        scene->entities = {knight, sword, frame, door, cart};

        for (int i = 0; i < 3; ++i) {
            const auto orc = LoadPrefab(world, "Orc.json");
            orc->SetPosition(10 * i, 0, 5);
            enemies.push_back(std::make_shared<Enemy>());
            enemies.back()->SetEntity(orc);
            enemies.back()->health = 30 + i;
            scene->entities.push_back(orc);
        }
        Lua::Global("knight", knight);
        Lua::Global("orc", scene->entities.back());
        EXPECT_TRUE(RunLua(R"(
            knight.target = orc
            knight.bag = {"key", "key", {name = "map", at = Vec3(1, 2, 3), marks = {Vec2(1, 2), orc}}, [7] = true})"));
    }

    /// Plays on: things are taken, thrown, switched, moved and removed.
    void ChangeEverything() {
        const std::vector<std::shared_ptr<Entity>> all = world->GetEntities();
        held = all;
        for (const auto& entity : all) {
            entity->SetPosition(Vec3(random() % 9, random() % 9, random() % 9), true);
            entity->SetRotation(random() % 360, random() % 360, 0);
            entity->SetVelocity(random() % 9, 0, 0);
            entity->SetColor(random() % 2);
            if (random() % 4 == 0) entity->SetPhysicsMode(random() % 2 ? PHYSICS_DISABLED : PHYSICS_RIGIDBODY);
            if (random() % 4 == 0) entity->Remove();
            const auto& taker = all[random() % all.size()];
            auto above = taker;
            while (above && above != entity) above = above->GetParent();
            if (!above && random() % 2) entity->SetParent(taker, random() % 2);
        }
        for (const auto& enemy : enemies) enemy->health = 0;
        EXPECT_TRUE(RunLua("knight.bag[2], knight.bag[7], knight.bag.coins, knight.target = {}, nil, 9, knight"));
        for (int i = 0; i < 5; ++i) world->Update(SHORT_STEPS);
    }

    const WString outerFolder = CurrentDir();
    TempFolder folder;
    EnemyFactory factory;
    std::mt19937 random{1};
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Scene> scene = std::make_shared<Scene>();
    std::shared_ptr<Model> knight, door;
    std::shared_ptr<Joint> hinge;
    std::vector<std::shared_ptr<Enemy>> enemies;
    std::vector<std::shared_ptr<Entity>> held; ///< A load makes no entity anew.
};

TEST_F(QuickSave, BringsBackTheWholeGameAlsoInAnotherFolderAndProcess) {
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        for (int i = 0; i < 3; ++i) world->Update(SHORT_STEPS);
        ASSERT_TRUE(scene->Save("Quick.json"));
        const Json saved = StateOf(*scene);
        ChangeEverything();
        ASSERT_TRUE(scene->Reload("Quick.json"));
        ASSERT_EQ(Json::diff(saved, StateOf(*scene)), Json::array());
        EXPECT_EQ(enemies[1]->health, 31);
        EXPECT_EQ(enemies[1]->GetEntity()->GetActor(), enemies[1]);
    }
    for (int i = 0; i < 30; ++i) world->Update();
    EXPECT_NEAR(door->GetPosition().DistanceToPoint(Vec3(50, 0, 0)), 0.6f, 0.01f);

    ASSERT_TRUE(scene->Save("Quick.json"));
    const Json saved = StateOf(*scene);
    ASSERT_TRUE(RenameFile(folder / "Game", folder / "Moved"));
    ChangeDir(folder / "Moved");
    const auto loaded = LoadScene(CreateWorld(), "Quick.json");
    ASSERT_TRUE(loaded);
    EXPECT_EQ(Json::diff(saved, StateOf(*loaded)), Json::array());
    Lua::Global("knight", loaded->entities.at(0));
    EXPECT_TRUE(RunLua(R"(
        local map = knight.bag[3]
        assert(knight._loads == 1 and knight.bag[1] == "key" and knight.bag[7] == true)
        assert(map.at == Vec3(1, 2, 3) and map.marks[1] == Vec2(1, 2) and map.marks[2] == knight.target))"));
}

} // namespace
} // namespace BrelkEngine::Testing
