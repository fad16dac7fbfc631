#include "Editor/AssetEditor/OrbitNavigation.h"

#include <gtest/gtest.h>

namespace BrelkEngine::Editor {
namespace {

using enum OrbitNavigation::Drag;

TEST(OrbitNavigation, ADragIsSmoothedAndComesToRest) {
    Orbit orbit;
    OrbitNavigation navigation(orbit);
    EXPECT_FALSE(navigation.Step({0, 0}, 0, Turn));
    navigation.Step({10, 0}, 0, Turn);
    EXPECT_FLOAT_EQ(orbit.rotation.y, 3);
    for (int i = 0; i < 50; ++i) navigation.Step({0, 0}, 0, Turn);
    EXPECT_FALSE(navigation.Step({0, 0}, 0, Turn));
    EXPECT_NEAR(orbit.rotation.y, 10, 0.01);
}

TEST(OrbitNavigation, PanningFollowsTheCameraAxes) {
    Orbit orbit = {.center = {}, .rotation = {0, 180, 0}, .distance = 0.2f};
    OrbitNavigation(orbit).Step({1000, 0}, 0, Pan);
    EXPECT_NEAR(orbit.center.x, 300 * 0.0025 * 0.5, 1e-4);
    EXPECT_EQ(orbit.rotation.y, 180);
}

TEST(OrbitNavigation, EasingAlwaysEnds) {
    for (const auto& [from, retreat, to] : {std::tuple(1.f, 2.f, 3.f), {1.f, -5.f, 0.f}, {3e6f, 1.25f, 3e6f + 1.25f}}) {
        Orbit orbit = {.center = {}, .rotation = {}, .distance = from};
        OrbitNavigation navigation(orbit);
        navigation.Step({0, 0}, retreat, Hold);
        for (int i = 0; i < 20; ++i) navigation.Step({0, 0}, 0, Hold);
        EXPECT_FALSE(navigation.IsEasing());
        EXPECT_NEAR(orbit.distance, to, 0.01);
    }
}

} // namespace
} // namespace BrelkEngine::Editor
