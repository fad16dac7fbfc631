#include "Classes/Math/Quat.h"
#include "Classes/Models/MeshUpload.h"
#include "Classes/Models/Primitives.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/Raises.h"

#include <numeric>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

/// The unit square in the plane z = 0, facing +Z, with u along X and no normals.
std::shared_ptr<Mesh> Square() {
    std::vector<Vertex> vertices;
    for (const Vec2& corner : {Vec2(0, 0), Vec2(1, 0), Vec2(0, 1), Vec2(1, 1)})
        vertices.emplace_back(Vec3(corner, 0), Vec3(), corner);
    return CreateMesh(MESH_TRIANGLES, vertices, {0, 1, 2, 2, 1, 3});
}

bool IsHitAt(Mesh& mesh, float x, float y) {
    PickInfo pick;
    return mesh.Pick(Vec3(x, y, 5), Vec3(x, y, -5), pick);
}

TEST(Mesh, CreationRefusesInconsistentArrays) {
    const std::vector<Vertex> three(3);
    EXPECT_FALSE(CreateMesh(3, three, {0, 1, 2, 0}));
    EXPECT_FALSE(CreateMesh(3, three, {0, 1, 3}));
    EXPECT_FALSE(CreateMesh(0));
    EXPECT_FALSE(CreateMesh(5));
    EXPECT_EQ(CreateMesh(3, three)->CountPrimitives(), 1u);
}

TEST(Mesh, RefusedEditsChangeNothing) {
    const auto mesh = Square();
    const struct {
        std::function<void()> edit;
        const char* error;
    } cases[] = {
        {[&] { mesh->AddPrimitive(0, 1, 9, 0); }, "Assert failed."},
        {[&] { mesh->AddPrimitive(0, 1, 0); }, "Wrong number of polygon indices."},
        {[&] { mesh->SetIndice(0, 4); }, "Assert failed."},
        {[&] { mesh->SetPolygonVertex(0, 3, 0); }, "Assert failed."},
        {[&] { mesh->SetIndices({1, 4}); }, "Assert failed."},
        {[&] { mesh->SetIndices(std::vector<uint32_t>(7)); }, "Indice array too big"},
        {[&] { mesh->SetVertices(std::vector<Vertex>(5)); }, "Vertex array too big"},
        {[&] { mesh->SetVertexTexCoords(0, 1, 1, 2); }, "Index out of range"},
        {[&] { CreateMesh(MESH_QUADS)->AddTo(mesh); }, "Mesh polygon vertices do not match."},
    };
    for (const auto& [edit, error] : cases) EXPECT_THAT(edit, Raises(error));

    const PrintCapture printed;
    EXPECT_EQ(mesh->AddPrimitive(0, 1, 1, 0), Mesh::NO_PRIMITIVE);
    EXPECT_TRUE(printed.Contains("Error: Polygon uses same vertex multiple times"));
    EXPECT_THAT(mesh->indices, ElementsAre(0, 1, 2, 2, 1, 3));
    EXPECT_TRUE(mesh->Validate());

    mesh->SetIndices({3, 2});
    EXPECT_THAT(mesh->indices, ElementsAre(3, 2, 0, 0, 0, 0));
    EXPECT_FALSE(mesh->Validate());
}

TEST(Mesh, AddedVerticesGrowTheBoundsAndCanBeShared) {
    const auto points = CreateMesh(MESH_POINTS);
    const Vec3 up(0, 1, 0);
    points->AddVertex(Vec3(5, 6, 7), up);
    EXPECT_EQ(points->bounds, Aabb(5, 6, 7, 5, 6, 7));
    EXPECT_EQ(points->AddUniqueVertex(Vec3(5.005f, 6, 7), up, Vec2()), 0u);
    EXPECT_EQ(points->AddUniqueVertex(Vec3(5, 6, 7), -up, Vec2()), 1u);
    EXPECT_EQ(points->AddUniqueVertex(Vec3(1, 9, 7), up, Vec2()), 2u);
    EXPECT_EQ(points->bounds, Aabb(1, 6, 7, 5, 9, 7));
    EXPECT_THAT(points->indices, ElementsAre(0, 1, 2));
}

