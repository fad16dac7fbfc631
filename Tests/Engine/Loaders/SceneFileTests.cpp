#include "Classes/Files/FileSystem.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Models/Sprite.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Actors/Actor.h"
#include "Classes/Scene/Actors/ActorFactory.h"
#include "Classes/Scene/Actors/Mover.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Prefab.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/SpotLight.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/Lua.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

#include <csignal>
#include <filesystem>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>

namespace BrelkEngine::Testing {
namespace {

using testing::AnyOf;

constexpr int FAST = 100'000;

/// While it lives, writes beyond that size fail as they do on a full disk.
class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t bytes) {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &saved);
        const rlimit limit{bytes, saved.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &saved); }

private:
    rlimit saved;
};

std::vector<std::shared_ptr<Texture>> GetPictures(const std::shared_ptr<Entity>& entity) {
    std::vector<std::shared_ptr<Texture>> pictures;
    for (const auto& mesh : entity->As<Model>()->lods[0]->meshes)
        if (mesh->material && mesh->material->GetTexture()) pictures.push_back(mesh->material->GetTexture());
    return pictures;
}

class SceneFile : public testing::Test {
protected:
    /// A static frame around a ball with two levels, a falling crate on an arm, a lamp and a camera; and a model file.
    Scene& Furnish() {
        const auto frame = CreatePivot(world), arm = CreatePivot(world);
        frame->name = "Rähmen";
        frame->SetPosition(0.1f, 2, -3);
        frame->SetRotation(10, 400, 30);
        frame->SetScale(2);

        const auto paint = CreateMaterial();
        paint->SetColor(0.5f, 0.25f, 1, 1);
        const auto ball = CreateSphere(world, 1, 6), crate = CreateBox(world);
        ball->name = "Ball";
        ball->AddMesh(crate->lods[0]->meshes[0], 1);
        ball->SetMaterial(paint);
        ball->SetCollider(CreateConvexHullCollider(ball->lods[0]->meshes[0]));
        ball->SetShadows(false);
        ball->SetColor(1, 0, 0, 0.5f);
        ball->SetParent(frame, false);
        ball->MakeStatic();

        arm->SetParent(frame, false);
        crate->name = "Crate";
        crate->SetParent(arm, false);
        crate->SetPosition(0, 50, 0);
        crate->SetCollider(CreateBoxCollider(1, 1, 1));
        crate->SetMass(3);
        crate->SetVelocity(30, 0, 0);

        const auto lamp = CreateSpotLight(world);
        lamp->SetConeAngles(40, 20);
        lamp->SetHidden(true);
        const auto camera = CreateCamera(world);
        camera->SetRange(0.5f, 77);
        actor = CreateActor(camera);
        const auto mover = std::make_shared<Mover>();
        mover->rotation = Vec3(0, 5, 0);
        actor->AddComponent(mover);

        const auto man = LoadModel(world, folder.Write("man.mdl", MakeLegacyModel()));
        man->FindChild("First")->SetPosition(7, 8, 9);
        CreatePivot(world)->SetParent(man->FindChild("First"));
        original.entities = {frame, lamp, camera, man};
        return original;
    }

    TempFolder folder;
    const String path = folder / "level.json", sidePath = folder / "level.bin";
    std::shared_ptr<World> world = CreateWorld();
    std::shared_ptr<Actor> actor;
    Scene original;
};

TEST_F(SceneFile, SavingWhatWasLoadedGivesTheSameFiles) {
    Furnish();
    for (const int flags : {SAVE_DEFAULT, SAVE_ASCII}) {
        ASSERT_TRUE(original.Save(path, flags));
        EXPECT_EQ(FileType(sidePath) == FILE_FILE, flags == SAVE_DEFAULT);
        const Json first = LoadJson(path);
        const std::string firstSide = ReadBytes(sidePath);
        EXPECT_EQ(first["scene"]["materials"].size(), 1u);
        EXPECT_EQ(first["scene"]["meshes"].size(), 2u);
        EXPECT_EQ(first["scene"]["entities"][0]["scale"][0], "40000000");

        const auto other = CreateWorld();
        const auto loaded = LoadScene(other, path);
        for (int save = 0; save < 2; ++save) {
            ASSERT_TRUE(loaded->Save(path, flags));
            EXPECT_EQ(Json::diff(first, LoadJson(path)), Json::array());
            EXPECT_TRUE(ReadBytes(sidePath) == firstSide);
        }
    }
}

TEST_F(SceneFile, LoadedEntitiesAreReadyForUse) {
    Furnish();
    ASSERT_TRUE(world->Save(path));
    EXPECT_EQ(LoadJson(path)["worldSettings"]["gravity"][1], world->GetGravity().y);
    const auto other = CreateWorld();
    const auto scene = LoadScene(other, path);
    ASSERT_EQ(scene->entities.size(), 4u);

    const auto ball = scene->entities[0]->FindChild("Ball"), crate = scene->entities[0]->FindChild("Crate");
    EXPECT_TRUE(ball->IsStatic());
    EXPECT_EQ(other->Pick(Vec3(0.2f, 2.1f, -9), Vec3(0.2f, 2.1f, -3), 0, true).entity, ball);
    EXPECT_EQ(scene->entities[1]->As<SpotLight>()->GetConeAngles(), Vec2(40, 20));
    EXPECT_EQ(scene->entities[2]->As<Camera>()->GetRange(), Vec2(0.5f, 77));
    EXPECT_EQ(scene->entities[3]->GetKids().size(), 2u);

    const Vec3 start = crate->GetPosition(true);
    EXPECT_EQ(start, original.entities[0]->FindChild("Crate")->GetPosition(true));
    for (int step = 0; step < 10; ++step) other->Update(600);
    EXPECT_GT(crate->GetPosition(true).x, start.x + 0.2f);
    EXPECT_NE(scene->entities[2]->GetRotation(), Vec3());
}

TEST_F(SceneFile, WhatLeftAnUnevenlyScaledParentKeepsItsShape) {
    const auto squash = CreatePivot(world), shelf = CreatePivot(world), loose = CreatePivot(world),
               kid = CreatePivot(world);
    squash->SetScale(3, 1, 1);
    shelf->SetPosition(0, 5, 0);
    for (const auto& entity : {loose, kid}) {
        entity->SetParent(squash, false);
        entity->SetRotation(0, 45, 0);
    }
    loose->SetParent(nullptr);
    kid->SetParent(shelf);
    EXPECT_THAT(loose->Copy()->GetMatrix(), IsNear(loose->GetMatrix()));
    EXPECT_THAT(shelf->Instantiate()->GetKids().at(0)->GetMatrix(), IsNear(kid->GetMatrix()));
    original.entities = {squash, shelf, loose};
    ASSERT_TRUE(original.Save(path));
    const auto scene = LoadScene(CreateWorld(), path);
    const auto expectShapes = [&] {
        EXPECT_THAT(scene->entities[1]->GetKids().at(0)->GetMatrix(), IsNear(kid->GetMatrix()));
        EXPECT_THAT(scene->entities[2]->GetMatrix(), IsNear(loose->GetMatrix()));
    };
    expectShapes();
    scene->entities[2]->SetPosition(1, 2, 3);
    ASSERT_TRUE(scene->Reload(path));
    expectShapes();
}

