#include "Editor/softraster/ThumbnailShader.h"

#include <gmock/gmock.h>

namespace BrelkEngine::softraster {
namespace {

const std::atomic<bool> RUNNING = false;
constexpr uint32_t SQUARE[] = {0, 1, 2, 0, 2, 3};

/// Covers a target that is seen without transforms, clockwise.
std::vector<RasterVertex> Square(float depth, const Vec3& normal = {0, 0, 1}) {
    return {{{-1, -1, depth}, normal, {0, 0}},
            {{1, -1, depth}, normal, {1, 0}},
            {{1, 1, depth}, normal, {1, 1}},
            {{-1, 1, depth}, normal, {0, 1}}};
}

void Draw(Target& target, const RasterMesh& mesh, const Vec3& light = {0, 0, 1}) {
    View view;
    view.SetViewport(0, 0, target.image.Width(), target.image.Height());
    ASSERT_TRUE(DrawMesh(mesh, view, light, target, RUNNING));
}

TEST(Rasterizer, TheNearerOrLaterFrontFaceWinsEveryPixel) {
    constexpr uint32_t REVERSED[] = {2, 1, 0, 3, 2, 0};
    Target target(515, 5); // wide enough for several threads
    Draw(target, {Square(0), SQUARE, {}, {}, {1, 0, 0}});
    Draw(target, {Square(0), SQUARE, {}, {}, {0, 1, 0}});
    Draw(target, {Square(-1), SQUARE, {}, {}, {0, 0, 1}});
    Draw(target, {Square(1), REVERSED, {}, {}, {0, 0, 1}});
    for (const float bad : {NAN, INFINITY}) Draw(target, {Square(bad), SQUARE, {}, {}, {0, 0, 1}});
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < 515; ++x) ASSERT_EQ(target.image.Get(x, y), (Color{0, 255, 0, 255})) << x << ", " << y;
}

TEST(Rasterizer, LightFollowsTheNormalMap) {
    const struct {
        Color texel;
        Vec3 light;
        int brightness;
    } cases[] = {
        {{128, 128, 255}, {0, 0, 1}, 255}, {{128, 128, 255}, {0, 0, -1}, 63},  {{255, 128, 128}, {1, 0, 0}, 255},
        {{255, 128, 128}, {-1, 0, 0}, 63}, {{128, 255, 128}, {0, -1, 0}, 255},
    };
    for (const auto& [texel, light, brightness] : cases) {
        Image normals(1, 1, 3);
        normals.Set(0, 0, texel);
        Target target(4, 4);
        Draw(target, {Square(0), SQUARE, {}, normals}, light);
        EXPECT_EQ(target.image.Get(1, 2)[0], brightness) << light;
    }
}

TEST(Rasterizer, SamplesWrapAndBlend) {
    Image image(4, 1, 3);
    image.Set(3, 0, {200, 0, 0});
    image.Set(4, 0, {9, 9, 9});
    const std::pair<float, int> cases[] = {{0.75f, 200}, {-0.25f, 200}, {0.875f, 100}, {-1e-9f, 0}, {NAN, 0}};
    for (const auto& [u, red] : cases) EXPECT_EQ(image.SampleBilinear({u, 0}), (Color{uint8_t(red), 0, 0, 255})) << u;

    image.FlipHorizontally();
    image.Scale(8, 2);
    EXPECT_EQ(image.Get(1, 1)[0], 200);
    EXPECT_EQ(image.Get(2, 1)[0], 0);
}

} // namespace
} // namespace BrelkEngine::softraster
