#include "Classes/Culling/ShadowState.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/SpotLight.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

using namespace BrelkEngine;

TEST(Light, EachKindHasItsOwnRangeAndTakesASingleRangeItsOwnWay) {
    const struct {
        int kind, shadowMapSize;
        Vec2 initial, afterSetRange;
    } kinds[] = {
        {LIGHT_PROBE, 256, {0.1f, 5.01f}, {0.1f, 5.01f}},
        {LIGHT_SPOT, 512, {0.1f, 10}, {1, 100}},
        {LIGHT_BOX, 1024, {0, 10}, {0, 100}},
        {LIGHT_POINT, 512, {0.05f, 5}, {1, 100}},
        {LIGHT_DIRECTIONAL, 2048, {-500, 500}, {-500, 500}},
    };
    for (const auto& [kind, shadowMapSize, initial, afterSetRange] : kinds) {
        const auto light = CreateLight(nullptr, kind);
        EXPECT_EQ(light->GetShadowMapSize(), shadowMapSize) << kind;
        EXPECT_EQ(light->GetRange(), initial) << kind;
        light->SetRange(100);
        EXPECT_EQ(light->GetRange(), afterSetRange) << kind;
    }
}

TEST(Light, RefusesUnknownKindsAndOddShadowMapSizes) {
    using testing::StrEq;
    using testing::ThrowsMessage;
    const Testing::PrintCapture quiet;
    EXPECT_THAT([] { CreateLight(nullptr, 2); }, ThrowsMessage<std::runtime_error>(StrEq("Invalid light type")));

    const auto light = CreatePointLight(nullptr);
    EXPECT_THAT([&] { light->SetShadowMapSize(1000); },
                ThrowsMessage<std::runtime_error>(StrEq("Shadow map size 1000 not allowed.")));
    for (const int size : {0, -4, 32768}) EXPECT_ANY_THROW(light->SetShadowMapSize(size));
    EXPECT_EQ(light->GetShadowMapSize(), 512);
}

TEST(Light, BoundsAndReachFollowShapeAndTransform) {
    const auto world = CreateWorld();
    const auto point = CreatePointLight(world);
    point->SetPosition(1, 2, 3);
    point->SetRotation(30, 40, 0);
    point->SetScale(0.1f);
    EXPECT_EQ(point->GetBounds(BOUNDS_RECURSIVE), Aabb(-4, -3, -2, 6, 7, 8));

    const auto spot = CreateSpotLight(world);
    spot->SetRotation(0, 90, 0);
    spot->SetConeAngles(60, 70);
    EXPECT_EQ(spot->GetConeAngles(), Vec2(60, 60));

    const auto box = CreateBoxLight(world);
    box->SetArea(4, 2);
    EXPECT_EQ(box->GetBounds(), Aabb(-2, -1, 0, 2, 1, 10));

    const auto probe = CreateProbe(world);
    probe->SetScale(4, 2, 0.1f);

    const struct {
        std::shared_ptr<Light> light;
        Vec3 position;
        float margin;
        bool reached;
    } cases[] = {
        {point, {1, 2, 7.9f}, 0, true}, {point, {1, 2, 8.1f}, 0, false}, {point, {1, 2, 8.1f}, 0.2f, true},
        {spot, {2, 3.4f, 0}, 0, true},  {spot, {2, 3.5f, 0}, 0, false},  {spot, {-1, 0, 0}, 0.5f, false},
        {spot, {2, 5.4f, 0}, 1, true},  {spot, {2, 5.5f, 0}, 1, false},  {spot, {10.5f, 0, 0}, 1, true},
        {box, {1.9f, 0, 9}, 0, true},   {box, {0, 1.5f, 9}, 0, false},   {box, {0, 1.5f, 9}, 0.6f, true},
        {probe, {1.9f, 0, 0}, 0, true}, {probe, {0, 0, 1}, 0.5f, false}, {probe, {0, 0, 1}, 1, true},
    };
    for (const auto& [light, position, margin, reached] : cases)
        EXPECT_EQ(light->IntersectsPoint(position, margin), reached) << light->GetKind() << " at " << position;
}

TEST(Light, DrawsItsShadowsUntilTheCastersHaveArrived) {
    constexpr uint64_t CASTERS = 7;
    Culling::ShadowState shadow;
    for (uint64_t pass = 2; pass < 9; ++pass) {
        EXPECT_TRUE(shadow.Look(CASTERS, pass));
        shadow.SetDrawn(1); // they still glide
        EXPECT_TRUE(shadow.NeedsLook());
    }
    shadow.SetDrawn(8);
    EXPECT_FALSE(shadow.NeedsLook());
}

TEST(Light, SettingsSurviveCopiesAndSceneRecords) {
    const auto spot = CreateSpotLight(nullptr);
    spot->SetRange(0.5f, 20);
    spot->SetConeAngles(30, 10);
    spot->SetShadowMapSize(64);
    const auto copy = Cast<SpotLight>(spot->Instantiate());
    EXPECT_EQ(copy->GetBounds(), spot->GetBounds());
    EXPECT_EQ(copy->GetShadowMapSize(), 64);

    Json record;
    Scene scene;
    EXPECT_TRUE(copy->Save(record, nullptr, scene, SAVE_DEFAULT));
    EXPECT_EQ(record["spotLight"], Json::parse(R"({"range": [0.5, 20], "coneAngles": [30, 10],
        "shadowMapSize": 64, "shadowBias": [400, 3], "shadowQuality": 3})"));

    const auto box = CreateBoxLight(nullptr);
    const auto load = [&](const Json& source) { return box->Load(source, nullptr, scene, LOAD_DEFAULT); };
    EXPECT_FALSE(load(record));
    EXPECT_FALSE(load(Json::parse(R"({"boxLight": 1})")));
    EXPECT_TRUE(load(Json::parse(R"({"boxLight": {"range": [1, "x"], "area": [3, 4]}})")));
    EXPECT_EQ(box->GetRange(), Vec2(0, 10));
    EXPECT_EQ(box->GetArea(), Vec2(3, 4));
}
