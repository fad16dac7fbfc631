#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Models/Primitives.h"
#include "Tests/Engine/Physics/Laboratory.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <nlohmann/json.hpp>

#include <random>

namespace BrelkEngine::Testing {
namespace {

Mat4 At(float x, float y = 0) {
    return Mat4({x, y, 0}, Quat());
}

/// A binary collider file of 32-bit words.
template <class... Words>
std::string Binary(Words... words) {
    std::string bytes("PHY", 4);
    (bytes.append(reinterpret_cast<const char*>(&words), 4), ...);
    return bytes;
}

TEST(Collider, AnswersQueriesWithoutMargins) {
    const struct {
        std::shared_ptr<Collider> collider;
        Aabb bounds;
    } cases[] = {
        {CreateBoxCollider(2, 2, 2, 5), Aabb(4, -1, -1, 6, 1, 1)},
        {CreateBoxCollider(2, 4, 2, 5, 0, 0, 0, 0, 90), Aabb(3, -1, -1, 7, 1, 1)},
        {CreateCylinderCollider(1, 4), Aabb(-1, -2, -1, 1, 2, 1)},
        {CreateConeCollider(1, 4, 0, 0, 0, 180), Aabb(-1, -2, -1, 1, 2, 1)},
        {CreateSphereCollider(2, 0, 1, 0), Aabb(-2, -1, -2, 2, 3, 2)},
        {MakeHull(Aabb(1, 1, 1, 2, 3, 4)), Aabb(1, 1, 1, 2, 3, 4)},
        {CreateCompoundCollider(
             {CreateBoxCollider(2, 2, 2), CreateCompoundCollider({CreateSphereCollider(1, 0, 1, 0)})}),
         Aabb(-1, -1, -1, 1, 2, 1)},
        {MakeCollider(ShapeKind::Rectangle2D, {}, {2, 4, 0}, {1, 1, 0}), Aabb(1, 1, 0, 3, 5, 0)},
        {MakeCollider(ShapeKind::Circle2D, {}, Vec3(4), {1, 1, 0}), Aabb(1, 1, 0, 5, 5, 0)},
        {MakeCollider(ShapeKind::Polygon2D, {0, 3, 2, 3, 1, 0}), Aabb(0, 0, 0, 2, 3, 0)},
    };
    for (const auto& [collider, bounds] : cases) {
        SCOPED_TRACE(int(collider->GetKind()));
        EXPECT_THAT(collider->GetBounds().min, IsWithin(1e-3f, bounds.min));
        EXPECT_THAT(collider->GetBounds().max, IsWithin(1e-3f, bounds.max));

        const Vec3 up(0, 1, 0), top(bounds.center.x, bounds.max.y, bounds.center.z);
        EXPECT_TRUE(collider->IntersectsPoint(bounds.center));
        EXPECT_TRUE(collider->IntersectsPoint(top - up * 0.002f));
        EXPECT_FALSE(collider->IntersectsPoint(top + up * 0.002f));
        EXPECT_EQ(collider->ClosestPoint(bounds.center), bounds.center);
        EXPECT_THAT(collider->ClosestPoint(top + up), IsWithin(5e-3f, top));

        PickInfo pick;
        ASSERT_TRUE(collider->Pick(top + up, top - up * 3, 0, pick));
        EXPECT_NEAR(pick.distance, 0.25f, 1e-3f);
        EXPECT_THAT(pick.normal, IsWithin(0.01f, up));
        EXPECT_FALSE(collider->Pick(top + up, top + up * 0.01f, 0, pick));
    }

    const auto ball = CreateSphereCollider(1);
    EXPECT_FALSE(ball->IntersectsPoint(0.8f, 0.8f, 0));
    for (int i = 0; i < 50; ++i) EXPECT_LE(ball->GetRandomPoint().Length(), 1.001f);
}

TEST(Collider, FindsContactsWhereThePlacementsPutIt) {
    const auto box = CreateBoxCollider(2, 2, 2), far = CreateSphereCollider(1, 50);
    std::vector<Collision> contacts(2);
    ASSERT_EQ(far->Collide(box, At(-48.25f), At(0), contacts), 1);
    EXPECT_NEAR(contacts[0].speed, 0.25f, 1e-3f);
    EXPECT_THAT(contacts[0].normal, IsWithin(0.01f, Vec3(1, 0, 0)));
    EXPECT_EQ(box->Collide(box, At(2.01f), At(0), contacts), 0);

    ASSERT_EQ(box->CollideContinuous(box, At(0), At(10), {3, 0, 0}, {-1, 0, 0}, {}, {}, 3, contacts), 1);
    EXPECT_NEAR(contacts[0].time, 2, 1e-3f);
    EXPECT_EQ(box->CollideContinuous(box, At(0), At(10), {3, 0, 0}, {}, {}, {}, 2, contacts), 0);
    EXPECT_EQ(box->CollideContinuous(box, At(0), At(2.00005f), {}, {}, {}, {}, 2, contacts), 1);
    EXPECT_EQ(box->CollideContinuous(box, At(0), At(2.0003f), {}, {}, {}, {}, 2, contacts), 0);
    ASSERT_EQ(far->CollideContinuous(box, At(0), At(0, 50), {}, {}, {0, 0, 1}, {}, 2, contacts), 1);
    EXPECT_NEAR(contacts[0].time, std::acos(2 / 50.0f), 1e-3f);

    Vec3 near, other;
    ASSERT_TRUE(far->ClosestPoint(box, At(0), At(1), near, other));
    EXPECT_THAT(near, IsWithin(0.01f, Vec3(49, 0, 0)));
    EXPECT_THAT(other, IsWithin(0.01f, Vec3(2, 0, 0)));

    const auto tiles = MakeMeshFloor(1, 9); // 3 m beside itself and 4 m below
    ASSERT_TRUE(tiles->ClosestPoint(tiles, At(0), At(5, 4), near, other));
    EXPECT_THAT(other - near, IsWithin(0.001f, Vec3(3, 4, other.z - near.z)));
    EXPECT_NEAR(near.DistanceToPoint(other), 5, 1e-3f);
}

TEST(Collider, IsHitOnItsSurfaceByEveryRayThroughItsMiddle) {
    const Vec3 half(1, 0.5f, 1.5f);
    for (const auto& collider : {CreateBoxCollider(2, 1, 3), MakeHull(Aabb(-half, half))}) {
        std::mt19937 random(1);
        std::uniform_real_distribution<float> between(-1, 1);
        for (int i = 0; i < 20000; ++i) {
            const Vec3 start = Vec3(between(random), between(random), between(random)).Normalize() * 3;
            PickInfo pick;
            ASSERT_TRUE(collider->Pick(start, -start, 0, pick)) << start;
            const Vec3 share = Abs(Mix(start, -start, pick.distance)) / half;
            ASSERT_NEAR(std::max({share.x, share.y, share.z}), 1, 1e-3f) << start;
        }
    }

    const auto carpet = MakeHull(Aabb(Vec3(-20, 0, -20), Vec3(20, 0.002f, 20)));
    PickInfo pick;
    EXPECT_TRUE(carpet->Pick({19, 1, 0}, {19, -1, 0}, 0, pick));
    EXPECT_FALSE(carpet->Pick({21, 1, 0}, {21, -1, 0}, 0, pick));

    // With many flat edges, near which a ray meets two faces at once.
    std::vector<Vec3> corners;
    for (int i = 0; i < 100; ++i) corners.push_back(Quat(Vec3(i * 37, i * 101, 0)) * Vec3(0, 0, 1) * Vec3(1, 0.01f, 1));
    const auto pebble = CreateConvexHullCollider(corners);
    for (int i = 0; i < 1000; ++i) {
        const Vec3 inside = (corners[i % 100] + corners[i * 7 % 97]) * 0.48f;
        ASSERT_TRUE(pebble->Pick(inside + Vec3(0, 2, 0), inside - Vec3(0, 2, 0), 0, pick)) << inside;
    }
}

TEST(Collider, FindsTheDepthOfBoxesThatLineUp) {
    const auto box = CreateBoxCollider(1, 1, 1), hull = MakeHull(Aabb(Vec3(-0.5f), Vec3(0.5f)));
    for (const auto& collider : {box, hull}) {
        for (int cell = 1; cell < 1000; ++cell) {
            const Vec3 place = Vec3(cell % 10, cell / 10 % 10, cell / 100) * 0.1f;
            std::vector<Collision> contacts(1);
            ASSERT_EQ(collider->Collide(collider, Mat4(place, Quat()), {}, contacts), 1) << place;
            const float depth = 1 - std::max({place.x, place.y, place.z});
            ASSERT_NEAR(contacts[0].speed, depth, 2e-3f) << place << " of kind " << int(collider->GetKind());
            ASSERT_GT(contacts[0].normal.Dot(place), 1 - depth - 2e-3f) << place;
        }
    }
}

TEST(Collider, FindsTheDepthInALongWall) {
    constexpr float RADIUS = 0.4f, LENGTH = 100;
    const Vec3 size(0.3f, 3, LENGTH);
    const auto post = CreateCylinderCollider(RADIUS, 1.3f);
    for (const auto& wall : {CreateBoxCollider(size), MakeHull(Aabb(size / -2, size / 2)),
                             CreateMeshCollider(CreateBox(nullptr, size.x, size.y, size.z))}) {
        for (int i = 1; i < 500; ++i) {
            const float depth = 0.002f + i % 10 * 0.005f;
            const Vec3 out = Quat(Vec3(0, i * 7, 0)) * Vec3(1, 0, 0);
            const Mat4 place({}, Quat(Vec3(0, i * 7, 0)));
            const Mat4 beside(place * Vec3(size.x / 2 + RADIUS - depth, 0, (i / 500.0f - 0.5f) * (LENGTH - 2)), Quat());
            std::vector<Collision> contacts(1);
            ASSERT_GT(post->Collide(wall, beside, place, contacts), 0) << i;
            ASSERT_NEAR(contacts[0].speed, depth, 1e-3f) << i << " of kind " << int(wall->GetKind());
            ASSERT_GT(contacts[0].normal.Dot(out), 0.9999f) << i << " of kind " << int(wall->GetKind());
        }
    }
}

TEST(Collider, MeetsABoxItsHullAndItsMeshAtTheSameMoment) {
    const Vec3 size(2, 1, 3);
    const auto hull = MakeHull(Aabb(-size / 2, size / 2)), box = CreateBoxCollider(size),
               mesh = CreateMeshCollider(CreateBox(nullptr, size.x, size.y, size.z));
    const Mat4 placement({4, 5, 6}, Quat(Vec3(20, 30, 40)));
    std::mt19937 random(1);
    std::uniform_real_distribution<float> between(-1, 1);
    // Braces, so that each compiler draws the numbers in the same order.
    const auto pickPoint = [&] { return Vec3{between(random), between(random), between(random)}; };
    for (const auto& prop : MakeProps(1)) {
        for (int i = 0; i < 300; ++i) {
            const Vec3 start = pickPoint().Normalize() * 4, way = pickPoint() * size * 0.45f - start;
            const Mat4 place = Mat4(placement * start, Quat(pickPoint() * 180));
            const Vec3 velocity = placement * (start + way) - placement * start;
            const auto meet = [&](const auto& other, const Vec3& speed) {
                std::vector<Collision> contacts(1);
                return prop->CollideContinuous(other, place, placement, speed, {}, {}, {}, 1, contacts)
                           ? contacts[0].time
                           : INFINITY;
            };
            const float expected = meet(hull, velocity);
            ASSERT_LT(expected, 1);
            for (const auto& other : {box, mesh}) {
                ASSERT_NEAR(meet(other, velocity), expected, 2e-3f) << int(prop->GetKind()) << " from " << start;
                ASSERT_EQ(meet(other, velocity * (expected - 0.01f)), INFINITY);
                ASSERT_EQ(meet(other, -velocity), INFINITY);
            }
        }
    }
}

TEST(Collider, RefusesNumbersThatNoSolverCanTake) {
    const auto mesh =
        CreateMesh(MESH_TRIANGLES, {{{}, {}, {}}, {{1, 0, 0}, {}, {}}, {{0, NAN, 0}, {}, {}}, {{0, 0, 1}, {}, {}}},
                   {0, 1, 2, 0, 2, 3});
    const PrintCapture printed;
    EXPECT_FALSE(CreateConvexHullCollider(mesh));
    EXPECT_TRUE(printed.Contains("Error: A collider holds a number that is out of range."));
    EXPECT_FALSE(CreateMeshCollider(mesh) || CreateConvexHullCollider({{}, {1, 0, 0}, {0, 1, 0}, {0, 0, INFINITY}}) ||
                 CreateBoxCollider(1, NAN, 1) || CreateSphereCollider(1e30f));
}

TEST(Collider, AMeshWarnsThatItIsEmptyOnlyWhenItsTrianglesHaveNoArea) {
    ClearWarnings();
    const PrintCapture printed;
    MakeCollider(ShapeKind::Mesh, {0, 0, 0, 0, 0, 0.001f, 0.001f, 0, 0})->GetShape()->GetCollision(Vec3(1));
    EXPECT_FALSE(printed.Contains("Warning"));
    MakeCollider(ShapeKind::Mesh, {0, 0, 0, 0, 0, 1, 0, 0, 3})->GetShape()->GetCollision(Vec3(1));
    EXPECT_TRUE(printed.Contains("Warning: A mesh collider is empty, since its triangles have no area."));
}

TEST(Collider, AMeshNamesItsTrianglesCountingThoseItSkips) {
    const auto mesh = MakeCollider(ShapeKind::Mesh, {0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 4, 4, 0, 0});
    PickInfo pick;
    ASSERT_TRUE(mesh->Pick({1, 1, 1}, {1, -1, 1}, 0, pick));
    EXPECT_EQ(pick.face, 1);
    std::vector<Collision> contacts(1);
    ASSERT_EQ(CreateSphereCollider(1)->Collide(mesh, Mat4({1, 0.5f, 1}, Quat()), {}, contacts), 1);
    EXPECT_THAT(contacts[0].faces, testing::ElementsAre(0, 1));
}

TEST(Collider, IsMadeFromModelsAndGivesNavigationItsPlacedSurface) {
    const auto model = CreateCylinder(nullptr, 1, 2); // triangles and quads
    const auto child = CreateBox(nullptr);
    child->SetPosition(5, 0, 0);
    child->SetParent(model);
    EXPECT_NEAR(CreateMeshCollider(model)->GetBounds().max.x, 5.5f, 1e-3f);
    EXPECT_TRUE(CreateConvexHullCollider(model)->IntersectsPoint(3, 0, 0));
    ASSERT_TRUE(model->BuildCollider(true));
    EXPECT_FALSE(model->GetCollider()->IntersectsPoint(3, 0, 0));
    EXPECT_TRUE(model->GetCollider()->IntersectsPoint(5, 0, 0));
    EXPECT_FALSE(CreateModel()->BuildCollider(false) || CreateMeshCollider(CreateModel()));

    const auto surface = CreateBoxCollider(1, 2, 4, 10, 0, 0, 0, 90)->GetMeshes().at(0);
    PickInfo pick;
    ASSERT_TRUE(surface->Pick({11.9f, 5, 0.1f}, {11.9f, -5, 0.1f}, pick, 0, true));
    EXPECT_NEAR(pick.position.y, 1, 1e-4f) << "the top faces up";
}

TEST(ColliderFiles, EveryKindSurvivesAFileAndASideStream) {
    const auto original =
        CreateCompoundCollider({CreateBoxCollider(1, 2, 3, 4, 5, 6, 7, 8, 9), CreateCylinderCollider(1, 3, 1, 0, 0, 30),
                                CreateConeCollider(2, 1), CreateSphereCollider(0.3f, 0, 1, 0),
                                MakeHull(Aabb(0, 0, 0, 1, 2, 0.1f)), MakeMeshFloor(3)});
    const TempFolder folder;
    ASSERT_TRUE(original->Save(folder / "all.phy"));
    const auto loaded = LoadCollider(folder / "all.phy");
    ASSERT_TRUE(loaded);
    EXPECT_EQ(LoadCollider(folder / "all.phy"), loaded);
    EXPECT_NE(LoadCollider(folder / "all.phy", LOAD_UNMANAGED), loaded);

    const auto side = CreateBufferStream();
    side->WriteInt(0);
    Json json;
    ASSERT_TRUE(original->WriteJson(json, side));
    EXPECT_EQ(json["subShapes"][4]["vertices"], 4);
    const auto fromScene = std::make_shared<Collider>();
    ASSERT_TRUE(fromScene->ReadJson(json, side));

    for (const auto& copy : {loaded, fromScene}) {
        ASSERT_EQ(copy->GetSubShapes().size(), 6u);
        for (size_t i = 0; i < 6; ++i) {
            const PhysicsShape &a = *original->GetShape()->subShapes[i], &b = *copy->GetShape()->subShapes[i];
            EXPECT_TRUE(std::tie(a.kind, a.size, a.offset, a.rotation, a.vertices) ==
                        std::tie(b.kind, b.size, b.offset, b.rotation, b.vertices))
                << i;
        }
    }

    json["subShapes"][5]["vertexCount"] = 1ull << 62;
    EXPECT_FALSE(fromScene->ReadJson(json, side));
}

TEST(ColliderFiles, TheBinaryFormLoadsAndDamageIsAnError) {
    const TempFolder folder;
    const std::string good = Binary(2, 2, 1, 5.f, 0.f, 0.f, 0.f, 0.f, 0.f, 2.f, 2.f, 2.f, //
                                    6, 3, 2, 0.f, 0.f, 0.f, 0.f, 0.f, 1.f, 1.f, 0.f, 0.f, 0, 0, 1, 0, 1, 2);
    const auto collider = LoadCollider(folder.Write("good.phy", good));
    ASSERT_TRUE(collider);
    EXPECT_TRUE(collider->IntersectsPoint(5.9f, 0, 0));
    EXPECT_EQ(collider->GetSubShapes().at(1)->GetShape()->vertices.size(), 9u);

    std::vector<std::string> damaged = {
        Binary(1, 0),
        Binary(2, -1),
        Binary(2, 1, 5, INT32_MAX),
        Binary(2, 1, 6, 1, 1, 0.f, 0.f, 0.f, 0, 1, 2),
        Binary(2, 1, 4, NAN, 0, 0, 0, 0, 0, 0, 0, 0),
        "[1]",
        R"({"collider": 3})",
        R"({"collider": {"subShapes": [{"shape": "MESH", "vertices": 0, "vertexCount": 3}]}})"};
    for (size_t size = 0; size < good.size(); size += 3) damaged.push_back(good.substr(0, size));
    for (const std::string& bytes : damaged) {
        const PrintCapture printed;
        EXPECT_FALSE(LoadCollider(folder.Write("bad.phy", bytes))) << bytes.size();
        EXPECT_TRUE(printed.Contains("Error: Failed to load collider"));
    }

    folder.Write("good.phy", "{");
    EXPECT_FALSE(collider->Reload());
    EXPECT_TRUE(collider->IntersectsPoint(5.9f, 0, 0));
}

} // namespace
} // namespace BrelkEngine::Testing
