#include "Classes/Culling/Lens.h"

#include <gtest/gtest.h>

namespace BrelkEngine::Culling {
namespace {

TEST(Lens, SpanShowsWhatACameraSeesAnywhereOnItsWay) {
    const Lens wide = Lens::Make(true, {1280, 720}, 1.4f, {0.1f, 1000}),
               flat = Lens::Make(false, {640, 480}, 20, {-50, 50});
    const struct {
        const char* what;
        Lens lens;
        Vec3 turn, move; // from one pose to the next
        bool isLeap;
    } cases[] = {
        {"stands still", wide, {}, {}, false},
        {"looks around", wide, {0, 20, 0}, {}, false},
        {"looks up while it runs", wide, {-8, 5, 2}, {0.3f, 0.1f, 0.5f}, false},
        {"falls", wide, {}, {0, -4, 0}, false},
        {"turns round", wide, {0, 90, 0}, {}, true},
        {"enters another room", wide, {}, {40, 0, 0}, true},
        {"scrolls", flat, {0, 0, 3}, {5, -2, 0}, false},
        {"scrolls to another page", flat, {}, {100, 0, 0}, true},
    };
    for (const auto& [what, lens, turn, move, isLeap] : cases) {
        SCOPED_TRACE(what);
        const auto poseAt = [&](float time) {
            return Mat4(Vec3(7, 8, 9) + move * time, Quat(Vec3(10, 30, 0) + turn * time));
        };
        const auto span = lens.Span({poseAt(0), poseAt(1), poseAt(2)});
        ASSERT_NE(span.has_value(), isLeap);
        EXPECT_EQ(lens.IsCut(poseAt(0), poseAt(1)), isLeap);
        if (isLeap) continue;
        const Mat4 inverseView = span->Inverse();
        const ConvexVolume volume = lens.GetVolume().Transform(*span);
        for (const float time : {0.0f, 0.4f, 1.0f, 1.7f, 2.0f}) {
            EXPECT_TRUE(lens.Covers(lens, poseAt(time), inverseView)) << time;
            for (const Vec3& p : {Vec3(-1, -1, 1), Vec3(1, -1, 1), Vec3(0, 1, 500), Vec3(1, 1, 900), Vec3(-1, 0, 30)}) {
                const float depth = lens.perspective ? p.z : Min(p.z, 49.0f);
                const Vec2 place = p.xy() * lens.halfSize * (lens.perspective ? depth : 1);
                EXPECT_TRUE(volume.IntersectsSphere(poseAt(time) * Vec3(place, depth), 0.01f)) << time << ": " << p;
            }
        }
        EXPECT_FALSE(lens.Covers(lens, poseAt(1) * Mat4(Vec3(), Quat(Vec3(0, 120, 0))), inverseView));
    }
    EXPECT_TRUE(wide.IsCut(Mat4(), Mat4(Vec3(0, 0, 12), Quat()))) << "a camera does not glide through walls";

    const Lens mirror = Lens::Make(true, {256, 96}, 1, {0.1f, 150});
    EXPECT_FALSE(mirror.IsCut(Mat4(), Mat4(Vec3(0, 0, 2), Quat()))) << "a fast car glides, however little it shows";
}

} // namespace
} // namespace BrelkEngine::Culling
