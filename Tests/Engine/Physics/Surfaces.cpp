#include "Classes/Physics/PhysicsPlayer.h"
#include "Tests/Engine/Physics/Laboratory.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

constexpr int CELLS = 40;

/// Hills between 0 and 4 metres, over CELLS by CELLS metres around the origin.
float HillHeight(float x, float z) {
    return 2 + std::sin(x * 0.55f) + std::sin(z * 0.4f + 1);
}

std::shared_ptr<Collider> MakeHillyField() {
    const auto field = CreateHeightfieldCollider(nullptr, {CELLS, 4, CELLS});
    std::vector<uint16_t> samples;
    for (int z = 0; z < CELLS; ++z)
        for (int x = 0; x < CELLS; ++x)
            samples.push_back(Round(HillHeight(x - CELLS / 2, z - CELLS / 2) / 4 * UINT16_MAX));
    field->GetShape()->SetElevations(0, 0, CELLS, CELLS, std::make_shared<std::vector<uint16_t>>(std::move(samples)));
    return field;
}

/// The same hills as triangles.
std::shared_ptr<Collider> MakeHillyMesh() {
    std::vector<float> floats;
    for (int z = 0; z + 1 < CELLS; ++z)
        for (int x = 0; x + 1 < CELLS; ++x)
            for (const auto& [i, j] : {std::pair(0, 0), {0, 1}, {1, 1}, {1, 1}, {1, 0}, {0, 0}}) {
                const float px = x + i - CELLS / 2, pz = z + j - CELLS / 2;
                floats.insert(floats.end(), {px, HillHeight(px, pz), pz});
            }
    return MakeCollider(ShapeKind::Mesh, std::move(floats));
}

TEST(Surfaces, HoldSmallPropsFromAnyHeight) {
    const struct {
        const char* name;
        std::shared_ptr<Collider> collider;
        Mat4 placement;
    } floors[] = {
        {"mesh", MakeMeshFloor(50), {}},
        {"fine mesh", MakeMeshFloor(25, 500), {}},
        {"scaled mesh", MakeMeshFloor(5), Mat4({}, Quat(), Vec3(10, 1, 10))},
        {"terrain", CreateHeightfieldCollider(nullptr, {100, 1, 100}), {}},
        {"thin box", CreateBoxCollider(200, 0.1f, 200, 0, -0.05f, 0), {}},
    };
    for (const auto& [name, collider, placement] : floors) {
        Laboratory lab;
        const auto floor = lab.Add(collider, 0, {});
        floor->SetMatrix(placement);
        std::vector<std::pair<std::shared_ptr<PhysicsNode>, std::string>> props;
        for (const float size : {0.05f, 0.1f, 0.2f})
            for (const float height : {1.0f, 3.0f, 10.0f, 20.0f})
                for (const auto& shape : MakeProps(size)) {
                    const int place = props.size();
                    props.emplace_back(
                        lab.Add(shape, size * size * size * 500,
                                Vec3(place % 10 - 5.13f, height, place / 10 - 5.37f) * Vec3(1.3f, 1, 1.3f),
                                Vec3(place * 7, place * 13, 0)),
                        String(size) + " m from " + String(height) + " m, kind " + String(int(shape->GetKind())));
                }
        lab.Run(4);
        for (const auto& [prop, what] : props) EXPECT_GT(PositionOf(prop).y, 0) << what << " on " << name;
    }
}

