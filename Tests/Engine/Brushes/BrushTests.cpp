#include "Classes/Brushes/Brush.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/World.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/Raises.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

constexpr int TOP = 0;

class Brushes : public testing::Test {
protected:
    std::shared_ptr<Brush> From(const std::shared_ptr<Core::ConvexHull>& hull) {
        auto brush = CreateBrush(world);
        for (const Vec3& vertex : hull->vertices) brush->AddVertex(vertex);
        for (const auto& source : hull->faces) {
            const auto face = brush->AddFace();
            for (const int index : source->GetIndices()) face->AddVertex(index);
        }
        brush->Build();
        return brush;
    }

    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Brush> box = CreateBoxBrush(world, 2, 2, 2);
};

/// Of what is drawn; faces that point inwards count as negative.
double Volume(const Brush& brush) {
    double volume = 0;
    for (const auto& mesh : brush.GetMeshes())
        for (uint32_t i = 0; i < mesh->CountPrimitives(); ++i) {
            const auto corner = [&](int k) { return mesh->GetVertexPosition(mesh->GetPolygonVertex(i, k)); };
            volume += corner(0).Dot(corner(1).Cross(corner(2))) / 6;
        }
    return volume;
}

/// Whether every edge is run through once in each direction.
bool IsClosed(const Brush& brush) {
    std::multiset<std::pair<int, int>> edges;
    for (const auto& face : brush.GetHull()->faces)
        for (int i = 0, count = face->CountVertices(); i < count; ++i)
            edges.emplace(face->GetVertex(i), face->GetVertex((i + 1) % count));
    return std::ranges::all_of(edges, [&](const auto& edge) { return edges.count({edge.second, edge.first}) == 1; });
}

std::vector<Vec2> TexCoords(Brush& brush) {
    brush.Build();
    std::vector<Vec2> list;
    for (const Vertex& vertex : brush.GetMeshes()[0]->vertices) list.push_back(vertex.texcoords.xy());
    return list;
}

TEST_F(Brushes, BuildGivesAMeshPerMaterialMappedInWorldSpace) {
    EXPECT_NEAR(Volume(*box), 8, 1e-5);
    EXPECT_EQ(box->GetMeshes().at(0)->CountVertices(), 24u);
    EXPECT_TRUE(box->GetCollider()->IntersectsPoint(0.9f, 0.9f, 0.9f));

    const auto material = CreateMaterial();
    material->SetTexture(CreateTexture(TEXTURE_2D, 512, 256));
    box->GetFace(TOP)->SetMaterial(material);
    box->GetFace(TOP)->SetTextureOffset(0.5f, 0);
    box->GetFace(1)->Hide();
    box->SetPosition(3, 0, 0);
    for (int pass = 0; pass < 2; ++pass) {
        box->Build();
        ASSERT_EQ(box->GetMeshes().size(), 2u);
        EXPECT_EQ(box->GetMeshes()[1]->CountPrimitives(), 8u);
        for (const Vertex& v : box->GetMeshes()[0]->vertices)
            EXPECT_THAT(v.texcoords.xy(), IsNear(Vec2((v.position.x + 3) * 2 + 0.5f, v.position.z * -4)));
        box->UpdateTexCoords(); // must not apply the scale and offset twice
    }

    // Only the meshes for tools know of the material's mapping scale.
    material->SetMappingScale(2, 4);
    box->GetFace(TOP)->BuildMesh(box->GetMatrix());
    const Vec3 corner = box->GetVertex(box->GetFace(TOP)->GetVertex(0));
    EXPECT_THAT(box->GetFace(TOP)->GetTexCoords(0), IsNear(Vec2(corner.x + 3 + 0.5f, -corner.z)));

    const auto copy = Cast<Brush>(box->Copy()), instance = Cast<Brush>(box->Instantiate());
    EXPECT_EQ(copy->GetMeshes().at(0)->vertices[0].texcoords.xy(), TexCoords(*box)[0]);
    EXPECT_EQ(Cast<Brush>(box->Instantiate())->GetMeshes(), box->GetMeshes());
    EXPECT_EQ(instance->GetBounds().center, Vec3(3, 0, 0));
}

