#include "Tests/Engine/Physics/Laboratory.h"

#include <functional>

// Single things on level floors, compared with what the formulas say.

namespace BrelkEngine::Testing {
namespace {

struct Thing {
    const char* name;
    std::shared_ptr<Collider> collider;
    Vec3 size;
    float mass;
};

Thing MakeBox(const char* name, const Vec3& size, float mass) {
    return {name, CreateBoxCollider(size), size, mass};
}

Thing MakeBlock(const char* name, const Vec3& size, float mass) {
    return {name, MakeHull(Aabb(size / -2, size / 2)), size, mass};
}

Thing MakeDrum(const char* name, float radius, float height, float mass) {
    return {name, CreateCylinderCollider(radius, height), {2 * radius, height, 2 * radius}, mass};
}

Thing MakeBarrel(const char* name, float radius, float height, float mass, int staves = 24) {
    std::vector<Vec3> corners;
    for (int i = 0; i < staves; ++i)
        for (const float y : {-height / 2, height / 2})
            corners.push_back(Quat(Vec3(0, i * 360.0f / staves, 0)) * Vec3(radius, y, 0));
    return {name, CreateConvexHullCollider(corners), {2 * radius, height, 2 * radius}, mass};
}

/// One thing on a level floor that ends at x = 0.
struct Trial : Laboratory {
    Trial(const Thing& thing, int frequency) : thing(thing), frequency(frequency) {}

    /// Upright, with its middle at `x`.
    void Stand(float x, float height = 0, float yaw = 0) {
        body = Add(thing.collider, thing.mass, {x, thing.size.y / 2 + height, 0.3f}, {0, yaw, 0});
        start = PositionOf(body);
    }

    void Run(float seconds, const std::function<void()>& beforeStep = [] {}) {
        for (int i = 0; i < Round(seconds * frequency); ++i) {
            beforeStep();
            world->Step({.frequency = frequency, .iterations = 10});
            highest = Max(highest, PositionOf(body).y);
        }
    }

    Vec3 GetWay() const { return PositionOf(body) - start; }
    float GetLean() const { return ACos(Min(body->GetMatrix().j.y, 1.0f)); }

