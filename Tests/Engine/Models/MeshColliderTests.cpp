#include "Classes/Files/Buffer.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/MeshCollider.h"
#include "Classes/Physics/Sweep.h"
#include "Tests/Support/IsNear.h"

#include <numeric>

namespace BrelkEngine::Testing {
namespace {

Vec3 RandomPoint(float reach) {
    return {Random(-reach, reach), Random(-reach, reach), Random(-reach, reach)};
}

/// Loose triangles, scattered through a cube.
struct Soup {
    std::vector<Vertex> vertices;
    MeshCollider collider;

    explicit Soup(int triangles) {
        Seed(5);
        for (int i = 0; i < triangles; ++i) {
            const Vec3 center = RandomPoint(5);
            for (int corner = 0; corner < 3; ++corner) vertices.emplace_back(center + RandomPoint(1), Vec3(), Vec2());
        }
        std::vector<uint32_t> indices(vertices.size());
        std::iota(indices.begin(), indices.end(), 0);
        collider.Build(vertices, indices, 3);
    }

    const Vec3& At(int triangle, int corner) const { return vertices[3 * triangle + corner].position; }
};

float DistanceToTriangle(const Vec3& point, const Vec3& a, const Vec3& b, const Vec3& c) {
    const Vec3 normal = (b - a).Cross(c - a).Normalize();
    float nearestEdge = INFINITY;
    bool isAbove = true;
    for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}}) {
        const Vec3 edge = to - from;
        isAbove &= edge.Cross(point - from).Dot(normal) >= 0;
        const float along = Clamp(edge.Dot(point - from) / edge.LengthSquared(), 0, 1);
        nearestEdge = Min(nearestEdge, point.DistanceToPoint(from + edge * along));
    }
    return isAbove ? Abs(normal.Dot(point - a)) : nearestEdge;
}

/// Creeps along the segment, never by more than the gap, to where the sphere first touches a triangle that faces it.
float FirstTouch(const Soup& soup, int triangle, const Vec3& start, const Vec3& end, float radius) {
    const Vec3 &a = soup.At(triangle, 0), &b = soup.At(triangle, 1), &c = soup.At(triangle, 2);
    const Vec3 direction = (end - start).Normalize();
    if ((b - a).Cross(c - a).Dot(direction) >= 0) return INFINITY;
    for (float travelled = 0; travelled < start.DistanceToPoint(end);) {
        const float gap = DistanceToTriangle(start + direction * travelled, a, b, c) - radius;
        if (gap < 1e-5f) return travelled;
        travelled += gap;
    }
    return INFINITY;
}

TEST(MeshCollider, AgreesWithBruteForce) {
    constexpr int TRIANGLES = 200;
    const Soup soup(TRIANGLES);
    int hits = 0;
    for (int trial = 0; trial < 200; ++trial) {
        const Vec3 start = RandomPoint(1).Normalize() * 12, end = RandomPoint(5);
        const float radius = trial % 2 ? 0.3f : 0;
        std::pair<float, int> nearest(INFINITY, -1);
        for (int i = 0; i < TRIANGLES; ++i)
            if (const float at = FirstTouch(soup, i, start, end, radius); at < nearest.first) nearest = {at, i};

        PickInfo pick, any;
        ASSERT_EQ(soup.collider.Pick(start, end, radius, true, pick), nearest.second >= 0) << trial;
        ASSERT_EQ(soup.collider.Pick(start, end, radius, false, any), nearest.second >= 0) << trial;

        const Mat4 placed(Vec3(3, 40, -7), Quat(Vec3(20, 130, -50)));
        PickInfo moved;
        ASSERT_EQ(soup.collider.Pick(placed * start, placed * end, radius, true, moved, placed), nearest.second >= 0);
        if (nearest.second >= 0) {
            EXPECT_THAT(moved.position, IsNear(placed * pick.position, 1e-3)) << trial;
        }
        if (nearest.second < 0) continue;
        ++hits;
        EXPECT_EQ(pick.face, nearest.second) << trial;
        EXPECT_NEAR(pick.position.DistanceToPoint(start), nearest.first, 0.005f) << trial;
        const Vec3 contact = pick.position - pick.normal * radius;
        EXPECT_LT(DistanceToTriangle(contact, soup.At(pick.face, 0), soup.At(pick.face, 1), soup.At(pick.face, 2)),
                  1e-3);
    }
    EXPECT_GT(hits, 50);
}