TEST_F(Brushes, ChosenTextureAxesHoldWhateverWasDerivedBefore) {
    const auto face = box->GetFace(TOP);
    const auto expectAxis = [&](int component) {
        box->Build();
        for (uint32_t i = 0; i < 4; ++i) {
            const Vertex& vertex = box->GetMeshes().at(0)->vertices[i];
            EXPECT_EQ(vertex.texcoords.x, vertex.position[component] * 3);
            EXPECT_EQ(vertex.texcoords.y, -vertex.position.z) << "the other axis follows the normal";
        }
    };
    face->SetTextureAxis(Plane(0, 0, 3, 0), 0);
    box->UpdateNormals();
    EXPECT_EQ(face->GetTexCoords(0).x, box->GetVertex(face->GetVertex(0)).z * 3);
    expectAxis(2);
    face->SetTextureAxis(Plane(3, 0, 0, 0), 0);
    expectAxis(0);
    EXPECT_THAT([&] { face->SetTextureAxis({}, 2); }, Raises("Index out of range"));
}

TEST_F(Brushes, PicksAndBoundsFollowTheSolid) {
    const auto wedge = From(CreateWedgeHull(2, 2, 2));
    wedge->SetPosition(10, 0, 0);
    wedge->SetScale(2, 1, 1);
    const PickInfo pick = world->Pick(Vec3(10, 5, 0), Vec3(10, -5, 0), 0, true);
    EXPECT_EQ(pick.entity, wedge);
    EXPECT_THAT(pick.position, IsNear(Vec3(10, 0, 0)));
    EXPECT_THAT(pick.normal, IsNear(Vec3(1, 2, 0).Normalize()));
    EXPECT_TRUE(wedge->ContainsPoint(Vec3(8.5f, 0, 0)));
    EXPECT_FALSE(wedge->ContainsPoint(Vec3(11, 0, 0)));

    wedge->SetScale(1);
    wedge->SetRotation(0, 0, 45);
    EXPECT_NEAR(wedge->GetBounds(BOUNDS_RECURSIVE).max.y, 0, 1e-4);
}

TEST_F(Brushes, SlicesAreClosedAndAddUp) {
    std::mt19937 random(1);
    const auto between = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    const auto point = [&] { return Vec3(between(-1, 1), between(-1, 1), between(-1, 1)); };
    int cuts = 0;
    for (int round = 0; round < 100; ++round) {
        const Vec3 size = point() + 3.0f;
        const std::shared_ptr<Core::ConvexHull> hulls[] = {
            CreateBoxHull(size.x, size.y, size.z), CreateWedgeHull(size.x, size.y, size.z),
            CreateConeHull(size.x, size.y, size.z, 5), CreateCylinderHull(size.x, size.y, size.z, 7),
            CreateSphereHull(size.x, size.y, size.z, 6)};
        auto brush = From(hulls[round % std::size(hulls)]);
        brush->SetPosition(point() * 5.0f);
        brush->SetRotation(point() * 180.0f);

        // Through none to three corners, and each time on through what the last cut left.
        for (int corners = 3; corners >= 0; --corners) {
            Vec3 through[3];
            for (int i = 0; i < 3; ++i) {
                const auto& vertices = brush->GetHull()->vertices;
                through[i] = brush->GetMatrix() * (i < corners ? vertices[random() % vertices.size()] : point());
            }
            const Plane plane(through[0], through[1], through[2]);
            const auto back = CreateBrush(world), front = CreateBrush(world);
            if (plane == Plane() || !brush->Slice(plane, back, front)) continue;
            ++cuts;
            ASSERT_TRUE(IsClosed(*back) && IsClosed(*front)) << round;
            ASSERT_NEAR(Volume(*back) + Volume(*front), Volume(*brush), 0.005) << round;
            for (const Vec3& vertex : back->GetHull()->vertices)
                ASSERT_LT(plane.DistanceToPoint(back->GetMatrix() * vertex), 0.002f);
            brush = Volume(*back) > Volume(*front) ? back : front;
        }
    }
    EXPECT_GT(cuts, 250);
}

TEST_F(Brushes, ASliceNeedsBothSidesAndCapsLookLikeTheTemplate) {
    const auto back = CreateBrush(world);
    EXPECT_FALSE(box->Slice(Plane(0, 1, 0, -0.9995f), back, nullptr));
    EXPECT_EQ(back->CountFaces(), 0);

    const auto look = CreateConvexHull()->AddFace();
    look->SetMaterial(CreateMaterial());
    ASSERT_TRUE(box->Slice(Plane(0, 1, 0, 0), back, nullptr, look));
    EXPECT_EQ(back->GetHull()->vertices.size(), 8u);
    EXPECT_EQ(back->GetFace(5)->GetMaterial(), look->GetMaterial());
    EXPECT_THAT(back->GetFace(5)->plane, IsNear(Plane(0, 1, 0, 0)));
}

