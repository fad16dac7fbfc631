#include "Classes/Math/Mat3.h"
#include "Classes/Math/Transform.h"
#include "Tests/Support/IsNear.h"

using namespace BrelkEngine;
using Testing::IsNear;

namespace {

constexpr Vec3 RIGHT(1, 0, 0), UP(0, 1, 0), FORWARD(0, 0, 1);
constexpr float HALF_ROOT_2 = 0.70710678f;

} // namespace

TEST(Rotation, EveryFormFollowsTheConventionsOfSpace) {
    const struct {
        Vec3 angles, from, to;
        Quat quat;
    } cases[] = {
        {{0, 90, 0}, FORWARD, RIGHT, {0, -HALF_ROOT_2, 0, HALF_ROOT_2}},
        {{90, 0, 0}, FORWARD, -UP, {-HALF_ROOT_2, 0, 0, HALF_ROOT_2}},
        {{0, 0, 90}, RIGHT, UP, {0, 0, -HALF_ROOT_2, HALF_ROOT_2}},
        {{90, 90, 0}, FORWARD, -UP, {-0.5, -0.5, 0.5, 0.5}},
        {{90, 90, 0}, UP, RIGHT, {-0.5, -0.5, 0.5, 0.5}},
    };
    for (const auto& [angles, from, to, quat] : cases) {
        SCOPED_TRACE(angles);
        const Mat4 matrix({}, quat);
        EXPECT_THAT(Quat(angles), IsNear(quat));
        EXPECT_THAT(quat * from, IsNear(to));
        EXPECT_THAT(matrix * from, IsNear(to));
        EXPECT_THAT(matrix.GetQuaternion(), IsNear(quat));
        EXPECT_THAT(quat.ToEuler(), IsNear(angles));
        EXPECT_THAT(Mat4::MakeRotationY(angles.y) * Mat4::MakeRotationX(angles.x) * Mat4::MakeRotationZ(angles.z),
                    IsNear(matrix));
    }
    EXPECT_THAT(Quat::FromAxisAngle(UP * 3, 90), IsNear(cases[0].quat));
}

TEST(Rotation, QuaternionsApplyTheLeftFactorFirstAndMatricesTheRight) {
    const Quat pitch(Vec3(90, 0, 0)), yaw(Vec3(0, 90, 0));
    EXPECT_THAT(pitch * yaw * UP, IsNear(RIGHT));
    EXPECT_THAT(Mat4({}, yaw) * Mat4({}, pitch) * UP, IsNear(RIGHT));
    Mat4 parent({10, 0, 0}, yaw);
    parent *= Mat4(FORWARD, {});
    EXPECT_THAT(parent.GetPosition(), IsNear(Vec3(11, 0, 0)));
}

TEST(Rotation, AnglesSurviveAScaledMatrixAlsoAtThePolesAndHalfTurns) {
    for (const float pitch : {-90.f, -89.9f, -30.f, 0.f, 89.99f, 90.f, 180.f})
        for (const float yaw : {-135.f, 0.f, 20.f, 180.f})
            for (const float roll : {-170.f, 0.f, 45.f, 180.f}) {
                const Mat4 matrix({1, 2, 3}, Quat(Vec3(pitch, yaw, roll)), {2, 3, 0.5});
                const Mat4 rebuilt(matrix.GetPosition(), Quat(matrix.GetRotation()), matrix.GetScale());
                ASSERT_THAT(rebuilt, IsNear(matrix)) << Vec3(pitch, yaw, roll);
                ASSERT_THAT(matrix.Inverse() * matrix, IsNear(Mat4()));
            }
}

