#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Loader.h"
#include "Classes/Files/Stream.h"
#include "Classes/Materials/Material.h"
#include "Classes/Math/Transform.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/World.h"
#include "Tests/Engine/Support/Skeletons.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/Raises.h"

#include <random>

namespace BrelkEngine::Testing {
namespace {

const std::shared_ptr<Mesh>& FirstMesh(const std::shared_ptr<Entity>& model, int lod = 0) {
    return model->As<Model>()->lods.at(lod)->meshes.at(0);
}

class ModelTest : public testing::Test {
protected:
    std::shared_ptr<Model> BoxAt(const Vec3& position, const std::shared_ptr<Entity>& parent = {}) {
        auto box = CreateBox(world);
        box->SetParent(parent);
        box->SetPosition(position);
        return box;
    }

    std::shared_ptr<World> world = CreateWorld();
};

TEST_F(ModelTest, CopiesOwnTheirMeshesAndInstancesShareThem) {
    const auto model = BoxAt({1, 2, 3}), kid = BoxAt({5, 0, 0}, model);
    model->AddMesh(MESH_TRIANGLES, 2);
    model->SetLodDistance(30);
    model->SetSkeleton(CreateArm());
    EXPECT_EQ(kid->GetLodDistance(), 30);

    const auto copy = model->Copy()->As<Model>(), instance = model->Instantiate()->As<Model>();
    EXPECT_NE(FirstMesh(copy), FirstMesh(model));
    EXPECT_NE(FirstMesh(copy->GetKids().at(0)), FirstMesh(kid));
    EXPECT_EQ(FirstMesh(copy)->indices, FirstMesh(model)->indices);
    EXPECT_EQ(FirstMesh(instance, 2), FirstMesh(model, 2));
    EXPECT_EQ(FirstMesh(instance->GetKids().at(0)), FirstMesh(kid));
    for (const auto& duplicate : {copy, instance}) {
        EXPECT_NE(duplicate->skeleton, model->skeleton);
        EXPECT_EQ(duplicate->FindAnimation("sWING"), ARM_SWING);
        EXPECT_EQ(duplicate->GetLodDistance(), 30);
        EXPECT_EQ(duplicate->GetBounds(BOUNDS_RECURSIVE), Aabb(0.5f, 1.5f, 2.5f, 6.5f, 2.5f, 3.5f));
    }
}

TEST_F(ModelTest, LevelsComeOnlyFromAMatchingHierarchy) {
    const auto model = BoxAt({}), kid = BoxAt({}, model), coarse = BoxAt({});
    EXPECT_EQ(model->AddLod(coarse), -1);
    EXPECT_EQ(model->lods.size(), 1u);

    const auto coarseKid = BoxAt({}, coarse);
    EXPECT_EQ(model->AddLod(coarse), 1);
    EXPECT_EQ(FirstMesh(model, 1), FirstMesh(coarse));
    EXPECT_EQ(FirstMesh(kid, 1), FirstMesh(coarseKid));
}

TEST_F(ModelTest, LevelsFindTheirPartsByNameInWhateverOrderTheyCome) {
    const auto model = CreateModel(world), coarse = CreateModel(world);
    model->SetSkeleton(CreateArm());
    coarse->SetSkeleton(CreateSkeleton());
    const auto& bones = coarse->skeleton;
    const auto shoulder = bones->AddBone(nullptr, 3), hand = bones->AddBone(shoulder, 0),
               ring = bones->AddBone(hand, 2);
    shoulder->name = "Shoulder_LOD1";
    hand->name = "Hand";
    ring->name = "Ring"; // moves with the hand

    const auto mesh = coarse->AddMesh();
    mesh->SetSkinned(true);
    for (const uint8_t bone : {3, 0, 2}) {
        Vertex vertex;
        vertex.boneindices[0] = bone;
        vertex.boneweights.x = 1;
        mesh->AddVertex(vertex);
    }
    for (const char* name : {"Hat", "Coat", "Bag"}) BoxAt({}, model)->name = name;
    for (const char* name : {"Bag", "Hat", "Coat_LOD1"}) BoxAt({}, coarse)->name = name;

    ASSERT_EQ(model->AddLod(coarse), 1);
    const auto boneOf = [](const std::shared_ptr<Mesh>& from, int vertex) {
        return from->vertices[vertex].boneindices[0];
    };
    const int expected[] = {0, 2, 2};
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(boneOf(FirstMesh(model, 1), i), expected[i]) << i;
        EXPECT_EQ(FirstMesh(model->kids[i], 1), FirstMesh(coarse->kids[(i + 1) % 3])) << i;
    }
    EXPECT_EQ(boneOf(mesh, 0), 3) << "the other model's own";

