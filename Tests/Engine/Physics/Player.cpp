#include "Classes/Models/Primitives.h"
#include "Classes/Physics/PhysicsPlayer.h"
#include "Tests/Engine/Physics/Laboratory.h"

#include <functional>

namespace BrelkEngine::Testing {
namespace {

struct Walker : Laboratory {
    explicit Walker(const std::shared_ptr<Collider>& floor = {}) {
        floor ? Add(floor, 0, {}) : AddFloor();
        player->Build();
        Run(0.5f);
    }

    void Walk(float angle, float speed, float seconds, bool crouch = false) {
        player->SetInput({.angle = angle, .move = speed, .crouch = crouch, .maxaccel = 24, .maxdecel = 60});
        Run(seconds);
    }

    Vec3 Position() const { return PositionOf(player); }

    std::shared_ptr<PhysicsPlayer> player = std::make_shared<PhysicsPlayer>(
        world, std::weak_ptr<Entity>(), BodySettings{.mass = 70, .collisionType = COLLISION_PROP},
        Mat4({0, 0.2f, 0}, Quat()));
};

/// Ground that rises along Z as the points say, which are Z and Y.
std::shared_ptr<Collider> MakeProfile(const std::vector<Vec2>& points) {
    std::vector<float> floats;
    for (size_t i = 1; i < points.size(); ++i)
        for (const auto& [x, end] : {std::pair(-4, 1), {-4, 0}, {4, 0}, {4, 0}, {4, 1}, {-4, 1}})
            for (const float value : {static_cast<float>(x), points[i - end].y, points[i - end].x})
                floats.push_back(value);
    return MakeCollider(ShapeKind::Mesh, std::move(floats));
}

TEST(Player, WalksAlongItsHeadingOnEveryFloorThenRests) {
    for (const auto& floor : {std::shared_ptr<Collider>(), MakeMeshFloor(30), MakeHull(Aabb(-30, -1, -30, 30, 0, 30)),
                              CreateHeightfieldCollider(nullptr, {32, 1, 32})}) {
        Walker walker(floor);
        walker.Walk(90, 4, 0);
        for (int i = 0; i < 120; ++i) {
            walker.Step();
            ASSERT_FALSE(walker.player->Describe().airborne) << "step " << i;
        }
        EXPECT_THAT(walker.Position(), IsWithin(0.05f, Vec3(8, 0, 0)));
        walker.Walk(90, 0, 0.5f);
        EXPECT_TRUE(walker.Step()->bodies.empty());

        walker.nodes.front()->DestroyBody();
        walker.Run(1);
        EXPECT_LT(walker.Position().y, -4);
    }
}

TEST(Player, ClimbsItsStepHeightAndNoHigher) {
    for (const float height : {0.2f, 0.5f, 0.53f, 0.6f, 1.5f}) {
        Walker walker;
        walker.Add(CreateBoxCollider(10, height, 10), 0, {0, height / 2, 7});
        walker.Walk(0, 1, 3);
        EXPECT_THAT(walker.Position(), IsWithin(0.1f, height < 0.51f ? Vec3(0, height, 3) : Vec3(0, 0, 1.6f)))
            << height;
    }
}

TEST(Player, ClimbsWhatIsNoHigherThanAStepWhateverItsSides) {
    const auto kerb = [](float height, float run) {
        return MakeProfile({{2, 0}, {2 + run, height}, {3, height}, {3 + run, 0}});
    };
    const struct {
        const char* name;
        std::shared_ptr<Collider> collider;
    } things[] = {
        {"a kerb at 60 degrees", kerb(0.12f, 0.07f)},
        {"a high kerb at 50 degrees", kerb(0.5f, 0.42f)},
        {"a pipe", CreateCylinderCollider(0.15f, 8, {0, 0.15f, 2.5f}, {0, 0, 90})},
        {"a boulder", CreateSphereCollider(0.5f, 0, 0, 2.5f)},
        {"a bench that leans inwards", CreateConvexHullCollider({{-4, 0, 2.4f},
                                                                 {4, 0, 2.4f},
                                                                 {-4, 0, 2.6f},
                                                                 {4, 0, 2.6f},
                                                                 {-4, 0.4f, 2.2f},
                                                                 {4, 0.4f, 2.2f},
                                                                 {-4, 0.4f, 2.8f},
                                                                 {4, 0.4f, 2.8f}})},
    };
    for (const auto& [name, collider] : things) {
        for (const int frequency : {20, 144}) {
            for (const float speed : {0.0f, -5.0f}) { // of a train on which it lies
                SCOPED_TRACE(testing::Message() << name << " at " << frequency << " Hz, on a train at " << speed);
                Walker walker;
                const auto thing = walker.Add(collider, 0, {});
                int step = 0;
                const auto run = [&](float walk, float seconds) {
                    walker.Walk(0, walk, 0);
                    for (int i = 0; i < Round(seconds * frequency); ++i) {
                        const Mat4 place({0, 0, speed * ++step / frequency}, Quat());
                        for (const auto& scenery : {walker.nodes.front(), thing}) scenery->SetMatrix(place);
                        walker.world->Step({.frequency = frequency});
                    }
                    return walker.Position().z - speed * step / frequency;
                };
                float top = 0;
                for (int pause = 0; pause < 12; ++pause) {
                    run(3, 0.15f);
                    const float stop = run(0, 0.3f);
                    EXPECT_NEAR(run(0, 0.5f), stop, 0.005f);
                    top = Max(top, walker.Position().y);
                }
                EXPECT_GT(run(3, 0.1f), 4);
                EXPECT_GT(top, 0.1f);
            }
        }
    }
}

TEST(Player, ClimbsNoSteepHillByItsLedges) {
    std::vector<Vec2> ledges{{-9, 0}, {2, 0}}, steepening{{-9, 0}};
    while (ledges.back().y < 3) {
        ledges.push_back(ledges.back() + Vec2(0.2f, 0.35f));
        ledges.push_back(ledges.back() + Vec2(0.08f, 0));
    }
    for (float z = 0; z < 4; z += 0.1f) steepening.push_back({z, z * z / 2});
    for (const auto& [profile, height] : {std::pair(ledges, 0.0f), {steepening, 0.5f}}) {
        Walker walker(MakeProfile(profile));
        for (const float speed : {1.0f, 5.0f}) {
            walker.Walk(0, speed, 4);
            EXPECT_NEAR(walker.Position().y, height, 0.1f) << speed;
        }
    }
}

TEST(Player, ClimbsNoSteepBlockAtItsCorners) {
    for (const float slope : {60.0f, 75.0f, 85.0f}) {
        for (const int rows : {1, 20, 40}) {
            std::vector<float> floats;
            for (int i = 0; i < 4 * rows; ++i) {
                for (const auto& [side, row] : {std::pair(0, 0), {0, 1}, {1, 1}, {1, 1}, {1, 0}, {0, 0}}) {
                    const float height = 3.0f * (i / 4 + row) / rows, half = 2 - height / Tan(slope);
                    const Vec3 corner = Quat(Vec3(0, 90.0f * (i + side), 0)) * Vec3(half, height, half);
                    floats.insert(floats.end(), {corner.x, corner.y, corner.z});
                }
            }
            const auto block = MakeCollider(ShapeKind::Mesh, floats);
            for (const float angle : {20.0f, 25.0f, 35.0f, 45.0f, 60.0f}) {
                Walker walker;
                walker.Add(block, 0, Vec3(2, 0, 2) + Quat(Vec3(0, angle, 0)) * Vec3(0, 0, 2));
                walker.Walk(angle, 5, 0);
                float top = 0;
                for (int step = 0; step < 90; ++step) {
                    walker.Step();
                    top = Max(top, walker.Position().y);
                }
                EXPECT_NEAR(top, 0, 0.1f) << slope << " degrees, " << rows << " rows, from " << angle;
            }
        }
    }
}

TEST(Player, ClimbsStairsOf42DegreesWhoseSidesSlope) {
    for (const float run : {0.02f, 0.05f, 0.08f}) {
        std::vector<Vec2> steps{{-9, 0}};
        for (int i = 0; i < 15; ++i) {
            steps.push_back({1 + i * 0.22f, i * 0.2f});
            steps.push_back({1 + i * 0.22f + run, i * 0.2f + 0.2f});
        }
        steps.push_back({9, 3});
        Walker walker(MakeProfile(steps));
        walker.Walk(10, 3, 2.2f);
        EXPECT_NEAR(walker.Position().y, 3, 0.01f) << run;
    }
}

TEST(Player, KicksABallInsteadOfClimbingIt) {
    Walker walker;
    const auto ball = walker.Add(CreateSphereCollider(0.11f), 0.43f, {0, 0.11f, 1});
    walker.Walk(0, 1, 3);
    EXPECT_GT(PositionOf(ball).z, 2.5f);
    EXPECT_NEAR(walker.Position().y, 0, 0.01f);
}

TEST(Player, ClimbsGentleSlopesOnly) {
    for (const float slope : {30.0f, 60.0f}) {
        Walker walker;
        walker.Add(CreateBoxCollider(10, 1, 20, 0, -0.5f, 10), 0, {0, 0, 1}, {-slope, 0, 0});
        walker.Walk(0, 4, 2);
        walker.Walk(0, 0, 1);
        const Vec3 reached = walker.Position();
        EXPECT_EQ(reached.y > 2.5f, slope < 45) << reached;
        EXPECT_EQ(reached.y < 0.05f, slope > 45) << reached;
        walker.Run(1);
        EXPECT_THAT(walker.Position(), IsWithin(0.01f, reached));
    }
}

TEST(Player, KeepsItsFeetOnTheGroundOnTheWayDown) {
    constexpr float TOP = 3;
    struct Way {
        const char* name;
        float speed, rise, tread; ///< Of the steps; a slope has small ones.
    };
    for (const auto& [name, speed, rise, tread] :
         {Way{"stairs", 3, 0.18f, 0.28f}, {"high steps", 5, 0.4f, 0.6f}, {"a slope", 6, 0.01f, 0.016f}}) {
        Walker walker;
        walker.Add(CreateBoxCollider(4, TOP, 4), 0, {0, TOP / 2, 0});
        const int count = static_cast<int>(TOP / rise);
        std::vector<std::shared_ptr<Collider>> steps;
        for (int i = 1; i < count; ++i) {
            const float height = TOP - i * rise;
            steps.push_back(CreateBoxCollider(4, height, tread, 0, height / 2, 2 + (i - 0.5f) * tread));
        }
        walker.Add(CreateCompoundCollider(steps), 0, {});
        walker.player->SetMatrix(Mat4({0, TOP, 0}, Quat()));
        walker.Run(0.2f);

        const float halfway = 2 + count * tread / 2;
        walker.Walk(0, speed, 0);
        for (int step = 0; step < 600 && walker.Position().z < halfway; ++step) {
            walker.Step();
            ASSERT_FALSE(walker.player->Describe().airborne) << name << " at " << walker.Position();
        }
        const Vec3 stop = walker.Position();
        walker.Walk(0, 0, 0.5f);
        EXPECT_LT(walker.Position().z - stop.z, 0.4f) << name;
        const float height = walker.Position().y;
        EXPECT_NEAR(height, TOP / 2, 0.5f) << name;

        walker.player->SetInput({.jump = 4});
        walker.Run(0.2f);
        EXPECT_GT(walker.Position().y, height + 0.3f) << name;
    }
}

TEST(Player, RunsOverTheTopOfARampWithoutAHop) {
    Walker walker;
    walker.Add(CreateBoxCollider(4, 1, 8, 0, -0.5f, -4), 0, {0, 2, 8}, {-20, 0, 0}); // its upper edge is 2 m up
    walker.Add(CreateBoxCollider(4, 2, 20), 0, {0, 1, 18});
    walker.Walk(0, 6, 0);
    for (int step = 0; step < 150; ++step) {
        walker.Step();
        ASSERT_FALSE(walker.player->Describe().airborne) << walker.Position();
    }
    EXPECT_NEAR(walker.Position().y, 2, 0.01f);
}

TEST(Player, LeavesTheGroundWhenItIsThrownOrComesToALedge) {
    Walker walker;
    walker.player->ApplyImpulse({0, 70 * 4, 0});
    walker.Run(0.3f);
    EXPECT_GT(walker.Position().y, 0.5f);

    walker.Add(CreateBoxCollider(2, 0.6f, 2), 0, {0, 0.3f, -20});
    walker.player->SetMatrix(Mat4({0, 0.6f, -20}, Quat()));
    walker.Run(0.2f);
    walker.Walk(90, 3, 0.55f);
    EXPECT_TRUE(walker.player->Describe().airborne) << walker.Position();
}

TEST(Player, SlidesAlongAWallOfAnyLengthAndHeight) {
    constexpr float SPEED = 4;
    const struct {
        float bottom, top;
    } walls[] = {{0, 4}, {0, 1.2f}, {0.9f, 1.2f}, {1, 4}};
    for (const auto& [bottom, top] : walls) {
        for (const float length : {40.0f, 100.0f}) {
            const Vec3 size(length, top - bottom, 1);
            const std::pair<const char*, std::shared_ptr<Collider>> pieces[] = {
                {"box", CreateBoxCollider(size)},
                {"brush", MakeHull(Aabb(size / -2, size / 2))},
                {"triangles", CreateMeshCollider(CreateBox(nullptr, size.x, size.y, size.z))}};
            for (const auto& [name, piece] : pieces) {
                for (const float angle : {45.0f, 80.0f}) {
                    Walker walker;
                    walker.Add(piece, 0, {length / 3, (bottom + top) / 2, 1.5f});
                    walker.Walk(angle, SPEED, 2);
                    SCOPED_TRACE(testing::Message() << angle << " degrees at " << name << ", " << length << " m long, "
                                                    << String(bottom) << " to " << String(top) << " m high");
                    float slowest = SPEED, farthest = 0;
                    for (int step = 0; step < 240; ++step) {
                        const Vec3 before = walker.Position();
                        walker.Step();
                        slowest = Min(slowest, (walker.Position() - before).x * 60);
                        farthest = Max(farthest, Abs(walker.Position().z - 0.6f));
                    }
                    EXPECT_GT(slowest, SPEED * 0.8f);
                    EXPECT_LT(farthest, 0.01f);
                }
            }
        }
    }
}

TEST(Player, WalksAtAWallOnMovingGroundAsOnStillGround) {
    for (const float angle : {-30.0f, 0.0f, 30.0f}) {
        float way = 0; // beside that of the ground
        for (const float speed : {0.0f, 0.5f, 3.0f}) {
            Walker walker;
            walker.Add(CreateBoxCollider(60, 4, 1), 0, {0, 2, 1.5f});
            walker.nodes.front()->SetVelocity({speed, 0, 0});
            walker.Walk(angle, 4, 1);
            const float start = walker.Position().x;
            walker.Run(1);
            const float own = walker.Position().x - start - speed;
            if (speed == 0) way = own;
            EXPECT_NEAR(own, way, 0.01f) << angle << " degrees at " << speed;
        }
    }
}

TEST(Player, ComesToRestWhereThereIsNoWayOn) {
    struct Place {
        const char* name;
        std::function<void(Walker&)> build;
    };
    const auto wall = [](Walker& walker, float angle) { // beside the way to z = 2
        const Quat turn(Vec3(0, angle, 0));
        walker.Add(CreateBoxCollider(1, 4, 9), 0, Vec3(0, 2, 2) + turn * Vec3(angle < 0 ? 0.5f : -0.5f, 0, -4),
                   {0, angle, 0});
    };
    const Place places[] = {
        {"a corner", [&](Walker& walker) { wall(walker, -45), wall(walker, 35); }},
        {"a wide corner", [&](Walker& walker) { wall(walker, -80), wall(walker, 75); }},
        {"a narrow corner", [&](Walker& walker) { wall(walker, -20), wall(walker, 25); }},
        {"pillars",
         [](Walker& walker) {
             for (const float x : {-0.8f, 0.8f}) walker.Add(CreateCylinderCollider(0.5f, 4), 0, {x, 2, 2});
         }},
        {"a sloping ceiling",
         [](Walker& walker) { walker.Add(CreateBoxCollider(20, 1, 20, 0, 0.5f, 0), 0, {0, 1, 4}, {30, 0, 0}); }},
        {"a step below a ceiling",
         [](Walker& walker) {
             walker.Add(CreateBoxCollider(20, 0.3f, 20), 0, {0, 0.15f, 12});
             walker.Add(CreateBoxCollider(20, 1, 20), 0, {0, 2.5f, 12});
         }},
    };
    for (const auto& [name, build] : places) {
        Walker walker;
        build(walker);
        walker.Walk(0, 5, 1);
        const Vec3 place = walker.Position();
        EXPECT_GT(place.z, 0.3f) << name;
        EXPECT_LT(place.z, 2.3f) << name;
        for (int step = 0; step < 60; ++step) {
            walker.Step();
            ASSERT_THAT(walker.Position(), IsWithin(1e-4f, place)) << name;
        }
    }
}

TEST(Player, HitsWallsHoweverFastItRuns) {
    for (const int frequency : {10, 60}) {
        for (const float speed : {5.0f, 30.0f, 100.0f}) {
            for (const auto& [angle, distance] : {std::pair(0.0f, 2.0f), {0, 20}, {40, 20}}) {
                Walker walker(CreateBoxCollider(2000, 1, 2000, 0, -0.5f, 0));
                walker.Add(CreateBoxCollider(2000, 4, 0.02f), 0, {0, 2, distance});
                walker.player->SetInput({.angle = angle, .move = speed, .maxaccel = 1e4f});
                for (int step = 0; step < 8 * frequency; ++step) walker.world->Step({.frequency = frequency});
                EXPECT_NEAR(walker.Position().z, distance - 0.4f, 0.02f) << speed << " m/s at " << frequency << " Hz";
            }
        }
    }
}

TEST(Player, FallsBesideWallsAndDownSteepFaces) {
    Walker walker;
    walker.Add(CreateBoxCollider(40, 10, 1), 0, {0, 5, 1});
    walker.Walk(0, 4, 1);
    walker.player->SetInput({.move = 4, .jump = 5, .maxaccel = 24, .maxdecel = 60});
    walker.Run(0.3f);
    EXPECT_GT(walker.Position().y, 0.8f);
    walker.Run(1);
    EXPECT_NEAR(walker.Position().y, 0, 0.01f);

    for (const float side : {-1.0f, 1.0f})
        walker.Add(CreateBoxCollider(20, 1, 20, 0, -0.5f, 0), 0, {0, 10, -30 + side * 5}, {-side * 60, 0, 0});
    walker.player->SetMatrix(Mat4({0, 16, -28}, Quat()));
    walker.Walk(0, 0, 4);
    EXPECT_THAT(walker.Position(), IsWithin(0.1f, Vec3(0, 1.95f, -30)));
    EXPECT_FALSE(walker.player->Describe().airborne) << "wedged in a ditch, it must be able to jump";
}

TEST(Player, JumpsOnceAsHighAsItsLaunchSpeedAllows) {
    for (const int frequency : {60, 120}) {
        Walker walker;
        walker.player->SetInput({.jump = 5});
        float top = 0;
        for (int i = 0; i < 2 * frequency; ++i) {
            walker.world->Step({.frequency = frequency});
            top = Max(top, walker.Position().y);
        }
        EXPECT_NEAR(top, 5 * 5 / (2 * G), 0.06f);
        EXPECT_NEAR(walker.Position().y, 0, 0.01f);
    }
}

TEST(Player, SteersAsWellInTheAirAtAnyRate) {
    for (const int frequency : {30, 60, 144}) {
        Walker walker;
        const auto run = [&](float speed, float jump, float seconds) {
            walker.player->SetInput({.move = speed, .jump = jump, .maxaccel = 10, .maxdecel = 10});
            for (int i = 0; i < Round(seconds * frequency); ++i) walker.world->Step({.frequency = frequency});
        };
        run(5, 0, 1);
        const float start = walker.Position().z;
        run(5, 5, 0.1f);
        run(-5, 0, 0.8f);
        EXPECT_NEAR(walker.Position().z - start, 1, 0.1f) << frequency;
    }
}

TEST(Player, SlipsPastTheFreeEdgeOfADoor) {
    for (const float open : {40.0f, 90.0f, 130.0f}) {
        for (const float offset : {-0.02f, -0.01f, 0.01f, 0.02f}) {
            Walker walker;
            walker.Add(CreateBoxCollider(1, 2, 0.05f, 0.5f, 1, 0), 0, {-Cos(open), 0.02f, 4 - Sin(open)},
                       {0, -open, 0});
            const Vec3 goal(offset, 0, 8);
            walker.player->SetMatrix(Mat4({offset, 0, 0}, Quat()));
            for (int step = 0; step < 300 && walker.Position().z < 7; ++step) {
                const Vec3 way = goal - walker.Position();
                walker.Walk(ATan(way.x, way.z), 3, 1 / 60.0f);
            }
            EXPECT_GE(walker.Position().z, 7) << open << " degrees, " << offset;
        }
    }
}

TEST(Player, CrouchesUnderACeilingAndStandsOnlyBeyondIt) {
    Walker walker;
    walker.Add(CreateBoxCollider(10, 1, 4), 0, {0, 1.9f, 4});
    walker.Walk(0, 4, 1);
    EXPECT_NEAR(walker.Position().z, 1.6f, 0.02f);
    walker.Walk(0, 4, 0.5f, true);
    walker.Walk(0, 0, 0.5f);
    EXPECT_TRUE(walker.player->Describe().crouched);
    walker.Walk(0, 4, 1);
    EXPECT_FALSE(walker.player->Describe().crouched);
}

TEST(Player, StandsAndMakesRoomWhenItIsPutIntoACrowd) {
    Walker walker;
    const Vec3 place(0, 0, 5);
    PhysicsPlayer other(walker.world, std::weak_ptr<Entity>(), walker.player->GetSettings(), Mat4(place, Quat()));
    other.Build();
    walker.player->SetMatrix(Mat4(place + Vec3(0.3f, 0, 0), Quat()));
    walker.Step();
    EXPECT_FALSE(other.Describe().crouched || walker.player->Describe().crouched);
    for (int step = 0; step < 30; ++step) walker.world->Step({.frequency = 30});
    EXPECT_GT((walker.Position() - other.GetMatrix().GetPosition()).Length(), 0.75f);
}

TEST(Player, PushesWhatItHasTheStrengthFor) {
    for (const float mass : {10.0f, 1000.0f}) {
        Walker walker;
        const auto crate = walker.Add(CreateBoxCollider(3, 1, 2), mass, {0, 0.5f, 2});
        walker.Walk(0, 2, 2);
        EXPECT_EQ(PositionOf(crate).z > 4, mass < 100) << PositionOf(crate);
        EXPECT_EQ(PositionOf(crate).z < 2.05f, mass > 100) << PositionOf(crate);
    }
}

TEST(Player, DrivesNoCartByPushingAtItFromWithin) {
    Walker walker;
    const Vec3 place(0, 5, 0);
    const auto cart = walker.Add(
        CreateCompoundCollider({CreateBoxCollider(2, 0.2f, 4, 0, -0.1f, 0), CreateBoxCollider(2, 2, 0.1f, 0, 1, 2)}),
        100, place);
    const auto rails = walker.Join(JointKind::Slider, place, {0, 0, 1}, cart);
    walker.player->SetMatrix(Mat4(place, Quat()));
    walker.Walk(0, 3, 2);
    EXPECT_THAT(PositionOf(cart), IsWithin(0.01f, place));
    EXPECT_NEAR(walker.Position().z, 1.55f, 0.01f);
}

TEST(Player, KnocksOverASignWhoseFootItStepsOn) {
    Walker walker;
    walker.Add(CreateCompoundCollider({CreateBoxCollider(0.6f, 0.1f, 0.6f, 0, 0.05f, 0),
                                       CreateBoxCollider(0.06f, 1.6f, 0.06f, 0, 0.9f, 0),
                                       CreateBoxCollider(0.6f, 0.6f, 0.05f, 0, 1.6f, 0)}),
               15, {0, 0, 2});
    walker.Walk(0, 3, 2);
    EXPECT_GT(walker.Position().z, 3);
}

TEST(Player, RollsNoBarrelAwayThatLiesAlongASlope) {
    for (const float aside : {0.01f, 0.03f}) {
        Walker walker;
        walker.Add(CreateBoxCollider(9, 1, 9), 0, {0, 0.5f, 0}, {0, 0, 4});
        const auto barrel = walker.Add(CreateCylinderCollider(0.3f, 1, {}, {0, 0, 90}), 60, {0, 1.32f, 0}, {0, 0, 4});
        walker.player->SetMatrix(Mat4({0.35f, 1.75f, aside}, Quat()));
        walker.Walk(0, 0, 5);
        EXPECT_NEAR(PositionOf(barrel).z, 0, 0.15f) << aside;
    }
}

TEST(Player, WeighsOnWhatItStandsOn) {
    // On the raised side of a see-saw, and at its end, also where that leans sideways.
    for (const auto& [place, slope] : {std::pair(2.0f, 0.0f), {2.8f, 0.0f}, {2.8f, 5.0f}}) {
        for (const float mass : {50.0f, 110.0f}) {
            Walker walker;
            const auto board = walker.Add(CreateBoxCollider(6, 0.1f, 1), 40, {0, 1, 0}, {slope, 0, 0});
            const auto hinge = walker.Join(JointKind::Hinge, {0, 1, 0}, Quat(Vec3(slope, 0, 0)) * Vec3(0, 0, 1), board);
            walker.Add(CreateBoxCollider(0.5f, 0.5f, 0.5f), mass, {-2, 1.3f, 0}, {slope, 0, 0});
            walker.player->SetMatrix(Mat4({0, 0, 9}, Quat()));
            walker.Run(1);
            walker.player->SetMatrix(Mat4(board->GetMatrix() * Vec3(place, 0.3f, 0), Quat()));
            walker.Walk(0, 0, 3);
            const float height = (board->GetMatrix() * Vec3(2, 0, 0)).y;
            EXPECT_EQ(height < 0.7f, mass < 70) << height << " at " << place << ", " << slope << " degrees";
            EXPECT_EQ(height > 1.3f, mass > 70) << height << " at " << place << ", " << slope << " degrees";
        }
    }
}

TEST(Player, WeighsAsMuchWalkingUphillAsStanding) {
    for (const float slope : {0.0f, 20.0f, 40.0f}) {
        for (const float speed : {0.0f, 3.0f, -3.0f}) {
            Walker walker;
            const auto ramp = walker.Add(CreateBoxCollider(4, 1, 40, 0, -0.5f, 0), 1e4f, {0, 50, 0}, {-slope, 0, 0});
            Set(ramp, &BodySettings::gravityMode, false);
            walker.player->SetMatrix(Mat4({0, 50.2f, 0}, Quat()));
            walker.Walk(0, speed, 1);
            const float before = ramp->GetVelocity().y;
            walker.Run(1);
            EXPECT_NEAR((before - ramp->GetVelocity().y) * 1e4f / G, 70, 1) << slope << " degrees at " << speed;
        }
    }
}

TEST(Player, IsSetBesideSceneryThatAppearsAroundItAndStaysThere) {
    for (const float x : {0.0f, 0.3f, 0.8f, 1.2f}) {
        Walker walker;
        walker.Walk(0, 0, 0);
        walker.Add(CreateBoxCollider(2, 2, 2), 0, {x, 1, 0});
        walker.Run(1);
        const Vec3 place = walker.Position();
        EXPECT_LT(Abs(place.x - x), 1.6f) << x;
        EXPECT_LT(Abs(place.z), 1.6f) << x;
        walker.Run(1);
        EXPECT_THAT(walker.Position(), IsWithin(0.001f, place)) << x;
    }
}

TEST(Player, DoesNotDriftWhileItWalksStraightAtAWall) {
    for (const float angle : {0.0f, 30.0f, 45.0f, 90.0f, 200.0f}) {
        Walker walker;
        const Quat heading(Vec3(0, angle, 0));
        walker.Add(CreateBoxCollider(8, 4, 0.5f), 0, heading * Vec3(0.3f, 2, 2), {0, angle, 0});
        walker.Walk(angle, 3, 1);
        const Vec3 place = walker.Position();
        walker.Walk(angle, 3, 10);
        EXPECT_THAT(walker.Position(), IsWithin(0.01f, place)) << angle;
    }
}

TEST(Player, IsPushedByWhatHitsItAccordingToTheMasses) {
    const struct {
        float mass, speed, least, most;
    } cases[] = {{0.01f, 20, 0, 0.01f}, {1, 20, 0, 0.05f}, {70, 5, 0.1f, 1}, {1000, 5, 1, 9}};
    for (const auto& [mass, speed, least, most] : cases) {
        Walker walker;
        walker.Walk(0, 0, 0);
        const auto ball = walker.Add(CreateSphereCollider(0.2f), mass, {-2, 1.2f, 0});
        ball->SetVelocity({speed, 1, 0});
        walker.Run(2);
        EXPECT_GE(walker.Position().x, least) << mass << " kg";
        EXPECT_LE(walker.Position().x, most) << mass << " kg";
    }
}

TEST(Player, IsMovedByLiftsAndDoors) {
    for (const float mass : {0.0f, 300.0f}) { // moved by the game, and by a motor
        Walker walker;
        walker.Walk(0, 0, 0);
        const auto lift = walker.Add(CreateBoxCollider(9, 0.2f, 9, 0, -0.1f, 0), mass, {0, 0.01f, 0}),
                   door = walker.Add(CreateBoxCollider(0.2f, 2, 2), mass, {-1, 4, 0});
        const auto drive = [&](const std::shared_ptr<PhysicsNode>& body, const Vec3& way) {
            const Vec3 start = PositionOf(body);
            const auto slider = mass > 0 ? walker.Join(JointKind::Slider, start, way, body) : nullptr;
            if (slider) {
                slider->SetMaxForce(20000);
                slider->SetPose(3);
            }
            for (int step = 1; step <= 240; ++step) {
                if (!slider) body->SetMatrix(Mat4(start + way * Min(step / 60.0f, 3.0f), Quat()));
                walker.Step();
            }
            if (slider) slider->SetMaxForce(0);
            Set(body, &BodySettings::mass, 0);
        };
        Set(door, &BodySettings::gravityMode, false);
        drive(lift, {0, 1, 0});
        EXPECT_NEAR(walker.Position().y, 3.01f, 0.05f) << mass;
        drive(door, {1, 0, 0});
        EXPECT_GT(walker.Position().x, 2.4f) << mass;
        EXPECT_LT(walker.Position().x, 3.5f) << mass;
    }
}

TEST(Player, ReportsTheSpeedOfALandingOnce) {
    Walker walker;
    walker.player->SetMatrix(Mat4({0, 3, 0}, Quat()));
    std::vector<float> speeds;
    for (int step = 0; step < 90; ++step) {
        const auto result = walker.Step();
        for (const auto& contact : result->contacts)
            if (contact.speed > 0) speeds.push_back(contact.speed);
    }
    ASSERT_EQ(speeds.size(), 1u);
    EXPECT_NEAR(speeds[0], std::sqrt(2 * G * 3), 0.3f);
}

TEST(Player, RidesAPlatformAndReportsATriggerWithoutStopping) {
    Walker walker;
    walker.nodes.front()->SetVelocity({1, 0, 0});
    walker.Walk(0, 0, 2);
    EXPECT_NEAR(walker.Position().x, 2, 0.1f);

    const auto trigger = walker.AddCube(0, {3.5f, 1, 0});
    Set(trigger, &BodySettings::collisionType, COLLISION_TRIGGER);
    walker.world->SetCollisionResponse(COLLISION_PROP, COLLISION_TRIGGER, RESPONSE_SENSOR);
    walker.Run(1);
    EXPECT_TRUE(
        std::ranges::any_of(walker.Step()->contacts, [](const auto& contact) { return contact.normal.x < -0.9f; }));
    walker.Run(2);
    EXPECT_NEAR(walker.Position().x, 5, 0.15f);
}

TEST(Player, IsHeardByATriggerOnceInEachStepAlsoWhileStanding) {
    for (const int response : {RESPONSE_SENSOR, RESPONSE_OVERLAP}) {
        Walker walker;
        const auto zone = walker.Add(CreateBoxCollider(3, 9, 9), 0, {0, 1, 0});
        Set(zone, &BodySettings::collisionType, COLLISION_TRIGGER);
        walker.world->SetCollisionResponse(COLLISION_PROP, COLLISION_TRIGGER, response);
        for (const float speed : {1.0f, 0.0f}) {
            walker.Walk(0, speed, 1);
            for (int step = 0; step < 60; ++step) {
                const auto result = walker.Step();
                const auto isTold = [](const PhysicsContact& contact) { return Abs(contact.normal.y) < 0.99f; };
                EXPECT_EQ(std::ranges::count_if(result->contacts, isTold), 1) << response << " at " << speed;
            }
        }
        zone->SetMatrix(Mat4({20, 1, 0}, Quat()));
        walker.Run(1);
        EXPECT_TRUE(walker.Step()->bodies.empty()) << "at rest";
    }
}

TEST(Player, WalksTheSameWayFarFromTheOrigin) {
    for (const float distance : {16000.0f, 50000.0f}) {
        for (const float angle : {0.0f, 30.0f, 200.0f}) {
            for (const float speed : {0.5f, 4.0f}) {
                Walker walker;
                const Vec3 start(distance, 0, -distance), way(Sin(angle), 0, Cos(angle));
                walker.nodes.front()->SetMatrix(Mat4(start, Quat()));
                walker.player->SetMatrix(Mat4(start, Quat()));
                walker.Walk(angle, speed, 5);
                EXPECT_THAT(walker.Position() - start, IsWithin(0.1f, way * speed * 5)) << distance << " m";
            }
        }
    }
}

TEST(Player, StaysInItsPlaceOnWhatTheGameMovesAndSoDoesACrate) {
    for (const int substeps : {1, 4}) {
        for (const auto& [velocity, turn] :
             {std::pair(Vec3(2, 0, 0), 0), {Vec3(0, 2, 0), 0}, {Vec3(0, -2, 0), 0}, {Vec3(), 40}}) {
            Walker walker;
            const auto platform = walker.Add(CreateBoxCollider(4, 0.2f, 4, 0, -0.1f, 0), 0, {0, 10, 0});
            const auto crate = walker.AddCube(20, {0.8f, 10.5f, 0.8f});
            walker.player->SetMatrix(Mat4({-0.5f, 10, 0}, Quat()));
            walker.Walk(0, 0, 1);
            Vec3 places[2];
            for (int step = 1; step <= 120; ++step) {
                const float seconds = step / 60.0f;
                platform->SetMatrix(Mat4(Vec3(0, 10, 0) + velocity * seconds, Quat(Vec3(0, turn * seconds, 0))));
                walker.world->Step({.iterations = 10, .substeps = substeps});
                const Mat4 space = platform->GetMatrix().Inverse();
                const Vec3 now[] = {space * PositionOf(crate), space * walker.Position()};
                if (step == 60) std::ranges::copy(now, places);
                if (step < 60) continue;
                EXPECT_THAT(now[0], IsWithin(0.01f, places[0])) << velocity << " crate, step " << step;
                EXPECT_THAT(now[1], IsWithin(0.01f, places[1])) << velocity << " player, step " << step;
                EXPECT_THAT(walker.player->Describe().velocity, IsWithin(0.05f, Vec3())) << velocity;
            }
            EXPECT_THAT(places[0], IsWithin(0.5f, Vec3(0.8f, 0.5f, 0.8f)));
            EXPECT_THAT(places[1], IsWithin(0.1f, Vec3(-0.5f, 0, 0)));
        }
    }
}

TEST(Player, KeepsItsPlaceInACrowdOnABus) {
    for (const int frequency : {20, 60}) {
        Walker walker;
        std::vector<std::shared_ptr<PhysicsPlayer>> crowd;
        for (const float x : {-0.5f, 0.5f})
            for (const float z : {0.0f, 0.9f, 1.8f, 2.7f})
                crowd.push_back(std::make_shared<PhysicsPlayer>(
                    walker.world, std::weak_ptr<Entity>(), walker.player->GetSettings(), Mat4({x, 10, z}, Quat())));
        for (const auto& player : crowd) player->Build();
        const auto bus = walker.Add(CreateBoxCollider(9, 0.2f, 9, 0, -0.1f, 0), 0, {0, 10, 0});
        float speed = 0, way = 0;
        for (int step = 0; step < 8 * frequency; ++step) {
            speed = Min(speed + 2.0f / frequency, 14.0f);
            way += speed / frequency;
            bus->SetMatrix(Mat4({0, 10, way}, Quat()));
            walker.world->Step({.frequency = frequency, .iterations = 10});
        }
        for (size_t i = 0; i < crowd.size(); ++i)
            EXPECT_THAT(PositionOf(crowd[i]) - PositionOf(crowd[0]), IsWithin(0.01f, Vec3(i / 4, 0, 0.9f * (i % 4))))
                << frequency << " Hz, player " << i;
    }
}

TEST(Player, IsRaisedByLiftsHoweverThinAndFast) {
    for (const float thickness : {0.02f, 0.05f, 1.0f}) {
        for (const float rise : {0.05f, 0.3f, 0.5f, 0.9f}) { // in one step
            Walker walker;
            const auto lift = walker.Add(CreateBoxCollider(4, thickness, 4, 0, -thickness / 2, 0), 0, {0, 10, 0});
            walker.player->SetMatrix(Mat4({0, 10, 0}, Quat()));
            walker.Run(0.5f);
            for (int step = 1; step <= 40; ++step) {
                lift->SetMatrix(Mat4({0, 10 + rise * Min(step, 20), 0}, Quat()));
                walker.Step();
            }
            EXPECT_NEAR(walker.Position().y, 10 + rise * 20, 0.01f) << thickness << " m, " << rise;
        }
    }
}

TEST(Player, IsRaisedOnlyByWhatItStandsOn) {
    Walker walker;
    const Vec3 ledge(0, 10, 0), crevice(0, 9.5f, 1.7f);
    const auto steps =
        CreateCompoundCollider({CreateBoxCollider(6, 0.4f, 2), CreateBoxCollider(6, 0.4f, 2, 0, -0.9f, -2)});
    walker.Add(steps, 0, ledge - Vec3(0, 0.2f, 0));
    for (const float end : {-2.0f, 4.0f}) // the far side is too high to step onto
        walker.Add(CreateBoxCollider(6, 0.1f, Abs(end), 0, 0, end / 2), 0, crevice - Vec3(0, 1.5f, 0),
                   {end > 0 ? -75.0f : 75.0f, 0, 0});

    walker.player->SetMatrix(Mat4(ledge, Quat()));
    walker.Walk(0, 2, 2);
    walker.Walk(0, 0, 1);
    EXPECT_THAT(walker.Position(), IsWithin(0.1f, crevice));

    walker.player->SetMatrix(Mat4(ledge, Quat()));
    walker.Run(0.5f);
    const Vec3 below = ledge - Vec3(0, 0.9f, 2);
    walker.player->SetMatrix(Mat4(below, Quat()));
    for (int step = 0; step < 10; ++step) {
        walker.Step();
        EXPECT_THAT(walker.Position(), IsWithin(0.01f, below)) << step;
    }
}

TEST(Player, StaysInItsPlaceOnASlopeThatMoves) {
    for (const float speed : {5.0f, -5.0f}) {
        Walker walker;
        const auto ramp = walker.Add(CreateBoxCollider(4, 0.2f, 6, 0, -0.1f, 0), 0, {0, 10, 0}, {-20, 0, 0});
        walker.player->SetMatrix(Mat4({0, 10, 0}, Quat()));
        walker.Walk(0, 0, 0.5f);
        for (int step = 1; step <= 120; ++step) {
            ramp->SetMatrix(Mat4({0, 10, speed * step / 60}, Quat(Vec3(-20, 0, 0))));
            walker.Step();
        }
        EXPECT_NEAR(walker.Position().z - PositionOf(ramp).z, 0, 0.2f) << speed;
        walker.player->SetInput({.jump = 4});
        float top = 0;
        for (int step = 121; step <= 180; ++step) {
            ramp->SetMatrix(Mat4({0, 10, speed * step / 60}, Quat(Vec3(-20, 0, 0))));
            walker.Step();
            top = Max(top, walker.Position().y);
        }
        EXPECT_NEAR(top, 10.9f, 0.2f) << speed;
    }
}

TEST(Player, PressesALightCrateAgainstAWallWithoutSqueezingItOut) {
    for (const float mass : {0.5f, 2.0f, 20.0f}) {
        Walker walker;
        walker.Add(CreateBoxCollider(10, 4, 1), 0, {0, 2, 2.1f});
        const auto crate = walker.Add(CreateBoxCollider(0.6f, 0.6f, 0.6f), mass, {0, 0.3f, 1.3f});
        walker.Walk(0, 4, 6);
        EXPECT_THAT(PositionOf(crate), IsWithin(0.01f, Vec3(0, 0.3f, 1.3f))) << mass << " kg";
    }
}

TEST(Player, HoldsWhatLeansOnIt) {
    Walker walker;
    walker.nodes.front()->SetMatrix(Mat4({}, Quat(Vec3(2, 0, 0))));
    walker.Add(CreateCylinderCollider(0.5f, 1, 0, 0, 0, 0, 0, 90), 300, {0, 0.55f, -0.92f});
    walker.Run(2);
    const Vec3 place = walker.Position();
    walker.Run(20);
    EXPECT_THAT(walker.Position(), IsWithin(0.001f, place));
    EXPECT_TRUE(walker.Step()->bodies.empty());
}

TEST(Player, IsNotCarriedOffByWhatIsLight) {
    for (const float mass : {1.0f, 3.0f}) {
        Walker walker;
        const auto barrel = walker.Add(CreateBoxCollider(0.4f, 0.4f, 0.4f), mass, {0, 0.3f, 0});
        walker.player->SetMatrix(Mat4({0, 0.6f, 0.1f}, Quat()));
        barrel->SetOmega({100, 0, 0});
        walker.Run(0.5f);
        EXPECT_LT(walker.Position().Length(), 3) << mass << " kg";
    }

    struct Thing {
        const char* name;
        std::shared_ptr<Collider> shape;
        float mass, radius;
    };
    for (const auto& [name, shape, mass, radius] :
         {Thing{"football", CreateSphereCollider(0.11f), 0.43f, 0.11f},
          {"bottle", CreateCylinderCollider(0.04f, 0.25f, {}, {90, 0, 0}), 0.5f, 0.04f},
          {"plate", CreateBoxCollider(0.8f, 0.1f, 0.8f), 1, 0.05f}}) {
        for (const float speed : {2.0f, 5.0f}) {
            for (const float ground : {0.0f, 10.0f}) { // the same in a train
                Walker walker;
                walker.nodes.front()->SetVelocity({ground, 0, 0});
                walker.Run(1);
                const float place = walker.Position().x;
                const auto thing = walker.Add(shape, mass, {place - 1, radius, 0});
                thing->SetVelocity({ground + speed, 0, 0});
                thing->SetOmega({0, 0, -speed / radius});
                walker.Run(2);
                EXPECT_NEAR(walker.Position().x, place + 2 * ground, 0.2f) << name << " at " << speed << ", " << ground;
            }
        }
    }
}

TEST(Player, IsNotCarriedOffByWhatIsKnockedFromUnderItsFeet) {
    const auto bottle = CreateCylinderCollider(0.05f, 0.25f, {}, {90, 0, 0});
    for (const auto& [shape, height] : {std::pair(CreateBoxCollider(0.8f, 0.05f, 0.8f), 0.05f), {bottle, 0.1f}}) {
        for (const float speed : {5.0f, 10.0f, 15.0f}) {
            Walker walker;
            const auto thing = walker.Add(shape, 0.5f, {0, height / 2, 0});
            walker.player->SetMatrix(Mat4({0, height + 0.01f, 0}, Quat()));
            walker.Run(1);
            thing->SetVelocity({speed, 0, 0});
            float fastest = 0;
            for (int step = 0; step < 180; ++step) {
                walker.Step();
                fastest = Max(fastest, thing->GetVelocity().Length());
            }
            EXPECT_LT(walker.Position().Length(), 0.3f) << height << " m high at " << speed;
            EXPECT_LT(fastest, speed + 1) << height << " m high";
        }
    }
}

TEST(Player, SlowsALooseRaftByWhatItTakesOver) {
    for (const int count : {1, 4}) { // players, the outer two of whom stand on its edges
        Walker walker;
        const auto raft = walker.Add(CreateBoxCollider(6, 0.2f, 2.6f), 70, {0, 0.1f, 20});
        Set(raft, &BodySettings::staticFriction, 0);
        Set(raft, &BodySettings::kineticFriction, 0);
        std::vector<std::shared_ptr<PhysicsPlayer>> crew;
        for (int i = 0; i < count; ++i) {
            crew.push_back(std::make_shared<PhysicsPlayer>(walker.world, std::weak_ptr<Entity>(),
                                                           walker.player->GetSettings(),
                                                           Mat4({0, 0.2f, 20 + i - (count - 1) / 2.0f}, Quat())));
            crew.back()->Build();
        }
        walker.Run(0.2f);
        raft->SetVelocity({5, 0, 0});
        walker.Run(0.5f);
        EXPECT_GT(raft->GetVelocity().x, 0) << count;
        EXPECT_LT(raft->GetVelocity().x, 5.0f / (count + 1) + 0.1f) << count;
        for (const auto& player : crew) EXPECT_NEAR(PositionOf(player).x, PositionOf(raft).x, 0.4f) << count;
    }
}

TEST(Player, KeepsTheSpeedOfARaftOnWhichItWalksAndHops) {
    Walker walker;
    const auto raft = walker.Add(CreateBoxCollider(8, 0.3f, 8), 60, {0, 0.15f, 20});
    Set(raft, &BodySettings::staticFriction, 0);
    Set(raft, &BodySettings::kineticFriction, 0);
    walker.player->SetMatrix(Mat4({0, 0.3f, 20}, Quat()));
    walker.Run(0.2f);
    raft->SetVelocity({3, 0, 0});
    walker.Run(0.5f);
    const float speed = raft->GetVelocity().x;
    EXPECT_GT(speed, 1);
    for (const float angle : {-90.0f, 90.0f, 0.0f, 180.0f}) {
        walker.player->SetInput({.angle = angle, .move = 2, .jump = 3, .maxaccel = 24, .maxdecel = 60});
        walker.Run(1);
    }
    EXPECT_NEAR(raft->GetVelocity().x, speed, 0.05f);
}

TEST(Player, SlidesDownhillOnASledgeAsFastAsThatWouldAlone) {
    for (const float mass : {5.0f, 50.0f}) {
        float alone = 0;
        for (const bool ridden : {false, true}) {
            Walker walker(CreateBoxCollider(10, 1, 80, 0, -0.5f, 0));
            walker.nodes.front()->SetMatrix(Mat4({}, Quat(Vec3(10, 0, 0))));
            const auto sledge = walker.Add(CreateBoxCollider(1, 0.2f, 1.8f), mass, {0, 0.11f, 0}, {10, 0, 0});
            Set(sledge, &BodySettings::staticFriction, 0.05f);
            Set(sledge, &BodySettings::kineticFriction, 0.05f);
            walker.player->SetMatrix(Mat4({ridden ? 0.0f : 4.0f, 0.25f, 0}, Quat()));
            walker.Run(3);
            const float way = PositionOf(sledge).z;
            if (!ridden) alone = way;
            EXPECT_NEAR(way, alone, 0.2f * alone) << mass << " kg";
            if (ridden) EXPECT_NEAR(walker.Position().z, way, 0.5f) << mass << " kg";
        }
    }
}

TEST(Player, DoesNotHoldUpAPlatformThatTheGameDrives) {
    Walker walker;
    const auto platform = walker.Add(CreateBoxCollider(6, 0.3f, 6), 1, {0, 5, 0});
    Set(platform, &BodySettings::gravityMode, false);
    for (int step = 0; step < 180; ++step) {
        if (step == 60) walker.player->SetMatrix(Mat4(PositionOf(platform) + Vec3(0, 0.2f, 0), Quat()));
        platform->SetMatrix(Mat4({PositionOf(platform).x, 5, 0}, Quat()));
        platform->SetVelocity({2, 0, 0});
        walker.Step();
    }
    EXPECT_NEAR(PositionOf(platform).x, 6, 0.1f);
    EXPECT_THAT(walker.Position() - PositionOf(platform), IsWithin(0.5f, Vec3(0, 0.15f, 0)));
}

TEST(Player, StaysOnALightCrateInABus) {
    for (const int frequency : {20, 60}) {
        Walker walker;
        const auto bus = walker.Add(CreateBoxCollider(9, 0.2f, 9, 0, -0.1f, 0), 0, {0, 10, 0});
        walker.Add(CreateBoxCollider(0.6f, 0.6f, 0.6f), 5, {0, 10.3f, 0});
        walker.player->SetMatrix(Mat4({0, 10.6f, 0}, Quat()));
        float speed = 0, way = 0;
        for (int step = -frequency; step < 12 * frequency; ++step) {
            if (step >= 0) speed = Max(0.0f, speed + (step < 5 * frequency ? 2.0f : -2.0f) / frequency);
            way += speed / frequency;
            bus->SetMatrix(Mat4({0, 10, way}, Quat()));
            walker.world->Step({.frequency = frequency, .iterations = 10});
        }
        EXPECT_THAT(walker.Position() - PositionOf(bus), IsWithin(0.2f, Vec3(0, 0.6f, 0))) << frequency << " Hz";
    }
}

TEST(Player, DrivesNoSwingByStandingOnIt) {
    for (const float mass : {10.0f, 30.0f}) {
        for (const int frequency : {20, 60}) {
            Walker walker;
            const auto board = walker.Add(CreateBoxCollider(2, 0.1f, 2), mass, {0, 1, 0});
            const auto hinge = walker.Join(JointKind::Hinge, {0, 4, 0}, {0, 0, 1}, board);
            walker.player->SetMatrix(Mat4({0, 1.06f, 0}, Quat()));
            walker.Run(0.2f);
            board->SetVelocity({0.5f, 0, 0});
            board->SetOmega({0, 0, 0.5f / 3});
            float farthest = 0;
            for (int step = 0; step < 40 * frequency; ++step) {
                walker.world->Step({.frequency = frequency, .iterations = 10});
                farthest = Max(farthest, Abs(PositionOf(board).x));
            }
            EXPECT_LT(farthest, 0.3f) << mass << " kg at " << frequency << " Hz";
        }
    }
}

} // namespace
} // namespace BrelkEngine::Testing
