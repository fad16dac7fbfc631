#include "Classes/Brushes/ConvexHull.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/PickInfo.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/Raises.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

constexpr int TOP = 1;

TEST(ConvexHull, ShapesAreClosedAndFaceOutwards) {
    const struct {
        std::shared_ptr<Core::ConvexHull> hull;
        size_t vertices, faces;
    } cases[] = {
        {CreateBoxHull(2, 4, 6), 8, 6},       {CreateWedgeHull(2, 4, 6), 6, 5},
        {CreateConeHull(2, 4, 6, 4), 5, 5},   {CreateCylinderHull(2, 4, 6, 8), 16, 10},
        {CreateSphereHull(2, 4, 6, 4), 6, 8}, {CreateSphereHull(2, 4, 6, 8), 26, 32},
    };
    for (const auto& [hull, vertices, faces] : cases) {
        EXPECT_EQ(hull->vertices.size(), vertices);
        EXPECT_EQ(hull->faces.size(), faces);
        EXPECT_EQ(hull->edges.size(), vertices + faces - 2);
        EXPECT_THAT(hull->bounds.size, IsNear(Vec3(2, 4, 6)));
        for (const auto& edge : hull->edges) EXPECT_TRUE(edge.secondFace);
        for (const Vec3& vertex : hull->vertices) EXPECT_TRUE(hull->ContainsPoint(vertex, 1e-4f));
        EXPECT_FALSE(hull->ContainsPoint(0, 2.1f, 0));
    }
    EXPECT_THAT(cases[0].hull->GetFace(TOP)->GetIndices(), ElementsAre(7, 6, 5, 4));
    EXPECT_THAT([&] { cases[0].hull->GetFace(6); }, Raises("Face index out of range."));
    EXPECT_FALSE(CreateConeHull(1, 1, 1, 2) || CreateCylinderHull(1, 1, 1, 2) || CreateSphereHull(1, 1, 1, 3));
}

TEST(ConvexHull, OverlapsBoxesAndHullsAlike) {
    const auto octahedron = CreateSphereHull(2, 2, 2, 4);
    const struct {
        const char* name;
        Aabb box;
        bool overlaps, contained;
    } cases[] = {
        {"inside", {-0.2f, -0.2f, -0.2f, 0.2f, 0.2f, 0.2f}, true, true},
        {"one corner out", {-0.5f, -0.5f, -0.1f, 0.1f, 0.1f, 0.2f}, true, false},
        {"around", {-5, -5, -5, 9, 9, 9}, true, false},
        {"rod through", {0.1f, 0.1f, -9, 0.2f, 0.2f, 30}, true, false},
        {"slab across the tip", {-9, 0.8f, -9, 30, 0.9f, 30}, true, false},
        {"beside a face", {0.4f, 0.4f, 0.4f, 1, 1, 1}, false, false},
        {"beside an edge", {0.6f, 0.6f, -9, 1, 1, 9}, false, false},
    };
    for (const auto& [name, box, overlaps, contained] : cases) {
        EXPECT_EQ(octahedron->IntersectsAabb(box), overlaps) << name;
        EXPECT_EQ(octahedron->ContainsAabb(box), contained) << name;
        const auto other = CreateBoxHull(box.size.x, box.size.y, box.size.z);
        other->Translate(box.center.x, box.center.y, box.center.z);
        other->Update();
        EXPECT_EQ(octahedron->IntersectsHull(other), overlaps) << name;
    }
}