    shoulder->name = "Tail";
    hand->name = "Fin";
    ring->name = "Shoulder";
    const PrintCapture printed;
    EXPECT_EQ(model->AddLod(coarse), -1);
    EXPECT_TRUE(printed.Contains("Error: Lod model has a bone \"Tail\" that the base level lacks."));
    EXPECT_EQ(model->lods.size(), 2u);
}

TEST_F(ModelTest, PicksTheNearestSurfaceOfLevelZero) {
    const auto model = BoxAt({0, 0, 10}), kid = BoxAt({3, 0, 0}, model);
    for (int i = 0; i < 3; ++i) model->AddMesh(MESH_TRIANGLES, 1);

    PickInfo pick = world->Pick(Vec3(9, 0.1f, 10), Vec3(-9, 0.1f, 10), 0, true);
    EXPECT_EQ(pick.entity, kid);
    pick = world->Pick(Vec3(-9, 0.1f, 10), Vec3(9, 0.1f, 10), 0, true);
    EXPECT_EQ(pick.entity, model);
    EXPECT_EQ(pick.mesh, FirstMesh(model));
    EXPECT_EQ(pick.face / 2, 1);

    model->SetScale(4);
    model->SetRotation(0, 90, 0);
    pick = world->Pick(Vec3(0, 9, 10), Vec3(0, 0, 10), 0.5f, true);
    EXPECT_THAT(pick.position, IsNear(Vec3(0, 2.5f, 10)));
    EXPECT_THAT(pick.normal, IsNear(Vec3(0, 1, 0)));

    const auto glass = CreateMaterial();
    glass->SetSpareFlag(false);
    model->SetMaterial(glass);
    EXPECT_FALSE(world->Pick(Vec3(0, 9, 10), Vec3(0, 0, 10)).success);
}

TEST_F(ModelTest, PickedNormalsStaySquareToAStretchedSurface) {
    const auto octahedron = CreateSphere(world, 1, 2);
    octahedron->SetScale(2, 1, 1);
    const PickInfo pick = world->Pick(Vec3(0.2f, 5, 0.2f), Vec3(0.2f, 0, 0.2f), 0, true);
    EXPECT_THAT(pick.normal, IsNear(Vec3(1, 2, 2) / 3));
}

TEST_F(ModelTest, PicksSeeAScaledModelAsIfItWereBuiltAtThatSize) {
    std::mt19937 random(1);
    const auto within = [&](float range) { return std::uniform_real_distribution(-range, range)(random); };
    for (const Vec3& scale : {Vec3(10, 3, 0.2f), Vec3(0.1f), Vec3(-2, 1, 1), Vec3(-1, -3, -0.5f)}) {
        const auto scaled = CreateBox(world, 1, 1, 1),
                   real = CreateBox(world, Abs(scale.x), Abs(scale.y), Abs(scale.z));
        scaled->SetPickBox(-0.5f, -0.5f, -0.5f, 0.5f, 0.5f, 0.5f);
        scaled->SetScale(scale);
        for (const auto& model : {scaled, real}) {
            model->SetPosition(5, 6, 7);
            model->SetRotation(20, 30, 40);
        }
        int hits = 0;
        for (int trial = 0; trial < 300; ++trial) {
            const Vec3 start = Vec3(5, 6, 7) + Vec3(within(1), within(1), within(1)).Normalize() * 20;
            const Vec3 end = Vec3(10, 12, 14) - start + Vec3(within(4), within(4), within(4));
            const float radius = trial % 3 * 0.5f;
            for (const PickMode mode : {PICK_MESH, PICK_BOX}) {
                SCOPED_TRACE(scale.ToString() + ", trial " + String(trial) + ", mode " + String(int(mode)));
                scaled->SetPickMode(mode);
                PickInfo pick, expected, any;
                ASSERT_EQ(scaled->Pick(start, end, pick, radius, true), real->Pick(start, end, expected, radius, true));
                ASSERT_EQ(scaled->Pick(start, end, any, radius), pick.entity != nullptr);
                if (!pick.entity) continue;
                EXPECT_THAT(pick.position, IsNear(expected.position, 0.01f));
                EXPECT_THAT(pick.normal, IsNear(expected.normal, 0.05f));
                EXPECT_NEAR(pick.distance, expected.distance, 0.01f);
                EXPECT_NEAR(any.distance, any.position.DistanceToPoint(start), 1e-3f);
                ++hits;
            }
        }
        EXPECT_GT(hits, 20) << scale;
    }
}

TEST_F(ModelTest, WidePicksDoNotMissASkewedModel) {
    const auto stretched = CreatePivot(world);
    const auto real = CreateModel();
    stretched->SetScale(4, 0.25f, 1);
    const auto skewed = BoxAt({}, stretched);
    skewed->SetRotation(0, 0, 45);
    FirstMesh(skewed)->AddTo(real->AddMesh(FirstMesh(skewed)->polygonPoints), skewed->GetMatrix(true));
    real->UpdateBounds();
    for (float x = -4; x <= 4; x += 0.25f) {
        PickInfo pick, expected;
        const bool hits = real->Pick({x, 5, 0}, {x, -5, 0}, expected, 0.4f, true);
        EXPECT_EQ(skewed->Pick({x, 5, 0}, {x, -5, 0}, pick, 0.4f, true), hits) << x;
        EXPECT_NEAR(pick.distance, expected.distance, 1e-3f) << x;
    }
}

TEST_F(ModelTest, CollapseMergesByMaterialInTheModelsSpace) {
    const auto model = BoxAt({100, 0, 0});
    const auto pivot = CreatePivot(world);
    pivot->SetParent(model, false);
    pivot->SetRotation(0, 90, 0);
    const auto plain = BoxAt({0, 0, 4}, pivot), painted = BoxAt({0, 2, 0}, model);
    painted->SetMaterial(CreateMaterial());

    model->Collapse();
    ASSERT_EQ(model->lods[0]->meshes.size(), 2u);
    EXPECT_EQ(model->FindMesh(nullptr)->CountPrimitives(), 24u);
    EXPECT_THAT(model->FindMesh(FirstMesh(painted)->material)->bounds.center, IsNear(Vec3(0, 2, 0)));
    EXPECT_THAT(model->GetBounds().max, IsNear(Vec3(104.5f, 2.5f, 0.5f)));
    EXPECT_TRUE(model->GetKids().empty());
    EXPECT_THAT(painted->GetPosition(), IsNear(Vec3(100, 2, 0)));
}

TEST_F(ModelTest, CollapseKeepsTheFacingOfMirroredAndUnindexedMeshes) {
    const auto model = CreateModel(world), mirrored = BoxAt({0, 5, 0}, model);
    mirrored->SetScale(-1, 1, 1);
    const auto corners = [](float y) {
        return std::vector{Vertex({0, y, 0}, {0, 0, -1}, {}), Vertex({0, y + 1, 0}, {0, 0, -1}, {}),
                           Vertex({1, y, 0}, {0, 0, -1}, {})};
    };
    model->AddMesh(CreateMesh(MESH_TRIANGLES, corners(0)));
    model->AddMesh(CreateMesh(MESH_TRIANGLES, corners(10)));
    model->Collapse();

    const auto mesh = FirstMesh(model);
    ASSERT_EQ(mesh->CountPrimitives(), 14u);
    for (uint32_t polygon = 0; polygon < mesh->CountPrimitives(); ++polygon)
        EXPECT_THAT(mesh->GetPolygonNormal(polygon), IsNear(mesh->GetVertexNormal(mesh->GetPolygonVertex(polygon, 0))));
    EXPECT_THAT([&] { mesh->AddTo(nullptr); }, Raises("Mesh must not be NULL"));
}

TEST_F(ModelTest, ConvertingPolygonsLosesNoMeshOrMaterial) {
    const auto model = CreateCylinder(world);
    const auto caps = FirstMesh(model), lines = model->AddMesh(MESH_LINES, 1);
    const auto material = CreateMaterial();
    model->SetMaterial(material);

    model->ConvertPolygons(MESH_TRIANGLES);
    EXPECT_EQ(FirstMesh(model), caps);
    EXPECT_EQ(FirstMesh(model, 1), lines);
    const auto side = model->lods[0]->meshes.at(1);
    EXPECT_EQ(side->CountPrimitives(), 32u);
    EXPECT_EQ(side->material, material);
}

TEST_F(ModelTest, ReshapedMeshesAreFoundWhereTheyNowAre) {
    const auto model = BoxAt({});
    model->TranslateMeshes(10, 0, 0);
    model->SetScale(2, 1, 1);
    model->ApplyScale();
    EXPECT_EQ(model->GetScale(), Vec3(1));
    EXPECT_EQ(model->GetBounds(), Aabb(19, -0.5f, -0.5f, 21, 0.5f, 0.5f));
    EXPECT_THAT(world->Pick(Vec3(30, 0, 0), Vec3(15, 0, 0), 0, true).position, IsNear(Vec3(21, 0, 0)));
}

TEST_F(ModelTest, EveryInstanceFollowsTheMeshesThatItShares) {
    const auto model = BoxAt({}), instance = Cast<Model>(model->Instantiate());
    instance->SetPosition(0, 100, 0);
    const auto expectAt = [&](float x) {
        EXPECT_EQ(instance->GetBounds(), Aabb(x - 0.5f, 99.5f, -0.5f, x + 0.5f, 100.5f, 0.5f));
        EXPECT_EQ(world->Pick(Vec3(x, 110, 0), Vec3(x, 90, 0)).entity, instance);
    };
    model->TranslateMeshes(10, 0, 0);
    expectAt(10);
    model->RotateMeshes(0, 0, 180);
    expectAt(-10);

    // A mesh that is edited by itself takes the models along with the next render.
    model->lods[0]->meshes[0]->Translate(30, 0, 0);
    Mesh::UploadPending();
    expectAt(20);
}

TEST_F(ModelTest, ApplyScaleChangesNeitherTheLookNorTheColliders) {
    const auto root = BoxAt({1, 2, 3});
    const auto turned = BoxAt({2, 0, 0}, root);
    const auto twin = turned->Instantiate()->Self<Model>(), outsider = turned->Instantiate()->Self<Model>();
    twin->SetParent(turned, false);
    for (const auto& box : {root, turned, twin}) box->SetCollider(CreateBoxCollider(Vec3(1), Vec3(0.5f, 0, 0)));
    turned->SetRotation(0, 90, 0);
    twin->SetScale(1, -1, 2);
    root->SetScale(2, 3, 4);

    const auto shapes = [&] {
        std::vector<Aabb> boxes;
        for (const auto& box : {root, turned, twin}) {
            boxes.push_back(box->GetBounds());
            const Mat4 placement(box->GetPosition(true), box->GetQuaternion(true));
            boxes.push_back(
                TransformAABB(box->GetCollider()->Scale(box->GetMatrix().GetSignedScale())->GetBounds(), placement));
        }
        return boxes;
    };
    const auto before = shapes();
    root->ApplyScale();
    const auto after = shapes();
    for (size_t i = 0; i < before.size(); ++i) {
        EXPECT_THAT(after[i].min, IsNear(before[i].min)) << i;
        EXPECT_THAT(after[i].max, IsNear(before[i].max)) << i;
    }
    for (const auto& box : {root, turned, twin}) EXPECT_EQ(box->GetScale(), Vec3(1));
    EXPECT_EQ(FirstMesh(outsider)->bounds.size, Vec3(1));
}

TEST_F(ModelTest, ANewSkeletonEndsTheOldAttachments) {
    const auto model = BoxAt({}), sword = BoxAt({});
    const auto arm = CreateArm();
    model->SetSkeleton(arm);
    ASSERT_TRUE(sword->Attach(model, "hand"));
    model->SetSkeleton(nullptr);
    arm->root->SetPosition(7, 0, 0);
    EXPECT_THAT(sword->GetPosition(true), IsNear(Vec3(0, 0, 1)));
    EXPECT_FALSE(model->Animate("Slide"));
}

/// Reads files of the form "cube SIZE", from within their folder as real loaders do.
struct CubeLoader : Core::Loader {
    static inline int loads = 0;

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int) override {
        const String text = stream->ReadLine();
        if (!text.StartsWith("cube ")) return false;
        ++loads;
        ChangeDir(ExtractDir(stream->GetPath()));
        asset->As<ModelBase>()->root = CreateBox(nullptr, text.Mid(5).ToInt());
        asset->As<ModelBase>()->occlusionCulling = true;
        return true;
    }
};

