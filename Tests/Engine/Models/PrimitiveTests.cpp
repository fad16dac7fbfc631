#include "Classes/Models/Primitives.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/IsNear.h"

namespace BrelkEngine::Testing {
namespace {

TEST(Primitives, HaveTheStatedCountsAndFaceOutwards) {
    const auto world = CreateWorld();
    const struct {
        const char* name;
        std::shared_ptr<Model> model;
        uint32_t vertices, polygons;
        Vec3 size;
    } cases[] = {
        {"cube", CreateBox(world), 24, 12, Vec3(1)},
        {"quad box", CreateBox(world, 1, 2, 3, 1, 2, 3, MESH_QUADS), 52, 22, {1, 2, 3}},
        {"cone", CreateCone(world), 52, 32, Vec3(1)},
        {"ringed cone", CreateCone(world, 1, 3, 8, 3, 2), 55, 64, {2, 3, 2}},
        {"cylinder", CreateCylinder(world), 70, 48, Vec3(1)},
        {"ringed cylinder", CreateCylinder(world, 1, 3, 8, 2, 3), 83, 96, {2, 3, 2}},
        {"octahedron", CreateSphere(world, 1, 2), 16, 8, Vec3(2)},
        {"sphere", CreateSphere(world), 1984, 960, Vec3(1)},
        {"cube sphere", CreateCubeSphere(world), 486, 768, Vec3(1)},
        {"quad sphere", CreateCubeSphere(world, 2, 2, MESH_QUADS), 54, 24, Vec3(4)},
    };
    for (const auto& [name, model, vertexCount, polygonCount, size] : cases) {
        SCOPED_TRACE(name);
        uint32_t vertices = 0, polygons = 0;
        for (const auto& mesh : model->lods[0]->meshes) {
            vertices += mesh->CountVertices();
            polygons += mesh->CountPrimitives();
            EXPECT_TRUE(mesh->Validate());
            for (uint32_t polygon = 0; polygon < mesh->CountPrimitives(); ++polygon) {
                const Vec3 facing = mesh->GetPolygonNormal(polygon);
                for (int corner = 0; corner < mesh->polygonPoints; ++corner) {
                    const Vertex& vertex = mesh->vertices[mesh->GetPolygonVertex(polygon, corner)];
                    ASSERT_GT(facing.Dot(vertex.position), 0);
                    ASSERT_GT(facing.Dot(vertex.normal), 0.5f);
                    ASSERT_NEAR(vertex.normal.Length(), 1, 1e-5);
                    ASSERT_NEAR(vertex.tangent.Length(), 1, 1e-5);
                }
            }
        }
        EXPECT_EQ(vertices, vertexCount);
        EXPECT_EQ(polygons, polygonCount);
        EXPECT_THAT(model->GetBounds().size, IsNear(size));

        // Straight at the seams and poles, where a ray could slip between polygons.
        for (const Vec3& axis : {Vec3(9, 0, 0), Vec3(0, -9, 0), Vec3(0, 0, 9), Vec3(5, 0, 5)}) {
            PickInfo pick;
            ASSERT_TRUE(model->Pick(axis, -axis, pick, 0, true)) << axis;
            EXPECT_GT(pick.position.Dot(axis), 0) << axis;
        }
    }
}

TEST(Primitives, PlaneFacesUpAndPinsItsBorder) {
    const auto mesh = CreatePlane(nullptr, 2, 4, 2, 2, MESH_QUADS)->lods[0]->meshes[0];
    EXPECT_EQ(mesh->bounds, Aabb(-1, 0, -2, 1, 0, 2));
    EXPECT_EQ(mesh->GetPolygonNormal(3), Vec3(0, 1, 0));
    for (const Vertex& vertex : mesh->vertices) EXPECT_EQ(vertex.displacement, vertex.position == Vec3() ? 1 : 0);
}

TEST(Primitives, TooFewSegmentsCreateNothing) {
    const auto world = CreateWorld();
    for (const auto& model :
         {CreateBox(world, 1, 1, 1, 1, 0, 1), CreateBox(world, 1, 1, 1, 1, 1, 1, 5), CreatePlane(world, 1, 1, 0, 1),
          CreateCone(world, 1, 1, 2), CreateCylinder(world, 1, 1, 3, 0), CreateSphere(world, 1, 1),
          CreateCubeSphere(world, 1, 0)})
        EXPECT_FALSE(model);
}

} // namespace
} // namespace BrelkEngine::Testing
