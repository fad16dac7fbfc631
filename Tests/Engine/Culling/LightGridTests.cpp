#include "Classes/Culling/DrawRecords.h"
#include "Classes/Culling/LightGrid.h"

#include <gmock/gmock.h>
#include <random>

using namespace BrelkEngine;
using namespace BrelkEngine::Culling;
using testing::Contains;
using testing::ElementsAre;

namespace {

constexpr int HEADER_SIZE = 1 + 16 * 8 * 24;

std::vector<int> ReadEntry(const std::vector<int32_t>& grid, int entry) {
    if (grid.at(entry) < 0) return {};
    const auto first = grid.begin() + grid[entry] + 1;
    return {first, first + grid.at(grid[entry])};
}

// The lookup that the shaders make. `screen` runs from 0 to 1, and `depth` over the view's range.
std::vector<int> LightsNear(const std::vector<int32_t>& grid, const Vec2& screen, float depth) {
    return ReadEntry(grid, 1 + int(screen.x * 16) + 16 * (int(screen.y * 8) + 8 * int(std::pow(depth, 0.55f) * 24)));
}

} // namespace

TEST(LightGrid, EveryLitPointFindsItsLight) {
    const Lens perspective{true, {1.5f, 1}, {0.1f, 40}}, orthographic{false, {12, 9}, {-5, 20}};
    const std::pair<Lens, Vec3> views[] = {{perspective, Vec3(1)},
                                           {orthographic, Vec3(1)},
                                           {perspective, {0.5f, 0.6f, 0.5f}},
                                           {orthographic, {1, 1, 0.3f}}};
    for (const auto& [lens, scale] : views) {
        const Mat4 camera(Vec3(3, 2, -5), Quat(Vec3(10, 30, 5)), scale);
        // One light surrounds the camera, one is ahead, and a mirrored cone crosses the view.
        const Vec3 around = camera * Vec3(0.5f, 0, -1), ahead = camera * Vec3(4, -2, 12);
        const Mat4 cone = camera * Mat4(Vec3(-6, 1, 8), Quat(Vec3(0, 80, 0)), Vec3(-1, 1, 1));
        LightGrid builder(lens, camera.Inverse());
        builder.AddSphere(1, around, 4);
        builder.AddSphere(2, ahead, 3);
        builder.AddVolume(3, ConvexVolume::MakeCone(0.5f, 10).Transform(cone));
        std::vector<int32_t> grid;
        builder.AppendTo(grid);

        std::mt19937 generator(1);
        const auto random = [&] { return std::uniform_real_distribution<float>(0.001f, 0.999f)(generator); };
        std::array<int, 4> lit{}, listed{};
        for (int i = 0; i < 20000; ++i) {
            const Vec2 screen{random(), random()};
            const float depth = random() * random();
            const float z = Mix(lens.perspective ? 0 : lens.range.x, lens.range.y, depth);
            const Vec3 point = camera * Vec3((screen * 2.0f - 1.0f) * lens.halfSize * (lens.perspective ? z : 1), z);
            const Vec3 inCone = cone.Inverse() * point;
            const bool reached[] = {false, point.Distance(around) < 4, point.Distance(ahead) < 3,
                                    inCone.z < 10 && inCone.xy().Length() < 0.5f * inCone.z};
            const auto lights = LightsNear(grid, screen, depth);
            for (const int light : lights) ++listed[light];
            for (int light = 1; light <= 3; ++light) {
                if (!reached[light]) continue;
                ++lit[light];
                ASSERT_THAT(lights, Contains(light)) << point << " from a camera of the scale " << scale;
            }
        }
        for (int light = 1; light <= 3; ++light) {
            EXPECT_GT(lit[light], 20) << light;
            EXPECT_LT(listed[light], 5 * lit[light]) << "light " << light << " fills far more cells than it reaches";
        }
    }
}

TEST(LightGrid, PositionsCountFromEachCamerasOwnHeader) {
    const Lens lens{true, {1, 1}, {0.1f, 100}};
    std::vector<int32_t> both;
    LightGrid(lens, Mat4()).AppendTo(both);
    ASSERT_EQ(both.size(), HEADER_SIZE + 3u) << "an empty directional list, then padding to four entries";
    EXPECT_EQ(std::count(both.begin(), both.end(), -1), HEADER_SIZE - 1);

    LightGrid second(lens, Mat4());
    second.AddSphere(9, {0, 0, 10}, 1);
    second.AddDirectional(5);
    second.AddSphere(7, {0, 0, 10}, 2);
    second.AppendTo(both);
    const std::vector<int32_t> grid(both.begin() + HEADER_SIZE + 3, both.end());
    EXPECT_THAT(ReadEntry(grid, 0), ElementsAre(5));
    EXPECT_THAT(LightsNear(grid, Vec2(0.5f), 0.1f), ElementsAre(9, 7));
}