TEST(Mesh, PicksFollowEveryChangeOfShape) {
    const std::function<void(Mesh&)> waysToVacateTheCorner[] = {
        [](Mesh& mesh) { mesh.SetVertexPosition(0, 0.4f, 0.4f, 0); },
        [](Mesh& mesh) { mesh.SetVertices({Vertex(Vec3(0.4f, 0.4f, 0), {}, {})}); },
        [](Mesh& mesh) { mesh.SetIndices({2, 1, 3}); },
        [](Mesh& mesh) { mesh.SetIndice(0, 3); },
        [](Mesh& mesh) { mesh.FlipNormals(); },
        [](Mesh& mesh) { mesh.Translate(1, 0, 0); },
        [](Mesh& mesh) { mesh.Rotate(0, 0, 90); },
    };
    for (const auto& edit : waysToVacateTheCorner) {
        const auto mesh = Square();
        ASSERT_TRUE(IsHitAt(*mesh, 0.1f, 0.1f));
        edit(*mesh);
        EXPECT_FALSE(IsHitAt(*mesh, 0.1f, 0.1f)) << &edit - waysToVacateTheCorner;
    }

    const auto mesh = Square();
    EXPECT_FALSE(IsHitAt(*mesh, 3.5f, 0.5f));
    mesh->AddTo(mesh, Mat4(Vec3(3, 0, 0), Quat()));
    EXPECT_TRUE(IsHitAt(*mesh, 3.5f, 0.5f));
}

TEST(Mesh, WithoutIndicesItActsLikeOneThatNumbersItsVertices) {
    const std::function<void(Mesh&)> edits[] = {
        [](Mesh&) {},
        &Mesh::UpdateNormals,
        [](Mesh& mesh) { mesh.UpdateTangents(); },
        [](Mesh& mesh) { mesh.UpdateCreases(); },
        &Mesh::UpdateDisplacementMask,
        &Mesh::FlipNormals,
        [](Mesh& mesh) { mesh.SetPolygonVertex(1, 2, 0); },
    };
    for (const MeshPrimitives polygonPoints : {MESH_TRIANGLES, MESH_QUADS}) {
        std::vector<Vertex> vertices;
        for (const Vec2 at : {Vec2(0, 0), Vec2(1, 0), Vec2(1, 1), Vec2(0, 1), Vec2(2, 0), Vec2(3, 0), Vec2(3, 1),
                              Vec2(2, 1), Vec2(2, 2), Vec2(3, 2), Vec2(3, 3), Vec2(2, 3)})
            vertices.emplace_back(Vec3(at, 0), Vec3(), at);
        std::vector<uint32_t> order(vertices.size());
        std::iota(order.begin(), order.end(), 0);
        for (const auto& edit : edits) {
            const auto plain = CreateMesh(polygonPoints, vertices),
                       numbered = CreateMesh(polygonPoints, vertices, order);
            edit(*plain);
            edit(*numbered);
            EXPECT_EQ(plain->GetPolygonNormal(1), numbered->GetPolygonNormal(1));
            EXPECT_EQ(plain->GetPolygonVertex(1, 2), numbered->GetPolygonVertex(1, 2));
            EXPECT_EQ(IsHitAt(*plain, 0.6f, 0.3f), IsHitAt(*numbered, 0.6f, 0.3f));
            EXPECT_EQ(PackMesh(*plain).indices, PackMesh(*numbered).indices);
            for (size_t i = 0; i < vertices.size(); ++i) {
                EXPECT_EQ(plain->vertices[i].normal, numbered->vertices[i].normal);
                EXPECT_EQ(plain->vertices[i].tangent, numbered->vertices[i].tangent);
            }
        }
    }
}

TEST(Mesh, AppendingCarriesGeometryBetweenSpaces) {
    const auto source = Square(), target = CreateMesh();
    source->UpdateNormals();
    source->SetVertexColor(1, 1, 0, 0, 1);
    const Mat4 from(Vec3(10, 0, 0), Quat(Vec3(0, 90, 0)), Vec3(2)), to(Vec3(0, 5, 0), Quat());
    source->AddTo(target, from, to);
    source->AddTo(target, dMat4(from), dMat4(to));

    EXPECT_THAT(target->indices, ElementsAre(0, 1, 2, 2, 1, 3, 4, 5, 6, 6, 5, 7));
    for (const int vertex : {1, 5}) {
        EXPECT_THAT(target->GetVertexPosition(vertex), IsNear(Vec3(10, -5, -2)));
        EXPECT_THAT(target->GetVertexNormal(vertex), IsNear(Vec3(1, 0, 0)));
        EXPECT_EQ(target->GetVertexColor(vertex), Vec4(1, 0, 0, 1));
    }
    EXPECT_THAT(target->bounds.min, IsNear(Vec3(10, -5, -2)));
    EXPECT_THAT(target->bounds.max, IsNear(Vec3(10, -3, 0)));
}