TEST(ConvexHull, SegmentsAndPlanesCutIt) {
    const auto box = CreateBoxHull(2, 2, 2);
    EXPECT_TRUE(box->IntersectsPlane(Plane(0, 1, 0, -0.9f), 0.001f));
    EXPECT_FALSE(box->IntersectsPlane(Plane(0, 1, 0, -1), 0.001f));

    PickInfo pick;
    EXPECT_TRUE(box->IntersectsLine(Vec3(), Vec3(0, 5, 0)));
    EXPECT_FALSE(box->Pick(Vec3(), Vec3(0, 5, 0), pick));
    ASSERT_TRUE(box->Pick(Vec3(2, 5, 0), Vec3(-2, -3, 0), pick));
    EXPECT_THAT(pick.position, IsNear(Vec3(0, 1, 0)));
    EXPECT_EQ(pick.normal, Vec3(0, 1, 0));
    EXPECT_EQ(pick.extra.lock(), box->GetFace(TOP));

    const auto material = CreateMaterial();
    material->SetShadow(false);
    box->GetFace(TOP)->SetMaterial(material);
    EXPECT_TRUE(box->Pick(Vec3(0, 5, 0), Vec3(), pick));
    EXPECT_FALSE(box->Pick(Vec3(0, 5, 0), Vec3(), pick, true));
}

TEST(Face, MapsTexturesInWorldSpace) {
    const struct {
        Vec2 scale, offset;
        float rotation;
        Vec2 expected;
    } cases[] = {
        {{1, 1}, {0, 0}, 0, {2, -3}},
        {{2, 4}, {0.5f, 0.25f}, 0, {1.5f, -0.5f}},
        {{1, 1}, {0, 0}, 90, {-3, -2}},
    };
    const auto box = CreateBoxHull(2, 2, 2);
    const auto face = box->GetFace(TOP);
    for (const auto& [scale, offset, rotation, expected] : cases) {
        face->SetTextureScale(scale.x, scale.y);
        face->SetTextureOffset(offset.x, offset.y);
        face->SetTextureRotation(rotation);
        box->BuildMeshes(Mat4(Vec3(1, 0, 2), Quat()));
        EXPECT_THAT(face->GetTexCoords(face->FindVertex(6)), IsNear(expected));
    }
    EXPECT_EQ(Face::ChooseTextureAxes(Vec3(0.6f, -0.6f, 0.5f))[0], Plane(-1, 0, 0, 0));
    EXPECT_EQ(Face::ChooseTextureAxes(Vec3(0.5f))[1], Plane(0, -1, 0, 0));
}

TEST(ConvexHull, EditsReachEveryMeshButNotACopy) {
    const auto box = CreateBoxHull(2, 2, 2);
    const auto material = CreateMaterial();
    box->GetFace(0)->Hide();
    box->GetFace(TOP)->SetMaterial(material);
    box->BuildMeshes(Mat4());
    box->BuildSurfaces();
    ASSERT_EQ(box->surfaces.size(), 2u);
    EXPECT_EQ(box->solidMesh->CountPrimitives(), 10u);
    const auto copy = box->Copy();

    box->Scale(3, 3, 3);
    for (const auto& mesh : {box->pointMesh, box->solidMesh, box->surfaces[0], box->surfaces[1]})
        for (const Vertex& vertex : mesh->vertices) EXPECT_EQ(Abs(vertex.position), Vec3(3));
    box->GetFace(TOP)->SetTexCoords(2, 7, 8, 1);
    EXPECT_EQ(box->surfaces[box->FindSurface(material)]->GetVertexTexCoords(2, 1), Vec2(7, 8));
    box->GetFace(TOP)->SetMaterial(nullptr);
    EXPECT_TRUE(box->surfaces.empty());

    EXPECT_EQ(Abs(copy->solidMesh->GetVertexPosition(0)), Vec3(1));
    EXPECT_EQ(copy->GetFace(TOP)->GetMaterial(), material);
    EXPECT_EQ(copy->GetFace(TOP)->GetSurfaceIndex(), -1);
    EXPECT_EQ(copy->FindEdge(6, 7)->firstFace, copy->GetFace(TOP));
    EXPECT_EQ(copy->GetFace(TOP)->GetIndex(), TOP);
}

} // namespace
} // namespace BrelkEngine::Testing
