#include "Tests/Engine/Scene/SceneTest.h"

namespace BrelkEngine::Testing {
namespace {

using Transform = SceneTest;

Vec3 Axis(const std::shared_ptr<Entity>& entity, int axis) {
    return entity->GetMatrix()[axis].xyz().Normalize();
}

TEST_F(Transform, LocalAndGlobalValuesStayInStep) {
    const auto parent = At({10, 0, 0});
    parent->SetScale(2);
    const auto child = At({1, 2, 3}, parent);
    child->SetScale(1);
    EXPECT_THAT(child->GetPosition(true), IsNear(Vec3(12, 4, 6)));

    parent->SetRotation(0, 90, 0);
    EXPECT_THAT(child->GetPosition(true), IsNear(Vec3(16, 4, -2)));
    EXPECT_THAT(child->GetRotation(true), IsNear(Vec3(0, 90, 0)));
    EXPECT_THAT(child->GetScale(true), IsNear(Vec3(2)));

    child->SetPosition(12, 0, 0, true);
    child->SetRotation(0, 120, 0, true);
    EXPECT_THAT(child->GetPosition(), IsNear(Vec3(0, 0, 1)));
    EXPECT_THAT(child->GetRotation(), IsNear(Vec3(0, 30, 0)));

    child->SetMatrix(Mat4(Vec3(10, 6, 0), Quat(), Vec3(1)), true);
    EXPECT_THAT(child->GetPosition(), IsNear(Vec3(0, 3, 0)));
    EXPECT_THAT(child->GetRotation(), IsNear(Vec3(0, -90, 0)));
    EXPECT_THAT(child->GetScale(), IsNear(Vec3(0.5f)));

    child->SetMatrix(Mat4(Vec3(0, 0, 1), Quat(), Vec3(3)), false);
    EXPECT_THAT(child->GetPosition(true), IsNear(Vec3(12, 0, 0)));
    EXPECT_THAT(child->GetScale(true), IsNear(Vec3(6)));
}

TEST_F(Transform, MoveAndTurnUseOwnOrWorldAxes) {
    const auto parent = At({});
    parent->SetRotation(0, 90, 0);
    const auto own = At({}, parent), global = At({}, parent);
    for (const auto& entity : {own, global}) entity->SetRotation(0, 0, 0);

    own->SetScale(3);
    own->Move(0, 0, 5);
    EXPECT_THAT(own->GetPosition(true), IsNear(Vec3(5, 0, 0)));

    own->Turn(90, 0, 0);
    global->Turn(90, 0, 0, true);
    EXPECT_THAT(Axis(own, 2), IsNear(Vec3(0, -1, 0)));
    EXPECT_THAT(Axis(global, 2), IsNear(Vec3(1, 0, 0)));
    EXPECT_THAT(Axis(global, 1), IsNear(Vec3(0, 0, 1)));
}

TEST_F(Transform, AligningGivesAnUprightRotationAndKeepsScale) {
    const Vec3 directions[] = {{0, 0, 1}, {1, 0, 0}, {0, 0, -2}, {-1, 3, 1}, {0, 1, 0}, {0, -1, 0}, {2, -1, -1}};
    for (const Vec3& direction : directions)
        for (int axis = 0; axis < 3; ++axis)
            for (const float roll : {0.0f, 40.0f}) {
                SCOPED_TRACE(direction.ToString() + " axis " + std::to_string(axis));
                const auto entity = At({1, 2, 3});
                entity->SetScale(1, 2, 3);
                entity->AlignToVector(direction, axis, 1, roll);
                EXPECT_THAT(Axis(entity, axis), IsNear(direction.Normalize()));
                EXPECT_NEAR(entity->GetMatrix().GetDeterminant(), 6, 1e-3);
                EXPECT_THAT(entity->GetPosition(), IsNear(Vec3(1, 2, 3)));
                if (axis == 1 || roll != 0) continue;
                EXPECT_GT(Axis(entity, 1).y, -1e-4);
                EXPECT_NEAR(Axis(entity, 2 - axis).y, 0, 1e-4);
            }
}

TEST_F(Transform, PointFacesTheTarget) {
    const auto entity = At({1, 1, 1});
    entity->Point(At({4, 5, 1}));
    EXPECT_THAT(Axis(entity, 2), IsNear(Vec3(0.6f, 0.8f, 0)));

    entity->SetRotation(0, 0, 0);
    entity->Point(Vec3(9, 1, 1), 2, 0.5f);
    EXPECT_THAT(entity->GetRotation(), IsNear(Vec3(0, 45, 0)));
}

TEST_F(Transform, UpdatesAreDeferredUntilTheOutermostEnd) {
    const auto entity = At({});
    entity->BeginUpdate();
    entity->BeginUpdate();
    entity->SetPosition(1, 2, 3);
    entity->EndUpdate();
    EXPECT_EQ(entity->GetPosition(true), Vec3());
    entity->EndUpdate();
    EXPECT_EQ(entity->GetPosition(true), Vec3(1, 2, 3));
}

TEST_F(Transform, StaticAndHeavyEntitiesStayPut) {
    const auto parent = At({});
    const auto light = At({}, parent), heavy = At({}, parent);
    heavy->SetMass(1);
    parent->SetPosition(5, 0, 0);
    EXPECT_EQ(heavy->GetPosition(true), Vec3());

    parent->MakeStatic();
    light->SetPosition(1, 1, 1);
    light->Move(1, 0, 0);
    light->AlignToVector(1, 0, 0);
    EXPECT_EQ(light->GetMatrix(), Mat4(Vec3(5, 0, 0), Quat()));

    const auto cart = At({0, 7, 0});
    light->SetParent(cart, false);
    cart->SetScale(3);
    cart->ApplyScale();
    cart->BeginUpdate();
    cart->SetPosition(0, 8, 0);
    cart->EndUpdate(UPDATE_MATRICES);
    EXPECT_THAT(light->GetMatrix(), IsNear(Mat4(Vec3(5, 0, 0), Quat()), 1e-5));

    light->SetParent(nullptr);
    EXPECT_THAT(light->GetPosition(), IsNear(Vec3(5, 0, 0), 1e-5)) << "what a file would save";
}

TEST_F(Transform, ReparentingKeepsTheGlobalTransformMirroredOrNot) {
    const struct {
        Vec3 angles, scale, parentAngles, parentScale;
    } cases[] = {
        {{0, 30, 0}, {-1, 1, 1}, {}, {1, 1, 1}},
        {{10, 30, 50}, {1, -2, 1}, {0, 70, 20}, {3, 3, 3}},
        {{10, 30, 50}, {1, 2, 3}, {0, 70, 20}, {2, 2, -2}},
        {{10, 30, 50}, {-1, -2, -1}, {0, 70, 20}, {-2, 2, 2}},
        {{0, 90, 0}, {1, 1, 1}, {}, {4, 1, 1}},
    };
    for (const auto& [angles, scale, parentAngles, parentScale] : cases) {
        const auto parent = At({5, 6, 7}), entity = At({1, 2, 3});
        parent->SetRotation(parentAngles);
        parent->SetScale(parentScale);
        entity->SetRotation(angles);
        entity->SetScale(scale);
        const Mat4 before = entity->GetMatrix();
        for (const auto& target : {parent, std::shared_ptr<Entity>()}) {
            entity->SetParent(target, true);
            entity->SetScale(entity->GetScale()); // rebuilds the matrix from the local values
            EXPECT_THAT(entity->GetMatrix(), IsNear(before, 1e-4)) << angles << scale << parentScale;
        }
        EXPECT_THAT(entity->GetScale(), IsNear(scale, 1e-4));
    }
}

TEST_F(Transform, WhatIsOftenCarriedOrTurnedKeepsItsSize) {
    const auto hand = At({}), cup = At({0, 2, 0});
    hand->SetScale(1, 3, 0.5f);
    for (int i = 0; i < 100; ++i) {
        hand->SetRotation(i * 50, i * 70, i * 30);
        cup->SetParent(hand);
        hand->Turn(30, 50, 70);
        cup->SetParent(nullptr);
        cup->Turn(3, 5, 7);
    }
    EXPECT_THAT(cup->GetScale(true), IsNear(Vec3(1), 1e-3));

    const auto turret = At({});
    for (int i = 0; i < 20'000; ++i) turret->AlignToVector(Sin(i * 50.0f), 0.3f, Cos(i * 50.0f));
    EXPECT_EQ(turret->GetScale(), Vec3(1));
}

TEST_F(Transform, GlobalTurnsHoldInAMirroredSpace) {
    const auto mirror = At({}), entity = At({1, 2, 3}, mirror);
    mirror->SetRotation(0, 70, 20);
    mirror->SetScale(1, 1, -1);
    entity->SetRotation(10, 30, 50, true);
    EXPECT_THAT(entity->GetRotation(true), IsNear(Vec3(10, 30, 50), 1e-3));

    const Vec3 before = entity->GetMatrix().k.xyz();
    entity->Turn(0, 90, 0, true);
    EXPECT_THAT(entity->GetMatrix().k.xyz(), IsNear(Vec3(before.z, before.y, -before.x)));
    entity->AlignToVector(0, 1, 0);
    EXPECT_THAT(entity->GetMatrix().k.xyz(), IsNear(Vec3(0, 1, 0)));
    EXPECT_LT(entity->GetMatrix().GetDeterminant(), 0);
}

TEST_F(Transform, ApplyScaleLeavesDescendantsWhereTheyAre) {
    const auto parent = At({});
    const auto child = At({1, 0, 0}, parent), grandchild = At({0, 1, 0}, child);
    parent->SetScale(2);
    parent->ApplyScale();
    EXPECT_EQ(parent->GetScale(), Vec3(1));
    EXPECT_THAT(grandchild->GetPosition(true), IsNear(Vec3(2, 2, 0)));
}

} // namespace
} // namespace BrelkEngine::Testing