TEST(Surfaces, LetSmallBoxesLieStillOnFineTriangles) {
    constexpr float SIZE = 0.2f;
    for (const int frequency : {30, 60}) {
        Laboratory lab;
        lab.Add(MakeMeshFloor(4, 80), 0, {});
        std::vector<Vec3> places;
        for (int i = 0; i < 16; ++i)
            lab.Add(CreateBoxCollider(SIZE, SIZE / 2, SIZE), 8, Vec3(i % 4 - 1.53f, 0.4f, i / 4 - 1.57f) * 0.5f,
                    {0, i * 7.0f, 0});
        const auto run = [&](int seconds) {
            for (int step = 0; step < seconds * frequency; ++step) lab.world->Step({.frequency = frequency});
        };
        run(4);
        for (const auto& node : lab.nodes) places.push_back(PositionOf(node));
        run(4);
        for (size_t i = 0; i < places.size(); ++i)
            EXPECT_THAT(PositionOf(lab.nodes[i]), IsWithin(0.002f, places[i])) << i << " at " << frequency << " Hz";
    }
}

TEST(Surfaces, KeepFastWheelsOnTheGroundOverSeams) {
    constexpr float RADIUS = 0.3f, LENGTH = 100, TILE = 4;
    const auto terrain = CreateHeightfieldCollider(nullptr, {LENGTH, 1, LENGTH}),
               brush = MakeHull({Vec3(TILE / -2, -1, TILE / -2), Vec3(TILE / 2, 0, TILE / 2)});
    const struct {
        std::shared_ptr<Collider> piece;
        float width, speed;
        int frequency;
    } cases[] = {{terrain, LENGTH, 30, 144}, {brush, TILE, 10, 30}};
    for (const auto& [piece, width, speed, frequency] : cases) {
        Laboratory lab;
        for (float x = width / 2; x < LENGTH; x += width)
            for (float z = width / 2; z < LENGTH; z += width) lab.Add(piece, 0, {x - LENGTH / 2, 0, z - LENGTH / 2});
        std::vector<std::shared_ptr<PhysicsNode>> wheels;
        for (int i = 0; i < 80; ++i) {
            const Quat heading(Vec3(0, 1, 0)); // a little across the seams
            const auto& wheel = wheels.emplace_back(lab.Add(CreateCylinderCollider(RADIUS, 0.2f, 0, 0, 0, 0, 0, 90), 12,
                                                            {i * 0.51f - 20, RADIUS, i * 0.07f - 49}));
            wheel->SetMatrix(Mat4(PositionOf(wheel), heading));
            wheel->SetVelocity(heading * Vec3(0, 0, speed));
            wheel->SetOmega(heading * Vec3(speed / RADIUS, 0, 0));
        }
        float highest = 0;
        for (int step = 0; step < 85 / speed * frequency; ++step) {
            lab.world->Step({.frequency = frequency});
            for (const auto& wheel : wheels) highest = Max(highest, PositionOf(wheel).y - RADIUS);
        }
        EXPECT_LT(highest, 0.005f) << frequency << " Hz";
    }
}

TEST(Surfaces, LeadFastWheelsIntoARamp) {
    constexpr float RADIUS = 0.3f, SPEED = 9, SLOPE = 3;
    for (const auto& shape : {CreateSphereCollider(RADIUS), CreateCylinderCollider(RADIUS, 0.2f, 0, 0, 0, 0, 0, 90)}) {
        Laboratory lab;
        const auto brush = MakeHull({Vec3(-50, -1, 0), Vec3(50, 0, 20)});
        lab.Add(brush, 0, {0, 0, -20});
        lab.Add(brush, 0, {}, {-SLOPE, 0, 0});
        std::vector<std::shared_ptr<PhysicsNode>> wheels;
        for (int i = 0; i < 40; ++i) {
            const auto& wheel = wheels.emplace_back(lab.Add(shape, 12, {i - 20.0f, RADIUS, i * 0.013f - 4}));
            wheel->SetVelocity({0, 0, SPEED});
            wheel->SetOmega({SPEED / RADIUS, 0, 0});
        }
        float rise = 0;
        for (int step = 0; step < 60; ++step) {
            lab.world->Step({.frequency = 60});
            for (const auto& wheel : wheels) rise = Max(rise, wheel->GetVelocity().y);
        }
        EXPECT_LT(rise, SPEED * Sin(2 * SLOPE)) << int(shape->GetKind());
    }
}