TEST(Rotation, AMatrixWhoseAxesLeanOrVanishTurnsAsAWhole) {
    const Mat4 stretched = Mat4({}, {}, {2, 0.5, 4}) * Mat4({}, Quat(Vec3(10, 30, 50)));
    for (const Mat4& matrix : {stretched, Mat4({}, {}, {1, 0, 1}), Mat4({}, {}, {1, 1, 0}), Mat4({}, {}, {0, 2, 1})})
        for (const Vec3 angles : {Vec3(0, 90, 0), Vec3(160, 20, -70), Vec3(-80, 170, 120)}) {
            const Quat turn(angles), turned = (Mat4({}, turn) * matrix).GetQuaternion();
            EXPECT_THAT(Mat4({}, turned), IsNear(Mat4({}, turn) * Mat4({}, matrix.GetQuaternion())))
                << angles << matrix;
        }
    EXPECT_EQ(Mat4(0).GetQuaternion(), Quat());
}

TEST(Rotation, SlerpTakesTheShorterArcAtEvenSpeed) {
    const Quat from(Vec3(0, 170, 0)), to(Vec3(0, -150, 0));
    EXPECT_THAT(from.Slerp(to, 0.75f).ToEuler(), IsNear(Vec3(0, -160, 0)));
    EXPECT_THAT(from.Slerp(-from, 0.5f), IsNear(from));
}

TEST(Rotation, AlignToVectorGivesAProperRotation) {
    for (int axis = 0; axis < 3; ++axis)
        for (const Vec3 direction : {RIGHT, -UP, FORWARD * 5, Vec3(1, 1, 1), Vec3(0, -1, 1), Vec3(3, 0.1, -3)}) {
            Mat4 matrix({1, 2, 3}, {});
            matrix.AlignToVector(direction, axis);
            EXPECT_THAT(matrix[axis].xyz(), IsNear(direction.Normalize()));
            EXPECT_THAT(Mat4({1, 2, 3}, matrix.GetQuaternion()), IsNear(matrix));
        }
    Mat3 turned;
    turned.AlignToVector(RIGHT);
    EXPECT_THAT(turned.GetQuaternion() * FORWARD, IsNear(RIGHT));
}

TEST(Transform, ValuesCrossBetweenSpaces) {
    const Mat4 from({10, 0, 0}, Quat(Vec3(0, 90, 0)), Vec3(2)), to({0, 5, 0}, Quat(Vec3(0, 180, 0)));
    EXPECT_THAT(TransformPoint(FORWARD, from, to), IsNear(Vec3(-12, -5, 0)));
    EXPECT_THAT(TransformVector(FORWARD, from, to), IsNear(Vec3(-2, 0, 0)));
    EXPECT_THAT(TransformNormal(FORWARD, from, to), IsNear(-RIGHT));
    EXPECT_THAT(TransformRotation(Vec3(30, 0, 0), from, to), IsNear(Vec3(30, -90, 0)));
    const Aabb box = TransformAABB(Aabb(0, 0, 0, 1, 2, 3), from, to);
    EXPECT_THAT(box.min, IsNear(Vec3(-16, -5, 0)));
    EXPECT_THAT(box.max, IsNear(Vec3(-10, -1, 2)));
}

TEST(Transform, APlaneKeepsItsPointsUnderUnevenScale) {
    const Mat4 from({1, 2, 3}, Quat(Vec3(10, 20, 30)), {1, 4, 0.5});
    const Plane plane = TransformPlane(Plane(RIGHT, UP, FORWARD), from, {});
    for (const Vec3 point : {RIGHT, UP, FORWARD}) EXPECT_NEAR(plane.DistanceToPoint(from * point), 0, 1e-4);
    EXPECT_GT(plane.DistanceToPoint(from * Vec3(1)), 0);
}

TEST(Projection, CornersOfTheVolumeLandOnTheUnitCube) {
    const Vec4 clip = Mat4::Frustum(-1, 3, -2, 1, 2, 10) * Vec4(15, -10, -10, 1);
    EXPECT_THAT(clip.xyz() / clip.w, IsNear(Vec3(1, -1, 1)));
    EXPECT_THAT(Mat4::Ortho(-1, 3, -2, 1, 2, 10) * Vec3(3, -2, 2), IsNear(Vec3(1, 1, -1)));
}