    const Thing& thing;
    const int frequency;
    std::shared_ptr<PhysicsNode> body;
    Vec3 start;
    float highest = 0;
};

/// Each thing on each floor, at each rate and value.
void Try(const std::vector<Thing>& things, const std::vector<float>& values,
         const std::function<void(Trial&, float value)>& run) {
    constexpr float TILE = 4, LENGTH = 40;
    const auto box = CreateBoxCollider(TILE, 1, TILE, 0, -0.5f);
    std::vector<float> triangles; // all around the box, as in pieces of roads and buildings
    for (const Vec3& corner : box->GetShape()->FindTriangles(box->GetBounds()))
        triangles.insert(triangles.end(), {corner.x, corner.y, corner.z});

    const struct {
        const char* name;
        std::shared_ptr<Collider> piece;
        float width = TILE;
    } floors[] = {
        {"boxes", box},
        {"brushes", MakeHull(box->GetBounds())},
        {"triangles", MakeCollider(ShapeKind::Mesh, std::move(triangles))},
        {"terrain", CreateHeightfieldCollider(nullptr, {LENGTH, 1, LENGTH}), LENGTH},
    };
    for (const auto& [name, piece, width] : floors)
        for (const int frequency : {30, 60, 144})
            for (const Thing& thing : things)
                for (const float value : values) {
                    SCOPED_TRACE(testing::Message()
                                 << thing.name << " on " << name << " at " << frequency << " Hz, " << String(value));
                    Trial trial(thing, frequency);
                    for (float x = -width / 2; x > -LENGTH; x -= width)
                        for (const float z : {-width / 2, width / 2}) trial.Add(piece, 0, {x, 0, z});
                    run(trial, value);
                }
}

TEST(Basics, WhatIsPushedAtItsTopTipsBeyondItsBalance) {
    Try({MakeBox("board", {0.08f, 0.6f, 0.3f}, 5), MakeBox("door", {0.1f, 2, 0.9f}, 25),
         MakeBox("cupboard", {0.5f, 2, 0.8f}, 60), MakeBlock("wardrobe", {1, 2.1f, 0.6f}, 90),
         MakeBarrel("barrel", 0.3f, 0.9f, 50), MakeDrum("drum", 0.3f, 0.9f, 20)},
        {0.8f, 1.25f}, [](Trial& trial, float share) {
            const auto& [name, collider, size, mass] = trial.thing;
            trial.Stand(-8.01f); // across a seam
            trial.Run(3, [&] {
                const Vec3 top = trial.body->GetMatrix() * Vec3(0, size.y / 2, 0);
                trial.body->AddPointForce({share * mass * G * size.x / 2 / size.y, 0, 0}, top, true);
            });
            EXPECT_EQ(trial.GetLean() > 45, share > 1) << trial.GetLean();
        });
}

TEST(Basics, WhatStandsWithItsMiddleBeyondAnEdgeFalls) {
    Try({MakeBox("crate", Vec3(0.5f), 20), MakeBlock("chest", {1, 0.6f, 0.6f}, 40),
         MakeBarrel("barrel", 0.3f, 0.9f, 50), MakeDrum("drum", 0.3f, 0.9f, 20)},
        {-0.15f, 0.05f, 0.3f}, [](Trial& trial, float share) {
            trial.Stand(share * trial.thing.size.x);
            trial.Run(4);
            EXPECT_EQ(trial.GetWay().y < -1, share > 0) << trial.GetWay();
        });
}

TEST(Basics, WhatSlidesStopsByItsFriction) {
    Try({MakeBox("phone", {0.15f, 0.008f, 0.07f}, 0.2f), MakeBox("crate", Vec3(0.5f), 20),
         MakeBlock("chest", {1, 0.6f, 0.6f}, 40), MakeDrum("wheel", 0.35f, 0.2f, 20),
         MakeBlock("rod", {3, 0.01f, 0.01f}, 1), MakeBarrel("coin", 0.012f, 0.002f, 0.005f, 200),
         MakeBox("nut", Vec3(0.01f), 0.01f), MakeBox("card", {0.085f, 0.001f, 0.054f}, 0.006f)},
        {2, 8}, [](Trial& trial, float speed) {
            trial.Stand(-30);
            trial.Run(0.5f);
            const float from = trial.GetWay().x, way = speed * speed / (2 * 0.5f * G);
            trial.highest = 0;
            trial.body->SetVelocity({speed, 0, 0});
            trial.Run(3);
            EXPECT_NEAR(trial.GetWay().x - from, way, 0.05f * way + speed / trial.frequency);
            EXPECT_LT(trial.highest, trial.thing.size.y / 2 + 0.02f);
        });
}

TEST(Basics, WhatRollsNeitherHopsNorSlowsDown) {
    Try({{"marble", CreateSphereCollider(0.01f), Vec3(0.02f), 0.01f},
         {"football", CreateSphereCollider(0.35f), Vec3(0.7f), 5},
         {"wheel", CreateCylinderCollider(0.35f, 0.2f, 0, 0, 0, 90), Vec3(0.7f), 20}},
        {3, 12}, [](Trial& trial, float speed) {
            trial.Stand(-35, 0, -6); // a little across the seams
            const Mat4& pose = trial.body->GetMatrix();
            trial.body->SetVelocity(pose.i.xyz() * speed);
            trial.body->SetOmega(pose.k.xyz() * (-2 * speed / trial.thing.size.y));
            trial.Run(2.5f);
            EXPECT_NEAR(trial.GetWay().Length(), 2.5f * speed, 0.05f * speed);
            EXPECT_LT(trial.highest, trial.thing.size.y / 2 + 0.02f);
        });
}

TEST(Basics, WhatLandsFlatLiesStill) {
    Try({MakeBox("sheet", {1.2f, 0.01f, 0.6f}, 5), MakeBox("die", Vec3(0.02f), 0.01f),
         MakeBox("cupboard", {0.5f, 2, 0.8f}, 60), MakeBarrel("barrel", 0.3f, 0.9f, 50),
         MakeDrum("drum", 0.3f, 0.9f, 20)},
        {0.05f, 1}, [](Trial& trial, float height) {
            trial.Stand(-10, height);
            trial.Run(3);
            const Vec3 landed = trial.GetWay();
            EXPECT_THAT(landed, IsWithin(0.03f, Vec3(0, -height, 0)));
            EXPECT_LT(trial.GetLean(), 2);
            trial.Run(3);
            EXPECT_LT((trial.GetWay() - landed).Length(), 0.002f);
        });
}

TEST(Basics, WhatLandsOnASlopeComesToRest) {
    Try({MakeBox("phone", {0.15f, 0.008f, 0.07f}, 0.2f), MakeBox("crate", Vec3(0.5f), 20),
         MakeBlock("brick", {0.21f, 0.065f, 0.1f}, 3), MakeDrum("wheel", 0.35f, 0.2f, 20),
         MakeBlock("rod", {3, 0.01f, 0.01f}, 1), MakeBarrel("coin", 0.012f, 0.002f, 0.005f, 200)},
        {0.1f, 0.2f, 0.5f}, [](Trial& trial, float height) {
            trial.world->SetGravity({G * Sin(5.0f), -G * Cos(5.0f), 0});
            trial.Stand(-10, height);
            trial.Run(2);
            const Vec3 landed = PositionOf(trial.body);
            trial.Run(2);
            EXPECT_LT((PositionOf(trial.body) - landed).Length(), 0.002f);
        });
}

TEST(Basics, WhatFallsBouncesByItsElasticity) {
    Try({{"marble", CreateSphereCollider(0.008f), Vec3(0.016f), 0.005f},
         {"football", CreateSphereCollider(0.11f), Vec3(0.22f), 0.4f},
         MakeBox("crate", Vec3(0.5f), 20),
         MakeBlock("brick", {0.21f, 0.065f, 0.1f}, 3)},
        {0.2f, 2}, [](Trial& trial, float height) {
            constexpr float ELASTICITY = 0.8f;
            trial.Stand(-10, height);
            for (const auto& node : trial.nodes) Set(node, &BodySettings::elasticity, ELASTICITY);
            const float speed = std::sqrt(2 * G * height), bounce = ELASTICITY * ELASTICITY * height;
            trial.Run((1 + ELASTICITY / 2) * speed / G);
            trial.highest = 0;
            trial.Run(ELASTICITY * speed / G);
            EXPECT_NEAR(trial.highest - trial.thing.size.y / 2, bounce, 0.05f * bounce + speed / trial.frequency);
        });
}

} // namespace
} // namespace BrelkEngine::Testing