class LoadModelTest : public ModelTest {
protected:
    static void SetUpTestSuite() { Core::RegisterLoader(Core::LoaderKind::Model, std::make_shared<CubeLoader>()); }
    void SetUp() override { CubeLoader::loads = 0; }

    TempFolder folder;
};

TEST_F(LoadModelTest, AFileIsReadOnceWhileAnInstanceLives) {
    const WString path = folder.Write("a.cube", "cube 4"), startDir = CurrentDir();
    auto first = LoadModel(world, path), second = LoadModel(world, path);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(CurrentDir(), startDir);
    EXPECT_EQ(FirstMesh(first), FirstMesh(second));
    EXPECT_EQ(second->GetBounds().size, Vec3(4));
    EXPECT_TRUE(second->GetOcclusionCulling());

    EXPECT_NE(LoadModel(world, path, LOAD_UNMANAGED)->GetModelBase(), first->GetModelBase());
    EXPECT_NE(LoadModel(world, ReadFile(path))->GetModelBase(), first->GetModelBase());
    EXPECT_EQ(LoadModel(world, path)->GetModelBase(), first->GetModelBase());
    EXPECT_EQ(CubeLoader::loads, 3);

    const PrintCapture printed;
    first = second = nullptr;
    EXPECT_EQ(printed.Count("Deleting model"), 1);
    EXPECT_TRUE(LoadModel(world, path));
    EXPECT_EQ(CubeLoader::loads, 4);
    EXPECT_EQ(printed.Count("Loading model"), 1);
}