TEST(Surfaces, LetWheelsScrapeAlongAKerb) {
    constexpr float RADIUS = 0.3f, WIDTH = 0.2f, TILE = 4, LENGTH = 80;
    const auto tile = MakeHull({Vec3(-TILE / 2, -0.5f, -TILE / 2), Vec3(TILE / 2, 0, TILE / 2)}),
               kerb = MakeHull({Vec3(0, -0.3f, -TILE / 2), Vec3(0.3f, 0.3f, TILE / 2)});
    for (const int frequency : {30, 60, 144}) {
        float highest = 0;
        for (int run = 0; run < 10; ++run) {
            Laboratory lab;
            for (float z = 0; z < LENGTH; z += TILE) {
                lab.Add(tile, 0, {0, 0, z});
                lab.Add(kerb, 0, {0.5f, 0, z});
            }
            const auto wheel = lab.Add(CreateCylinderCollider(RADIUS, WIDTH, 0, 0, 0, 0, 0, 90), 12,
                                       {0.5f - WIDTH / 2, RADIUS, run * 0.13f});
            for (const auto& node : lab.nodes) Set(node, &BodySettings::kineticFriction, 0.1f);
            wheel->SetVelocity({0, 0, 10});
            wheel->SetOmega({10 / RADIUS, 0, 0});
            for (int step = 0; step < 5 * frequency; ++step) {
                wheel->AddForce({60, 0, 0});
                lab.world->Step({.frequency = frequency});
                highest = Max(highest, PositionOf(wheel).y - RADIUS);
            }
        }
        EXPECT_LT(highest, 0.02f) << frequency << " Hz";
    }
}

TEST(Surfaces, KeepBooksApartThatLieOnEachOther) {
    constexpr float THICKNESS = 0.03f;
    for (const int frequency : {30, 60}) {
        Laboratory lab;
        lab.AddFloor();
        const auto table = lab.Add(CreateBoxCollider(1.2f, 0.7f, 0.8f), 15, {0, 0.35f, 0});
        const auto book = CreateBoxCollider(0.24f, THICKNESS, 0.17f);
        const auto lower = lab.Add(book, 1, {0, 0.7f + THICKNESS / 2, 0}),
                   upper = lab.Add(book, 1, {0, 0.7f + THICKNESS * 1.5f, 0}, {0, 30, 0});
        float least = THICKNESS;
        for (int step = 0; step < 2 * frequency; ++step) {
            lab.world->Step({.frequency = frequency});
            least = Min(least, PositionOf(upper).y - PositionOf(lower).y);
        }
        EXPECT_GT(least, THICKNESS * 0.8f) << frequency << " Hz";
    }
}

TEST(Surfaces, ThinFloorsStopFastSmallBoxes) {
    const struct {
        int frequency;
        float thickness;
    } cases[] = {{30, 0.1f}, {60, 0.02f}};
    for (const auto& [frequency, thickness] : cases) {
        Laboratory lab;
        lab.Add(CreateBoxCollider(200, thickness, 200, 0, -thickness / 2, 0), 0, {});
        for (int i = 0; i < 400; ++i)
            lab.Add(CreateBoxCollider(0.1f, 0.1f, 0.1f), 1, Vec3(i % 20 - 10, 1 + 0.005f * i, i / 20 - 10) * 2,
                    Vec3(37, 71, 113) * i)
                ->SetVelocity({0, -60, 0});
        for (int step = 0; step < frequency; ++step) lab.world->Step({.frequency = frequency, .iterations = 10});
        const auto isBelow = [&](const auto& node) { return PositionOf(node).y < -thickness; };
        EXPECT_EQ(std::ranges::count_if(lab.nodes, isBelow), 0) << thickness << " m, " << frequency << " Hz";
    }
}

