#include "Classes/Animation/Skeleton.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Tests/Engine/Scene/SceneTest.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Hierarchy = SceneTest;
using Copies = SceneTest;
using Links = SceneTest;

TEST_F(Hierarchy, RefusedParentsChangeNothing) {
    const auto root = At({}), child = At({}, root), grandchild = At({}, child);
    const auto otherWorld = CreateWorld();
    EXPECT_THAT([&] { child->SetParent(child); }, Raises("Cannot parent an entity to itself."));
    EXPECT_THAT([&] { root->SetParent(grandchild); }, Raises("Cannot parent an entity to its own subhierarchy."));
    EXPECT_THAT([&] { child->SetParent(CreatePivot(otherWorld)); }, Raises("Entities must be in same world."));
    EXPECT_THAT(root->GetKids(), ElementsAre(child));
    EXPECT_EQ(root->GetParent(), nullptr);
}

TEST_F(Hierarchy, ReparentingCarriesPlacementBoundsAndCounts) {
    const auto first = At({10, 0, 0}), second = At({0, 20, 0});
    const auto box = CreateBox(world, 2);
    box->SetParent(first, false);
    EXPECT_EQ(box->GetBounds(), Aabb(9, -1, -1, 11, 1, 1));
    EXPECT_EQ(first->CountRenderableDescendants(), 1);

    box->SetParent(second, true);
    EXPECT_THAT(box->GetPosition(), IsNear(Vec3(10, -20, 0)));
    EXPECT_EQ(first->GetRenderableCount(), 0);
    EXPECT_EQ(first->GetBounds(BOUNDS_RECURSIVE), Aabb(10, 0, 0, 10, 0, 0));
    EXPECT_EQ(second->GetBounds(BOUNDS_RECURSIVE), Aabb(0, -1, -1, 11, 20, 1));

    box->Remove();
    EXPECT_TRUE(box->GetHidden());
    EXPECT_THAT(second->GetKids(), IsEmpty());
}

TEST_F(Hierarchy, AChildThatOnlyItsParentOwnsCanMoveUnderASibling) {
    const auto root = At({});
    At({}, root);
    const auto sibling = At({}, root);
    root->GetKids()[0]->SetParent(root->GetKids()[1]);
    EXPECT_THAT(root->GetKids(), ElementsAre(sibling));
    EXPECT_EQ(sibling->GetKids().size(), 1u);
}

TEST_F(Hierarchy, ARemovedTreeIsNoObstacle) {
    const auto root = At({}), wall = CubeAt({0, 1, 0}, 0.5f, root);
    wall->SetCollider(CreateBoxCollider(1, 1, 1));
    const auto ball = At({0, 3, 0});
    ball->SetCollider(CreateSphereCollider(0.2f));
    ball->SetMass(1);
    ball->SetVelocity(0, -60, 0);
    root->Remove();
    for (int i = 0; i < 8; ++i) world->Update();
    EXPECT_LT(ball->GetPosition().y, 0);
}

TEST_F(Hierarchy, OrphansBecomeRootsThatQueriesFind) {
    auto parent = At({50, 0, 0});
    const auto child = At({1, 0, 0}, parent);
    EXPECT_THAT(Near({51, 0, 0}), ElementsAre(parent));
    parent.reset();
    EXPECT_EQ(child->GetPosition(), Vec3(51, 0, 0));
    child->Turn(0, 90, 0);
    EXPECT_THAT(Near({51, 0, 0}), ElementsAre(child));
}

TEST_F(Hierarchy, NamesAreSearchedDepthFirst) {
    const auto root = At({}), arm = At({}, root), hand = At({}, arm), other = At({}, root);
    arm->name = "Arm";
    hand->name = "ARM tip";
    other->name = "Arm tip";
    EXPECT_EQ(root->FindChild("Arm tip", true), other);
    EXPECT_EQ(root->FindChild("Arm tip", false), hand);
    EXPECT_EQ(root->FindChild("Leg"), nullptr);

    std::vector<std::shared_ptr<Entity>> found;
    EXPECT_EQ(root->FindChildren("Arm*", found, true), 2);
    EXPECT_EQ(root->FindChildren("*TIP", found, false), 2);
    EXPECT_THAT(found, ElementsAre(arm, other, hand, other));
}