TEST_F(LoadModelTest, SiblingsBecomeLevelsUpToTheFirstGap) {
    folder.Write("a_LOD1.cube", "cube 2");
    folder.Write("a_LOD1_LOD1.cube", "cube 9");
    folder.Write("a_LOD3.cube", "cube 3");
    const auto model = LoadModel(world, folder.Write("a.cube", "cube 1"));
    ASSERT_EQ(model->lods.size(), 2u);
    EXPECT_EQ(FirstMesh(model, 1)->bounds.size, Vec3(2));
    EXPECT_EQ(CubeLoader::loads, 2);
}

TEST_F(LoadModelTest, FailuresAreReportedUnlessQuiet) {
    const WString path = folder.Write("b.cube", "not a cube");
    const PrintCapture printed;
    EXPECT_FALSE(LoadModel(world, path, LOAD_QUIET));
    EXPECT_TRUE(printed.Lines().empty());
    EXPECT_FALSE(LoadModel(world, path));
    EXPECT_FALSE(LoadModel(world, CurrentDir() + "/missing.cube"));
    EXPECT_EQ(printed.Count("Error: Failed to load model"), 2);
    EXPECT_TRUE(printed.Contains("Error: Failed to load model \"missing.cube\""));
    EXPECT_FALSE(printed.Contains("Deleting model"));
}

} // namespace
} // namespace BrelkEngine::Testing
