#include "Classes/Core/Report.h"
#include "Classes/Math/Triangle.h"
#include "Tests/Support/IsNear.h"

#include <optional>

using namespace BrelkEngine;
using Testing::IsNear;

TEST(Scalar, HelpersHandleTheirBoundaries) {
    EXPECT_EQ(Round(-2.5f), -3);
    EXPECT_EQ(Round(1e30f), std::numeric_limits<int>::max());
    EXPECT_EQ(Floor(-0.5f), -1);
    EXPECT_EQ(Mod(-1.f, 360.f), 359);
    EXPECT_EQ(Clamp(5, 3, 1), 1);
    for (const auto& [value, power] : {std::pair{0, 0}, {1, 1}, {3, 4}, {5, 4}, {724, 512}, {725, 1024}})
        EXPECT_EQ(Pow2(value), power) << value;
    EXPECT_EQ(MoveTowards(0, 1, 5), 1);
    EXPECT_EQ(MoveTowards(0, -9, 5), -5);
    EXPECT_EQ(DeltaAngle(350, 10), 20);
    EXPECT_EQ(MixAngle(350, 30, 0.5f), 10);
    EXPECT_EQ(MoveAngle(10, 300, 30), -20);
}

TEST(Vector, OrdersByComponentAndRefusesAThirdIndexOfTwo) {
    EXPECT_LT(iVec3(1, 9, 9), iVec3(2, 0, 0));
    EXPECT_LT(uVec3(1, 1, 0), uVec3(1, 1, 0xFFFFFFFF));
    EXPECT_FALSE(Vec3(1) < Vec3(1));
    EXPECT_EQ(Vec3().Normalize(), Vec3());
    EXPECT_EQ(Vec4(1, 2, 3, 4)[7], 4);
    EXPECT_THROW(Vec2()[2], ReportedError);
}

TEST(Aabb, SegmentsMeetItUpToItsEdges) {
    const Aabb box(1, 1, 1, -1, -1, -1);
    const struct {
        Vec3 p0, p1;
        float margin;
        bool meets;
    } cases[] = {
        {{-5, 0, 0}, {5, 0, 0}, 0, true},  {{5, 1, 1}, {-5, 1, 1}, 0, true}, {{-5, 0, 0}, {-2, 0, 0}, 0, false},
        {{-5, 0, 0}, {-2, 0, 0}, 1, true}, {{0, 3, 0}, {3, 0, 0}, 0, false}, {{0, 0, 0}, {0, 0, 0}, 0, true},
        {{-5, 2, 0}, {5, 2, 0}, 0, false},
    };
    for (const auto& [p0, p1, margin, meets] : cases)
        EXPECT_EQ(box.IntersectsLine(p0, p1, margin), meets) << p0 << " to " << p1;
    EXPECT_EQ(box.DistanceToPoint({4, 5, 0}, 1), 4);
    EXPECT_EQ(box.DistanceToPoint({0, 0, 0}, 1), 0);
}

TEST(Plane, ALineCrossesFromBehindOrBeyondItsEndOnlyWhenAsked) {
    const Plane floor({0, 1, 0}, {0, 1, 0});
    Vec3 hit(7);
    EXPECT_FALSE(floor.IntersectsLine({0, 0, 0}, {2, 2, 0}, hit));
    EXPECT_FALSE(floor.IntersectsLine({0, 3, 0}, {1, 2, 0}, hit, true));
    EXPECT_EQ(hit, Vec3(7));
    EXPECT_TRUE(floor.IntersectsLine({0, 3, 0}, {1, 2, 0}, hit, true, true));
    EXPECT_EQ(hit, Vec3(2, 1, 0));
}

TEST(Triangle, ALineOrASphereFirstTouchesTheFaceAnEdgeOrACorner) {
    const dTriangle triangle({0, 0, 0}, {4, 0, 0}, {0, 4, 0});
    ASSERT_EQ(triangle.GetNormal(), dVec3(0, 0, 1));
    const struct {
        dVec2 at;
        double radius;
        std::optional<double> height;
    } cases[] = {
        {{1, 1}, 0, 0},      {{2, 2}, 0, 0},      {{3, 3}, 0, {}},    {{1, 1}, 1, 1},
        {{2, -0.6}, 1, 0.8}, {{-0.6, 2}, 1, 0.8}, {{4.6, 0}, 1, 0.8}, {{-0.8, -0.8}, 1, {}},
    };
    for (const auto& [at, radius, height] : cases) {
        SCOPED_TRACE(at);
        dVec3 hit;
        EXPECT_FALSE(triangle.IntersectsLine({at, -5}, {at, 5}, hit, radius));
        ASSERT_EQ(triangle.IntersectsLine({at, 5}, {at, -5}, hit, radius), height.has_value());
        if (height) {
            EXPECT_THAT(hit, IsNear(dVec3(at, *height)));
        }
    }
}

TEST(Triangle, SlicedPiecesKeepAreaWindingAndSide) {
    const dTriangle triangle({0, 0, 0}, {4, 0, 0}, {0, 4, 0});
    const struct {
        dPlane cut;
        int result;
        double areaInFront;
    } cases[] = {{{1, 0, 0, -2}, -1, 2}, {{-1, 0, 0, 2}, 1, 6},   {{0, -1, 0, 2}, 1, 6}, {{0, 1, 0, -2}, -1, 2},
                 {{1, 1, 0, -2}, 1, 6},  {{-1, -1, 0, 2}, -1, 2}, {{1, -1, 0, 0}, 0, 4}};
    for (const auto& [cut, result, areaInFront] : cases) {
        dTriangle back, middle, front;
        ASSERT_EQ(triangle.Slice(cut, back, middle, front, 1e-6), result);
        double total = 0, inFront = 0;
        for (const dTriangle& piece : {back, middle, front}) {
            total += piece.GetArea() * piece.GetNormal().z;
            if (cut.DistanceToPoint((piece.a + piece.b + piece.c) / 3) > 0) inFront += piece.GetArea();
        }
        EXPECT_DOUBLE_EQ(total, 8);
        EXPECT_DOUBLE_EQ(inFront, areaInFront);
    }
    dTriangle unused;
    EXPECT_EQ(triangle.Slice({-1, 0, 0, 0}, unused, unused, unused, 1e-6), -2);
}