TEST_F(SceneFile, SettingsOfEntitiesCamerasAndLightsComeBack) {
    const auto platform = CreateBox(world);
    platform->SetGravityMode(false);
    platform->SetNavigationMode(false);
    platform->SetDamping(2, 3);
    platform->SetFriction(0.25f, 0.75f);
    platform->SetElasticity(1);
    platform->SetContinuousCollision(true);
    platform->SetRenderMask(~1u);
    platform->SetViewDistanceClass(VIEWDISTANCE_NEAR);
    platform->AddTag("Lift");
    const auto overlay = CreateCamera(world, PROJECTION_ORTHOGRAPHIC);
    overlay->SetZoom(4);
    overlay->SetClearColor(0.25f, 0.5f, 1, 0.5f);
    overlay->SetGamma(2);
    overlay->SetOrder(7);
    const auto probe = CreateProbe(world);
    probe->SetShadowMapSize(64);
    probe->SetFaceValue(0.5f, 2);
    original.entities = {platform, overlay, probe};
    ASSERT_TRUE(original.Save(path));

    const auto other = CreateWorld();
    const auto loaded = LoadScene(other, path);
    ASSERT_EQ(loaded->entities.size(), 3u);
    const auto lift = loaded->entities[0];
    EXPECT_FALSE(lift->GetGravityMode() || lift->GetNavigationMode());
    EXPECT_EQ(lift->GetDamping(), Vec2(2, 3));
    EXPECT_EQ(lift->GetFriction(), platform->GetFriction());
    EXPECT_EQ(lift->GetElasticity(), 1);
    EXPECT_TRUE(lift->GetContinuousCollision());
    EXPECT_EQ(lift->GetRenderMask(), ~1u);
    EXPECT_EQ(lift->GetViewDistanceClass(), VIEWDISTANCE_NEAR);
    EXPECT_EQ(other->GetTaggedEntities("lift"), std::vector{lift});

    const auto camera = loaded->entities[1]->As<Camera>();
    EXPECT_EQ(camera->GetProjectionMode(), PROJECTION_ORTHOGRAPHIC);
    EXPECT_NEAR(camera->GetZoom(), 4, 1e-4f);
    EXPECT_EQ(camera->GetClearColor(), overlay->GetClearColor());
    EXPECT_EQ(camera->GetGamma(), 2);
    EXPECT_EQ(camera->GetOrder(), 7);

    const auto light = loaded->entities[2]->As<Probe>();
    ASSERT_TRUE(light);
    EXPECT_EQ(light->GetShadowMapSize(), 64);
    EXPECT_EQ(light->GetFaceValue(2), 0.5f);
}

TEST_F(SceneFile, ACopyOfAModelFileKeepsItsGeometry) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1]}, {"name": "Part", "mesh": 0}]})");
    ASSERT_TRUE(LoadModel(world, folder.Write("part.glb", file.ToGLB()))->Copy()->SaveBinary(path));
    DeleteFile(folder / "part.glb");
    const auto part = Cast<Model>(LoadScene(world, path)->entities.at(0)->FindChild("Part"));
    EXPECT_EQ(part->lods[0]->meshes.at(0)->CountVertices(), 3u);
}

TEST_F(SceneFile, APartSavedWithoutItsModelKeepsItsShape) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1]}, {"name": "Turret", "mesh": 0, "children": [2]},
                             {"name": "Barrel", "mesh": 0}]})");
    const auto tank = LoadModel(world, folder.Write("tank.glb", file.ToGLB()));
    const auto turret = tank->FindChild("Turret");
    const String level = folder / "turret.json";
    original.entities = {turret};
    ASSERT_TRUE(turret->SaveBinary(path) && original.Save(level));
    for (const auto& loaded : {LoadPrefab(CreateWorld(), path), LoadScene(world, level)->entities.at(0)})
        for (const auto& part : {loaded, loaded->FindChild("Barrel")})
            EXPECT_EQ(part->As<Model>()->lods[0]->meshes.size(), 1u) << part->name;
}

TEST_F(SceneFile, MaterialsOutsideAModelFileKeepTheTexturesInsideIt) {
    const auto images = LoadImagePlugin();
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1]}, {"name": "Part", "mesh": 0}],
        "textures": [{"source": 0}, {"source": 1}],
        "materials": [{"normalTexture": {"index": 0}, "pbrMetallicRoughness": {"baseColorTexture":
            {"index": 1, "extensions": {"KHR_texture_transform": {"scale": [2, 3], "offset": [0, 0.5]}}}}}]})");
    for (const int side : {2, 5}) {
        EXPECT_TRUE(MakeNoise(side, side, TEXTURE_RGBA)->Save(folder / "image.png"));
        file.json["images"].push_back({{"bufferView", file.AddView(ReadBytes(folder / "image.png"))}});
    }
    file.Primitive()["material"] = 0;
    const auto car = LoadModel(world, folder.Write("cars/car#1.glb", file.ToGLB()));
    const auto part = Cast<Model>(car->FindChild("Part")->Copy()), box = CreateBox(world);
    box->SetMaterial(part->lods[0]->meshes.at(0)->material);
    original.entities = {part, car->Copy(), box};
    ASSERT_TRUE(original.Save(path));
    ASSERT_TRUE(box->lods[0]->meshes.at(0)->material->Save(folder / "paint.json"));

    const WString outer = CurrentDir();
    ChangeDir(folder.Path());
    std::vector materials = {LoadMaterial(folder / "paint.json", LOAD_UNMANAGED)};
    const auto scene = LoadScene(world, path);
    folder.Write("later.txt", "");
    EXPECT_FALSE(FindFile("later.txt").empty()) << "the load has indexed all files, which may be a user's whole home";
    ChangeDir(outer);
    for (const int entity : {0, 2})
        materials.push_back(Cast<Model>(scene->entities.at(entity))->lods[0]->meshes.at(0)->material);
    materials.push_back(Cast<Model>(scene->entities.at(1)->FindChild("Part"))->lods[0]->meshes.at(0)->material);
    for (const auto& material : materials) {
        ASSERT_TRUE(material->GetTexture(TEXTURE_BASE) && material->GetTexture(TEXTURE_NORMAL));
        EXPECT_EQ(material->GetTexture(TEXTURE_BASE)->GetWidth(), 5);
        EXPECT_EQ(material->GetTexture(TEXTURE_NORMAL)->GetWidth(), 2);
        EXPECT_EQ(material->GetTextureMapping(TEXTURE_BASE), Vec4(2, 3, 0, 0.5f));
    }
}

TEST_F(SceneFile, AClosedLevelKeepsThePicturesThatItShows) {
    const auto images = LoadImagePlugin();
    const WString knightFile = folder / "knight.glb";
    std::shared_ptr<Model> signs;
    const auto show = [&](const std::shared_ptr<Model>& model) {
        model->SetMaterial(Cast<Model>(signs->FindChild("0"))->lods[0]->meshes.at(0)->material);
        return model;
    };
    const std::pair<const char*, std::function<std::shared_ptr<Entity>()>> cases[] = {
        {"a copy", [&] { return signs->FindChild("0")->Copy(); }},
        {"a box", [&] { return show(CreateBox(world)); }},
        {"an instance of another file", [&] { return show(LoadModel(world, knightFile)); }},
        {"an animated copy", [&] { return show(LoadModel(world, knightFile))->Copy(); }},
    };
    for (const int flags : {SAVE_DEFAULT, SAVE_ASCII}) {
        for (const auto& [name, make] : cases) {
            SCOPED_TRACE(name);
            folder.Write("knight.glb", MakeSkinnedFile().ToGLB());
            signs = LoadModel(world, folder.Write("signs.glb", MakeSigns({2, 3}).ToGLB()));
            GetPictures(signs->FindChild("0"))[0]->SetClamp(TEXTURE_CLAMP_U);
            original.entities = {make(), make()};
            ASSERT_TRUE(original.Save(path, flags));
            original.entities.clear();
            signs = nullptr;

            folder.Write("signs.glb", MakeSigns({7, 8}).ToGLB()); // another model, or a new paint
            const std::string document = ReadBytes(path), side = ReadBytes(sidePath);
            const auto scene = LoadScene(world, path);
            const auto pictures = GetPictures(scene->entities.at(0));
            ASSERT_EQ(pictures.size(), 1u);
            EXPECT_EQ(pictures[0]->GetWidth(), 2);
            EXPECT_EQ(pictures[0]->GetFlags() & TEXTURE_CLAMP_UVW, TEXTURE_CLAMP_U);
            EXPECT_EQ(GetPictures(scene->entities.at(1)), pictures) << "they share it";
            ASSERT_TRUE(scene->Save(path, flags));
            EXPECT_TRUE(ReadBytes(path) == document && ReadBytes(sidePath) == side);
            if (side.empty()) continue;

            const auto material = scene->entities[0]->As<Model>()->lods[0]->meshes.at(0)->material;
            ASSERT_TRUE(material->Save(folder / "paint.json"));
            EXPECT_EQ(LoadMaterial(folder / "paint.json", LOAD_UNMANAGED)->GetTexture()->GetWidth(), 2);
            folder.Write("level.bin", side.substr(0, side.size() - 1));
            EXPECT_FALSE(LoadScene(world, path)->Save(path)) << "which would lose the picture";
        }
    }
}