TEST(Surfaces, KeepThinThingsInARoom) {
    for (const bool isBrush : {false, true}) {
        Laboratory lab;
        const Quat lean(Vec3(20, 30, 10));
        const auto add = [&](const Vec3& size, const Vec3& place) {
            lab.Add(isBrush ? MakeHull(Aabb(size / -2, size / 2)) : CreateBoxCollider(size), 0, {})
                ->SetMatrix(Mat4(lean * place, lean));
        };
        for (const float side : {-1.0f, 1.0f}) {
            add({5, 0.2f, 5}, {0, side * 2.1f, 0});
            add({0.2f, 5, 5}, {side * 2.1f, 0, 0});
            add({5, 5, 0.2f}, {0, 0, side * 2.1f});
        }
        const size_t walls = lab.nodes.size();
        std::mt19937 random(1);
        const auto draw = [&] { return int(random() % 2001) / 1000.0f - 1; };
        const auto pick = [&] { return Vec3{draw(), draw(), draw()}; }; // braces keep the order
        for (int i = 0; i < 200; ++i) {
            const auto thing =
                i % 2 ? CreateCylinderCollider(0.0125f, 0.002f) : CreateBoxCollider(0.085f, 0.001f, 0.054f);
            const auto node = lab.Add(thing, 0.006f, lean * pick() * 1.5f, pick() * 180);
            node->SetVelocity(pick().Normalize() * 8);
            node->SetOmega(pick() * 15);
        }
        lab.Run(4);
        for (size_t i = walls; i < lab.nodes.size(); ++i) {
            const Vec3 place = Abs(lean.Inverse() * PositionOf(lab.nodes[i]));
            EXPECT_LT(std::max({place.x, place.y, place.z}), 2.05f) << (isBrush ? "brushes, " : "boxes, ") << i;
        }
    }
}

TEST(Surfaces, KeepWhatIsPressedDeepIntoThem) {
    constexpr float THICKNESS = 0.3f, SPEED = 3;
    const Vec3 corner(10, THICKNESS / 2, 10);
    for (const auto& floor : {CreateBoxCollider(corner * 2), MakeHull({-corner, corner}), MakeMeshFloor(10)}) {
        for (const int frequency : {30, 60, 144}) {
            for (int place = 0; place < 14; ++place) {
                Laboratory lab;
                lab.Add(floor, 0, {0, floor->GetKind() == ShapeKind::Mesh ? 0 : -THICKNESS / 2, 0});
                const auto crate = lab.AddCube(25, {0.2f, 0.5f, place * 0.05f}),
                           gate = lab.Add(CreateBoxCollider(4, 3, 0.4f), 0, {});
                const auto moveGate = [&](float from, float to) {
                    const int steps = Round(Abs(to - from) / SPEED * frequency);
                    for (int i = 0; i <= steps; ++i) {
                        gate->SetMatrix(Mat4({0, 1.5f + Mix(from, to, float(i) / steps), 0}, Quat()));
                        lab.world->Step({.frequency = frequency});
                        EXPECT_LT(crate->GetVelocity().Length(), 2 * SPEED) << place;
                    }
                };
                moveGate(1.5f, 0.1f);
                for (int step = 0; step < frequency; ++step) lab.world->Step({.frequency = frequency});
                moveGate(0.1f, 3);
                for (int step = 0; step < 3 * frequency; ++step) lab.world->Step({.frequency = frequency});
                EXPECT_NEAR(PositionOf(crate).y, 0.5f, 0.01f) << int(floor->GetKind()) << " at " << frequency << " Hz";
            }
        }
    }
}