TEST(Mesh, DerivesNormalsTangentsAndTheDisplacementMask) {
    const auto mesh = Square();
    mesh->UpdateNormals();
    mesh->UpdateDisplacementMask();
    const float onSharedEdge[] = {0, 1, 1, 0};
    for (int i = 0; i < 4; ++i) {
        EXPECT_THAT(mesh->vertices[i].normal, IsNear(Vec3(0, 0, 1)));
        EXPECT_THAT(mesh->vertices[i].tangent, IsNear(Vec3(1, 0, 0)));
        EXPECT_EQ(mesh->vertices[i].displacement, onSharedEdge[i]);
    }

    for (Vertex& vertex : mesh->EditVertices()) vertex.texcoords.x *= -1;
    EXPECT_TRUE(mesh->UpdateTangents());
    EXPECT_THAT(mesh->GetVertexTangent(0), IsNear(Vec3(-1, 0, 0)));
    EXPECT_FALSE(CreateMesh(MESH_LINES)->UpdateTangents());

    mesh->Scale(3, 4, 1);
    EXPECT_FLOAT_EQ(mesh->GetAverageEdgeLength(), 5);
    mesh->Center(true, false, false);
    EXPECT_EQ(mesh->bounds, Aabb(-1.5f, 0, 0, 1.5f, 4, 0));
}

TEST(Mesh, CreasesSpreadAcrossSeams) {
    // A triangle whose first edge bends its normals, and a flat one that meets that edge with vertices of its own.
    const Vec3 left = Vec3(-1, 0, 1).Normalize(), right = Vec3(1, 0, 1).Normalize(), down(0, -1, 0);
    const auto mesh = CreateMesh(MESH_TRIANGLES,
                                 {{{0, 0, 0}, left, {}},
                                  {{1, 0, 0}, right, {}},
                                  {{0, 1, 0}, left, {}},
                                  {{1.004f, 0, 0}, down, {}},
                                  {{-0.004f, 0, 0}, down, {}},
                                  {{0, 0, -1}, down, {}}},
                                 {0, 1, 2, 5, 3, 4});
    EXPECT_TRUE(mesh->IsPolygonFlat(1));
    EXPECT_TRUE(mesh->IsVertexOnCurvedPolygon(0, 0.01f));
    EXPECT_FALSE(mesh->IsVertexOnCurvedPolygon(4, 0.01f));

    mesh->UpdateCreases();
    EXPECT_EQ(mesh->GetPrimitiveFlags(0), 1 | 2);
    EXPECT_EQ(mesh->GetPrimitiveFlags(1), 8);
    EXPECT_EQ(mesh->vertices[3].displacementNormal, right);
    EXPECT_EQ(mesh->vertices[4].displacementNormal, left);
    EXPECT_EQ(mesh->vertices[5].displacementNormal, down);

    const auto flat = Square();
    flat->UpdateNormals();
    flat->UpdateCreases();
    EXPECT_EQ(flat->GetPrimitiveFlags(1), PRIMITIVE_FLAT);
}

TEST(Mesh, MirroringKeepsTheFront) {
    for (const int polygonPoints : {MESH_TRIANGLES, MESH_QUADS}) {
        const auto square = polygonPoints == MESH_QUADS ? Square()->ConvertPolygons(MESH_QUADS) : Square();
        square->Scale(-2, 1, 1);
        EXPECT_EQ(square->GetPolygonNormal(0), Vec3(0, 0, 1));
        EXPECT_TRUE(IsHitAt(*square, -1.8f, 0.8f));
    }
}