TEST_F(SceneFile, OnlyAMaterialThatNamesAPictureInAModelFollowsThatModel) {
    const auto images = LoadImagePlugin();
    folder.Write("signs.glb", MakeSigns({2}).ToGLB());
    const WString following = folder.Write("following.json", R"({"material": {"texture0": "signs.glb#0"}})");
    {
        const auto material = LoadMaterial(following);
        ASSERT_TRUE(material->Save(following) && material->Save(folder / "own.json"));
    }
    folder.Write("signs.glb", MakeSigns({3}).ToGLB());
    EXPECT_EQ(LoadMaterial(following)->GetTexture()->GetWidth(), 3);
    EXPECT_EQ(LoadMaterial(folder / "own.json")->GetTexture()->GetWidth(), 2);
}

TEST_F(SceneFile, PicturesThatAreLoadedAlreadyAreShared) {
    const auto images = LoadImagePlugin();
    const WString file = folder.Write("signs.glb", MakeSigns({2, 3, 2}).ToGLB());
    const String both = folder / "both.json";
    const auto save = [&](const String& target, bool hasModel) {
        const auto signs = LoadModel(world, file);
        Scene scene; // which holds the pictures, too
        scene.entities = {signs->Copy()};
        if (hasModel) scene.entities.push_back(signs);
        return scene.Save(target);
    };
    ASSERT_TRUE(save(path, false) && save(both, true));

    const auto getPicture = [](const Scene& scene, int place) {
        return GetPictures(scene.entities.at(place)->FindChild("1")).at(0);
    };
    {
        const auto own = LoadModel(world, file, LOAD_UNMANAGED), common = LoadModel(world, file);
        EXPECT_NE(GetPictures(own->FindChild("1")), GetPictures(common->FindChild("1"))) << "a game may paint its own";
    }
    {
        const auto own = LoadModel(world, file, LOAD_UNMANAGED);
        EXPECT_NE(GetPictures(own->FindChild("1")).at(0), getPicture(*LoadScene(world, path), 0));
    }
    {
        const auto level = LoadScene(world, path), sameLevel = LoadScene(world, path);
        EXPECT_EQ(getPicture(*level, 0), getPicture(*sameLevel, 0));
        for (int load = 0; load < 2; ++load) {
            const auto signs = LoadModel(world, file);
            EXPECT_EQ(GetPictures(signs->FindChild("1")).at(0), getPicture(*level, 0)) << load;
            EXPECT_EQ(signs->GetModelBase()->GetEmbeddedTextures().size(), 3u) << "one for each number";
        }
        getPicture(*level, 0)->SetFilter(TEXTUREFILTER_CUBIC);
        const auto signs = LoadModel(world, file);
        EXPECT_EQ(GetPictures(signs->FindChild("1")).at(0)->GetFilter(), TEXTUREFILTER_LINEAR) << "as the file has it";
    }
    const auto level = LoadScene(world, both);
    EXPECT_EQ(getPicture(*level, 0), getPicture(*level, 1)) << "the model that the level loads has it";
}

TEST_F(SceneFile, APaintedPictureComesBackAsItsFileHasIt) {
    const auto images = LoadImagePlugin();
    const auto paint = CreatePixmap(4, 2), dot = CreatePixmap(1, 1);
    paint->Fill(Rgba(255, 0, 0));
    const std::tuple<const char*, bool, std::function<void(Texture&)>> cases[] = {
        {"a part", false, [&](Texture& picture) { picture.SetSubPixels(dot, 0, 0, 1, 1, 2, 1); }},
        {"all of it", true, [&](Texture& picture) { picture.SetSubPixels(paint, 0, 0, 4, 2, 0, 0); }},
        {"bytes", false, [&](Texture& picture) { picture.SetPixels(paint->pixels); }},
        {"its own image", true,
         [&](Texture& picture) {
             picture.SetPixels(CreatePixmap(4, 2));
             picture.SetPixels(picture.GetPixmaps().at(0));
         }},
    };
    const WString file = folder.Write("signs.glb", MakeSigns({4}).ToGLB());
    for (const auto& [painted, isInModels, draw] : cases) {
        SCOPED_TRACE(painted);
        const auto sign = LoadModel(world, file)->FindChild("0");
        const auto picture = GetPictures(sign).at(0);
        const std::string original(reinterpret_cast<const char*>(picture->GetEmbeddedFile()->Data()),
                                   picture->GetEmbeddedFile()->GetSize());
        draw(*picture);
        Scene scene;
        scene.entities = {sign->Copy(), sign->Copy()};
        ASSERT_TRUE(scene.Save(path));
        EXPECT_NE(ReadBytes(sidePath).find(original), std::string::npos);
        const auto level = LoadScene(world, path);
        const auto pictures = GetPictures(level->entities.at(0));
        ASSERT_EQ(pictures.size(), 1u);
        EXPECT_NE(pictures[0], picture) << "which shows the paint";
        EXPECT_EQ(GetPictures(level->entities.at(1)), pictures);

        ASSERT_TRUE(Cast<Model>(sign->Copy())->Save(folder / "saved.glb"));
        EXPECT_EQ(ReadBytes(folder / "saved.glb").find(original) == std::string::npos, isInModels);
        EXPECT_EQ(GetPictures(LoadModel(world, folder / "saved.glb", LOAD_UNMANAGED)).size(), 1u);
    }
}

TEST_F(SceneFile, PicturesAreNotReadWhereTheyOverlap) {
    const auto images = LoadImagePlugin();
    original.entities = {LoadModel(world, folder.Write("signs.glb", MakeSigns({2}).ToGLB()))->Copy()};
    ASSERT_TRUE(original.Save(path));
    Json document = Json::parse(ReadBytes(path));
    Json& records = document["scene"]["textures"];
    const uint64_t start = records.at(0)["picture"];
    for (int i = 1; i < 100; ++i) records.push_back({{"picture", i}, {"pictureSize", start}}); // a few bytes for many
    document["scene"]["materials"].at(0)["texture0"] = records.size();
    folder.Write("level.json", document.dump());
    EXPECT_FALSE(LoadScene(world, path)->Save(path)) << "which would lose the picture";
}

TEST_F(SceneFile, AMaterialThatTheGameGaveToAModelFileStays) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1, 2]}, {"name": "Body", "mesh": 0}, {"name": "Door", "mesh": 1}],
                   "materials": [{"name": "Red"}, {"name": "Blue"}]})");
    file.json["meshes"].push_back(file.json["meshes"][0]);
    for (const int mesh : {0, 1}) file.json["meshes"][mesh]["primitives"][0]["material"] = mesh;
    const WString model = folder.Write("car.glb", file.ToGLB());
    const auto bodyOf = [](const std::shared_ptr<Entity>& car) {
        return Cast<Model>(car->FindChild("Body"))->lods[0]->meshes.at(0);
    };
    for (const WString name : {"Red", "Paint", "Blue", ""}) {
        auto car = LoadModel(world, model);
        auto paint =
            name == "Blue" ? Cast<Model>(car->FindChild("Door"))->lods[0]->meshes.at(0)->material : CreateMaterial();
        if (name == "Paint") paint->name = name;
        if (name != "Red") bodyOf(car)->SetMaterial(name.empty() ? nullptr : paint);
        original.entities = {std::move(car)};
        ASSERT_TRUE(original.Save(path));
        original.entities.clear(); // the next load reads the model anew
        const auto scene = LoadScene(world, path);
        const auto& material = bodyOf(scene->entities.at(0))->material;
        EXPECT_EQ(material ? material->name : WString(), name);
    }
}