TEST(Surfaces, LetDoorsAndBoardsFallFlatOnTriangles) {
    const auto terrain = CreateHeightfieldCollider(nullptr, {40, 1, 40});
    for (const Vec3& size : {Vec3(0.9f, 2, 0.04f), Vec3(0.5f, 1, 0.015f)}) {
        for (const auto& ground : {terrain, MakeMeshFloor(20, 40)}) {
            int sunk = 0;
            for (int run = 0; run < 20; ++run) {
                Laboratory lab;
                lab.Add(ground, 0, {});
                const auto board =
                    lab.Add(CreateBoxCollider(size), 12, {run * 0.13f, size.y / 2, run * 0.07f}, {0, run * 29.0f, 0});
                board->SetOmega(board->GetMatrix().GetQuaternion() * Vec3(0.3f, 0, 0));
                for (int step = 0; step < 6 * 30; ++step) lab.world->Step({.frequency = 30});
                sunk += PositionOf(board).y < size.z * 0.4f || Abs(board->GetMatrix().k.y) < 0.999f;
            }
            EXPECT_EQ(sunk, 0) << size << " on " << int(ground->GetKind());
        }
    }
}

TEST(Surfaces, LetALadderFallAndLieStillAtEveryRate) {
    std::vector<std::shared_ptr<Collider>> bars{CreateBoxCollider(3, 0.06f, 0.03f, 0, 0, -0.2f),
                                                CreateBoxCollider(3, 0.06f, 0.03f, 0, 0, 0.2f)};
    for (int rung = -4; rung <= 4; ++rung) bars.push_back(CreateBoxCollider(0.03f, 0.03f, 0.37f, rung * 0.33f));
    const auto ladder = CreateCompoundCollider(bars);
    for (const auto& ground : {CreateBoxCollider(40, 1, 40, 0, -0.5f), MakeMeshFloor(20, 66),
                               CreateHeightfieldCollider(nullptr, {40, 1, 40})}) {
        for (const int frequency : {20, 30, 60}) {
            float highest = 0;
            int awake = 0;
            for (int run = 0; run < 20; ++run) {
                Laboratory lab;
                lab.Add(ground, 0, {});
                const auto body = lab.Add(ladder, 10, {run * 0.13f, 1.6f, run * 0.07f},
                                          {run * 7.0f - 70, run * 29.0f, 30 - run * 3.0f});
                for (int step = 0; step < 10 * frequency; ++step) {
                    lab.world->Step({.frequency = frequency});
                    highest = Max(highest, PositionOf(body).y);
                }
                awake += !lab.world->Step({.frequency = frequency})->bodies.empty();
            }
            EXPECT_LT(highest, 1.8f) << frequency << " Hz on " << int(ground->GetKind());
            EXPECT_EQ(awake, 0) << frequency << " Hz on " << int(ground->GetKind());
        }
    }
}

TEST(Surfaces, HoldABoardThatIsPushedAgainstTheirEdgeFromBelow) {
    const Vec3 edge(2, 0, 0);
    for (const float angle : {20.0f, 45.0f, 70.0f}) {
        Laboratory lab;
        lab.world->SetGravity({});
        lab.Add(MakeMeshFloor(edge.x), 0, {});
        const Quat turn(Vec3(0, 0, angle));
        const Vec3 up = turn * Vec3(0, 1, 0), middle = edge - up * 0.06f + turn * Vec3(0.4f, 0, 0);
        const auto board = lab.Add(CreateBoxCollider(2, 0.1f, 0.3f), 10, middle, {0, 0, angle});
        for (int step = 0; step < 60; ++step) {
            board->AddPointForce(up * 60, edge, true);
            lab.Step();
        }
        EXPECT_THAT(PositionOf(board), IsWithin(0.05f, middle)) << angle;
    }
}

TEST(Surfaces, LiftSmallPropsWhenTheGameRaisesThem) {
    Laboratory lab;
    const auto lift = lab.Add(MakeMeshFloor(5), 0, {});
    const auto ball = lab.Add(CreateSphereCollider(0.04f), 0.1f, {0.3f, 0.1f, 0.2f});
    lab.Run(1);
    for (int i = 1; i <= 60; ++i) {
        lift->SetMatrix(Mat4({0, i * 0.1f, 0}, Quat()));
        lab.Step();
    }
    lab.Run(4); // the lift throws it up a little
    EXPECT_NEAR(PositionOf(ball).y, 6.04f, 0.02f);
}

