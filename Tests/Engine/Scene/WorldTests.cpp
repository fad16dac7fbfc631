#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/OctreeNode.h"
#include "Classes/Scene/PointLight.h"
#include "Tests/Engine/Scene/SceneTest.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::UnorderedElementsAreArray;

using Worlds = SceneTest;

class Octree : public SceneTest {
protected:
    float Between(float low, float high) { return std::uniform_real_distribution(low, high)(random); }
    Vec3 Within(float reach) { return {Between(-reach, reach), Between(-reach, reach), Between(-reach, reach)}; }

    std::mt19937 random{7};
};

TEST_F(Worlds, ListLiveEntitiesOfEveryKindInOrder) {
    const auto pivot = At({});
    for (int i = 0; i < 100; ++i) At({});
    const auto box = CreateBox(world, 1);
    EXPECT_THAT(world->GetEntities(), ElementsAre(pivot, box));
}

TEST_F(Worlds, AndEntitiesCanBeReleasedInEitherOrder) {
    for (const bool worldFirst : {false, true}) {
        auto home = CreateWorld();
        std::shared_ptr<Entity> root = CreatePivot(home);
        CreateBox(home, 1)->SetParent(root);
        root->AddTag("root");
        home->FlushOctreeUpdates();
        const std::weak_ptr<Object> weakWorld = home, weakChild = root->GetKids()[0];
        const std::weak_ptr weakCell = root->GetOctreeNode();

        if (worldFirst) home.reset();
        root->SetPosition(40, 40, 40);
        root.reset();
        home.reset();
        EXPECT_TRUE(weakWorld.expired() && weakChild.expired() && weakCell.expired());
    }
}

TEST_F(Worlds, UpdateChecksItsArguments) {
    EXPECT_THAT([&] { world->Update(0, -1, -1, 0); }, Raises("Threads must be zero or greater."));
    EXPECT_THAT([&] { world->Update(0, 0, -1, 0); }, Raises("Iterations must be zero or greater."));
    EXPECT_THAT([&] { world->Update(0, 0, 0, 0); }, Raises("Substeps must be one or greater."));
    EXPECT_THAT([&] { world->Update(0, 0, 0, 1); }, Raises("Frequency must be greater than zero."));
}

TEST_F(Worlds, CollisionResponsesIgnoreTheOrderOfTheTypes) {
    EXPECT_EQ(world->GetCollisionResponse(4, 3), 2);
    EXPECT_EQ(world->GetCollisionResponse(4, 4), 0);
    world->SetCollisionResponse(4, 1, 2);
    EXPECT_EQ(world->GetCollisionResponse(1, 4), 2);
    world->ClearCollisionResponses();
    EXPECT_EQ(world->GetCollisionResponse(2, 3), 0);
}

TEST_F(Worlds, ARefusedEnvironmentMapLeavesTheOldOne) {
    const auto cube = CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA, {}, 6);
    const auto flat = CreateTexture(TEXTURE_2D, 4, 4);
    ASSERT_NE(cube, nullptr);
    world->SetEnvironmentMap(cube, ENVIRONMENTMAP_BACKGROUND);
    for (const auto slot : {ENVIRONMENTMAP_BACKGROUND, ENVIRONMENTMAP_DIFFUSE, ENVIRONMENTMAP_SPECULAR})
        EXPECT_THAT([&] { world->SetEnvironmentMap(flat, slot); }, Raises("Texture must be a cubemap"));
    EXPECT_EQ(world->GetEnvironmentMap(ENVIRONMENTMAP_BACKGROUND), cube);
    EXPECT_NO_THROW(world->SetEnvironmentMap(flat, ENVIRONMENTMAP_BRDF_LUT));
    EXPECT_THAT([&] { world->GetEnvironmentMap(EnvironmentMap{7}); }, Raises("Index out of range"));
}