TEST_F(SceneFile, ACopyOfAnAnimatedModelStaysAnimated) {
    const auto copy = LoadModel(world, folder.Write("man.glb", MakeSkinnedFile().ToGLB()))->Copy()->As<Model>();
    copy->name = "First";
    original.entities = {copy, copy->Copy(), copy->Instantiate()};
    ASSERT_TRUE(original.Save(path));
    const auto scene = LoadScene(world, path);
    ASSERT_EQ(scene->entities.size(), 3u);
    for (const auto& entity : scene->entities) {
        EXPECT_EQ(entity->name, "First");
        EXPECT_GT(entity->As<Model>()->CountAnimations(), 0);
        EXPECT_EQ(entity->GetKids().size(), copy->GetKids().size());
    }
}

TEST_F(SceneFile, AnimatedModelsAndTheirCopiesWearWhatTheirFileHas) {
    auto images = LoadImagePlugin();
    const auto loadMan = [&](int width) {
        GLTFFile file = MakeSkinnedFile();
        file.Patch(R"({"textures": [{"source": 0}],
                       "materials": [{"pbrMetallicRoughness": {"baseColorTexture": {"index": 0}}}]})");
        EXPECT_TRUE(MakeNoise(width, 2, TEXTURE_RGBA)->Save(folder / "image.png"));
        file.json["images"].push_back({{"bufferView", file.AddView(ReadBytes(folder / "image.png"))}});
        file.Primitive()["material"] = 0;
        return LoadModel(world, folder.Write("man.glb", file.ToGLB()));
    };
    original.entities = {loadMan(2), loadMan(2)->Copy()};
    ASSERT_TRUE(original.Save(path));
    EXPECT_FALSE(LoadJson(path)["scene"].contains("textures"));
    original.entities.clear();

    images = nullptr; // as on a server, which shows none
    ASSERT_TRUE(LoadScene(world, path)->Save(path));
    images = LoadImagePlugin();
    loadMan(3);
    const auto scene = LoadScene(world, path);
    for (const auto& entity : scene->entities) EXPECT_EQ(GetPictureWidth(entity), 3);
}

TEST_F(SceneFile, PaintOnACopyOfAnAnimatedModelStaysOnTheCopy) {
    const auto man = LoadModel(world, folder.Write("man.glb", MakeSkinnedFile().ToGLB()));
    const auto copy = man->Copy()->As<Model>();
    const auto paint = CreateMaterial();
    paint->name = "Paint";
    copy->SetMaterial(paint);
    original.entities = {man, copy};
    ASSERT_TRUE(original.Save(path));

    const auto isPainted = [](const std::shared_ptr<Entity>& entity) {
        const auto& material = entity->As<Model>()->lods[0]->meshes.at(0)->material;
        return material && material->name == "Paint";
    };
    const auto scene = LoadScene(world, path);
    EXPECT_FALSE(isPainted(scene->entities.at(0)) || isPainted(man));
    EXPECT_TRUE(isPainted(scene->entities.at(1)));
    EXPECT_GT(scene->entities[1]->As<Model>()->CountAnimations(), 0);

    man->SetMaterial(paint);
    copy->SetMaterial(nullptr);
    ASSERT_TRUE(original.Save(path));
    const auto reversed = LoadScene(world, path);
    EXPECT_TRUE(isPainted(reversed->entities.at(0)));
    EXPECT_FALSE(isPainted(reversed->entities.at(1)));
}

TEST_F(SceneFile, InstancesLookAsTheyWereSavedWhateverOthersWear) {
    const auto images = LoadImagePlugin();
    const WString file = folder.Write("signs.glb", MakeSigns({2, 3}).ToGLB());
    const String paintFile = folder.Write("paint.json", R"({"material": {"texture0": "signs.glb#1"}})");
    const auto load = [&] { return LoadModel(world, file); };
    const auto paint = [&](const std::shared_ptr<Entity>& signs) {
        signs->FindChild("0")->SetMaterial(LoadMaterial(paintFile));
    };
    const auto widthOf = [](const std::shared_ptr<Entity>& signs) { return GetPictureWidth(signs->FindChild("0")); };
    const WString paintedPath = folder / "painted.json";
    {
        original.entities = {load()};
        ASSERT_TRUE(original.Save(path));
        paint(original.entities[0]);
        ASSERT_TRUE(original.Save(paintedPath));
        for (int round = 0; round < 2; ++round) {
            const auto plain = LoadScene(world, path), painted = LoadScene(world, paintedPath);
            EXPECT_EQ(widthOf(plain->entities.at(0)), 2) << round;
            EXPECT_EQ(widthOf(painted->entities.at(0)), 3) << round;

            // They are still instances, which share their geometry.
            const auto more = LoadScene(world, path);
            const auto meshOf = [](const auto& scene) {
                return Cast<Model>(scene->entities.at(0)->FindChild("0"))->lods[0]->meshes.at(0);
            };
            EXPECT_EQ(meshOf(plain), meshOf(more));
            ASSERT_TRUE(painted->Save(paintedPath));
            EXPECT_FALSE(LoadJson(paintedPath)["scene"].contains("meshes"));
            original.entities = {load()}; // which nobody has painted in the second round
            EXPECT_EQ(widthOf(original.entities[0]), round == 0 ? 3 : 2);
            if (round == 0) original.entities.clear();
        }

        // Others have the paint once the file is saved in it.
        const auto painted = LoadScene(world, paintedPath);
        EXPECT_EQ(widthOf(load()), 2);
        ASSERT_TRUE(painted->entities.at(0)->As<Model>()->Save(file));
        EXPECT_EQ(widthOf(load()), 3);
        EXPECT_EQ(widthOf(original.entities[0]), 2);
        ASSERT_TRUE(original.Save(path));
        EXPECT_EQ(widthOf(LoadScene(world, path)->entities.at(0)), 2) << "which the file has no longer";

        // The same when a copy has taken the place of the file.
        const auto copy = original.entities[0]->Copy()->As<Model>();
        original.entities = {load()};
        ASSERT_TRUE(copy->Save(file) && original.Save(path));
        EXPECT_EQ(widthOf(load()), 2);
        EXPECT_EQ(widthOf(LoadScene(world, path)->entities.at(0)), 3);
        original.entities.clear();
    }
    EXPECT_EQ(FindCachedAsset(file), nullptr) << "the paint must not keep the model loaded";
}

TEST_F(SceneFile, PartsOfAModelFileStayAsTheGameLeftThem) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1, 2]}, {"name": "Arm", "mesh": 0, "children": [3]},
                             {"name": "Leg", "mesh": 0}, {"name": "Hand", "mesh": 0}]})");
    const auto robot = LoadModel(world, folder.Write("robot.glb", file.ToGLB()));
    const auto arm = robot->FindChild("Arm"), leg = robot->FindChild("Leg"), spare = arm->Copy();
    spare->name = "Spare";
    spare->SetParent(robot, false);
    robot->FindChild("Hand")->SetParent(leg, false);
    arm->SetParent(nullptr);
    original.entities = {robot};
    ASSERT_TRUE(original.Save(path));

    const auto copy = LoadScene(world, path)->entities.at(0);
    std::vector<std::shared_ptr<Entity>> parts;
    copy->FindChildren("*", parts);
    std::vector<std::string> names;
    for (const auto& part : parts) {
        names.push_back(std::string(String(part->GetParent()->name + "/" + part->name)));
        EXPECT_EQ(part->As<Model>()->lods[0]->meshes.size(), 1u) << names.back();
    }
    EXPECT_THAT(names, testing::ElementsAre("/Leg", "Leg/Hand", "/Spare", "Spare/Hand"));

    robot->Collapse();
    ASSERT_TRUE(original.Save(path));
    const auto merged = LoadScene(world, path)->entities.at(0);
    EXPECT_TRUE(merged->GetKids().empty());
    EXPECT_EQ(merged->As<Model>()->lods[0]->meshes.at(0)->CountPrimitives(), 4u);
}