TEST(MeshCollider, SavedTreesLoadAndDamagedOnesAreRefused) {
    const Soup soup(40);
    const auto stream = CreateBufferStream();
    ASSERT_TRUE(soup.collider.Save(*stream, true));
    const uint64_t size = stream->GetSize();
    stream->WriteInt(77);

    MeshCollider loaded;
    stream->Seek(0);
    ASSERT_TRUE(loaded.Load(*stream, true));
    EXPECT_EQ(stream->ReadInt(), 77);
    for (int triangle = 0; triangle < 40; ++triangle) {
        const Vec3 &a = soup.At(triangle, 0), &b = soup.At(triangle, 1), &c = soup.At(triangle, 2);
        const Vec3 center = (a + b + c) / 3, step = (b - a).Cross(c - a).Normalize() * 0.001f;
        PickInfo pick;
        loaded.Pick(center + step, center - step, 0, true, pick);
        EXPECT_EQ(pick.face, triangle);
    }

    stream->Seek(0);
    const auto bytes = stream->ReadRemaining();
    const uint64_t triangleCount = 4 + 120 * 12, root = triangleCount + 4 + 40 * 12;
    const std::function<void(Buffer&)> damages[] = {
        [&](Buffer& file) { file.PokeInt(0, 0); },
        [&](Buffer& file) { file.PokeInt(0, -1); },
        [&](Buffer& file) { file.PokeInt(triangleCount + 4, 120); },
        [&](Buffer& file) { file.PokeInt(size - 4, 40); },
        [&](Buffer& file) { file.Resize(size - 1); },
        [&](Buffer& file) {
            file.Resize(root);
            file.Resize(50'000'000); // inner nodes all the way down
        },
    };
    for (const auto& damage : damages) {
        const auto file = CreateBuffer(bytes->Data(), size);
        damage(*file);
        EXPECT_FALSE(loaded.Load(*CreateBufferStream(file))) << &damage - damages;
        EXPECT_EQ(loaded.CountTriangles(), 0u);
    }
}

TEST(MeshCollider, MeshesIntersectOnlyWhereSurfacesCross) {
    const auto sphere = CreateSphere(nullptr, 1, 8)->lods[0]->meshes[0], box = CreateBox(nullptr)->lods[0]->meshes[0];
    ASSERT_TRUE(sphere->BuildPickGeometry() && box->BuildPickGeometry());
    for (const auto& [position, crosses] :
         {std::pair(Vec3(1.2f, 0.1f, 0), true), {Vec3(1.2f), false}, {Vec3(), false}, {Vec3(5, 0, 0), false}})
        EXPECT_EQ(MeshesIntersect(*box->GetPickGeometry(), *sphere->GetPickGeometry(), Mat4(position, Quat())), crosses)
            << position;
}

TEST(Sweep, SpheresTouchFacesEdgesAndCornersOfABox) {
    const Aabb box(-1, -1, -1, 1, 1, 1);
    const struct {
        Vec2 track;
        float z;
        Vec3 normal;
    } cases[] = {
        {{0.5f, 0}, -1.5f, {0, 0, -1}},
        {{1.4f, 0}, -1.3f, {0.8f, 0, -0.6f}},
        {{-1.24f, 1.32f}, -1.3f, {-0.48f, 0.64f, -0.6f}},
    };
    for (const auto& [track, z, normal] : cases) {
        const Sweep sweep{Vec3(track, -5), Vec3(0, 0, 10)};
        SweepHit hit;
        ASSERT_TRUE(SweepBox(hit, sweep, 0.5f, box)) << track;
        EXPECT_NEAR(sweep.At(hit.t).z, z, 1e-4);
        EXPECT_THAT(hit.normal, IsNear(normal, 1e-4));
    }

    SweepHit hit;
    EXPECT_FALSE(SweepBox(hit, {Vec3(1.4f, 1.4f, -5), Vec3(0, 0, 10)}, 0.5f, box));
    EXPECT_TRUE(SweepSphere(hit, {Vec3(0, 0, -5), Vec3(0, 0, 10)}, 1, Vec3(), 2));
    EXPECT_FLOAT_EQ(hit.t, 0.2f);
    EXPECT_FALSE(SweepBox(hit, {Vec3(0, 0, -5), Vec3(0, 0, 10)}, 0.5f, box)) << "it lies behind the sphere";
}

} // namespace
} // namespace BrelkEngine::Testing
