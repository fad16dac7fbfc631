#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/Probe.h"
#include "Tests/Engine/Support/RenderTest.h"

namespace BrelkEngine::Testing {
namespace {

/// A white material of the default family, in the dark.
class Shading : public RenderTest {
protected:
    Shading() { world->SetAmbientLight(Vec3(0, 0, 0)); }

    void Add(const std::shared_ptr<Model>& model, const Vec3& position = {0, 0, 2}) {
        model->SetPosition(position);
        model->SetMaterial(material);
        entities.push_back(model);
    }

    void SetEnvironment(const std::array<uint32_t, 6>& colors) {
        world->SetEnvironmentMap(CreateTestCube(colors), ENVIRONMENTMAP_DIFFUSE);
        world->SetEnvironmentMap(CreateTestCube(colors), ENVIRONMENTMAP_SPECULAR);
    }

    uint32_t Middle() { return Draw().At(128, 96); }

    std::shared_ptr<Material> material = CreateMaterial();
};

TEST_F(Shading, AWhiteSphereVanishesInAnEvenEnvironment) {
    constexpr uint32_t GREY = 0xA0A0A0;
    SetEnvironment({GREY, GREY, GREY, GREY, GREY, GREY});
    world->SetEnvironmentMap(CreateTestCube({GREY, GREY, GREY, GREY, GREY, GREY}), ENVIRONMENTMAP_BACKGROUND);
    Add(CreateSphere(world, 1, 32));
    for (const Vec2 finish : {Vec2(0, 1), Vec2(0, 0.1f), Vec2(1, 1), Vec2(1, 0.4f)}) {
        material->SetMetalness(finish.x);
        material->SetRoughness(finish.y);
        const auto [darkest, brightest] = std::ranges::minmax(Draw().pixels);
        EXPECT_THAT(darkest, IsColor(GREY)) << finish.x << ", " << finish.y;
        EXPECT_THAT(brightest, IsColor(GREY)) << finish.x << ", " << finish.y;
    }
    material->SetColor(0, 0, 0);
    EXPECT_LT(Brightness(Middle()), 40) << "the sphere was never there";
}

TEST_F(Shading, AMirrorShowsTheEnvironmentOrTheProbeAroundIt) {
    const std::array<uint32_t, 6> faces{RED, GREEN, BLUE, 0xFFFF00, WHITE, 0x00FFFF};
    material->SetMetalness(1);
    material->SetRoughness(0);
    Add(CreateSphere(world, 0.5f, 48), {0, 0, 10});
    camera->SetZoom(10); // the sphere's radius is 48 pixels, and 34 pixels out it turns the view by a right angle
    const auto expectFaces = [&] {
        const Screenshot picture = Draw();
        EXPECT_THAT(picture.At(162, 96), IsColor(faces[0], 12));
        EXPECT_THAT(picture.At(94, 96), IsColor(faces[1], 12));
        EXPECT_THAT(picture.At(128, 62), IsColor(faces[2], 12));
        EXPECT_THAT(picture.At(128, 130), IsColor(faces[3], 12));
        EXPECT_THAT(picture.At(128, 96), IsColor(faces[5], 12));
    };
    SetEnvironment(faces);
    expectFaces();

    SetEnvironment({});
    const auto probe = CreateProbe(world);
    probe->SetPosition(0, 0, 10);
    probe->SetScale(8);
    probe->SetTexture(CreateTestCube(faces));
    expectFaces();

    const Vec3 axes[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (int face = 0; face < 6; ++face) {
        const uint32_t c = faces[face];
        AddBox(Vec3(0, 0, 10) + axes[face] * 4.5f, Vec4(c >> 16, c >> 8 & 255, c & 255, 255) / 255.0f, Vec3(3, 3, 3));
    }
    camera->SetPosition(0, 0, 7.5f);
    camera->SetZoom(2.5f);
    probe->SetShadowMapSize(32);
    probe->SetTexture(nullptr);
    expectFaces();
}

TEST_F(Shading, LightFallsOffWithTheCosineAndFollowsTheNormalMap) {
    Add(CreateBox(world));
    material->SetColor(0.5f, 0.5f, 0.5f);
    const auto sun = CreateDirectionalLight(world);
    sun->SetShadows(false);
    const auto litFrom = [&](const Vec3& rotation) { return sun->SetRotation(rotation), Brightness(Middle()); };
    EXPECT_NEAR(litFrom({0, 0, 0}), 188, 4);  // the sRGB value of a half
    EXPECT_NEAR(litFrom({0, 60, 0}), 137, 4); // and of a quarter
    EXPECT_EQ(litFrom({0, 120, 0}), 0);

    // Each map tilts the surface by 45 degrees, so that one light meets it head-on and the other just grazes it.
    const struct {
        uint32_t texel;
        Vec3 facing;
    } tilts[] = {{0xDA80DA, {0, -45, 0}}, {0x80DADA, {45, 0, 0}}};
    for (const auto& [texel, facing] : tilts) {
        material->SetTexture(CreateTestTexture(1, {texel}), TEXTURE_NORMAL);
        EXPECT_NEAR(litFrom(facing), 188, 4) << std::hex << texel;
        EXPECT_LT(litFrom(-facing), 20) << std::hex << texel;
    }
}

TEST_F(Shading, EveryFamilyShowsItsTextureAndCutsOutItsMask) {
    world->SetAmbientLight(Vec3(1, 1, 1));
    AddBox({0, 0, 5}, {0, 0, 1, 1}, {4, 4, 1});
    Add(CreateBox(world));
    material->SetTexture(CreateTestTexture(2, {0x808080, 0xC0FFFFFF}));
    material->SetSpecularColor(Vec3(0, 0, 0));
    for (const std::string family : {"PBR", "SpecularGloss", "Classic", "Unlit"}) {
        material->SetShaderFamily(LoadShaderFamily("Shaders/" + family + ".json"));
        for (bool masked : {false, true}) {
            material->SetAlphaMask(masked);
            const Screenshot picture = Draw();
            EXPECT_THAT(picture.At(112, 96), IsColor(0x808080, 6)) << family;
            EXPECT_THAT(picture.At(144, 96), IsColor(masked ? BLUE : WHITE)) << family;
        }
    }
}

TEST_F(Shading, EmissionOcclusionAndGammaApply) {
    Add(CreateBox(world));
    world->SetAmbientLight(Vec3(1, 1, 1));
    material->SetTexture(CreateTestTexture(1, {BLACK}), TEXTURE_OCCLUSION);
    EXPECT_EQ(Middle(), BLACK);
    material->SetTexture(CreateTestTexture(1, {0x004000}), TEXTURE_EMISSION);
    EXPECT_THAT(Middle(), IsColor(0x004000));
    camera->SetGamma(2);
    EXPECT_THAT(Middle(), IsColor(0x008000));
}

TEST_F(Shading, TheSkyTurnsWithTheCamera) {
    const std::array<uint32_t, 6> faces{RED, GREEN, BLUE, 0xFFFF00, WHITE, 0x00FFFF};
    world->SetEnvironmentMap(CreateTestCube(faces), ENVIRONMENTMAP_BACKGROUND);
    AddBox({0, 0, 100}, {0, 0, 0, 1}, {10, 10, 1});
    const Screenshot ahead = Draw();
    EXPECT_EQ(ahead.At(128, 96), BLACK);
    EXPECT_EQ(ahead.At(128, 40), WHITE);
    EXPECT_EQ(ahead.At(2, 96), GREEN);
    EXPECT_EQ(ahead.At(253, 96), RED);
    camera->SetRotation(-45, 180, 0);
    const Screenshot back = Draw();
    EXPECT_EQ(back.At(128, 40), BLUE);
    EXPECT_EQ(back.At(128, 150), faces[5]);
}

TEST_F(Shading, ALinkedWorldShowsItsOwnSky) {
    const auto other = CreateWorld();
    const auto otherCamera = CreateCamera(other);
    const auto linearGrey = CreatePixmap(4, 4, TEXTURE_RGBA16);
    linearGrey->Fill(Vec4(0.5f, 0.5f, 0.5f, 1));
    const std::vector faces(CUBE_FACE_COUNT, linearGrey);
    other->SetEnvironmentMap(CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA16, faces, CUBE_FACE_COUNT),
                             ENVIRONMENTMAP_BACKGROUND);
    world->AddLinkedWorld(other);
    otherCamera->SetViewport(0, 0, 128, 192);
    camera->SetViewport(128, 0, 128, 192);
    EXPECT_THAT(Draw().At(64, 96), IsColor(0xBCBCBC));

    world->SetEnvironmentMap(CreateTestCube({RED, RED, RED, RED, 0x804020, RED}), ENVIRONMENTMAP_BACKGROUND);
    const Screenshot both = Draw();
    EXPECT_THAT(both.At(64, 96), IsColor(0xBCBCBC));
    EXPECT_THAT(both.At(192, 96), IsColor(0x804020));
}

TEST_F(Shading, TessellationLiftsTrianglesAndQuadsByTheDisplacementMap) {
    material = CreateUnlitMaterial({1, 1, 1, 1});
    material->SetTessellation(true);
    material->SetDisplacement(1, 0);
    // Only the inside is lifted, which takes vertices that the mesh does not have.
    std::vector<uint32_t> heights(16, BLACK);
    heights[5] = heights[6] = heights[9] = heights[10] = WHITE;
    material->SetTexture(CreateTestTexture(4, heights), TEXTURE_DISPLACEMENT);

    for (const MeshPrimitives polygons : {MESH_TRIANGLES, MESH_QUADS}) {
        entities.clear();
        Add(CreatePlane(world, 2, 2, 1, 1, polygons), {0, -1.5f, 3});
        camera->SetTessellation(0);
        EXPECT_EQ(CoveredArea(Draw()).y, 96 + 36) << polygons; // the far edge, 1.5 down and 4 away
        camera->SetTessellation(4);
        const Screenshot picture = Draw();
        EXPECT_NEAR(CoveredArea(picture).y, 96 + 14, 1) << polygons; // the plateau's, 0.5 down and 3.5 away
        EXPECT_EQ(picture.At(128, 96 + 66), WHITE) << "the flat rim faces up";
    }
}

/// Whether a convex shape is one run of pixels on each row, without the background between its faces.
void ExpectClosed(const Screenshot& picture, uint32_t background, const std::string& what) {
    const iVec4 area = CoveredArea(picture, background);
    EXPECT_GT(area.z, 60) << what;
    for (int y = area.y + 2; y < area.y + area.w - 2; ++y) {
        int changes = 0;
        for (int x = 1; x < picture.size.x; ++x)
            changes += (picture.At(x, y) == background) != (picture.At(x - 1, y) == background);
        EXPECT_EQ(changes, 2) << what << ", row " << y;
    }
}

TEST_F(Shading, ADisplacedBoxStaysClosedAndItsShadowsFollowIt) {
    world->SetEnvironmentMap(CreateTestCube({RED, RED, RED, RED, RED, RED}), ENVIRONMENTMAP_BACKGROUND);
    material->SetTessellation(true);
    material->SetDisplacement(0.25f, 0);
    material->SetTexture(CreateTestTexture(1, {WHITE}), TEXTURE_DISPLACEMENT);
    camera->SetTessellation(4);
    for (const int kind : {LIGHT_DIRECTIONAL, LIGHT_POINT}) {
        const auto light = CreateLight(world, kind);
        light->SetRange(20);
        light->SetPosition(2, 2, -1);
        light->Point(0, 0, 4);
        for (const MeshPrimitives polygons : {MESH_TRIANGLES, MESH_QUADS}) {
            entities.clear();
            Add(CreateBox(world, 1.5f, 1.5f, 1.5f, 1, 1, 1, polygons), {0, 0, 4});
            entities[0]->SetRotation(30, 40, 0);
            const Screenshot picture = Draw();
            ExpectClosed(picture, RED, std::to_string(kind) + ", " + std::to_string(polygons));
            EXPECT_GT(Brightness(picture.At(128, 96)), 60) << "a surface must not stand in its own shadow";
        }
    }
}

TEST_F(Shading, ADisplacedBoxStaysClosedWheneverItsMaterialCameToThat) {
    const auto heights = CreateTestTexture(1, {WHITE});
    const auto displacing = CreateUnlitMaterial(Vec4(1));
    displacing->SetTessellation(true);
    displacing->SetTexture(heights, TEXTURE_DISPLACEMENT);
    displacing->SetDisplacement(0.25f, 0);
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"with the texture",
         [&] {
             material->SetTessellation(true);
             Draw();
             material->SetTexture(heights, TEXTURE_DISPLACEMENT);
         }},
        {"with tessellation",
         [&] {
             material->SetTexture(heights, TEXTURE_DISPLACEMENT);
             Draw();
             material->SetTessellation(true);
         }},
        {"with the mesh's next material",
         [&] {
             material = displacing;
             for (const auto& entity : entities) entity->SetMaterial(material);
         }},
    };
    camera->SetTessellation(4);
    for (const auto& [how, displace] : cases) {
        entities.clear();
        material = CreateUnlitMaterial(Vec4(1));
        material->SetDisplacement(0.25f, 0);
        for (int i = 0; i < 2; ++i) { // they share the material
            Add(CreateBox(world, 1.5f, 1.5f, 1.5f), {0, 0, 4});
            entities.back()->SetRotation(30, 40, 0);
        }
        Draw();
        displace();
        for (const int shown : {0, 1}) {
            entities[shown]->SetHidden(false);
            entities[1 - shown]->SetHidden(true);
            ExpectClosed(Draw(), BLACK, how);
        }
    }
}

} // namespace
} // namespace BrelkEngine::Testing