TEST(Mesh, ConvertedPolygonsKeepTheirFacing) {
    for (const std::vector<uint32_t>& indices : {std::vector<uint32_t>{0, 1, 2, 2, 1, 3}, {3, 1, 2, 1, 0, 2}}) {
        const auto triangles = CreateMesh(MESH_TRIANGLES, Square()->vertices, indices);
        const auto quads = triangles->ConvertPolygons(MESH_QUADS);
        ASSERT_EQ(quads->CountPrimitives(), 1u);
        EXPECT_EQ(quads->GetVertexPosition(2), Vec3(1, 1, 0));
        EXPECT_EQ(quads->GetPolygonNormal(0), triangles->GetPolygonNormal(0));
        EXPECT_EQ(quads->ConvertPolygons(MESH_TRIANGLES)->GetPolygonNormal(1), triangles->GetPolygonNormal(0));
        EXPECT_EQ(IsHitAt(*quads, 0.9f, 0.8f), IsHitAt(*triangles, 0.9f, 0.8f));
    }
    EXPECT_FALSE(Square()->ConvertPolygons(MESH_TRIANGLES));
    EXPECT_EQ(CreateMesh(3, std::vector<Vertex>(6), {0, 1, 2, 3, 4, 5})->ConvertPolygons(4)->CountVertices(), 0u);
}

TEST(Vertex, OrderIgnoresColourAndPutsHeavierBonesFirst) {
    Vertex plain, coloured, weighted, indexed;
    coloured.color = Vec4(0, 0, 0, 0);
    weighted.boneweights.x = 1;
    indexed.boneindices[3] = 1;
    EXPECT_FALSE(plain < coloured || coloured < plain);
    EXPECT_TRUE(weighted < indexed && indexed < plain);
    weighted.position.z = 1;
    EXPECT_TRUE(plain < weighted);
}

TEST(MeshUpload, PacksColoursBonesAndNormalsIntoBytes) {
    std::vector<Vertex> vertices(3);
    vertices[0].color = Vec4(1, 0.5f, -1, 2);
    vertices[0].boneweights = Vec4(0.4f, 1.2f, -3, 0.4f / 3);
    vertices[0].boneindices = {1, 2, 3, 4};
    vertices[1].normal = Vec3(0.6f, 0, -0.8f);
    const auto mesh = CreateMesh(MESH_TRIANGLES, vertices, {0, 1, 2});

    const auto plain = PackMesh(*mesh).vertices;
    EXPECT_THAT(plain[0].bonesOrColor, ElementsAre(255, 128, 0, 255));
    EXPECT_THAT(plain[0].frame, ElementsAre(0, 0, 0, 127));
    EXPECT_EQ(plain[0].displacement, 255);
    const auto& [x, y, z, w] = plain[1].frame;
    EXPECT_LT((Quat(x, y, z, w).Normalize() * Vec3(0, 0, 1)).DistanceToPoint(vertices[1].normal), 0.02f);

    mesh->SetSkinned(true);
    const auto skinned = PackMesh(*mesh).vertices;
    EXPECT_THAT(skinned[0].bonesOrColor, ElementsAre(2, 1, 4, 3));
    EXPECT_THAT(skinned[0].weights, ElementsAre(177, 59, 20));
    EXPECT_THAT(skinned[1].weights, ElementsAre(0, 0, 0));
}

TEST(MeshUpload, RecordsStayWithTheirReorderedTriangles) {
    const auto mesh = CreatePlane(nullptr, 1, 1, 24, 24)->lods[0]->meshes[0];
    EXPECT_TRUE(PackMesh(*mesh).primitives.empty());

    for (uint32_t i = 0; i < mesh->CountPrimitives(); ++i) mesh->SetPrimitiveFlags(i, static_cast<int>(i));
    const PackedMesh packed = PackMesh(*mesh);
    ASSERT_NE(packed.indices, mesh->indices);
    ASSERT_EQ(packed.primitives.size(), mesh->CountPrimitives());
    for (size_t i = 0; i < packed.indices.size(); ++i)
        ASSERT_EQ(packed.indices[i], mesh->GetPolygonVertex(packed.primitives[i / 3].flags, i % 3));
}

TEST(MeshUpload, WaitsForTheNextRenderAndSkipsTheDead) {
    const auto mesh = Square();
    Square().reset();
    mesh->SetVertexPosition(0, -2, 0, 0);
    EXPECT_FALSE(mesh->IsUploaded());

    Mesh::UploadPending();
    EXPECT_TRUE(mesh->IsUploaded());
    EXPECT_FALSE(mesh->IsQueued());
    EXPECT_EQ(mesh->bounds.min.x, -2);
    mesh->SetVertexColor(0, 1, 0, 0, 1);
    EXPECT_TRUE(mesh->IsQueued());
}

} // namespace
} // namespace BrelkEngine::Testing