TEST(Surfaces, CarryACarWithItsCabinAtTheSpeedOfItsWheels) {
    for (const auto& ground : {MakeHillyField(), MakeHillyMesh()}) {
        Laboratory lab;
        lab.Add(ground, 0, {});
        const Vec3 start(0, 5, -14);
        const auto car = lab.Add(CreateBoxCollider(1.6f, 0.5f, 3.6f), 1000, start),
                   cabin = lab.Add(CreateBoxCollider(1.4f, 0.6f, 1.6f), 0, start + Vec3(0, 0.45f, 0));
        cabin->SetCarrier(car);
        std::vector<std::shared_ptr<PhysicsJoint>> axles;
        for (const float x : {-1.0f, 1.0f}) {
            for (const float z : {-1.2f, 1.2f}) {
                const Vec3 place = start + Vec3(x, -0.3f, z);
                const auto wheel = lab.Add(CreateCylinderCollider(0.4f, 0.25f), 20, place, {0, 0, 90});
                axles.push_back(lab.Join(JointKind::Hinge, place, {1, 0, 0}, wheel, car));
                axles.back()->SetMaxTorque(400);
                axles.back()->SetMotorSpeed(360);
                axles.back()->SetPose(1e6f);
            }
        }
        const auto drive = [&](float seconds) {
            for (int step = 0; step < seconds * 60; ++step) {
                cabin->SetMatrix(car->GetMatrix() * Mat4({0, 0.45f, 0}, Quat()));
                lab.Step();
                const Vec3 place = PositionOf(car);
                ASSERT_GT(place.y, HillHeight(place.x, place.z) + 0.3f) << step;
            }
        };
        drive(2);
        const Vec3 before = PositionOf(car);
        drive(5);
        EXPECT_NEAR((PositionOf(car) - before).Length(), 5 * 2 * PI * 0.4f, 2) << int(ground->GetKind());
        EXPECT_GT(car->GetMatrix().j.y, 0.8f);
    }
}

TEST(Surfaces, HoldFiveHundredPropsWhileAPlayerWalksThroughThem) {
    for (const auto& ground : {MakeHillyField(), MakeHillyMesh()}) {
        SCOPED_TRACE(int(ground->GetKind()));
        Laboratory lab;
        lab.Add(ground, 0, {});
        std::mt19937 random(1);
        const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
        for (int i = 0; i < 500; ++i) {
            const float size = between(0.05f, 0.6f);
            const auto props = MakeProps(size);
            lab.Add(props[i % props.size()], size * size * size * between(50, 1000),
                    {between(-5, 5), 5 + i * 0.04f, between(-5, 5)}, {between(0, 360), between(0, 360), 0});
        }
        const auto player = std::make_shared<PhysicsPlayer>(lab.world, std::weak_ptr<Entity>(),
                                                            BodySettings{.mass = 70, .collisionType = COLLISION_PROP},
                                                            Mat4({-9, 5, 0}, Quat()));
        player->Build();
        lab.Run(4);
        player->SetInput({.angle = 90, .move = 3, .maxaccel = 24, .maxdecel = 60});
        for (int step = 0; PositionOf(player).x < 5; ++step) {
            ASSERT_LT(step, 900) << PositionOf(player);
            lab.Step();
            ASSERT_GT(PositionOf(player).y, HillHeight(PositionOf(player).x, PositionOf(player).z) - 0.3f) << step;
        }
        int lost = 0;
        for (const auto& node : lab.nodes) {
            const Vec3 place = PositionOf(node);
            const bool overGround = Max(Abs(place.x), Abs(place.z)) < CELLS / 2 - 2;
            lost += node != lab.nodes.front() && overGround && place.y < HillHeight(place.x, place.z) - 0.1f;
        }
        EXPECT_EQ(lost, 0);
    }
}

} // namespace
} // namespace BrelkEngine::Testing