TEST_F(Copies, CarryStateAndChildrenButNotTags) {
    const auto source = CubeAt({5, 0, 0});
    const auto child = CubeAt({0, 3, 0}, 1, source);
    child->SetHidden(true);
    source->name = "Crate";
    source->SetColor(0.5f, true);
    source->AddTag("loot");
    const String uuid = source->GetUuid();

    for (const bool instance : {false, true}) {
        const auto copy = instance ? source->Instantiate() : source->Copy();
        EXPECT_EQ(copy->GetUuid() == uuid, instance);
        EXPECT_EQ(copy->name, "Crate");
        EXPECT_THAT(copy->GetTags(), IsEmpty());
        EXPECT_EQ(copy->GetBounds(), source->GetBounds());
        ASSERT_EQ(copy->GetKids().size(), 1u);
        const auto kid = copy->GetKids()[0];
        EXPECT_NE(kid, child);
        EXPECT_TRUE(kid->GetHidden());
        EXPECT_EQ(kid->GetColor(), Vec4(0.5f, 0.5f, 0.5f, 1));
        EXPECT_EQ(kid->GetBounds(), Aabb(4, 2, -1, 6, 4, 1));
    }
}

TEST_F(Copies, ABodyBelowAPivotStaysInItsPlace) {
    const auto root = At({100, 0, 0}), pivot = At({0, 5, 0}, root), body = At({0, 0, 2}, pivot);
    body->SetMass(1);
    for (const auto& copy : {root->Copy(), root->Instantiate()}) {
        const auto twin = copy->GetKids().at(0)->GetKids().at(0);
        EXPECT_EQ(twin->GetPosition(true), Vec3(100, 5, 2));
        copy->SetPosition(0, 0, 0);
        twin->Translate(0, 1, 0);
        EXPECT_EQ(twin->GetPosition(true), Vec3(100, 6, 2)) << "it does not follow, nor does it jump later";
    }
}

TEST_F(Copies, GatheredMeshesAreTrianglesInTheGivenSpace) {
    const auto root = At({100, 0, 0});
    const auto quads = CreateBox(world, 2, 2, 2, 1, 1, 1, MESH_QUADS);
    quads->AddMesh(CreateMesh(MESH_LINES));
    quads->SetParent(root, false);
    quads->SetPosition(0, 5, 0);

    std::vector meshes{CreateMesh()};
    root->GatherMeshes(meshes, root, false, true);
    ASSERT_EQ(meshes.size(), 1u);
    meshes[0]->UpdateBounds();
    EXPECT_EQ(meshes[0]->CountPrimitives(), 12u);
    EXPECT_EQ(meshes[0]->GetBounds(), Aabb(-1, 4, -1, 1, 6, 1));
}

TEST_F(Links, TagsAreFoundInAnyCaseUntilTheLastSpellingGoes) {
    const auto entity = At({});
    entity->AddTag("Enemy");
    entity->AddTag("ENEMY");
    At({})->AddTag("enemy");
    entity->RemoveTag("Enemy");
    EXPECT_THAT(world->GetTaggedEntities("eNeMy"), ElementsAre(entity));
    entity->RemoveTag("ENEMY");
    EXPECT_THAT(world->GetTaggedEntities("enemy"), IsEmpty());
}

TEST_F(Links, AnAttachedEntityFollowsItsBoneWithItsOffset) {
    const auto skeleton = CreateSkeleton();
    const auto bone = skeleton->AddBone(nullptr, 0);
    bone->name = "Hand";
    bone->SetPosition(0, 2, 0);
    const auto model = CreateModel(world);
    model->SetSkeleton(skeleton);
    model->SetPosition(10, 0, 0);

    const auto sword = At({0, 0, 1});
    ASSERT_TRUE(sword->Attach(model, "Hand"));
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(10, 2, 1)));
    bone->SetPosition(0, 3, 0);
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(10, 3, 1)));

    EXPECT_FALSE(sword->Attach(model, "Foot"));
    bone->SetPosition(0, 4, 0);
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(10, 3, 1)));
}

} // namespace
} // namespace BrelkEngine::Testing
