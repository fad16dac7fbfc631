#include "Classes/Physics/PhysicsPlayer.h"
#include "Tests/Engine/Physics/Laboratory.h"

#include <span>

namespace BrelkEngine::Testing {
namespace {

TEST(Mechanics, BodiesFallAtTheSameRateWhateverTheirMassAndTheSubsteps) {
    for (const int substeps : {1, 4}) {
        Laboratory lab;
        const auto light = lab.AddCube(1, {}), heavy = lab.AddCube(500, {5, 0, 0}), pushed = lab.AddCube(2, {9, 0, 0});
        Set(pushed, &BodySettings::gravityMode, false);
        pushed->AddForce({60, 0, 0});
        pushed->AddForce({60, 0, 0});
        for (int i = 0; i < 120; ++i) lab.world->Step({.substeps = substeps});

        EXPECT_NEAR(PositionOf(light).y, -G * 2 * 2 / 2, 0.2f / substeps);
        EXPECT_NEAR(heavy->GetVelocity().y, -G * 2, 1e-2f);
        EXPECT_THAT(pushed->GetVelocity(), IsWithin(1e-4f, Vec3(1, 0, 0))) << "120 N on 2 kg, for one step only";
    }
}

TEST(Mechanics, APendulumSwingsWithItsPeriod) {
    for (const JointKind kind : {JointKind::Hinge, JointKind::Ball}) {
        Laboratory lab;
        constexpr float LENGTH = 2;
        const auto bob = lab.Add(CreateSphereCollider(0.05f), 1, Vec3(Sin(6.0f), -Cos(6.0f), 0) * LENGTH);
        const auto joint = lab.Join(kind, {}, {0, 0, 1}, bob);
        std::vector<int> crossings;
        for (int step = 0; step < 720; ++step) {
            const float before = PositionOf(bob).x;
            lab.Step();
            if (before > 0 && PositionOf(bob).x <= 0) crossings.push_back(step);
        }
        ASSERT_GE(crossings.size(), 4u);
        EXPECT_NEAR((crossings[3] - crossings[0]) / 3.0 / 60, 2 * PI * std::sqrt(LENGTH / G), 0.02);
    }
}

TEST(Mechanics, ACollisionKeepsMomentumAndBouncesByTheLowerElasticity) {
    for (const int substeps : {1, 8}) {
        for (const float gap : {1.0f, 1.02f, 1.04f, 1.06f}) { // the blow falls early or late in a step
            Laboratory lab;
            lab.world->SetGravity({});
            const auto a = lab.Add(CreateSphereCollider(0.5f), 3, {}),
                       b = lab.Add(CreateSphereCollider(0.5f), 1, {1 + gap, 0, 0});
            Set(a, &BodySettings::elasticity, 1);
            Set(b, &BodySettings::elasticity, 0.5f);
            a->SetVelocity({4, 0, 0});
            for (int step = 0; step < 60; ++step) lab.world->Step({.substeps = substeps});
            EXPECT_NEAR(3 * a->GetVelocity().x + b->GetVelocity().x, 12, 1e-3f);
            EXPECT_NEAR(b->GetVelocity().x - a->GetVelocity().x, 2, 0.01f) << substeps << " substeps, " << gap;
        }
    }

    for (const float start : {-3.0f, -3.1f, -3.2f, -3.3f}) {
        Laboratory lab;
        lab.world->SetGravity({});
        const auto bat = lab.Add(CreateBoxCollider(0.3f, 1, 1), 0, {start, 0, 0}),
                   ball = lab.Add(CreateSphereCollider(0.1f), 0.15f, {3, 0, 0});
        for (const auto& node : {bat, ball}) Set(node, &BodySettings::elasticity, 0.5f);
        ball->SetVelocity({-3, 0, 0});
        for (int step = 1; step <= 30; ++step) {
            bat->SetMatrix(Mat4({start + step * 20 / 60.0f, 0, 0}, Quat()));
            lab.Step();
        }
        EXPECT_NEAR(ball->GetVelocity().x, 20 + 23 / 2.0f, 0.1f) << "hit by a bat from " << start;
    }
}

TEST(Mechanics, ABoxHoldsByStaticFrictionAndSlidesByKinetic) {
    for (const float slope : {28.0f, 34.0f}) { // the friction angle is atan 0.6 = 31 degrees
        Laboratory lab;
        lab.AddFloor({0, 0, slope});
        const auto box = lab.Add(CreateBoxCollider(1, 0.2f, 1, 0, 0.1f, 0), 1, {}, {0, 0, slope});
        Set(box, &BodySettings::staticFriction, 0.6f);
        Set(box, &BodySettings::kineticFriction, 0.3f);
        lab.Run(1);
        const float before = box->GetVelocity().Length();
        lab.Run(1);
        if (slope < 31)
            EXPECT_LT(PositionOf(box).Length(), 0.02f);
        else
            EXPECT_NEAR(box->GetVelocity().Length() - before, G * (Sin(slope) - 0.3f * Cos(slope)), 0.1f);
    }
}

TEST(Mechanics, AnOffCentrePushSpinsABodyByItsInertia) {
    const struct {
        std::shared_ptr<Collider> collider;
        Vec3 center;
        float inertia; // about Y, for 1 kg
    } cases[] = {
        {CreateBoxCollider(2, 1, 4), {}, 20 / 12.0f},
        {CreateBoxCollider(2, 4, 1, 5, 0, 0, 90), {5, 0, 0}, 20 / 12.0f},
        {MakeHull(Aabb(3, 0, 0, 5, 1, 4)), {4, 0.5f, 2}, 20 / 12.0f},
        {CreateSphereCollider(1), {}, 0.4f},
        {CreateCylinderCollider(1, 4), {}, 0.5f},
        {CreateConeCollider(1, 4), {0, -1, 0}, 0.3f},
        {CreateCompoundCollider({CreateSphereCollider(1, 2, 0, 2), CreateSphereCollider(1, -2, 0, -2)}), {}, 8.4f},
    };
    for (const auto& [collider, center, inertia] : cases) {
        Laboratory lab;
        const auto body = lab.Add(collider, 1, {});
        body->AddPointForce({60, 0, 0}, center + Vec3(0, 0, 1), true); // the nose to the right
        lab.Step();
        EXPECT_THAT(body->GetOmega(), IsWithin(0.01f, Vec3(0, 1 / inertia, 0)));
        EXPECT_GT(body->GetMatrix().GetRotation().y, 0);
    }
}

TEST(Mechanics, EveryPartOfALargeColliderIsSolid) {
    Laboratory lab;
    constexpr int POSTS = 49;
    const auto placeOf = [](int post) { return Vec3(post % 7 * 3, post % 5, post / 7 * 3); };
    std::vector<std::shared_ptr<Collider>> posts;
    for (int i = 0; i < POSTS; ++i) posts.push_back(CreateBoxCollider(Vec3(0.5f, 1, 0.5f), placeOf(i)));
    posts.insert(posts.end(), POSTS, posts.front());
    lab.Add(CreateCompoundCollider(posts), 0, {});
    for (int i = 0; i < POSTS; ++i) lab.AddCube(1, placeOf(i) + Vec3(0, 1.02f, 0));
    lab.Run(1);
    for (int i = 0; i < POSTS; ++i) EXPECT_NEAR(PositionOf(lab.nodes[i + 1]).y, placeOf(i).y + 1, 0.02f) << i;
}

TEST(Mechanics, WhatTheGameMovesThrowsABodyWithItsOwnSpeed) {
    for (const float speed : {1.0f, 2.3f, 2.5f, 10.0f, 40.0f}) {
        for (const float mass : {0.1f, 10.0f}) {
            for (const auto& shape :
                 {CreateSphereCollider(0.5f), CreateBoxCollider(1, 1, 1), MakeHull(Aabb(Vec3(-0.5f), Vec3(0.5f)))}) {
                Laboratory lab;
                lab.world->SetGravity({});
                const auto piston = lab.Add(CreateBoxCollider(0.2f, 2, 2), 0, {-2, 0, 0}),
                           ball = lab.Add(shape, mass, {});
                for (float x = -2; x < 1; x += speed / 60) {
                    piston->SetMatrix(Mat4({x, 0, 0}, Quat()));
                    lab.Step();
                }
                lab.Run(0.5f);
                EXPECT_NEAR(ball->GetVelocity().x, speed, 0.03f * speed)
                    << mass << " kg, kind " << int(shape->GetKind());
            }
        }

        Laboratory lab;
        const auto lift = lab.AddFloor();
        const auto crate = lab.AddCube(5, {0, 0.5f, 0});
        lab.Run(0.5f);
        for (int step = 1; step <= 60; ++step) {
            lift->SetMatrix(Mat4({0, step * speed / 60, 0}, Quat()));
            lab.Step();
        }
        float top = 0;
        for (int step = 0; step < 300; ++step) {
            lab.Step();
            top = Max(top, PositionOf(crate).y - 0.5f - speed);
        }
        EXPECT_NEAR(top, speed * speed / (2 * G), 0.05f + speed / 60) << "thrown by a lift that stops";
    }
}

TEST(Mechanics, AWagonKeepsItsLoadsWhenItGathersSpeedAndBrakes) {
    for (const int frequency : {30, 60}) {
        for (const float slope : {0.0f, -10.0f}) {
            Laboratory lab;
            const Quat heading(Vec3(0, 33, slope));
            const auto wagon = lab.Add(CreateBoxCollider(12, 0.5f, 3, 0, -0.25f, 0), 0, {}, {0, 33, slope});
            const Vec3 places[] = {{0, 0.05f, 0}, {-3, 0.5f, 0}, {3, 0.025f, 0}};
            const std::shared_ptr<Collider> shapes[] = {CreateBoxCollider(2, 0.1f, 0.5f), CreateBoxCollider(1, 1, 1),
                                                        CreateBoxCollider(0.05f, 0.05f, 0.05f)};
            for (const int i : {0, 1, 2}) lab.Add(shapes[i], 10, heading * places[i], {0, 33, slope});
            float way = 0, speed = 0;
            for (int step = 0; step < 22 * frequency; ++step) {
                speed = MoveTowards(speed, step < 11 * frequency ? 10 : 0, 1.0f / frequency);
                way += speed / frequency;
                wagon->SetMatrix(Mat4(heading * Vec3(way, 0, 0), heading));
                lab.world->Step({.frequency = frequency, .iterations = 10});
            }
            for (const int i : {0, 1, 2})
                EXPECT_THAT(PositionOf(lab.nodes[i + 1]), IsWithin(0.05f, wagon->GetMatrix() * places[i]))
                    << "load " << i << ", " << frequency << " Hz, " << slope << " degrees";
        }
    }
}

TEST(Mechanics, ASingleJumpOfSceneryThrowsNothing) {
    for (const Vec3& jump : {Vec3(0, 0.7f, 0), Vec3(0.7f, 0, 0), Vec3(0.5f, 0.5f, 0)}) {
        Laboratory lab;
        const auto tile = lab.Add(CreateBoxCollider(4, 0.1f, 4, 0, -0.05f, 0), 0, {});
        const auto crate = lab.AddCube(20, {0, 0.5f, 0});
        lab.Run(0.5f);
        tile->SetMatrix(Mat4(jump, Quat()));
        for (int step = 0; step < 60; ++step) {
            lab.Step();
            EXPECT_LT(crate->GetVelocity().Length(), 0.5f) << jump;
        }
        EXPECT_THAT(PositionOf(crate), IsWithin(0.05f, Vec3(0, jump.y + 0.5f, 0)));
    }
}

TEST(Mechanics, AGatePushesSmallThingsBeforeIt) {
    for (const float thickness : {0.2f, 1.0f}) {
        for (const auto& [frequency, speed] : {std::pair(20, 3.0f), {60, 1.0f}, {60, 3.0f}, {60, 10.0f}}) {
            Laboratory lab;
            lab.AddFloor();
            const auto gate = lab.Add(CreateBoxCollider(thickness, 4, 10, -thickness / 2, 2, 0), 0, {-10, 0, 0}),
                       die = lab.Add(CreateBoxCollider(0.05f, 0.05f, 0.05f), 1, {-9.5f, 0.025f, 0});
            for (float x = -10; x < 5; x += speed / frequency) {
                gate->SetMatrix(Mat4({x, 0, 0}, Quat()));
                lab.world->Step({.frequency = frequency, .iterations = 10});
            }
            EXPECT_GT(PositionOf(die).x, 4.8f) << thickness << " m thick, " << speed << " m/s";
        }
    }
}

TEST(Mechanics, ATurntableKeepsItsLoad) {
    const struct {
        int frequency, substeps;
        float speed;  ///< Degrees per second.
        float center; ///< Of the table, beside the axis.
        bool hasMotor = false;
    } cases[] = {{60, 1, 40, 0}, {60, 1, 90, 0},  {30, 1, 90, 2},       {30, 4, 90, 0},
                 {30, 4, 90, 2}, {144, 1, 10, 2}, {60, 1, 90, 0, true}, {30, 4, 40, 0, true}};
    for (const auto& [frequency, substeps, speed, center, hasMotor] : cases) {
        SCOPED_TRACE(testing::Message() << speed << " degrees per second at " << frequency << " Hz");
        Laboratory lab;
        const auto table = lab.Add(CreateCylinderCollider(4, 1, -center, -0.5f), hasMotor ? 5000 : 0, {});
        const auto motor = hasMotor ? lab.Join(JointKind::Hinge, {}, {0, 1, 0}, table) : nullptr;
        if (motor) motor->SetMaxTorque(1e6f);
        const auto crate = lab.AddCube(10, {1, 0.5f, 0});
        const auto player = std::make_shared<PhysicsPlayer>(lab.world, std::weak_ptr<Entity>(),
                                                            BodySettings{.mass = 70, .collisionType = COLLISION_PROP},
                                                            Mat4({-1, 0, 0}, Quat()));
        player->Build();
        player->SetInput({.maxaccel = 24, .maxdecel = 60});
        lab.Run(0.5f);
        float angle = 0;
        for (int step = 0; step < 60 * frequency; ++step) {
            const float present = speed * Min(1.0f, static_cast<float>(step) / frequency);
            angle += present / frequency;
            if (motor) {
                motor->SetMotorSpeed(present);
                motor->SetPose(1e5f);
            } else {
                table->SetMatrix(Mat4({}, Quat(Vec3(0, angle, 0))));
            }
            lab.world->Step({.frequency = frequency, .iterations = 10, .substeps = substeps});
        }
        EXPECT_THAT(PositionOf(crate), IsWithin(0.05f, table->GetMatrix() * Vec3(1, 0.5f, 0)));
        EXPECT_THAT(PositionOf(player), IsWithin(0.15f, table->GetMatrix() * Vec3(-1, 0, 0)));
        EXPECT_NEAR(PositionOf(player).Length(), 1, 0.01f);
    }
}

TEST(Mechanics, WhatFallsFlatStaysWhereItLands) {
    const std::shared_ptr<Collider> floors[] = {CreateBoxCollider(60, 1, 60, 0, -0.5f, 0),
                                                MakeHull(Aabb(-9, -1, -9, 9, 0, 9)), MakeMeshFloor(9),
                                                CreateHeightfieldCollider(nullptr, {17, 1, 17})};
    const std::shared_ptr<Collider> shapes[] = {CreateBoxCollider(1, 1, 1), CreateBoxCollider(0.3f, 1, 0.3f),
                                                MakeHull(Aabb(Vec3(-0.5f), Vec3(0.5f))),
                                                CreateCylinderCollider(0.5f, 1), CreateConeCollider(0.5f, 1)};
    for (const auto& floor : floors) {
        for (const auto& shape : shapes) {
            for (const float height : {0.5f, 2.0f, 5.0f}) {
                Laboratory lab;
                lab.Add(floor, 0, {});
                const auto body = lab.Add(shape, 10, {0.3f, 0.5f + height, 0.2f});
                lab.Run(5);
                EXPECT_THAT(PositionOf(body), IsWithin(0.1f, Vec3(0.3f, 0.5f, 0.2f)))
                    << int(shape->GetKind()) << " on " << int(floor->GetKind()) << " from " << height << " m";
                EXPECT_GT(body->GetMatrix().j.y, 0.99f);
            }
        }
    }
}

TEST(Mechanics, AStackOfTenStandsAndFallsAsleepUntilItsFloorGoes) {
    Laboratory lab;
    const auto floor = lab.AddFloor();
    for (int i = 0; i < 10; ++i) lab.AddCube(1, {0, 0.5f + i, 0});
    lab.Run(10);
    EXPECT_THAT(PositionOf(lab.nodes.back()), IsWithin(0.1f, Vec3(0, 9.5f, 0)));
    EXPECT_TRUE(lab.Step()->bodies.empty()) << lab.nodes.back()->GetVelocity();

    floor->DestroyBody();
    lab.Run(1);
    EXPECT_LT(PositionOf(lab.nodes.back()).y, 6);
}

TEST(Mechanics, ATorqueThatCannotTipABodyDoesNotMoveIt) {
    for (const Vec3& torque : {Vec3(100, 0, 0), Vec3(0, 0, -100), Vec3(60, 0, 60)}) {
        Laboratory lab;
        lab.AddFloor();
        const auto crate = lab.AddCube(30, {0, 0.5f, 0});
        for (int step = 0; step < 600; ++step) {
            crate->AddTorque(torque);
            lab.Step();
        }
        EXPECT_THAT(PositionOf(crate), IsWithin(0.005f, Vec3(0, 0.5f, 0))) << torque;
    }
}

TEST(Mechanics, RoundThingsRollToAStop) {
    const std::shared_ptr<Collider> floors[] = {CreateBoxCollider(60, 1, 60, 0, -0.5f, 0),
                                                MakeHull(Aabb(-20, -1, -20, 20, 0, 20)), MakeMeshFloor(20, 20),
                                                CreateHeightfieldCollider(nullptr, {40, 1, 40})};
    for (const auto& floor : floors) {
        for (const float size : {0.1f, 0.36f}) {
            for (const auto& shape : {CreateSphereCollider(size / 2), CreateCylinderCollider(size / 2, size),
                                      CreateConeCollider(size / 2, size)}) {
                Laboratory lab;
                lab.Add(floor, 0, {});
                const auto body = lab.Add(shape, 5, {1, size / 2 + 0.01f, 2}, {0, 37, 90});
                Set(body, &BodySettings::damping, Vec2(0.1f, 0.1f));
                lab.Run(1);
                body->SetVelocity(Quat(Vec3(0, 37, 0)) * Vec3(0, 0, 0.2f));
                lab.Run(30);
                EXPECT_LT(body->GetVelocity().Length(), 0.03f)
                    << size << " m, kind " << int(shape->GetKind()) << " on " << int(floor->GetKind());
            }
        }
    }
}

TEST(Mechanics, AHeapComesToRest) {
    constexpr float SIZE = 0.4f, ROOM = 4;
    for (const bool mixed : {false, true}) {
        Laboratory lab;
        lab.AddFloor();
        for (const float side : {-ROOM, ROOM}) {
            lab.Add(CreateBoxCollider(ROOM, 6, ROOM), 0, {side, 3, 0});
            lab.Add(CreateBoxCollider(ROOM, 6, ROOM), 0, {0, 3, side});
        }
        const auto props = MakeProps(SIZE);
        for (int i = 0; i < 100; ++i) {
            const auto prop = lab.Add(props[mixed ? i % props.size() : 0], 5,
                                      Vec3(i % 5 - 2, i / 25 + 1, i / 5 % 5 - 2) * 0.7f, Vec3(37, 71, 113) * i);
            Set(prop, &BodySettings::damping, Vec2(0.1f, 0.1f));
        }
        int step = 0;
        while (!lab.Step()->bodies.empty() && step < 120 * 60) ++step;
        EXPECT_LT(step, 120 * 60) << (mixed ? "many shapes" : "crates");
    }
}

TEST(Mechanics, EveryShapeComesToRestOnEveryFloorAtItsScale) {
    const std::shared_ptr<Collider> floors[] = {MakeHull(Aabb(-9, -1, -9, 9, 0, 9)), MakeMeshFloor(9),
                                                CreateHeightfieldCollider(nullptr, {17, 1, 17})};
    const std::shared_ptr<Collider> shapes[] = {CreateBoxCollider(1, 1, 1), CreateSphereCollider(0.5f),
                                                CreateCylinderCollider(0.5f, 1), CreateConeCollider(0.5f, 1),
                                                MakeHull(Aabb(Vec3(-0.5f), Vec3(0.5f)))};
    for (const auto& floor : floors) {
        for (const auto& shape : shapes) {
            Laboratory lab;
            lab.Add(floor, 0, {});
            const auto body = lab.Add(shape, 1, {});
            body->SetMatrix(Mat4(Vec3(2.3f, 1.2f, -2.1f), Quat(), Vec3(2)));
            lab.Run(3);
            EXPECT_NEAR(PositionOf(body).y, 1, 0.03f) << int(shape->GetKind()) << " on " << int(floor->GetKind());
        }
    }
}

TEST(Mechanics, BodiesCrossTheSeamsOfAFlatFloorWithoutABump) {
    for (const auto& floor : {MakeMeshFloor(20), CreateHeightfieldCollider(nullptr, {40, 1, 40})}) {
        for (const auto& shape : {CreateSphereCollider(0.5f), CreateBoxCollider(1, 1, 1)}) {
            Laboratory lab;
            lab.Add(floor, 0, {});
            const auto body = lab.Add(shape, 1, {-4, 0.5f, 0.3f});
            Set(body, &BodySettings::kineticFriction, 0);
            lab.Run(0.5f);
            body->SetVelocity({4, 0, 0});
            lab.Run(2);
            EXPECT_THAT(PositionOf(body), IsWithin(0.1f, Vec3(4, 0.5f, 0.3f)))
                << int(shape->GetKind()) << " on " << int(floor->GetKind());
        }
    }
}

TEST(Mechanics, BodiesCrossAFloorOfFlushPiecesButNoStep) {
    constexpr float SPEED = 10, STEP = 0.3f;
    const auto box = CreateBoxCollider(8, 1, 8, 0, -0.5f, 0);
    std::vector<float> surface;
    for (const Vec3& corner : box->GetShape()->FindTriangles(box->GetBounds()))
        surface.insert(surface.end(), {corner.x, corner.y, corner.z});
    const std::shared_ptr<Collider> pieces[] = {
        MakeMeshFloor(4), MakeCollider(ShapeKind::Mesh, surface), box, MakeHull(Aabb(-4, -1, -4, 4, 0, 4)),
        CreateCompoundCollider({CreateBoxCollider(4, 1, 8, -2, -0.5f, 0), CreateBoxCollider(4, 1, 8, 2, -0.5f, 0)})};
    const std::shared_ptr<Collider> shapes[] = {CreateSphereCollider(0.5f), CreateBoxCollider(1, 1, 1),
                                                MakeHull(Aabb(Vec3(-0.5f), Vec3(0.5f)))};
    for (const auto& piece : pieces) {
        for (const int frequency : {30, 60, 144}) {
            Laboratory lab;
            for (int i = 0; i < 5; ++i) lab.Add(piece, 0, {i * 8.0f, 0, 0});
            lab.Add(CreateBoxCollider(8, 1, 8, 0, STEP - 0.5f, 0), 0, {40, 0, 0});
            std::vector<std::shared_ptr<PhysicsNode>> bodies;
            for (const auto& shape : shapes) {
                bodies.push_back(lab.Add(shape, 1, {0, 0.5f, bodies.size() * 2.5f - 2.5f}, {0, 20, 0}));
                Set(bodies.back(), &BodySettings::kineticFriction, 0);
                bodies.back()->SetVelocity({SPEED, 0, 0});
            }
            for (int step = 0; step < 3.4f * frequency; ++step) {
                lab.world->Step({.frequency = frequency, .iterations = 10});
                for (const auto& body : bodies)
                    ASSERT_NEAR(PositionOf(body).y, 0.5f, 0.03f)
                        << PositionOf(body) << " at " << frequency << " Hz, piece " << int(piece->GetKind());
            }
            for (const auto& body : bodies) EXPECT_NEAR(PositionOf(body).x, 3.4f * SPEED, 0.5f);
            for (int step = 0; step < frequency; ++step) lab.world->Step({.frequency = frequency, .iterations = 10});
            for (const auto& body : std::span(bodies).subspan(1)) EXPECT_LT(body->GetVelocity().x, SPEED / 2);
        }
    }
}

TEST(Mechanics, ASledWithFourFeetCrossesPiecesThatLieSideBySide) {
    std::vector<std::shared_ptr<Collider>> parts{CreateBoxCollider(2, 0.2f, 1, 0, 0.4f, 0)};
    for (const float x : {-0.8f, 0.8f})
        for (const float z : {-0.4f, 0.4f}) parts.push_back(CreateSphereCollider(0.2f, x, 0.2f, z));
    const auto shape = CreateCompoundCollider(parts);
    for (int run = 0; run < 10; ++run) {
        Laboratory lab;
        for (int i = 0; i < 12; ++i)
            for (const float z : {-2.0f, 2.0f})
                lab.Add(CreateBoxCollider(4, 1, 4, 0, -0.5f, 0), 0, {i * 4.0f, 0, z + (i % 2) * 0.5f});
        const auto sled = lab.Add(shape, 50, {run * 0.05f, 0, 0.1f * run});
        Set(sled, &BodySettings::kineticFriction, 0);
        sled->SetVelocity({11, 0, 0});
        for (int step = 0; step < 220; ++step) {
            lab.world->Step({.frequency = 60, .iterations = 10});
            ASSERT_NEAR(PositionOf(sled).y, 0, 0.03f) << "run " << run << ", at " << PositionOf(sled);
        }
    }
}

TEST(Mechanics, ABallReportsEachNarrowPieceOfAFlushFloor) {
    constexpr float HALF = 4, WIDTH = 0.05f;
    for (int run = 0; run < 10; ++run) {
        Laboratory lab;
        lab.Add(MakeMeshFloor(HALF), 0, {-HALF, 0, 0});
        lab.Add(MakeMeshFloor(HALF), 0, {HALF + WIDTH, 0, 0});
        const auto strip = lab.Add(
            MakeCollider(ShapeKind::Mesh, {0, 0, -1, 0, 0, 1, WIDTH, 0, 1, WIDTH, 0, 1, WIDTH, 0, -1, 0, 0, -1}), 0,
            {});
        Set(strip, &BodySettings::reportsCollisions, true);
        const auto ball = lab.Add(CreateSphereCollider(0.4f), 10, {-2 - 0.03f * run, 0.4f, 0});
        ball->SetVelocity({3, 0, 0});
        bool reported = false;
        for (int step = 0; step < 40; ++step)
            reported |= !lab.world->Step({.frequency = 20, .iterations = 10})->contacts.empty();
        EXPECT_TRUE(reported) << run;
    }
}

TEST(Mechanics, ALidStaysOnItsBoxWhenItsRimIsPushedAgainstAWall) {
    for (const int frequency : {30, 60, 144}) {
        Laboratory lab;
        for (const float side : {-1.05f, 1.05f}) {
            lab.Add(CreateBoxCollider(2, 1, 0.1f), 0, {0, -0.5f, side});
            lab.Add(CreateBoxCollider(0.1f, 1, 2.2f), 0, {side, -0.5f, 0});
        }
        const auto lid = lab.Add(CreateCompoundCollider({CreateBoxCollider(2.2f, 0.1f, 2.2f, 0, 0.05f),
                                                         CreateBoxCollider(1.9f, 0.3f, 1.9f, 0, -0.15f)}),
                                 20, {0, 0, 0});
        for (int step = 0; step < 3 * frequency; ++step) {
            lid->AddForce({step / frequency == 1 ? 300.0f : -300.0f, 0, 80});
            lab.world->Step({.frequency = frequency, .iterations = 10});
            ASSERT_NEAR(PositionOf(lid).y, 0, 0.02f) << "at " << frequency << " Hz";
        }
    }
}

TEST(Mechanics, AHeightfieldFollowsItsPatchesAndHoles) {
    Laboratory lab;
    const auto field = CreateHeightfieldCollider(nullptr, {9, 1, 9}); // from -4 to 5
    const auto ground = lab.Add(field, 0, {});
    field->GetShape()->SetElevations(-2, 0, 5, 9, std::make_shared<std::vector<uint16_t>>(45, 0x8000)); // up to x = -2
    ground->SetMatrix(Mat4({}, Quat(), Vec3(1, 4, 1)));
    const auto high = lab.Add(CreateSphereCollider(0.2f), 1, {-2.3f, 2.5f, 0.4f}),
               low = lab.Add(CreateSphereCollider(0.2f), 1, {2.5f, 0.5f, 0.4f});
    lab.Run(5);
    EXPECT_NEAR(PositionOf(high).y, 2.2f, 0.02f);
    EXPECT_NEAR(PositionOf(low).y, 0.2f, 0.02f);

    field->GetShape()->SetAttributes(6, 4, 1, 1, std::make_shared<std::vector<uint8_t>>(1, 255));
    lab.Run(1);
    EXPECT_LT(PositionOf(low).y, -1);
}

TEST(Mechanics, ResponsesFilterPairsEvenWhileTheyRest) {
    for (const int response : {RESPONSE_NONE, RESPONSE_OVERLAP}) {
        Laboratory lab;
        lab.AddFloor();
        const auto box = lab.AddCube(1, {0, 0.5f, 0});
        Set(box, &BodySettings::collisionType, 9);
        lab.world->SetCollisionResponse(9, COLLISION_PROP, RESPONSE_COLLIDE);
        lab.Run(3);
        EXPECT_NEAR(PositionOf(box).y, 0.5f, 0.01f);

        lab.world->SetCollisionResponse(COLLISION_PROP, 9, response);
        EXPECT_EQ(lab.Step()->contacts.size(), response == RESPONSE_OVERLAP ? 1u : 0u);
        lab.Run(1);
        EXPECT_LT(PositionOf(box).y, -3);
    }
}

TEST(Mechanics, ContinuousCollisionStopsABulletOfAnyShape) {
    for (const auto& shape : MakeProps(0.2f)) {
        for (const bool continuous : {false, true}) {
            for (const float wallMass : {0.0f, 500.0f}) {
                Laboratory lab;
                lab.world->SetGravity({});
                const auto wall = lab.Add(CreateBoxCollider(0.1f, 9, 9), wallMass, {2.5f, 0, 0});
                const auto bullet = lab.Add(shape, 1, {}, {10, 20, 30});
                Set(bullet, &BodySettings::continuousCollision, continuous);
                bullet->SetVelocity({300, 0, 0});
                lab.Run(0.2f);
                EXPECT_EQ(PositionOf(bullet).x < PositionOf(wall).x, continuous)
                    << int(shape->GetKind()) << " against " << wallMass << " kg";
            }
        }
    }
}

TEST(Mechanics, ThreadsChangeNothingButTheTime) {
    std::vector<Vec3> places;
    for (const int threads : {1, 3, 8}) {
        Laboratory lab;
        lab.AddFloor();
        const auto ball = CreateSphereCollider(0.4f), box = CreateBoxCollider(0.8f, 0.8f, 0.8f);
        const auto pair = CreateCompoundCollider({ball, CreateBoxCollider(0.5f, 0.5f, 0.5f, 0.5f)});
        for (int i = 0; i < 900; ++i)
            lab.Add(std::array{ball, box, pair}[i % 3], 1,
                    Vec3(i % 15, i / 225, i / 15 % 15) * Vec3(1.3f, 1, 1.3f) + 0.5f);
        for (int step = 0; step < 60; ++step)
            EXPECT_EQ(lab.world->Step({.iterations = 10, .threads = threads})->stats.threads, threads);

        std::vector<Vec3> found;
        for (const auto& node : lab.nodes) found.push_back(PositionOf(node));
        if (places.empty()) places = found;
        EXPECT_EQ(found, places) << threads;
    }
}

TEST(Mechanics, OnlyABodyAtRestFallsAsleep) {
    Laboratory lab;
    lab.world->SetGravity({});
    const auto drifting = lab.AddCube(1, {}), turning = lab.AddCube(1, {5, 0, 0});
    drifting->SetVelocity({0.01f, 0, 0});
    turning->SetOmega({0, 0.01f, 0});
    lab.Run(10);
    EXPECT_NEAR(PositionOf(drifting).x, 0.1f, 1e-3f);
    EXPECT_NEAR(turning->GetMatrix().GetRotation().y, Degrees(0.1f), 0.1f);

    for (const float angle : {0.5f, 2.5f}) {
        Laboratory swing;
        const auto bob = swing.Add(CreateSphereCollider(0.05f), 1, Vec3(Sin(angle), -Cos(angle), 0));
        const auto hinge = swing.Join(JointKind::Hinge, {}, {0, 0, 1}, bob);
        float farthest = 0;
        for (int step = 0; step < 1200; ++step) {
            swing.Step();
            if (step > 900) farthest = Max(farthest, Abs(PositionOf(bob).x));
        }
        EXPECT_NEAR(farthest, Sin(angle), 0.2f * Sin(angle)) << "still swinging after 15 s";
        EXPECT_FALSE(swing.Step()->bodies.empty());
    }
}

TEST(Mechanics, WhatHangsOnAHookFollowsItAlsoFromSleep) {
    for (const Dimension dimension : {Dimension::Two, Dimension::Three}) {
        Laboratory lab(dimension);
        const auto shape = dimension == Dimension::Two
                               ? MakeCollider(ShapeKind::Circle2D, {}, Vec3(1), {-0.5f, -0.5f, 0})
                               : CreateSphereCollider(0.5f);
        const auto hook = lab.Add(shape, 0, {}), lamp = lab.Add(shape, 1, {0, -3, 0});
        Set(lamp, &BodySettings::damping, Vec2(1, 1));
        const auto hinge = lab.Join(JointKind::Hinge, {}, {0, 0, 1}, lamp, hook);
        lab.Run(8);
        ASSERT_TRUE(lab.Step()->bodies.empty() || dimension == Dimension::Two);
        hook->SetMatrix(Mat4({2, 1, 0}, Quat()));
        lab.Run(10);
        EXPECT_THAT(PositionOf(lamp), IsWithin(0.2f, Vec3(2, -2, 0))) << int(dimension);
    }
}

TEST(Mechanics, WhatHangsOnAHookGoesAsEvenlyInSubsteps) {
    for (const int substeps : {1, 2, 10}) {
        Laboratory lab;
        const auto hook = lab.AddCube(0, {}), lamp = lab.AddCube(10, {2, 0, 0});
        const auto hinge = lab.Join(JointKind::Hinge, {2, 0, 0}, {0, 1, 0}, lamp, hook);
        for (int step = 1; step <= 60; ++step) {
            hook->SetMatrix(Mat4({0, step / 30.0f, 0}, Quat(Vec3(0, step * 1.5f, 0))));
            lab.world->Step({.substeps = substeps});
        }
        EXPECT_NEAR(lamp->GetVelocity().y, 2, 0.05f) << substeps;
        EXPECT_NEAR(lamp->GetVelocity().Length(), Vec2(2, 2 * Radians(90.0f)).Length(), 0.1f) << substeps;
    }
}

TEST(Joints, WhatIsJoinedToSceneryGoesWhereTheGameWillPutItNext) {
    struct Way {
        const char* name;
        Vec3 velocity;
        float turn; ///< Degrees per second, about a point 3 m away.
    };
    for (const auto& [name, velocity, turn] :
         {Way{"a lift", {0, 3, 0}, 0}, {"a train", {20, 0, 0}, 0}, {"a carousel", {}, 90}}) {
        for (const int substeps : {1, 4}) {
            SCOPED_TRACE(testing::Message() << name << ", " << substeps << " substeps");
            Laboratory lab;
            const auto placeAt = [&](int step) {
                const Quat heading(Vec3(0, turn * step / 60, 0));
                return Mat4(velocity * (step / 60.0f) + heading * Vec3(3, 0, 0), heading);
            };
            const auto car = lab.AddCube(0, {3, 0, 0}), door = lab.AddCube(10, {5, 0, 0}),
                       drawer = lab.AddCube(10, {3, 2, 0});
            const auto hinge = lab.Join(JointKind::Hinge, {4, 0, 0}, {0, 1, 0}, door, car),
                       slider = lab.Join(JointKind::Slider, {3, 2, 0}, {1, 0, 0}, drawer, car);
            hinge->SetMaxTorque(1e6f);
            slider->SetMaxForce(1e6f);
            for (int step = 1; step <= 120; ++step) {
                car->SetMatrix(placeAt(step));
                lab.world->Step({.substeps = substeps});
            }
            const Mat4 next = placeAt(121);
            EXPECT_THAT(PositionOf(door), IsWithin(0.005f, next * Vec3(2, 0, 0)));
            EXPECT_THAT(PositionOf(drawer), IsWithin(0.005f, next * Vec3(0, 2, 0)));
            EXPECT_NEAR(hinge->GetPose(), 0, 0.1f);
            EXPECT_NEAR(slider->GetPose(), 0, 0.005f);

            car->SetMatrix(next); // a sudden halt
            for (int step = 0; step < 60; ++step) {
                lab.world->Step({.substeps = substeps});
                EXPECT_LE(door->GetVelocity().Dot(velocity), 1.3f * velocity.LengthSquared()) << step;
                EXPECT_GE(door->GetVelocity().Dot(velocity), -0.3f * velocity.LengthSquared()) << step;
            }
            EXPECT_THAT(PositionOf(door), IsWithin(0.005f, next * Vec3(2, 0, 0)));
        }
    }
}

TEST(Joints, StayWhereTheyAreOnAConveyorBeltAndWhenAllTheirPartsArePutElsewhere) {
    for (const int substeps : {1, 4}) {
        Laboratory lab;
        const auto belt = lab.AddCube(0, {}), gate = lab.AddCube(10, {2, 0, 0});
        const auto hinge = lab.Join(JointKind::Hinge, {1, 0, 0}, {0, 1, 0}, gate, belt);
        belt->SetVelocity({3, 0, 0});
        for (const float place : {0.0f, 0.5f, 50.0f}) {
            for (const auto& node : {belt, gate}) node->SetMatrix(Mat4(PositionOf(node) + Vec3(0, place, 0), Quat()));
            for (int step = 0; step < 60; ++step) lab.world->Step({.substeps = substeps});
            EXPECT_THAT(PositionOf(gate) - PositionOf(belt), IsWithin(0.005f, Vec3(2, 0, 0))) << place << " m";
        }
    }
}

TEST(Joints, HingesAndSlidersHoldTheirLimitsAndReachTheirTargets) {
    for (const bool hinge : {true, false}) {
        SCOPED_TRACE(hinge ? "hinge" : "slider");
        Laboratory lab;
        const auto arm = lab.AddCube(1, {1, 0, 0});
        const auto joint =
            hinge ? lab.Join(JointKind::Hinge, {}, {0, 0, 1}, arm) : lab.Join(JointKind::Slider, {}, {0, 2, 0}, arm);
        const float unit = hinge ? 30 : 1;
        const auto placeAt = [&](float pose) { return hinge ? Vec3(Cos(pose), Sin(pose), 0) : Vec3(1, pose, 0); };

        joint->SetLimits(-unit, 2 * unit);
        lab.Run(4);
        EXPECT_THAT(PositionOf(arm), IsWithin(0.02f, placeAt(-unit)));

        joint->SetMaxForce(200);
        joint->SetMaxTorque(200);
        joint->SetMotorSpeed(unit);
        joint->SetPose(9 * unit);
        lab.Run(1);
        EXPECT_NEAR(joint->GetPose(), 0, 0.1f * unit) << "at the motor's speed";
        lab.Run(3);
        EXPECT_NEAR(joint->GetPose(), 2 * unit, 0.02f * unit);
        EXPECT_THAT(PositionOf(arm), IsWithin(0.02f, placeAt(2 * unit)));

        joint->SetMaxForce(1);
        joint->SetMaxTorque(1);
        lab.Run(3);
        EXPECT_NEAR(joint->GetPose(), -unit, 0.02f * unit) << "too weak for the load";
    }
}

TEST(Joints, AChainKeepsItsLengthUnderAnyLoad) {
    const struct {
        int links;
        float linkMass, ballMass;
    } cases[] = {{3, 1, 100}, {3, 1, 1000}, {20, 0.1f, 10}, {20, 0.1f, 100}};
    for (const auto& [links, linkMass, ballMass] : cases) {
        for (const JointKind kind : {JointKind::Ball, JointKind::Hinge}) {
            for (const float angle : {0.0f, 45.0f, 90.0f}) {
                float stretches[2];
                for (const int iterations : {1, 10}) {
                    Laboratory lab;
                    const Vec3 way(Sin(angle), -Cos(angle), 0);
                    std::shared_ptr<PhysicsNode> last;
                    std::vector<std::shared_ptr<PhysicsJoint>> joints;
                    for (int i = 0; i <= links; ++i) {
                        const auto next = i < links
                                              ? lab.Add(CreateBoxCollider(0.05f, 0.25f, 0.05f), linkMass,
                                                        way * (0.3f * i + 0.15f), {0, 0, angle})
                                              : lab.Add(CreateSphereCollider(0.3f), ballMass, way * (0.3f * i + 0.3f));
                        joints.push_back(lab.Join(kind, way * 0.3f * i, {0, 0, 1}, next, last));
                        last = next;
                    }
                    const float length = PositionOf(last).Length();
                    float longest = 0;
                    for (int step = 0; step < 600; ++step) {
                        lab.world->Step({.iterations = iterations});
                        longest = Max(longest, PositionOf(last).Length());
                    }
                    stretches[iterations > 1] = longest / length - 1;
                    EXPECT_LT(longest, length * 1.15f) << links << " links, " << ballMass << " kg from " << angle;
                }
                if (angle == 45) {
                    EXPECT_LT(stretches[1], stretches[0]) << "stiffer with more iterations";
                }
            }
        }
    }
}

TEST(Joints, AChainHoldsAThingWithAnyNumberOfParts) {
    for (const int crystals : {5, 60, 300}) {
        Laboratory lab;
        std::vector<std::shared_ptr<PhysicsJoint>> joints;
        std::shared_ptr<PhysicsNode> last;
        for (int i = 0; i < 10; ++i) {
            const float top = -0.3f * i;
            const auto link = lab.Add(CreateBoxCollider(0.05f, 0.25f, 0.05f), 1, {0, top - 0.15f, 0});
            joints.push_back(lab.Join(JointKind::Ball, {0, top, 0}, {}, link, last));
            last = link;
        }
        const auto lamp = lab.Add(CreateCylinderCollider(1, 0.1f), 200, {0, -3.05f, 0});
        joints.push_back(lab.Join(JointKind::Ball, {0, -3, 0}, {}, lamp, last));
        for (int i = 0; i < crystals; ++i) {
            const Vec3 edge = Quat(Vec3(0, 360.0f * i / crystals, 0)) * Vec3(0.95f, 0, 0) + Vec3(0, -3.1f, 0);
            const auto crystal = lab.Add(CreateBoxCollider(0.02f, 0.1f, 0.02f), 0.05f, edge - Vec3(0, 0.1f, 0));
            joints.push_back(lab.Join(JointKind::Ball, edge, {}, crystal, lamp));
        }
        for (int step = 0; step < 120; ++step) {
            lab.Step();
            ASSERT_NEAR(PositionOf(lamp).y, -3.05f, 0.01f) << crystals << " crystals";
        }
    }
}

TEST(Joints, ANetOfAnySizeStaysClosedBelowAHeavyBall) {
    for (const int size : {5, 10, 14}) {
        Laboratory lab;
        std::vector<std::shared_ptr<PhysicsJoint>> joints;
        const auto join = [&](const Vec3& pivot, int plate, const std::shared_ptr<PhysicsNode>& parent) {
            joints.push_back(lab.Join(JointKind::Ball, pivot, {}, lab.nodes[plate], parent));
        };
        for (int i = 0; i < size * size; ++i) {
            const Vec3 place = Vec3(i % size, 0, i / size) * 0.5f;
            lab.Add(CreateBoxCollider(0.45f, 0.05f, 0.45f), 1, place);
            if (i % size > 0) join(place - Vec3(0.25f, 0, 0), i, lab.nodes[i - 1]);
            if (i >= size) join(place - Vec3(0, 0, 0.25f), i, lab.nodes[i - size]);
        }
        for (const int corner : {0, size - 1, size * size - size, size * size - 1})
            join(PositionOf(lab.nodes[corner]), corner, {});
        const float middle = (size - 1) * 0.25f;
        lab.Add(CreateSphereCollider(0.8f), 500, {middle, 0.9f, middle});

        float widest = 0;
        for (int step = 0; step < 180; ++step) {
            lab.Step();
            for (int i = 1; i < size * size; ++i) {
                if (i % size == 0) continue;
                const Vec3 left = lab.nodes[i - 1]->GetMatrix() * Vec3(0.25f, 0, 0),
                           right = lab.nodes[i]->GetMatrix() * Vec3(-0.25f, 0, 0);
                widest = Max(widest, (left - right).Length());
            }
        }
        EXPECT_LT(widest, 0.04f) << size;
    }
}

TEST(Joints, ARagdollComesToRest) {
    for (int fall = 0; fall < 10; ++fall) {
        Laboratory lab;
        lab.AddFloor();
        const Mat4 place({0, 1 + 0.2f * fall, 0}, Quat(Vec3(37, 71, 113) * fall));
        std::vector<std::shared_ptr<PhysicsJoint>> joints;
        const auto addLimb = [&](const Vec3& size, const Vec3& center, float mass,
                                 const std::shared_ptr<PhysicsNode>& body, const Vec3& joint, const Vec3& axis = {}) {
            const auto limb = lab.Add(CreateBoxCollider(size.x, size.y, size.z), mass, {});
            limb->SetMatrix(place * Mat4(center, Quat()));
            Set(limb, &BodySettings::damping, Vec2(0.1f, 0.1f));
            if (!body) return limb;
            const JointKind kind = axis == Vec3() ? JointKind::Ball : JointKind::Hinge;
            joints.push_back(lab.Join(kind, place * joint, place.TransformVector(axis), limb, body));
            joints.back()->SetLimits(kind == JointKind::Ball ? 50 : 0, kind == JointKind::Ball ? 30 : 130);
            return limb;
        };
        const auto chest = addLimb({0.35f, 0.6f, 0.2f}, {0, 1.2f, 0}, 30, nullptr, {});
        addLimb(Vec3(0.2f), {0, 1.62f, 0}, 5, chest, {0, 1.51f, 0});
        for (const float side : {-1, 1}) {
            const auto arm = addLimb({0.28f, 0.1f, 0.1f}, {side * 0.33f, 1.4f, 0}, 3, chest, {side * 0.18f, 1.4f, 0});
            addLimb({0.26f, 0.08f, 0.08f}, {side * 0.61f, 1.4f, 0}, 2, arm, {side * 0.475f, 1.4f, 0}, {0, side, 0});
            const auto thigh =
                addLimb({0.14f, 0.42f, 0.14f}, {side * 0.1f, 0.68f, 0}, 7, chest, {side * 0.1f, 0.9f, 0});
            addLimb({0.11f, 0.42f, 0.11f}, {side * 0.1f, 0.25f, 0}, 4, thigh, {side * 0.1f, 0.465f, 0}, {1, 0, 0});
        }
        int step = 0;
        while (!lab.Step()->bodies.empty() && step < 1800) ++step;
        EXPECT_LT(step, 1800) << fall;
    }
}

TEST(Joints, AHingeCountsWholeTurns) {
    Laboratory lab;
    const auto joint = lab.Join(JointKind::Hinge, {}, {0, 1, 0}, lab.AddCube(1, {}), lab.AddCube(0, {0.2f, 0, 0}));
    joint->SetMaxTorque(100);
    joint->SetMotorSpeed(360);
    joint->SetPose(750);
    lab.Run(3);
    EXPECT_NEAR(joint->GetPose(), 750, 0.5f);
    EXPECT_NEAR(lab.nodes[0]->GetMatrix().k.x + lab.nodes[1]->GetMatrix().k.x, Sin(30.0f), 0.01f);
}

TEST(Joints, ASpringSagsByHookesLawAndFrictionHolds) {
    Laboratory lab;
    const auto spring = lab.Join(JointKind::Slider, {}, {0, 1, 0}, lab.AddCube(2, {}));
    const auto stuck = lab.Join(JointKind::Slider, {}, {0, 1, 0}, lab.AddCube(2, {3, 0, 0}));
    spring->SetSpring(100, 15);
    stuck->SetFriction(25);
    lab.Run(3);
    EXPECT_NEAR(spring->GetPose(), -2 * G / 100, 0.005f);
    EXPECT_NEAR(stuck->GetPose(), 0, 0.005f);
}

TEST(Joints, ABallJointHoldsItsConeAndItsTwist) {
    Laboratory lab;
    const auto arm = lab.AddCube(1, {1, 0, 0});
    const auto joint = lab.Join(JointKind::Ball, {}, {}, arm);
    joint->SetLimits(30, 20);
    for (int i = 0; i < 240; ++i) {
        arm->AddTorque(arm->GetMatrix().i.xyz());
        lab.Step();
    }
    EXPECT_NEAR(PositionOf(arm).Length(), 1, 0.01f);
    EXPECT_NEAR(ACos(arm->GetMatrix().i.x), 30, 1);
    const Quat turn = arm->GetMatrix().GetQuaternion();
    EXPECT_NEAR(2 * ATan(-turn.x / turn.w), 20, 1);
}

TEST(Joints, AKinematicJointReachesItsTargetAndAPlaneKeepsItsBody) {
    Laboratory lab;
    const auto held = lab.AddCube(10, {}), puck = lab.AddCube(1, {0, 1, -5});
    const auto hand = lab.Join(JointKind::Kinematic, {}, {}, held),
               plane = lab.Join(JointKind::Plane, {}, {0, 1, 0}, puck);
    hand->SetTargetPosition({3, 2, 1});
    hand->SetTargetRotation(Quat(Vec3(20, 120, 0)));
    puck->SetVelocity({1, 1, 0});
    puck->SetOmega({1, 1, 1});
    lab.Run(2);
    EXPECT_THAT(PositionOf(held), IsWithin(0.01f, Vec3(3, 2, 1)));
    EXPECT_THAT(held->GetMatrix().GetRotation(), IsWithin(0.5f, Vec3(20, 120, 0)));
    EXPECT_THAT(PositionOf(puck), IsWithin(0.01f, Vec3(2, 1, -5)));
    EXPECT_THAT(puck->GetOmega(), IsWithin(0.01f, Vec3(0, 1, 0)));

    hand->Release();
    puck->DestroyBody();
    lab.Run(1);
    EXPECT_LT(PositionOf(held).y, -2);
}

} // namespace
} // namespace BrelkEngine::Testing