TEST_F(SceneFile, APartKeepsItsShapeUnderAnyName) {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"children": [1, 2]}, {"name": "left", "mesh": 0}, {"name": "right", "mesh": 1}]})");
    file.json["meshes"].push_back({{"primitives", {file.Primitive(), file.Primitive()}}});
    const WString model = folder.Write("door.glb", file.ToGLB());
    for (const auto& names : {std::array{"right", "right"}, {"right", "left"}, {"", "left"}, {"a", "b"}}) {
        original.entities = {LoadModel(world, model)};
        for (const int part : {0, 1}) original.entities[0]->GetKids().at(part)->name = names[part];
        ASSERT_TRUE(original.Save(path));
        const auto scene = LoadScene(world, path);
        for (const int part : {0, 1}) {
            const auto loaded = scene->entities.at(0)->GetKids().at(part)->As<Model>();
            EXPECT_EQ(loaded->name, names[part]);
            EXPECT_EQ(loaded->lods[0]->meshes.size(), part + 1u) << names[0] << ", " << names[1];
        }
    }
}

TEST_F(SceneFile, PartsKeepTheirShapesWhenTheFileLosesAnother) {
    const struct {
        std::array<const char*, 3> names;
        bool isTakenAway; // by the game, too
        std::vector<size_t> shapes;
    } cases[] = {{{"Chimney", "Window", "Door"}, false, {0, 2, 3}},
                 {{"Chimney", "Window", "Door"}, true, {2, 3}},
                 {{"Wall", "Wall", "Door"}, true, {2, 3}}};
    for (const auto& [names, isTakenAway, shapes] : cases) {
        GLTFFile file;
        file.Patch(R"({"nodes": [{"children": [1, 2, 3]}, {"mesh": 0}, {"mesh": 1}, {"mesh": 2}]})");
        for (int part = 0; part < 3; ++part) file.json["nodes"][part + 1]["name"] = names[part];
        file.json["meshes"].push_back({{"primitives", {file.Primitive(), file.Primitive()}}});
        file.json["meshes"].push_back({{"primitives", {file.Primitive(), file.Primitive(), file.Primitive()}}});
        original.entities = {LoadModel(world, folder.Write("house.glb", file.ToGLB()))};
        if (isTakenAway) original.entities[0]->GetKids().at(0)->SetParent(nullptr);
        ASSERT_TRUE(original.Save(path));
        original.entities.clear();

        file.json["nodes"][0]["children"] = {2, 3};
        folder.Write("house.glb", file.ToGLB());
        const auto scene = LoadScene(world, path);
        std::vector<size_t> loaded;
        for (const auto& part : scene->entities.at(0)->GetKids())
            loaded.push_back(part->As<Model>()->lods[0]->meshes.size());
        EXPECT_EQ(loaded, shapes) << names[0] << ", taken away: " << isTakenAway;
    }
}

TEST_F(SceneFile, FilesOfTheGameAreNamedFromItsFolder) {
    const WString outer = CurrentDir();
    folder.Write("Game/Models/man.mdl", MakeLegacyModel());
    folder.Write("Game/Models/man.phy", R"({"collider": {"subShapes": [{"shape": "BOX"}]}})");
    folder.Write("Game/paint.json", "{}");
    ChangeDir(folder / "Game");
    const auto man = LoadModel(world, "Models/man.mdl");
    const auto box = CreateBox(world);
    box->SetMaterial(LoadMaterial("paint.json"));
    original.entities = {man, box};
    EXPECT_TRUE(original.Save(path));
    ChangeDir(outer);
    const std::string text = ReadBytes(path);
    EXPECT_EQ(text.find(folder.Path()), std::string::npos) << text;
}

TEST_F(SceneFile, AMaterialThatTheGameSavedItselfIsNamedByItsPath) {
    const auto paint = CreateMaterial();
    const auto box = CreateBox(world);
    box->SetMaterial(paint);
    original.entities = {box};
    const WString outer = CurrentDir();
    ChangeDir(folder.Path());
    paint->SetPath("paint.json");
    EXPECT_TRUE(original.Save(path));
    EXPECT_EQ(LoadJson(path)["scene"]["materials"].size(), 1u) << "there is no such file yet";
    EXPECT_TRUE(paint->Save("paint.json") && original.Save(path));
    EXPECT_FALSE(LoadJson(path)["scene"].contains("materials"));
    EXPECT_EQ(LoadScene(world, path)->entities.at(0)->As<Model>()->lods[0]->meshes.at(0)->GetMaterial()->GetPath(),
              folder / "paint.json");
    ChangeDir(outer);
}

TEST_F(SceneFile, AnObjModelKeepsItsMaterialAndItsColliderFile) {
    folder.Write("Clay", "a program"); // which the material's name does not mean
    const WString outer = CurrentDir();
    ChangeDir(folder.Path());
    folder.Write("tile.mtl", "newmtl clay\nKd 1 0.5 0\n");
    folder.Write("tile.phy", R"({"collider": {"subShapes": [{"shape": "BOX", "size": [1, 2, 3]}]}})");
    const auto instance = LoadModel(
        world, folder.Write("tile.obj", "mtllib tile.mtl\nusemtl clay\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"));
    original.entities = {instance, instance->Copy()};
    ASSERT_TRUE(original.Save(path));

    PrintCapture printed;
    const auto scene = LoadScene(world, path);
    EXPECT_FALSE(printed.Contains("Error"));
    ASSERT_EQ(scene->entities.size(), 2u);
    for (const auto& entity : scene->entities) {
        const auto material = entity->As<Model>()->lods[0]->meshes.at(0)->GetMaterial();
        ASSERT_TRUE(material && entity->GetCollider());
        EXPECT_THAT(material->GetColor(), IsNear(Vec4(1, 0.5f, 0, 1)));
        EXPECT_THAT(entity->GetCollider()->GetBounds().size, IsNear(Vec3(1, 2, 3)));
    }
    ChangeDir(outer);
}

/// Saves of one box in files of one name, which want the same names for what goes with them.
class SameNames : public SceneFile {
protected:
    SameNames() { Shape(Vec3(1, 2, 3)); }

    void Shape(const Vec3& size) {
        box = CreateBox(world, size.x, size.y, size.z);
        box->SetMaterial(CreateMaterial());
        original.entities = {box};
    }

    bool Save(const String& file) { return file.EndsWith("json") ? original.Save(file) : box->Save(file); }

    /// Empty when it does not load.
    Vec3 LoadedSize(const String& file) const {
        const auto scene = file.EndsWith("json") ? LoadScene(nullptr, file) : nullptr;
        const auto model = scene ? Cast<Model>(scene->entities.at(0)) : LoadModel(nullptr, file, LOAD_UNMANAGED);
        return model && model->lods[0]->meshes.size() == 1 ? model->GetBounds().size : Vec3();
    }

    std::map<WString, std::string> Contents() const {
        std::map<WString, std::string> files;
        for (const WString& name : LoadDir(folder.Path())) files[name] = ReadBytes(folder / name);
        return files;
    }

    std::shared_ptr<Model> box;
    const std::vector<String> files = {path, folder / "level.gltf", folder / "level.glb", folder / "level.obj"};
};