TEST_F(Brushes, SplintersEndAtTheCut) {
    const auto splinter = CreateBrush(world);
    const float height = 0.0008f, side = 1 / std::sqrt(3.0f);
    ASSERT_TRUE(box->Slice(Plane(side, side, side, height - std::sqrt(3.0f)), nullptr, splinter, nullptr, 0.0005f));
    EXPECT_EQ(splinter->CountFaces(), 4);
    EXPECT_FALSE(splinter->ContainsPoint(Vec3(0, 0, 0)));
}

TEST_F(Brushes, IntersectionsSeeCrossingsWithoutContainedCorners) {
    const auto beam = CreateBoxBrush(world, 10, 0.5f, 0.5f);
    const auto sheet = CreatePlane(world, 100, 100);
    for (const auto& [height, touches] : {std::pair(0.5f, true), std::pair(2.0f, false)}) {
        beam->SetPosition(0, height, 0);
        sheet->SetPosition(20, height, 7);
        EXPECT_EQ(box->Intersects(beam), touches);
        EXPECT_EQ(box->Intersects(beam, beam->GetFace(TOP)), touches);
        EXPECT_EQ(box->IntersectsModel(sheet), touches);
    }
    beam->SetRotation(0, 0, 90);
    EXPECT_TRUE(beam->Intersects(box, box->GetFace(TOP)));
    EXPECT_FALSE(box->Intersects(beam, beam->GetFace(4))) << "an end of the beam";
}

TEST_F(Brushes, NormalsBlendAcrossFacesAndNeighborsOfOneGroup) {
    const auto normalAt = [&](int vertex) {
        box->UpdateNormals();
        return box->GetFace(TOP)->GetMesh()->GetVertexNormal(box->GetFace(TOP)->FindVertex(vertex));
    };
    EXPECT_THAT(normalAt(0), IsNear(Vec3(0, 1, 0)));
    for (const auto& face : box->GetHull()->faces) face->SetSmoothGroups(1);
    EXPECT_THAT(normalAt(0), IsNear(Vec3(1, 1, 1).Normalize()));

    const auto neighbor = CreateBoxBrush(world, 2, 2, 2);
    neighbor->SetPosition(2, 0, 0);
    neighbor->GetFace(TOP)->SetSmoothGroups(3);
    EXPECT_THAT(normalAt(0), IsNear(Vec3(1, 2, 1).Normalize()));
}

TEST_F(Brushes, PivotToolsLeaveTheSolidWhereItIs) {
    box->TranslateVertices(3, 0, 0);
    box->ScaleAboutCenter(1, 2, 1);
    box->ScaleVertices(1, 1, -3);
    box->SetRotation(0, 90, 0);
    const Aabb expected(Vec3(-3, -2, -4), Vec3(3, 2, -2));
    for (const auto tool : {&Brush::CenterPivot, &Brush::BakeTransform}) {
        (*box.*tool)();
        EXPECT_THAT(box->GetPosition(), IsNear(tool == &Brush::CenterPivot ? expected.center : Vec3()));
        EXPECT_THAT(box->GetBounds().min, IsNear(expected.min));
        EXPECT_THAT(box->GetBounds().max, IsNear(expected.max));
        EXPECT_TRUE(box->ContainsPoint(expected.center));
    }
}

TEST_F(Brushes, LockedTexturesMoveWithTheBrush) {
    box->SetPosition(1, 2, 3);
    box->SetScale(3, 1, 2);
    box->GetFace(TOP)->SetTextureScale(2, 4);
    box->GetFace(TOP)->SetTextureRotation(30);
    box->UpdateTexCoords();
    const auto before = TexCoords(*box);
    const auto expectUnchanged = [&](const char* step) {
        const auto after = TexCoords(*box);
        for (size_t i = 0; i < before.size(); ++i) ASSERT_THAT(after[i], IsNear(before[i])) << step;
    };

    for (const bool baked : {false, true}) {
        if (baked) box->BakeTextureRotation();
        expectUnchanged("baking");
        box->LockTextures(5, 6, 7);
        box->Translate(5, 6, 7);
        expectUnchanged("moving");
        for (const auto mode : {TEXTURELOCK_PITCH, TEXTURELOCK_YAW, TEXTURELOCK_ROLL}) {
            Vec3 angles;
            angles[mode - TEXTURELOCK_PITCH] = 25;
            box->LockTextures(angles.x, angles.y, angles.z, mode);
            box->Turn(angles);
            expectUnchanged("turning");
        }
    }
    box->LockTextures(0, 90, 0, TEXTURELOCK_YAW, true, 0, 0, 0);
    box->SetMatrix(Mat4::MakeRotationY(90) * box->GetMatrix());
    expectUnchanged("orbiting");
}

} // namespace
} // namespace BrelkEngine::Testing
