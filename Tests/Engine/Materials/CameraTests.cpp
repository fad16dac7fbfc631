#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/World.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;

namespace {

/// At (-10, 0, 0), looking along +X with a field of view of 90 degrees.
struct CameraView : testing::Test {
    CameraView() {
        camera->SetPosition(-10, 0, 0);
        camera->SetRotation(0, 90, 0);
    }

    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Camera> camera = CreateCamera(world);
    std::shared_ptr<Framebuffer> screen = CreateTextureBuffer(400, 200);
};

} // namespace

TEST_F(CameraView, PointsLandWhereGeometrySays) {
    const Vec3 point(0, 5, -2); // 10 ahead, 5 up, 2 to the right
    EXPECT_LT(camera->Project(point, screen).DistanceToPoint(Vec3(220, 50, 10)), 1e-3f);
    EXPECT_LT(camera->Unproject(Vec3(220, 50, 10), screen).DistanceToPoint(point), 1e-3f);

    camera->SetViewport(0, 100, 200, 100);
    EXPECT_LT(camera->Project(point, screen).DistanceToPoint(Vec3(110, 125, 10)), 1e-3f);
    EXPECT_LT(camera->Unproject(Vec3(110, 125, 10), screen).DistanceToPoint(point), 1e-3f);
    camera->SetViewport(0, 0, 0, 0);

    camera->SetProjectionMode(PROJECTION_ORTHOGRAPHIC);
    camera->SetZoom(4);
    EXPECT_LT(camera->Project(point, screen).DistanceToPoint(Vec3(208, 80, 10)), 1e-3f);
    EXPECT_LT(camera->Unproject(Vec3(208, 80, 10), screen).DistanceToPoint(point), 1e-3f);
}

TEST_F(CameraView, PicksAndCullsWhatIsInFront) {
    const auto box = CreateBox(world);
    const PickInfo pick = camera->Pick(screen, 201, 99, 0, true);
    EXPECT_EQ(pick.entity, box);
    EXPECT_NEAR(pick.position.x, -0.5f, 1e-3f);
    EXPECT_FALSE(camera->Pick(screen, 220, 100).entity);

    EXPECT_FALSE(camera->IsCulled(box));
    camera->SetScale(-1, 1, 1);
    EXPECT_FALSE(camera->IsCulled(box));
    box->SetPosition(0, 15, 0);
    EXPECT_TRUE(camera->IsCulled(box));
    box->SetPosition(10, 0, 0);
    box->SetViewDistanceClass(VIEWDISTANCE_NEAR);
    EXPECT_TRUE(camera->IsCulled(box));
}

TEST_F(CameraView, CopiesKeepTheLens) {
    camera->SetFOV(60);
    camera->SetRange(1, 50);
    const auto copy = Cast<Camera>(camera->Copy());
    EXPECT_NEAR(copy->GetFOV(), 60, 1e-3f);
    EXPECT_EQ(copy->GetRange(), Vec2(1, 50));
    EXPECT_NE(copy->GetRenderCamera(), camera->GetRenderCamera());
    EXPECT_FALSE(CreateCamera(world, PROJECTION_NONE));
}
