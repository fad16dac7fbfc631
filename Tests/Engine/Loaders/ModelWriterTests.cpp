#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/SaveLosses.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/IsNear.h"
#include "Tests/Support/PrintCapture.h"

namespace BrelkEngine::Testing {
namespace {

using testing::HasSubstr;

class ModelWriter : public testing::Test {
protected:
    /// Adds a triangle with a material of its own.
    Material& AddSurface(const WString& name, const std::shared_ptr<Texture>& texture = {}) {
        const auto mesh = CreateMesh(MESH_TRIANGLES, {}, {});
        for (const float x : {0, 1, 2}) mesh->AddVertex(Vec3(x, 2, x * x + 3), Vec3(0, 1, 0), Vec2(0.25f, 0.25f));
        mesh->AddPrimitive(0, 1, 2, 0);
        mesh->SetMaterial(CreateMaterial());
        mesh->material->name = name;
        mesh->material->SetTexture(texture);
        model->AddMesh(mesh);
        return *mesh->material;
    }

    std::shared_ptr<Texture> TextureFile(const String& name, const PixmapPtr& pixmap) {
        EXPECT_TRUE(pixmap->Save(folder.Write(name, "")));
        return LoadTexture(folder / name);
    }

    TempFolder folder;
    std::shared_ptr<Plugin> images = LoadImagePlugin();
    std::shared_ptr<Model> model = CreateModel();
};

TEST_F(ModelWriter, GLTFKeepsNodesSettingsAndPolygons) {
    const auto quads = CreateBox(nullptr, 1, 2, 3, 1, 1, 1, MESH_QUADS), large = CreatePlane(nullptr, 1, 1, 255, 255);
    const auto arm = CreateModel();
    model->SetPosition(100, 0, 0);
    arm->SetParent(model, false);
    quads->name = "Quads";
    quads->SetParent(arm, false);
    quads->SetPosition(1, 2, 3);
    quads->SetRotation(10, 20, 30);
    quads->SetMass(2);
    quads->SetShadows(false);
    large->name = "Large";
    large->SetParent(quads, false);
    ASSERT_GT(large->lods[0]->meshes[0]->CountVertices(), 65535u);
    model->AddMesh();
    model->AddMesh(MESH_POINTS)->AddVertex(0, 0, 0);
    quads->lods[0]->meshes[0]->AddVertex(0, 0, 0); // without a normal, and in no polygon

    for (const String name : {"car.gltf", "car.GLB"}) {
        ASSERT_TRUE(model->Save(folder / name));
        const auto world = CreateWorld();
        const auto loaded = LoadModel(world, folder / name);
        for (const auto& part : {quads, large}) {
            const auto twin = Cast<Model>(loaded->FindChild(part->name));
            EXPECT_THAT(twin->GetMatrix(), IsNear(part->GetMatrix()));
            EXPECT_EQ(twin->GetMass(), part->GetMass());
            EXPECT_EQ(twin->GetShadows(), part->GetShadows());
            const Mesh &mesh = *twin->lods[0]->meshes.at(0), &source = *part->lods[0]->meshes[0];
            EXPECT_EQ(mesh.polygonPoints, source.polygonPoints);
            EXPECT_EQ(mesh.indices, source.indices);
            for (const uint32_t polygon : {0u, mesh.CountPrimitives() - 1})
                EXPECT_THAT(mesh.GetPolygonNormal(polygon), IsNear(source.GetPolygonNormal(polygon))) << part->name;
            EXPECT_EQ(mesh.vertices[1].position, source.vertices[1].position);
            EXPECT_EQ(mesh.vertices[1].normal, source.vertices[1].normal);
            for (const Vertex& vertex : mesh.vertices) EXPECT_NEAR(vertex.normal.Length(), 1, 1e-5);
        }
    }
    const Json document = LoadJson(folder / "car.gltf");
    EXPECT_FALSE(document["nodes"][0].contains("mesh"));
    EXPECT_EQ(document["nodes"][2]["translation"], Json({-1, 2, 3}));
    EXPECT_EQ(document["buffers"][0]["byteLength"], FileSize(folder / "car.bin"));
    const std::string glb = ReadBytes(folder / "car.GLB");
    EXPECT_EQ(glb.substr(0, 12), "glTF" + Pack(2, int(glb.size())));
    EXPECT_EQ(glb.size() % 4, 0u);
}

TEST_F(ModelWriter, EveryTextureArrivesAsItself) {
    std::vector<PixmapPtr> pictures;
    for (unsigned seed = 0; seed < 5; ++seed) pictures.push_back(MakeNoise(4, 4, TEXTURE_RGBA, seed));
    AddSurface("A", TextureFile("a/skin.png", pictures[0])).SetColor(0.5f, 0.5f, 0.5f, 1);
    AddSurface("B", TextureFile("b/skin.png", pictures[1])).SetBackfaceCulling(false);
    AddSurface("C", TextureFile("c/packed.dds", pictures[2]));
    for (const auto& picture : {pictures[3], pictures[4]}) {
        const auto texture = CreateTexture(TEXTURE_2D, 4, 4, TEXTURE_RGBA, {picture});
        AddSurface("", texture).SetTexture(texture, TEXTURE_OCCLUSION);
    }

    for (const String name : {"car.gltf", "car.glb"}) {
        ASSERT_TRUE(model->Save(folder / name));
        const auto loaded = LoadModel(nullptr, folder / name, LOAD_KEEP_PIXMAPS);
        const auto& meshes = loaded->lods[0]->meshes;
        ASSERT_EQ(meshes.size(), pictures.size());
        for (size_t i = 0; i < meshes.size(); ++i)
            EXPECT_EQ(LargestDifference(meshes[i]->material->GetTexture()->GetPixmaps().at(0), pictures[i]), 0) << i;
        EXPECT_THAT(meshes[0]->material->GetColor(), IsNear(Vec4(0.5f, 0.5f, 0.5f, 1)));
        EXPECT_FALSE(meshes[1]->material->GetBackfaceCulling());
        EXPECT_TRUE(meshes[4]->material->GetTexture(TEXTURE_OCCLUSION));
    }
    const Json document = LoadJson(folder / "car.gltf");
    EXPECT_EQ(document["extensionsUsed"], Json::array({"MSFT_texture_dds"}));
    EXPECT_EQ(document["images"][2]["uri"], "packed.png");
    EXPECT_EQ(document["images"][3]["uri"], "packed.dds");
}

TEST_F(ModelWriter, GLTFKeepsTheKindOfEachMaterial) {
    Material& unlit = AddSurface("Unlit", TextureFile("a.png", MakeNoise(4, 4, TEXTURE_RGBA)));
    unlit.SetShaderFamily(LoadShaderFamily("Shaders/Unlit.json"));
    unlit.SetTextureMapping(TEXTURE_BASE, {2, 3}, {0.25f, 0.5f});
    Material& glossy = AddSurface("Glossy", TextureFile("b.png", MakeNoise(4, 4, TEXTURE_RGBA, 2)));
    glossy.SetShaderFamily(LoadShaderFamily("Shaders/SpecularGloss.json"));
    glossy.SetTexture(TextureFile("c.png", MakeNoise(4, 4, TEXTURE_RGBA, 3)), TEXTURE_METALLIC_ROUGHNESS);
    glossy.SetSpecularColor({0.25f, 0.5f, 0.75f});
    glossy.SetGlossiness(0.75f);
    Material& classic = AddSurface("Classic");
    classic.SetShaderFamily(LoadShaderFamily("Shaders/Classic.json"));
    classic.SetEmission(4, 2, 0);
    classic.SetMissingTexture(folder / "lost/skin 1.png", TEXTURE_BASE);

    for (const String name : {"car.gltf", "car.glb"}) {
        ASSERT_TRUE(model->Save(folder / name));
        const auto loaded = LoadModel(nullptr, folder / name);
        const auto& meshes = loaded->lods[0]->meshes;
        for (size_t i = 0; i < meshes.size(); ++i) {
            const Material &twin = *meshes[i]->material, &source = *model->lods[0]->meshes[i]->material;
            EXPECT_EQ(twin.GetShaderFamily(), source.GetShaderFamily()) << i;
            EXPECT_EQ(twin.GetSpecularColor(), source.GetSpecularColor());
            EXPECT_EQ(twin.GetRoughness(), source.GetRoughness());
            EXPECT_EQ(twin.GetEmission(), source.GetEmission());
            EXPECT_EQ(twin.GetTextureMapping(TEXTURE_BASE), source.GetTextureMapping(TEXTURE_BASE));
            for (int slot = 0; slot < TEXTURE_SLOT_COUNT; ++slot)
                EXPECT_EQ(twin.GetTexture(slot) != nullptr, source.GetTexture(slot) != nullptr) << i << " " << slot;
            EXPECT_EQ(twin.GetMissingTexture(TEXTURE_BASE), source.GetMissingTexture(TEXTURE_BASE));
        }
    }
}

TEST_F(ModelWriter, APictureThatIsGoneIsStillNamed) {
    AddSurface("", TextureFile("skin.png", MakeNoise(4, 4, TEXTURE_RGBA)));
    ASSERT_TRUE(DeleteFile(folder / "skin.png"));
    for (const String name : {"part.gltf", "part.glb", "part.obj"}) {
        ASSERT_TRUE(model->Save(folder / name));
        EXPECT_TRUE(LoadModel(nullptr, folder / name)->lods[0]->meshes.at(0)->material->GetTexture()) << name;
    }
}

TEST_F(ModelWriter, AnEmbeddedTextureIsSavedAgain) {
    const auto picture = MakeNoise(4, 4, TEXTURE_RGBA);
    const auto texture = TextureFile("skin.png", picture);
    texture->name = "../../skin";
    AddSurface("", texture);
    ASSERT_TRUE(model->Save(folder / "first.glb"));
    const auto plugin = LoadPlugin(BuildFolder() + "/TestPlugins/SamplePlugin");
    ASSERT_TRUE(LoadModel(nullptr, folder / "first.glb")->Save(folder / "first.tri"));
    const std::string record = ReadBytes(folder / "first.tri");
    const auto scene = LoadScene(nullptr, MakeStream(record), MakeStream(record.substr(record.find('\0') + 1)));
    EXPECT_TRUE(scene->entities.at(0)->As<Model>()->lods[0]->meshes.at(0)->material->GetTexture());

    for (const String name : {"second.glb", "second.gltf", "second.obj"}) {
        ASSERT_TRUE(LoadModel(nullptr, folder / "first.glb")->Save(folder / name));
        const auto loaded = LoadModel(nullptr, folder / name);
        const auto twin = loaded->lods[0]->meshes.at(0)->material->GetTexture();
        ASSERT_TRUE(twin) << name;
        const auto file = twin->GetEmbeddedFile();
        const auto saved = file ? LoadPixmap(CreateBufferStream(file)) : LoadPixmap(twin->GetPath(), LOAD_UNMANAGED);
        EXPECT_EQ(LargestDifference(saved, picture), 0) << name;
    }
}

TEST_F(ModelWriter, TexturesAreSampledAsBefore) {
    folder.Write("art/skin.png.meta", R"({"metaInfo": {"texture": {"clamp": [true, false], "filter": 0}}})");
    AddSurface("", TextureFile("art/skin.png", MakeNoise(4, 4, TEXTURE_RGBA)));
    for (const String name : {"a/car.glb", "b/car.gltf", "c/car.glb", "d/car.obj"}) { // each from the one before
        CreateDir(ExtractDir(folder / name));
        ASSERT_TRUE(model->Save(folder / name));
        model = LoadModel(nullptr, folder / name);
        const auto texture = model->lods[0]->meshes.at(0)->material->GetTexture();
        ASSERT_TRUE(texture) << name;
        EXPECT_EQ(texture->GetFilter(), TEXTUREFILTER_NEAREST) << name;
        EXPECT_EQ(texture->GetFlags() & TEXTURE_CLAMP_UVW, TEXTURE_CLAMP_U) << name;
    }
    EXPECT_EQ(LoadJson(folder / "b/car.gltf")["samplers"],
              Json::array({{{"magFilter", 9728}, {"minFilter", 9984}, {"wrapS", 33071}}}));
}

TEST_F(ModelWriter, APictureThatLiesThereServesOnlyTexturesThatAreSampledAlike) {
    const auto picture = MakeNoise(4, 4, TEXTURE_RGBA);
    folder.Write("art/sharp/skin.png.meta", R"({"metaInfo": {"texture": {"filter": 0}}})");
    for (const String name : {"sharp", "smooth"}) AddSurface(name, TextureFile("art/" + name + "/skin.png", picture));
    const std::string foreign = "guid: another program's";
    folder.Write("skin.png.meta", foreign);
    ASSERT_TRUE(CopyFile(folder / "art/smooth/skin.png", folder / "skin.png"));
    for (int save = 0; save < 2; ++save) {
        for (const String name : {"car.gltf", "car.obj"}) {
            ASSERT_TRUE(model->Save(folder / name));
            const auto loaded = LoadModel(nullptr, folder / name);
            for (const auto& mesh : loaded->lods[0]->meshes) {
                const auto& texture = mesh->material->GetTexture();
                ASSERT_TRUE(texture);
                EXPECT_EQ(texture->GetFilter() == TEXTUREFILTER_NEAREST, mesh->material->name == "sharp") << name;
            }
        }
        EXPECT_EQ(FileType(folder / "skin_3.png"), FILE_NONE);
    }
    EXPECT_EQ(ReadBytes(folder / "skin.png.meta"), foreign);
}

TEST_F(ModelWriter, AColliderFileIsSavedAlong) {
    const std::string shape = R"({"collider": {"subShapes": [{"shape": "BOX", "size": [1, 2, 3]}]}})";
    folder.Write("car.phy", shape);
    AddSurface("");
    ASSERT_TRUE(model->Save(folder / "car.glb"));
    model = LoadModel(nullptr, folder / "car.glb");
    const auto plugin = LoadPlugin(BuildFolder() + "/TestPlugins/SamplePlugin");
    for (const String name : {"van", "truck"}) folder.Write(name + ".phy", "another's");
    for (const String name : {"van.glb", "truck.obj"}) folder.Write(name, "");
    for (const String name : {"a.glb", "b.gltf", "c.obj", "d.tri", "van.glb", "truck.glb"}) {
        EXPECT_TRUE(Core::FindSaveLosses(*model, ExtractExt(name)).empty()) << name;
        ASSERT_TRUE(model->Save(folder / name));
        EXPECT_EQ(ReadBytes(folder / StripExt(name) + ".phy"), name == "truck.glb" ? "another's" : shape) << name;
    }
    const auto collider = LoadModel(nullptr, folder / "c.obj")->GetCollider();
    ASSERT_TRUE(collider);
    EXPECT_THAT(collider->GetBounds().size, IsNear(Vec3(1, 2, 3)));

    model->SetPosition(1, 0, 0); // which an OBJ file has in its geometry
    EXPECT_THAT(Core::FindSaveLosses(*model, "obj"), testing::Contains("colliders"));
    const auto trailer = CreateModel();
    model->SetParent(trailer);
    EXPECT_THAT(Core::FindSaveLosses(*trailer, "glb"), testing::ElementsAre("colliders"));
}

TEST_F(ModelWriter, GLTFKeepsWhatTheEditorSetsOnAnEntity) {
    model->name = "Car";
    model->extras = std::make_shared<Json>(Json{{"mine", 1}});
    model->SetColor(0.25f, 0.5f, 1);
    model->SetFriction(0.2f, 0.3f);
    model->SetDamping(0.4f, 0.5f);
    model->SetPhysicsMode(PHYSICS_PLAYER);
    ASSERT_TRUE(model->Save(folder / "car.glb"));
    const auto loaded = LoadModel(nullptr, folder / "car.glb");
    EXPECT_EQ(loaded->GetColor(), model->GetColor());
    EXPECT_EQ(loaded->GetFriction(), model->GetFriction());
    EXPECT_EQ(loaded->GetDamping(), model->GetDamping());
    EXPECT_EQ(loaded->GetPhysicsMode(), PHYSICS_PLAYER);
    EXPECT_EQ((*loaded->extras)["mine"], 1);
}

TEST_F(ModelWriter, GLTFKeepsTheAuthorsNoticeAndSpareMaterials) {
    GLTFFile file;
    file.Patch(R"({"asset": {"copyright": "CC BY, Ann"}, "materials": [{"name": "spare"}]})");
    ASSERT_TRUE(LoadModel(nullptr, folder.Write("car.glb", file.ToGLB()))->Save(folder / "saved.gltf"));
    const Json saved = LoadJson(folder / "saved.gltf");
    EXPECT_EQ(saved["asset"]["copyright"], "CC BY, Ann");
    EXPECT_EQ(saved["materials"][0]["name"], "spare");
}

TEST_F(ModelWriter, TexturesKeepTheNumbersByWhichFilesNameThem) {
    const auto picture = TextureFile("new.png", MakeNoise(9, 9, TEXTURE_RGBA));
    const auto repaint = [&](const std::shared_ptr<Entity>& part) {
        const auto skin = CreateMaterial();
        skin->SetTexture(picture);
        part->SetMaterial(skin);
    };
    const struct {
        const char* change;
        std::function<void(Model& signs)> apply;
        std::vector<int> widths;
    } cases[] = {
        {"none", [](Model&) {}, {2, 3, 4}},
        {"another order",
         [](Model& signs) {
             const auto first = signs.GetKids()[0];
             first->SetParent(nullptr);
             first->SetParent(signs.Self<Entity>());
         },
         {2, 3, 4}},
        {"a new part in front",
         [&](Model& signs) {
             const auto kids = signs.GetKids();
             for (const auto& kid : kids) kid->SetParent(nullptr);
             const auto extra = kids[0]->Copy();
             repaint(extra);
             extra->SetParent(signs.Self<Entity>());
             for (const auto& kid : kids) kid->SetParent(signs.Self<Entity>());
         },
         {2, 3, 4}},
        {"a new skin", [&](Model& signs) { repaint(signs.GetKids()[1]); }, {2, 9, 4}},
        {"another's skin",
         [](Model& signs) {
             const auto& kids = signs.GetKids();
             kids[0]->SetMaterial(kids[2]->As<Model>()->lods[0]->meshes[0]->material);
         },
         {0, 3, 4}},
    };
    for (const String file : {"signs.glb", "signs.gltf"}) {
        for (const auto& [change, apply, widths] : cases) {
            folder.Write(file, MakeSigns({2, 3, 4}).ToGLB());
            for (int save = 0; save < 2; ++save) {
                const auto signs = LoadModel(nullptr, folder / file);
                if (save == 0) apply(*signs);
                ASSERT_TRUE(signs->Save(folder / file) && signs->Save(folder / file));
            }
            for (size_t i = 0; i < widths.size(); ++i) {
                const std::string record = R"({"material": {"texture0": ")" + file + "#" + std::to_string(i) + "\"}}";
                const auto paint = LoadMaterial(folder.Write("paint.json", record), LOAD_UNMANAGED)->GetTexture();
                EXPECT_EQ(paint ? paint->GetWidth() : 0, widths[i]) << file << ", " << change << ", " << i;
            }
        }
    }
}

TEST_F(ModelWriter, ReplacedTexturesLeaveTheFileAndSpareOnesStay) {
    GLTFFile file = MakeSigns({2, 3, 4});
    file.json["nodes"][0]["children"] = {1, 2};
    file.json["scenes"][0]["nodes"] = {0};
    folder.Write("signs.glb", file.ToGLB());
    for (const int width : {5, 6, 7}) {
        const auto signs = LoadModel(nullptr, folder / "signs.glb");
        const auto skin = CreateMaterial();
        skin->SetTexture(TextureFile(String(width) + ".png", MakeNoise(width, 2, TEXTURE_RGBA)));
        signs->FindChild("0")->SetMaterial(skin);
        ASSERT_TRUE(signs->Save(folder / "signs.glb"));
    }
    std::vector<int> widths;
    const auto saved = LoadModel(nullptr, folder / "signs.glb");
    for (const auto& texture : saved->GetModelBase()->GetEmbeddedTextures()) widths.push_back(texture->GetWidth());
    EXPECT_THAT(widths, testing::ElementsAre(7, 3, 4));

    // A material that names a picture keeps it in the file.
    const auto paint = LoadMaterial(folder.Write("paint.json", R"({"material": {"texture0": "signs.glb#0"}})"));
    saved->FindChild("0")->SetMaterial(nullptr);
    ASSERT_TRUE(saved->Save(folder / "signs.glb"));
    EXPECT_EQ(LoadModel(nullptr, folder / "signs.glb", LOAD_UNMANAGED)
                  ->GetModelBase()
                  ->GetEmbeddedTextures()
                  .at(0)
                  ->GetWidth(),
              7);
}

TEST_F(ModelWriter, AHierarchyTooDeepToLoadIsNotSaved) {
    std::vector<std::shared_ptr<Model>> chain{model};
    const auto grow = [&](int count) {
        for (int i = 0; i < count; ++i) {
            chain.push_back(CreateModel());
            chain.back()->SetParent(chain[chain.size() - 2]);
        }
    };
    grow(250);
    ASSERT_TRUE(model->Save(folder / "deep.glb"));
    EXPECT_TRUE(LoadModel(nullptr, folder / "deep.glb"));
    grow(50);
    const std::string before = ReadBytes(folder / "deep.glb");
    EXPECT_FALSE(model->Save(folder / "deep.glb"));
    EXPECT_EQ(ReadBytes(folder / "deep.glb"), before);

    Scene scene;
    scene.entities = {model};
    ASSERT_TRUE(scene.Save(folder / "deep.json"));
    EXPECT_TRUE(LoadScene(nullptr, folder / "deep.json"));
    grow(300);
    EXPECT_FALSE(scene.Save(folder / "deep.json"));
    EXPECT_TRUE(LoadScene(nullptr, folder / "deep.json"));
}

TEST_F(ModelWriter, LossesAreNamed) {
    EXPECT_TRUE(Core::FindSaveLosses(*model, "glb").empty());
    const auto skinned = MakeSkinnedFile().Patch(R"({"cameras": [{}]})").Load();
    EXPECT_THAT(Core::FindSaveLosses(*skinned, "GLTF"), testing::ElementsAre("animations", "bone weights", "cameras"));
    const auto grouped = LoadModelBytes("v 0 0 0\nv 1 0 0\nv 0 1 0\ng a\nf 1 2 3\ng b\nf 1 2 3", "a.obj");
    EXPECT_THAT(Core::FindSaveLosses(*grouped, "obj"), testing::ElementsAre("groups of faces"));

    model->SetScale(6, 1, 1);
    for (const bool keepsItsShape : {false, true}) {
        const auto plank = CreateModel();
        plank->SetRotation(0, 30, 0);
        plank->SetParent(model, keepsItsShape);
        EXPECT_THAT(Core::FindSaveLosses(*model, "glb"), testing::SizeIs(keepsItsShape)) << "a node cannot be slanted";
    }

    GLTFFile foreign;
    foreign.Patch(R"({"nodes": [{"mesh": 0, "extras": {"mine": 1}}, {"name": "outside"}],
                      "scenes": [{"nodes": [0], "extras": {"mine": 1}}], "materials": [{"name": "spare"}]})");
    foreign.json["meshes"].push_back(foreign.json["meshes"][0]);
    foreign.Primitive()["attributes"]["_HEAT"] = 0;
    foreign.Patch(R"({"extensionsUsed": ["KHR_xmp_json_ld"], "images": [{}], "textures": [{"source": 0}]})");
    const auto loaded = foreign.Load();
    EXPECT_THAT(Core::FindSaveLosses(*loaded, "glb"),
                testing::ElementsAre("XMP metadata", "custom properties of scenes", "custom properties of vertices",
                                     "nodes outside the scene", "unused meshes", "unused textures"));
    EXPECT_THAT(Core::FindSaveLosses(*loaded, "obj"), testing::IsSupersetOf({"custom properties", "unused materials"}));

    folder.Write("a.mtl", "newmtl default\nnewmtl spare\nKd 1 0 0");
    const auto spare = LoadModel(nullptr, folder.Write("a.obj", "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3"));
    EXPECT_THAT(Core::FindSaveLosses(*spare, "obj"), testing::ElementsAre("unused materials"));
}

TEST_F(ModelWriter, OBJMirrorsAndKeepsMaterialsApart) {
    AddSurface("Red Paint", TextureFile("art/red.png", MakeNoise(2, 2, TEXTURE_RGBA))).SetColor(1, 0, 0, 0.5f);
    AddSurface("RedPaint", TextureFile("other/red.png", MakeNoise(2, 2, TEXTURE_RGBA, 7)));
    AddSurface("");
    for (int save = 0; save < 2; ++save) ASSERT_TRUE(model->Save(folder / "Car.OBJ"));

    const std::string obj = ReadBytes(folder / "Car.OBJ");
    for (const char* text : {"mtllib Car.mtl\r\no Mesh1\r\nusemtl RedPaint\r\nv -0 2 3\r\nv -1 2 4\r\n",
                             "vt 0.25 0.75\r\nf 3/3/3 2/2/2 1/1/1\r\n", "usemtl RedPaint_2", "f 6/6/6 5/5/5 4/4/4"})
        EXPECT_THAT(obj, HasSubstr(text));
    EXPECT_THAT(ReadBytes(folder / "Car.mtl"),
                testing::EndsWith("newmtl default\r\nnewmtl RedPaint\r\nKd 1 0 0\r\nd 0.5\r\nmap_Kd red.png\r\n"
                                  "newmtl RedPaint_2\r\nmap_Kd red_2.png\r\nnewmtl material3\r\n"));
    EXPECT_EQ(ReadBytes(folder / "red_2.png"), ReadBytes(folder / "other/red.png"));

    ASSERT_TRUE(CreateBox(nullptr)->Save(folder / "bare.obj"));
    EXPECT_EQ(FileType(folder / "bare.mtl"), FILE_NONE);
}

TEST_F(ModelWriter, OBJKeepsObjectsAndNamesTheRestAsLost) {
    folder.Write("car.mtl", "newmtl red#1\nKd 1 0 0\nnewmtl blue\nKd 0 0 1");
    const std::string faces = "f 1 2 3\nf 1 2 3 4\n";
    const String path = folder.Write("car.obj", "mtllib car.mtl\nv 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\n"
                                                "o Body\nusemtl red#1\n" +
                                                    faces + "usemtl blue\n" + faces + "o Left Wheel#2 # a comment\n" +
                                                    faces + "o Left Wheel#2\n" + faces);
    const auto describe = [&] {
        std::vector<std::string> meshes;
        model = LoadModel(nullptr, path, LOAD_UNMANAGED);
        for (const auto& mesh : model->lods[0]->meshes)
            meshes.push_back(String(mesh->name + " " + mesh->material->name + " " + WString(mesh->polygonPoints)));
        return meshes;
    };
    const auto before = describe();
    EXPECT_THAT(before, testing::ElementsAre("Body red#1 3", "Body red#1 4", "Body blue 3", "Body blue 4",
                                             "Left Wheel#2 blue 3", "Left Wheel#2 blue 4", "Left Wheel#2 blue 3",
                                             "Left Wheel#2 blue 4"));
    EXPECT_THAT(Core::FindSaveLosses(*model, "obj"), testing::IsEmpty());
    ASSERT_TRUE(model->Save(path));
    EXPECT_EQ(describe(), before);

    model->SetMass(5);
    model->lods[0]->meshes[0]->material->SetRoughness(0.5f);
    EXPECT_THAT(Core::FindSaveLosses(*model, "obj"), testing::IsSupersetOf({"mass", "roughness"}));

    const auto truck = CreateModel();
    for (const char* name : {"Cab", "Trailer"}) {
        const auto part = CreateBox(nullptr);
        part->name = name;
        part->SetParent(truck, false);
    }
    ASSERT_TRUE(truck->Save(path));
    model = LoadModel(nullptr, path, LOAD_UNMANAGED);
    const auto& meshes = model->lods[0]->meshes;
    ASSERT_EQ(meshes.size(), 2u);
    EXPECT_EQ(meshes[0]->name, "Cab");
    EXPECT_EQ(meshes[1]->name, "Trailer");
}

TEST_F(ModelWriter, EveryFormatKeepsTheSizeAndPlaceOfTheRoot) {
    model = CreateBox(nullptr, 1, 2, 3);
    model->SetPosition(5, 0, 0);
    model->SetRotation(0, 90, 0);
    model->SetScale(2);
    for (const char* name : {"part.obj", "part.glb"}) {
        ASSERT_TRUE(model->Save(folder / name));
        const Aabb bounds = LoadModel(CreateWorld(), folder / name)->GetBounds(BOUNDS_GLOBAL);
        EXPECT_THAT(bounds.size, IsNear(Vec3(6, 4, 2))) << name;
        EXPECT_THAT(bounds.center, IsNear(Vec3(5, 0, 0))) << name;
    }
}

TEST_F(ModelWriter, NamesNeedNotBeUtf8) {
    AddSurface("Gr\xFCn", TextureFile("gr\xFCn.png", MakeNoise(2, 2, TEXTURE_RGBA)));
    model->name = "T\xFCr";
    for (const auto& [file, name] : {std::pair("a.obj", "Gr\xFCn"), std::pair("a.gltf", "Gr\xC3\xBCn")}) {
        ASSERT_TRUE(model->Save(folder / file));
        const auto loaded = LoadModel(nullptr, folder / file);
        const auto& material = loaded->lods[0]->meshes.at(0)->material;
        EXPECT_EQ(String(material->name), name);
        EXPECT_TRUE(material->GetTexture()) << file;
    }
    EXPECT_EQ(String(LoadModel(nullptr, folder / "a.gltf")->name), "T\xC3\xBCr");
}

TEST_F(ModelWriter, NamesMayHoldBlanksAndBackslashes) {
    AddSurface("Red Paint", TextureFile("red paint.png", MakeNoise(2, 2, TEXTURE_RGBA)));
    for (const String name : {"my car.obj", "my car.gltf", "my\\car.obj", "my\\car.gltf"}) {
        const WString path = folder.Path() + "/" + FromDiskPath(name);
        ASSERT_TRUE(model->Save(path));
        const auto loaded = LoadModel(nullptr, path);
        ASSERT_TRUE(loaded) << name;
        const auto& material = loaded->lods[0]->meshes.at(0)->material;
        ASSERT_TRUE(material) << name;
        EXPECT_TRUE(material->GetTexture()) << name;
    }
    EXPECT_EQ(LoadJson(folder / "my car.gltf")["buffers"][0]["uri"], "my%20car.bin");
}

TEST_F(ModelWriter, APluginGetsASceneWithTheGeometry) {
    model = LoadModel(nullptr, folder.Write("part.glb", GLTFFile().ToGLB()));
    const PrintCapture output;
    EXPECT_FALSE(model->Save(folder / "part.tri"));
    EXPECT_TRUE(output.Contains("Error: No plugin found for file extension tri."));

    const auto plugin = LoadPlugin(BuildFolder() + "/TestPlugins/SamplePlugin");
    EXPECT_FALSE(model->Save(folder / "missing/part.tri"));
    ASSERT_TRUE(model->Save(folder / "part.tri"));
    const std::string bytes = ReadBytes(folder / "part.tri"); // the document, a zero and the side file
    EXPECT_THAT(bytes, testing::Not(HasSubstr("part.glb")));
    const auto scene = LoadScene(nullptr, MakeStream(bytes), MakeStream(bytes.substr(bytes.find('\0') + 1)));
    EXPECT_EQ(scene->entities.at(0)->GetBounds(BOUNDS_RECURSIVE).size, Vec3(1, 2, 0));

    model = LoadModel(nullptr, folder.Write("man.glb", MakeSkinnedFile().ToGLB()));
    ASSERT_TRUE(model->Save(folder / "man.tri"));
    EXPECT_THAT(ReadBytes(folder / "man.tri"), testing::Not(HasSubstr("man.glb")));
}

} // namespace
} // namespace BrelkEngine::Testing