TEST_F(Octree, FindsTheRootsThatHoldLightsNearAnArea) {
    const auto holder = At({}), lamp = std::static_pointer_cast<Entity>(CreatePointLight(world)), box = CubeAt({});
    const auto distant = CreatePointLight(world);
    distant->SetPosition(100, 0, 0);
    lamp->SetParent(holder);
    const auto find = [&](const Vec3& place) {
        std::vector<Entity*> found;
        world->FlushOctreeUpdates();
        world->GetOctree()->ForEachLightInArea({place - 1, place + 1}, [&](Entity& root) { found.push_back(&root); });
        return found;
    };
    EXPECT_THAT(find({4, 0, 0}), ElementsAre(holder.get()));
    EXPECT_THAT(find({104, 0, 0}), ElementsAre(distant.get()));
    holder->SetPosition(100, 0, 0);
    EXPECT_THAT(find({4, 0, 0}), testing::IsEmpty());
}

TEST_F(Octree, FilesEntitiesInTheSmallestCellThatHoldsThem) {
    const auto small = CubeAt({100, 5, 100}), straddling = CubeAt({}, 5), outside = CubeAt({900, 0, 0});
    world->FlushOctreeUpdates();
    EXPECT_EQ(small->GetOctreeNode()->GetBounds().min.xz(), Vec2(96, 96));
    EXPECT_EQ(small->GetOctreeNode()->GetBounds().max.xz(), Vec2(112, 112));
    EXPECT_EQ(straddling->GetOctreeNode(), world->GetOctree());
    EXPECT_EQ(outside->GetOctreeNode(), world->GetOctree());

    world->SetOctreeSize(4096);
    EXPECT_EQ(world->GetOctree()->GetDepth(), 8);
    EXPECT_EQ(world->GetOctree()->GetBounds(), Aabb(-2048, -2058, -2048, 2048, 2048, 2048));
    EXPECT_THAT(Near({100, 5, 100}), ElementsAre(small));
}

TEST_F(Octree, AWalkVisitsWhatACameraSeesInOneCell) {
    const auto camera = CreateCamera(world);
    std::vector<std::shared_ptr<Entity>> boxes;
    for (const Vec3 position : {Vec3(0, 0, 5), {0, 0, 90}, {0, 0, -20}, {0, 0, 6}}) {
        boxes.push_back(CreateBox(world, 12));
        boxes.back()->SetPosition(position);
    }
    boxes[1]->SetViewDistanceClass(VIEWDISTANCE_NEAR);
    boxes[3]->SetHidden(true);
    world->FlushOctreeUpdates();

    std::vector<std::shared_ptr<Entity>> seen;
    world->GetOctree()->Walk(
        camera,
        [&](auto, auto entity, auto extra) {
            EXPECT_EQ(extra, world);
            seen.push_back(entity);
        },
        world);
    EXPECT_THAT(seen, ElementsAre(boxes[0]));
}

TEST_F(Octree, AgreesWithALinearSearchAfterRandomChanges) {
    constexpr float REACH = 600; // beyond the root's edge
    std::vector<std::shared_ptr<Entity>> entities(300);
    for (auto& entity : entities) entity = CubeAt(Within(REACH), Between(0.1f, 30));

    for (int step = 1; step <= 6000; ++step) {
        auto& entity = entities[random() % entities.size()];
        const auto other = entities[random() % entities.size()];
        switch (random() % 8) {
        case 0: entity = CubeAt(Within(REACH), Between(0.1f, 30)); break;
        case 1: entity->SetHidden(random() % 4 == 0); break;
        case 2: entity->SetViewDistanceClass(static_cast<int>(random() % 7) - 1); break;
        case 3:
            entity->SetParent(entity->GetKids().empty() && other != entity && step % 3 == 0 ? other : nullptr);
            break;
        case 4: entity->SetPosition(Within(REACH), true); break;
        default: entity->Translate(Within(10));
        }
        if (step % 40 != 0) continue;

        const Vec3 corner = Within(REACH);
        const Aabb area(corner - 200.0f, corner + 200.0f);
        const auto found = world->GetEntitiesInArea(area);
        std::vector<std::shared_ptr<Entity>> expected;
        std::array<int, VIEWDISTANCE_CLASSES> counts{};
        for (const auto& candidate : world->GetEntities()) {
            if (candidate->GetParent() || candidate->GetHidden()) continue;
            ++counts[candidate->GetViewDistanceClass()];
            if (candidate->GetViewDistanceClass() != VIEWDISTANCE_INFINITE &&
                candidate->GetBounds(BOUNDS_RECURSIVE).IntersectsAabb(area))
                expected.push_back(candidate);
        }
        ASSERT_THAT(found, UnorderedElementsAreArray(expected)) << "step " << step;
        ASSERT_EQ(world->GetOctree()->GetCounts(), counts);
    }
}