TEST_F(SameNames, AFullDiskLeavesTheEarlierPair) {
    for (const String& file : files) ASSERT_TRUE(Save(file));
    const auto before = Contents();
    for (const String& file : files) EXPECT_THAT(LoadedSize(file), IsNear(Vec3(1, 2, 3))) << file;

    box->AddMesh(CreateSphere(nullptr, 1, 64)->lods[0]->meshes[0]);
    for (const String& file : files) {
        const FileSizeLimit limit(100'000); // room for a document, not for its geometry
        EXPECT_FALSE(Save(file)) << file;
    }
    EXPECT_FALSE(original.Save(sidePath)) << "a scene cannot be its own side file";
    EXPECT_TRUE(Contents() == before);
}

TEST_F(SameNames, AnyOrderOfSavesLeavesTheOthersAsTheyWere) {
    std::minstd_rand random(1);
    for (int round = 0; round < 8; ++round) {
        const TempFolder other;
        std::map<String, Vec3> sizes;
        for (int save = 0; save < 12; ++save) {
            const String name = StripDir(files[random() % files.size()]), file = other / name;
            const Vec3 size(1, 2, float(save + 1));
            Shape(size);

            // Only a scene cannot choose the name of its side file.
            if (Save(file))
                sizes[file] = size;
            else
                EXPECT_TRUE(file.EndsWith("json") && sizes.contains(other / "level.gltf"));
            for (const auto& [saved, expected] : sizes) EXPECT_THAT(LoadedSize(saved), IsNear(expected)) << saved;
        }
        EXPECT_LE(LoadDir(other.Path()).size(), 8u);
    }
}

TEST_F(SameNames, AKilledSaveLeavesTheOldVersionOrTheNew) {
    const Vec3 sizes[] = {Vec3(1, 2, 3), Vec3(3, 2, 1)};
    std::minstd_rand random(1);
    for (const String& file : files) {
        ASSERT_TRUE(Save(file));
        for (int round = 0; round < 15; ++round) {
            const pid_t saver = fork();
            ASSERT_GE(saver, 0);
            if (saver == 0) {
                for (int i = 1;; ++i) {
                    Shape(sizes[i % 2]);
                    if (!Save(file)) _exit(EXIT_FAILURE);
                }
            }
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 20'000));
            kill(saver, SIGKILL);
            int status = 0;
            waitpid(saver, &status, 0);
            ASSERT_TRUE(WIFSIGNALED(status)) << "a save failed";
            EXPECT_THAT(LoadedSize(file), AnyOf(IsNear(sizes[0]), IsNear(sizes[1]))) << file;
        }
    }
}

TEST_F(SameNames, ASceneNamesTheFileThatItWouldReplace) {
    ASSERT_TRUE(box->Save(folder / "level.gltf"));
    const auto before = Contents();
    const PrintCapture printed;
    EXPECT_FALSE(original.Save(path));
    EXPECT_TRUE(TakeSaveError().StartsWith("The geometry of \"level.json\" would replace"));
    EXPECT_TRUE(printed.Contains("Error: Failed to save scene. The geometry of \"level.json\" would replace "
                                 "\"level.bin\", which belongs to \"level.gltf\"."));
    for (const char* legacy : {"level.map", "level.PFB"}) EXPECT_FALSE(original.Save(folder / legacy));
    EXPECT_TRUE(Contents() == before);

    const auto images = LoadImagePlugin();
    const auto signs = LoadModel(world, folder.Write("signs.glb", MakeSigns({2}).ToGLB()));
    const auto man = LoadModel(world, folder.Write("man.glb", MakeSkinnedFile().ToGLB()));
    man->SetMaterial(signs->FindChild("0")->As<Model>()->lods[0]->meshes.at(0)->material);
    original.entities = {man};
    ASSERT_TRUE(original.Save(path)) << "a picture needs no such file";
    EXPECT_EQ(GetPictureWidth(LoadScene(world, path)->entities.at(0)), 2);
    EXPECT_THAT(LoadedSize(folder / "level.gltf"), IsNear(Vec3(1, 2, 3)));
}

TEST_F(SameNames, OnlyTheSideFileOfADeletedSceneIsReplaced) {
    ASSERT_TRUE(original.Save(path) && DeleteFile(path));
    EXPECT_TRUE(original.Save(path));
    for (const std::string& foreign : {std::string(500, '\0'), std::string(500, '?'), std::string("notes")}) {
        DeleteFile(path);
        folder.Write("level.bin", foreign);
        EXPECT_FALSE(original.Save(path));
        EXPECT_EQ(ReadBytes(sidePath), foreign);
    }
}

TEST_F(SameNames, ALinkedDocumentTakesItsCompanionsAlong) {
    const TempFolder links;
    for (const String& file : files) {
        const String link = links / StripDir(file);
        std::filesystem::create_symlink(file.c_str(), link.c_str());
        for (const Vec3& size : {Vec3(3, 2, 1), Vec3(1, 2, 3)}) { // at first the link leads to no file
            Shape(size);
            ASSERT_TRUE(Save(link));
            for (const String& way : {link, file}) EXPECT_THAT(LoadedSize(way), IsNear(size)) << way;
        }
    }
    EXPECT_EQ(LoadDir(links.Path()).size(), files.size());
}

TEST_F(SceneFile, ScriptsStartThenGetTheirFieldsThenLoad) {
    ASSERT_TRUE(RunScript(BinFolder() + "/Scripts/Start/AttachScript.lua"));
    const auto door = CreatePivot(world), button = CreatePivot(world);
    button->SetParent(door);
    ASSERT_TRUE(door->AttachScript(folder.Write("Door.lua", R"(
        entity.key, entity.bag = "gold", {lamp = true}
        function entity:Start() self.health, self.torch, self.step, self._calls = 100, true, 1, "start" self.step = nil end
        function entity:Load() self._calls = self._calls .. " load " .. self.health end)")));
    door->SetField("health", 7.0);
    door->SetField("button", button);
    door->SetField("hinge", Vec3(1, 2, 3));

    Lua::Global("world", world);
    Lua::Global("door", door);
    Lua::Global("path", path);
    EXPECT_TRUE(RunLua(R"(
        local scene = Scene()
        scene.entities = {door}
        door.spark = 1
        door.key, door.torch, door.bag.lamp, door.Close, door.spark = nil, nil, nil, nil, nil
        for i = 1, 2 do
            assert(scene:Save(path))
            scene = LoadScene(world, path)
            assert(not scene.entities[1].key and not scene.entities[1].torch and not scene.entities[1].bag.lamp, i)
        end
        assert(tostring(scene):find("^Scene: %x+$"))
        local loaded = scene.entities[1]
        assert(loaded ~= door and loaded._calls == "start load 7")
        assert(loaded.button:GetParent() == loaded)
        near(loaded.hinge, Vec3(1, 2, 3))

        loaded.health = 1
        loaded.button:SetPosition(5, 0, 0)
        assert(scene:Reload(path))
        assert(scene.entities[1] == loaded and loaded._calls == "start load 7 load 7")
        near(loaded.button:GetPosition(), Vec3(0, 0, 0))
        assert(LoadScene(world, path .. ".missing") == nil))"));
    const Json fields = LoadJson(path)["scene"]["entities"][0]["luaState"];
    EXPECT_TRUE(fields.contains("torch") && !fields.contains("spark") && !fields.contains("step"));
}

TEST_F(SceneFile, InstancesAreToldApart) {
    const auto orc = CreatePivot(world);
    ASSERT_TRUE(orc->SaveBinary(folder / "orc.json"));
    for (int i = 0; i < 3; ++i) original.entities.push_back(LoadPrefab(world, folder / "orc.json"));
    const auto& orcs = original.entities;
    const auto place = [&](float step) {
        for (int i = 0; i < 3; ++i) orcs[i]->SetPosition(step * i, 0, 0);
    };
    orcs[0]->SetField("friend", orcs[2]);
    place(10);
    ASSERT_TRUE(original.Save(path));
    const String uuid = orcs[0]->GetUuid();
    place(-1);

    // A file from before they were, too.
    std::string old = ReadBytes(path);
    for (const auto& other : {orcs[1], orcs[2]}) {
        const std::string own = other->GetUuid();
        for (size_t at = old.find(own); at != std::string::npos; at = old.find(own)) old.replace(at, own.size(), uuid);
    }
    const auto older = LoadScene(world, MakeStream(old), nullptr);
    for (const auto& entity : older->entities) entity->SetPosition(1, 1, 1);
    ASSERT_TRUE(older->Reload(MakeStream(old), nullptr));
    ASSERT_TRUE(original.Reload(path));
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(orcs[i]->GetPosition(), Vec3(10 * i, 0, 0));
        EXPECT_EQ(older->entities.at(i)->GetPosition(), Vec3(10 * i, 0, 0));
    }
    Lua::Global("first", LoadScene(world, path)->entities.at(0));
    EXPECT_TRUE(RunLua("assert(first.friend:GetPosition().x == 20)"));
}

TEST_F(SceneFile, AReloadSaysWhenItKnowsNoneOfTheEntities) {
    original.entities = {CreatePivot(world)};
    ASSERT_TRUE(original.Save(path));
    const PrintCapture output;
    EXPECT_TRUE(original.Reload(path));
    EXPECT_EQ(output.Count("Warning: "), 0);
    Scene next; // made by the next start of the game
    next.entities = {CreatePivot(world)};
    EXPECT_TRUE(next.Reload(path));
    EXPECT_EQ(output.Count("Warning: "), 1);
}

TEST_F(SceneFile, ScriptsAndActorsCanBeLeftOut) {
    struct : Core::ActorFactory {
        std::shared_ptr<ActorBase> Create() override { return nullptr; }
    } none;
    const auto outer = Core::GetActorFactory();
    Core::SetActorFactory(&none);
    const String script = folder.Write("Trap.lua", "trapped = true");
    const std::string text =
        R"({"scene": {"entities": [{"actor": {}, "luaState": {"hp": 3}, "scripts": [")" + script + R"("]}]}})";
    const auto scene = LoadScene(world, MakeStream(text), nullptr, LOAD_SKIP_SCRIPTS);
    EXPECT_TRUE(LoadPrefab(world, folder.Write("trap.json", text), LOAD_SKIP_SCRIPTS));
    Core::SetActorFactory(outer);
    EXPECT_TRUE(RunLua("assert(trapped == nil)"));
    ASSERT_TRUE(scene && scene->Save(path));
    EXPECT_EQ(LoadJson(path)["scene"]["entities"][0]["scripts"].size(), 1u) << "the next save must keep them";
}

TEST_F(SceneFile, BadEntriesAreLeftOutWithoutShiftingTheRest) {
    const auto load = [&](const char* text) { return LoadScene(world, MakeStream(text), MakeStream("12345678")); };
    EXPECT_TRUE(load(R"({"other": 1})")->entities.empty());
    for (const char* text : {"", "[]", "{", R"({"scene": {"entities": 1}})"}) EXPECT_FALSE(load(text)) << text;

    const auto scene = load(R"({"note": "kept", "scene": {
        "materials": [{"mappingScale": 0}, {"roughness": 0.5}],
        "meshes": [{"polygonVertices": 5},
                   {"vertices": 0, "vertexCount": 4000000000},
                   {"vertices": 0, "vertexCount": 0, "vertexStride": 112},
                   {"vertices": [{}], "indices": [0, 0, 1]},
                   {"vertices": [{}, {"position": [4, 0, 0]}, {}], "indices": [0, 1, 2.9], "material": 2}],
        "entities": [7, {"model": {"path": "missing.glb"}},
                     {"model": {"lods": [{"meshes": [0, 1, 2, 3, 4, 5, 6]}]}, "collider": 1,
                      "position": [2.5, "3F800000", 0], "scale": ["7fc00000", 1, 1], "rotation": [0, 90, 0]}]}})");
    ASSERT_EQ(scene->entities.size(), 1u);
    const auto model = scene->entities[0]->As<Model>();
    ASSERT_EQ(model->lods[0]->meshes.size(), 1u);
    EXPECT_EQ(model->lods[0]->meshes[0]->material->GetRoughness(), 0.5f);
    EXPECT_THAT(model->GetBounds().min, IsNear(Vec3(2.5f, 1, -4)));
    EXPECT_FALSE(model->GetCollider());
    EXPECT_FALSE(scene->Save(path)) << "which would lose the other meshes";
    model->Clear();
    ASSERT_TRUE(scene->Save(path));
    EXPECT_EQ(LoadJson(path)["note"], "kept");
}

TEST_F(SceneFile, ASaveLosesNoGeometryThatTheLoadCouldNotRead) {
    Furnish();
    ASSERT_TRUE(original.Save(path));
    const std::string document = ReadBytes(path), side = ReadBytes(sidePath);
    for (const size_t present : {size_t(0), side.size() / 2}) {
        present == 0 ? void(DeleteFile(sidePath)) : void(folder.Write("level.bin", side.substr(0, present)));
        const auto other = CreateWorld();
        const auto scene = LoadScene(other, path);
        folder.Write("level.bin", side); // the rest arrives
        const PrintCapture output;
        EXPECT_FALSE(scene->Save(path) || other->Save(path) || scene->entities.at(0)->Copy()->SaveBinary(path));
        const auto ball = Cast<Model>(scene->entities.at(0)->FindChild("Ball"));
        for (const char* file : {"ball.glb", "ball.obj"}) EXPECT_FALSE(ball->Save(folder / file)) << file;
        EXPECT_TRUE(output.Contains("could not be read when the scene was loaded"));
        EXPECT_TRUE(ReadBytes(path) == document && ReadBytes(sidePath) == side);
    }
    EXPECT_TRUE(LoadScene(CreateWorld(), path)->Save(path));
    EXPECT_TRUE(ReadBytes(sidePath) == side);
}

TEST_F(SceneFile, ASaveForgetsNothingWhoseFileIsAway) {
    ASSERT_TRUE(RunScript(BinFolder() + "/Scripts/Start/AttachScript.lua"));
    ChangeDir(folder.Path()); // so that the scene names its files from there, as a game's scene does
    {
        const auto frame = CreatePivot(world);
        const auto crate = CreateBox(world), box = CreateBox(world);
        const auto man = LoadModel(world, folder.Write("Files/man.mdl", MakeLegacyModel()));
        const auto paint = CreateMaterial();
        paint->SetColor(0, 1, 0, 1);
        crate->SetMaterial(paint);
        crate->SetCollider(CreateBoxCollider(1, 2, 3));
        crate->SetParent(man->FindChild("First"));
        man->SetParent(frame);
        CreatePivot(world)->SetParent(frame);
        box->SetMaterial(LoadMaterial(folder.Write("Files/paint.json", R"({"material": {"color": [1, 0, 0, 1]}})")));
        ASSERT_TRUE(box->AttachScript(folder.Write("Files/Spin.lua", "entity.speed = 1")));
        ASSERT_TRUE(box->AttachScript(folder.Write(
            "Aim.lua", "entity.target = 0 function entity:Start() self.target, self.foe = nil, false end")));
        ASSERT_TRUE(CreateBoxCollider(1, 1, 1)->Save(folder / "Files/box.json"));
        box->SetCollider(LoadCollider(folder / "Files/box.json"));
        Lua::Global("box", box);
        Lua::Global("man", man);
        Lua::Global("frame", frame);
        EXPECT_TRUE(RunLua(
            "box.target, box.foe = man, man box.squad = {man, frame, man} box.threats = {[man] = {at = Vec3(1, 2, 3)}}"
            " box, man, frame = nil"));
        original.entities = {frame, man->Instantiate(), box};
        ASSERT_TRUE(original.Save(path));
        original.entities.clear();
    }
    Lua::CollectGarbage();
    const Json first = LoadJson(path);
    const std::string firstSide = ReadBytes(sidePath);
    const std::string files(folder / "Files"), elsewhere(folder / "Elsewhere");

    std::filesystem::rename(files, elsewhere);
    for (int save = 0; save < 2; ++save) {
        const auto scene = LoadScene(world, path);
        EXPECT_EQ(scene->entities.size(), 2u);
        Scene heir;
        if (save == 1) heir.Absorb(*scene);
        ASSERT_TRUE((save == 1 ? heir : *scene).Save(path));
    }
    std::filesystem::rename(elsewhere, files);
    ASSERT_TRUE(LoadScene(world, path)->Save(path));
    EXPECT_EQ(Json::diff(first, LoadJson(path)), Json::array());
    EXPECT_TRUE(ReadBytes(sidePath) == firstSide);
}

TEST_F(SceneFile, ASaveSaysWhatItCannotHold) {
    const auto frame = CreatePivot(world);
    CreateSprite(world, 1, 1)->SetParent(frame);
    original.entities = {frame, CreateBox(world)};
    const PrintCapture output;
    ASSERT_TRUE(original.Save(path));
    EXPECT_THAT(output.Lines(), testing::Contains(testing::HasSubstr("Lost in this one: 1.")));
    frame->GetKids()[0]->SetParent(nullptr);
    ASSERT_TRUE(original.Save(path));
    EXPECT_THAT(output.Lines(), testing::Contains(testing::HasSubstr("Lost")).Times(1));
}

TEST_F(SceneFile, WhatThePlayerCarriedReturnsToHimOrToItsPlace) {
    const std::shared_ptr<Entity> crate = CreatePivot(world);
    {
        const auto player = CreatePivot(world), hand = CreatePivot(world);
        player->SetPosition(100, 0, 0);
        hand->SetParent(player, false);
        hand->SetScale(2);
        crate->SetParent(hand, false);
        crate->SetPosition(1, 2, 3);
        crate->SetRotation(0, 90, 0);
        original.entities = {crate};
        ASSERT_TRUE(original.Save(path));
        const auto carried = LoadScene(world, path)->entities.at(0);
        EXPECT_EQ(carried->GetParent(), hand);
        EXPECT_EQ(carried->GetMatrix(), crate->GetMatrix());
        crate->SetParent(nullptr);
    }
    const auto scene = LoadScene(CreateWorld(), path);
    for (const auto& entity : {scene->entities.at(0), crate}) {
        EXPECT_EQ(entity->GetParent(), nullptr);
        EXPECT_THAT(entity->GetMatrix(), IsNear(Mat4(Vec3(102, 4, 6), Quat(Vec3(0, 90, 0)), Vec3(2)), 1e-4));
        entity->SetPosition(0, 0, 0);
        ASSERT_TRUE((entity == crate ? original : *scene).Reload(path));
        EXPECT_THAT(entity->GetPosition(true), IsNear(Vec3(102, 4, 6)));
    }
}

TEST_F(SceneFile, ADoorHungIntoAStaticHouseStillOpens) {
    const auto house = CreatePivot(world), door = CreatePivot(world);
    house->MakeStatic();
    door->SetParent(house);
    original.entities = {house};
    ASSERT_TRUE(original.Save(path));
    const auto loaded = LoadScene(world, path);
    ASSERT_TRUE(original.Reload(path));
    for (const auto& home : {house, std::static_pointer_cast<Pivot>(loaded->entities.at(0))}) {
        EXPECT_TRUE(home->IsStatic());
        EXPECT_FALSE(home->GetKids().at(0)->IsStatic());
    }

    const auto byHand =
        LoadScene(world, folder.Write("hand.json", R"({"scene": {"entities": [{"static": true, "kids": [{}]}]}})"));
    EXPECT_TRUE(byHand->entities.at(0)->GetKids().at(0)->IsStatic());
}

TEST_F(SceneFile, APrefabsLiftHoversAndItsGhostIsNotSolid) {
    const auto hall = CreatePivot(world);
    const auto lift = CreateBox(world), ghost = CreateBox(world);
    lift->SetParent(hall);
    lift->SetMass(5);
    lift->SetGravityMode(false);
    ghost->SetParent(hall);
    ghost->SetPosition(9, 0, 0);
    ghost->SetPhysicsMode(PHYSICS_DISABLED);
    ASSERT_TRUE(hall->SaveBinary(path));

    const auto other = CreateWorld();
    const auto copy = LoadPrefab(other, path);
    const auto faller = CreateSphere(other, 0.2f);
    faller->SetPosition(9, 1, 0);
    faller->SetMass(1);
    faller->SetVelocity(0, -60, 0);
    for (int step = 0; step < 8; ++step) other->Update();
    EXPECT_EQ(copy->GetKids().at(0)->GetPosition(), Vec3());
    EXPECT_LT(faller->GetPosition().y, -1);
}

TEST_F(SceneFile, DamageNeverCrashes) {
    ASSERT_TRUE(Furnish().Save(path));
    const Json flat = LoadJson(path).flatten();
    const std::string side = ReadBytes(sidePath);
    const Json oddValues[] = {nullptr, -1, 0, 1e30, UINT64_MAX, "ff800000", "7f7fffff", true, ""};
    std::mt19937 random(1);
    for (int round = 0; round < 150; ++round) {
        Json document = flat;
        std::string bytes = round % 4 ? side : side.substr(0, random() % side.size());
        for (int edit = 0; edit < 8; ++edit) {
            *std::next(document.begin(), random() % document.size()) = oddValues[random() % std::size(oddValues)];
            if (!bytes.empty()) bytes[random() % bytes.size()] ^= static_cast<char>(1 << random() % 8);
        }
        const std::string text = document.unflatten().dump();
        const auto scene = LoadScene(world, MakeStream(text), MakeStream(bytes), LOAD_QUIET);
        ASSERT_TRUE(scene);
        scene->Reload(MakeStream(text), MakeStream(bytes), LOAD_QUIET);
        world->Update(FAST);
    }

    std::string deep = R"({"scene": {"entities": [)";
    for (int level = 0; level < 100'000; ++level) deep += R"({"kids": [)";
    for (int level = 0; level < 100'000; ++level) deep += "]}";
    EXPECT_FALSE(LoadScene(world, MakeStream(deep + "]}}"), nullptr));
}

TEST_F(SceneFile, ABrokenFileIsNamedWithTheLineThatIsWrong) {
    const PrintCapture printed;
    EXPECT_FALSE(LoadScene(world, folder.Write("broken.json", "\n{\"scene\": {\n\t\"entities\": [}}")));
    EXPECT_TRUE(printed.Contains("broken.json\", line 3: syntax error"));
}

TEST_F(SceneFile, APrefabIsReadOnceAndSharesItsMeshes) {
    ASSERT_TRUE(Furnish().Save(path));
    const PrintCapture output;
    const auto first = LoadPrefab(world, path), second = LoadPrefab(world, path);
    const auto meshOf = [](const auto& entity) { return Cast<Model>(entity->FindChild("Ball"))->lods[0]->meshes[0]; };
    EXPECT_EQ(output.Count("Loading prefab"), 1);
    EXPECT_NE(first, second);
    EXPECT_EQ(first->GetWorld(), world);
    EXPECT_EQ(meshOf(first), meshOf(second));
    EXPECT_NE(meshOf(first), meshOf(LoadPrefab(world, path, LOAD_UNMANAGED)));

    EXPECT_FALSE(LoadPrefab(world, folder.Write("empty.json", "{}")));
    EXPECT_TRUE(output.Contains("Error: Prefab does not contain root entity"));
    EXPECT_FALSE(LoadPrefab(world, folder / "missing.json", LOAD_QUIET));
    EXPECT_TRUE(output.Contains("Error: Failed to load scene"));
}

} // namespace
} // namespace BrelkEngine::Testing
