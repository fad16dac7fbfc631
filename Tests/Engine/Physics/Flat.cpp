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