TEST_F(Octree, ClosestPicksAgreeWithTestingEveryEntity) {
    std::vector<std::shared_ptr<Entity>> cubes;
    const auto group = At({200, 0, 0});
    for (int i = 0; i < 200; ++i) {
        cubes.push_back(CubeAt(Within(60), Between(1, 6)));
        cubes.back()->SetRotation(Within(180));
        if (i % 3 == 0) cubes.back()->SetParent(group);
    }

    int hits = 0;
    for (int ray = 0; ray < 200; ++ray) {
        const Vec3 start = Within(1).Normalize() * 130.0f, end = Within(40);
        const float radius = ray % 2 ? 0.5f : 0;
        PickInfo nearest;
        for (const auto& cube : cubes)
            if (PickInfo info; cube->Pick(start, end, info, radius, true))
                if (!nearest.entity || info.distance < nearest.distance) nearest = info;

        const PickInfo info = world->Pick(start, end, radius, true);
        ASSERT_EQ(info.entity, nearest.entity) << "ray " << ray;
        EXPECT_NEAR(info.distance, nearest.distance, 1e-2);
        hits += info.success;
    }
    EXPECT_GT(hits, 50);
}

TEST_F(Octree, PicksSkipHiddenAndFilteredSubtrees) {
    const auto front = CubeAt({0, 0, 5}), middle = CubeAt({0, 0, 1}, 0.5f, front), back = CubeAt({0, 0, 9});
    const auto pick = [&](const PickFilter& filter = {}) { return world->Pick({}, {0, 0, 20}, 0, true, filter); };
    EXPECT_THAT(pick().position, IsNear(Vec3(0, 0, 4.5f)));
    EXPECT_THAT(pick().normal, IsNear(Vec3(0, 0, -1)));
    EXPECT_EQ(pick([&](auto entity, auto) { return entity != front; }).entity, back);

    front->SetPickMode(PICK_NONE);
    EXPECT_EQ(pick().entity, middle);
    middle->SetHidden(true);
    EXPECT_EQ(pick().entity, back);
    EXPECT_TRUE(world->Pick({}, {0, 0, 20}).success);
    EXPECT_FALSE(world->Pick({}, {0, 0, 8}).success);
}

TEST_F(Octree, PicksFindTextureCoordinatesOfSkewedMappings) {
    const auto mesh = CreateMesh();
    mesh->AddVertex({0, 0, 0}, {}, {0, 0});
    mesh->AddVertex({0, 4, 0}, {}, {1, 1});
    mesh->AddVertex({4, 0, 0}, {}, {1, 0});
    mesh->AddPrimitive(0, 1, 2, 0);
    mesh->UpdateBounds();
    const auto model = CreateModel(world);
    model->AddMesh(mesh);
    model->SetPickMode(PICK_MESH);
    model->UpdateBounds();
    model->SetPosition(10, 0, 0);

    const PickInfo info = world->Pick({11, 2, -1}, {11, 2, 1}, 0, true);
    ASSERT_EQ(info.mesh, mesh);
    EXPECT_THAT(info.texcoords[0], IsNear(Vec2(0.75f, 0.5f)));
}

} // namespace
} // namespace BrelkEngine::Testing
