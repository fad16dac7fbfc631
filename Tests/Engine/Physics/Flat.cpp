#include "Classes/Physics/PhysicsParticleSystem.h"
#include "Tests/Engine/Physics/Laboratory.h"

namespace BrelkEngine::Testing {
namespace {

struct Flat : Laboratory, testing::Test {
    Flat() : Laboratory(Dimension::Two) {
        Add(MakeCollider(ShapeKind::Rectangle2D, {}, {400, 10, 0}, {-200, -10, 0}), 0, {});
    }

    std::shared_ptr<PhysicsNode> AddDisc(float mass, const Vec3& position, float roll = 0) {
        return Add(MakeCollider(ShapeKind::Circle2D, {}, Vec3(10), {-5, -5, 0}), mass, position, {0, 0, roll});
    }

    using Laboratory::Run;
};

TEST_F(Flat, BodiesFallTurnLandAndPassThroughSensors) {
    const auto disc = AddDisc(1, {0, 30, 0}, 20), sensor = AddDisc(0, {0, 15, 0});
    Set(sensor, &BodySettings::collisionType, COLLISION_TRIGGER);
    Set(sensor, &BodySettings::reportsCollisions, true);
    world->SetCollisionResponse(COLLISION_PROP, COLLISION_TRIGGER, RESPONSE_SENSOR);
    disc->SetOmega({0, 0, 10});
    Run(1);
    EXPECT_NEAR(PositionOf(disc).y, 30 - G / 2, 0.1f);
    EXPECT_NEAR(disc->GetMatrix().GetRotation().z, 30, 0.01f);
    Run(0.5f);
    EXPECT_FALSE(Step()->contacts.empty());
    Run(6);
    EXPECT_NEAR(PositionOf(disc).y, 5, 0.2f);
}

TEST_F(Flat, JointsHoldAndDriveTheirBodies) {
    const auto arm = AddDisc(1, {-90, 100, 0}), lift = AddDisc(1, {0, 100, 0}), held = AddDisc(1, {50, 100, 0}),
               weight = AddDisc(1, {120, 100, 0});
    const auto hinge = Join(JointKind::Hinge, {-100, 100, 0}, {}, arm),
               slider = Join(JointKind::Slider, {0, 100, 0}, {0, 1, 0}, lift),
               hand = Join(JointKind::Kinematic, {}, {}, held),
               rope = Join(JointKind::Rope, {120, 100, 0}, {}, weight, AddDisc(0, {120, 120, 0}));
    hinge->SetLimits(-30, 30);
    slider->SetLimits(-10, 10);
    hand->SetMaxForce(100);
    hand->SetTargetPosition({50, 102, 0});
    Run(8);
    EXPECT_NEAR(hinge->GetPose(), -30, 2.5f);
    EXPECT_NEAR(PositionOf(lift).y, 90, 0.2f);
    EXPECT_THAT(PositionOf(held), IsWithin(0.1f, Vec3(50, 102, 0)));
    EXPECT_NEAR(PositionOf(weight).y, 80, 0.2f);

    hinge->SetMaxTorque(1e4f);
    hinge->SetTargetAngle(15);
    slider->SetMaxForce(1e4f);
    slider->SetTargetPosition({0, 105, 0});
    rope->Release();
    Run(3);
    EXPECT_NEAR(hinge->GetPose(), 15, 1);
    EXPECT_NEAR(PositionOf(lift).y, 105, 0.2f);
    EXPECT_LT(PositionOf(weight).y, 50);
}

TEST_F(Flat, AHingeTurnsAsFarAsItIsTold) {
    const auto arm = AddDisc(1, {10, 100, 0});
    world->SetGravity({});
    const auto hinge = Join(JointKind::Hinge, {0, 100, 0}, {}, arm);
    hinge->SetMaxTorque(1e5f);
    for (const float angle : {200.0f, 500.0f, -90.0f}) {
        hinge->SetTargetAngle(angle);
        Run(8);
        EXPECT_NEAR(hinge->GetPose(), angle, 2);
    }
}

TEST_F(Flat, ANewKinematicJointHoldsItsBodyWhereItIs) {
    for (const float mass : {0.1f, 1.0f, 50.0f}) {
        const auto held = AddDisc(mass, {0, 100, 0}, 30);
        const auto hand = Join(JointKind::Kinematic, {}, {}, held);
        Run(3);
        EXPECT_THAT(PositionOf(held), IsWithin(0.2f, Vec3(0, 100, 0))) << mass;
        EXPECT_NEAR(held->GetMatrix().GetRotation().z, 30, 1) << mass;
        held->DestroyBody();
    }
}

TEST_F(Flat, APolygonKeepsAllItsCorners) {
    for (const int count : {3, 8, 9, 16, 40}) {
        std::vector<float> corners;
        for (int i = 0; i < count; ++i) {
            const float angle = 360.0f * i / count;
            corners.insert(corners.end(), {10 * Sin(angle), 10 * Cos(angle)});
        }
        const auto polygon = MakeCollider(ShapeKind::Polygon2D, corners);
        for (int i = 0; i < count; ++i) {
            EXPECT_TRUE(polygon->IntersectsPoint(corners[2 * i] * 0.98f, corners[2 * i + 1] * 0.98f, 0)) << count;
            EXPECT_FALSE(polygon->IntersectsPoint(corners[2 * i] * 1.02f, corners[2 * i + 1] * 1.02f, 0)) << count;
        }
        const auto wheel = Add(polygon, 1, {0, 11, 0}, {0, 0, 3});
        Run(3);
        EXPECT_GT(PositionOf(wheel).y, 10 * Cos(180.0f / count) - 0.1f) << count;
        wheel->DestroyBody();
    }
}

TEST_F(Flat, ParticlesRideARisingFloor) {
    for (const bool bySpeed : {true, false}) {
        const auto floor = Add(MakeCollider(ShapeKind::Rectangle2D, {}, {100, 2, 0}, {-50, -2, 0}), 0, {0, 20, 0});
        if (bySpeed) floor->SetVelocity({0, 12, 0});
        PhysicsParticleSystem system(1);
        system.Initialize(world);
        system.EmitParticle(0, 0, {0, 20.5f, 0}, {}, {});
        for (int step = 1; step <= 120; ++step) {
            if (!bySpeed) floor->SetMatrix(Mat4({0, 20 + step * 0.2f, 0}, Quat()));
            Step();
            ASSERT_GE(system.GetParticle(0)->position.y, PositionOf(floor).y - 0.25f)
                << step << " by speed " << bySpeed;
        }
        EXPECT_NEAR(system.GetParticle(0)->position.y, 44, 0.5f);
        system.DestroyBody();
        floor->DestroyBody();
    }
}

TEST_F(Flat, ParticlesKeepTheirSlotsLandAndDie) {
    PhysicsParticleSystem system(3);
    system.Initialize(world);
    system.EmitParticle(2, 3, {0, 2, 0}, {1, 0, 0}, {1.5f, 0.5f, -1, 1});
    system.EmitParticle(0, 0.5f, {0, 2, 0}, {}, {});
    system.EmitParticle(1, 9, {0, 2, 0}, {}, {});
    system.DestroyParticle(1);
    Run(2);
    EXPECT_FALSE(system.GetParticle(0) || system.GetParticle(1));
    ASSERT_TRUE(system.GetParticle(2));
    EXPECT_EQ(system.GetParticle(2)->color, 0xFF0080FFu);
    system.StopParticle(2);
    Run(0.5f);
    EXPECT_THAT(system.GetParticle(2)->position, IsWithin(0.05f, Vec3(2, 0, 0)));
    Run(0.6f);
    EXPECT_FALSE(system.GetParticle(2));
}

} // namespace
} // namespace BrelkEngine::Testing
