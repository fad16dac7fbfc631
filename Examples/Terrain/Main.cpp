// A terrain of 1024 by 1024 samples from a height map, painted by height and slope, with a hole that a ball rolls into.
// The left mouse button raises the ground under the pointer and the right one cuts it away. Space drops the ball there.
//
//     TerrainExample [HEIGHTS.r16]

#include "Classes/Core/Event.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/BuiltinFiles.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/Terrain.h"

using namespace BrelkEngine;

namespace {

constexpr int SIZE = 1024;
constexpr float TOP = 220;
constexpr int BRUSH_RADIUS = 4;
constexpr const char* BUILT_IN_HEIGHTS = "Valley.r16";

float SmoothStep(float from, float to, float value) {
    const float t = Clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

/// Smooth, from 0 to 1, and repeating after `period`, which is a power of two.
float Noise(float x, float y, int period = 1 << 16) {
    const int column = Floor(x), row = Floor(y);
    const auto corner = [&](int i, int j) {
        uint32_t hash = ((column + i) & (period - 1)) * 374761393u + ((row + j) & (period - 1)) * 668265263u;
        hash = (hash ^ hash >> 13) * 1274126177u;
        return float(hash >> 16) / UINT16_MAX;
    };
    const float u = SmoothStep(0, 1, x - column), v = SmoothStep(0, 1, y - row);
    return Mix(Mix(corner(0, 0), corner(1, 0), u), Mix(corner(0, 1), corner(1, 1), u), v);
}

/// Ridges round a hollow in the middle, as the bytes of an "r16" file.
std::shared_ptr<Buffer> CreateValley() {
    std::vector<uint16_t> heights;
    for (int y = 0; y < SIZE; ++y) {
        for (int x = 0; x < SIZE; ++x) {
            float ridges = 0;
            for (float length = 200, share = 0.5f; length > 5; length /= 2.1f, share /= 2.2f)
                ridges += share * (1 - Abs(2 * Noise((x + 0.6f * y) / length, (y - 0.6f * x) / length) - 1));
            const float distance = Vec2(x - SIZE / 2, y - SIZE / 2).Length();
            const float hollow = 0.03f * SmoothStep(0, 45, distance);
            const float relief = 0.14f * SmoothStep(8, 60, distance) + 0.8f * SmoothStep(70, 480, distance);
            heights.push_back(uint16_t((hollow + ridges * ridges * relief) * UINT16_MAX));
        }
    }
    return CreateBuffer(heights.data(), heights.size() * sizeof(uint16_t));
}

/// A mottled material whose texture repeats after `length` metres.
std::shared_ptr<Material> CreateGround(const Vec4& dark, const Vec4& light, float length) {
    constexpr int TEXELS = 256;
    const auto image = CreatePixmap(TEXELS, TEXELS);
    for (int y = 0; y < TEXELS; ++y) {
        for (int x = 0; x < TEXELS; ++x) {
            float shade = 0;
            for (const int period : {8, 32, 64, 128})
                shade += Noise(float(x * period) / TEXELS, float(y * period) / TEXELS, period) / 4;
            image->WritePixel(x, y, dark + (light - dark) * SmoothStep(0.2f, 0.8f, shade));
        }
    }
    const auto texture = CreateTexture(TEXTURE_2D, TEXELS, TEXELS, TEXTURE_RGBA, {}, 1, TEXTURE_MIPMAPS);
    texture->SetPixels(image);
    texture->BuildMipmaps();

    auto material = CreateMaterial();
    material->SetTexture(texture);
    material->SetMappingScale(length, length);
    return material;
}

void Paint(Terrain& terrain) {
    const auto grass = CreateGround({0.2f, 0.31f, 0.1f, 1}, {0.4f, 0.5f, 0.2f, 1}, 19);
    const auto sand = CreateGround({0.55f, 0.46f, 0.32f, 1}, {0.72f, 0.64f, 0.48f, 1}, 9);
    const auto rock = CreateGround({0.27f, 0.25f, 0.24f, 1}, {0.54f, 0.5f, 0.46f, 1}, 43);
    const auto snow = CreateGround({0.82f, 0.85f, 0.9f, 1}, {0.95f, 0.95f, 0.97f, 1}, 30);

    terrain.SetMaterial(grass);
    for (int y = 0; y < SIZE; ++y) {
        for (int x = 0; x < SIZE; ++x) {
            const float elevation = terrain.GetElevation(x, y) * (0.7f + 0.6f * Noise(x / 7.0f, y / 7.0f));
            const auto paint = [&](const std::shared_ptr<Material>& material, float weight) {
                if (weight > 0) terrain.SetMaterial(x, y, material, weight);
            };
            paint(sand, SmoothStep(4, 1.5f, elevation));
            paint(snow, SmoothStep(85, 110, elevation));
            paint(rock, SmoothStep(30, 48, terrain.GetSlope(x, y)));
        }
    }
}

/// Visits the samples around a point of the world, with a strength that falls from 1 to 0 towards the rim.
void Brush(const Vec3& point, const std::function<void(int x, int y, float strength)>& edit) {
    for (int j = -BRUSH_RADIUS; j <= BRUSH_RADIUS; ++j)
        for (int i = -BRUSH_RADIUS; i <= BRUSH_RADIUS; ++i)
            if (const float strength = SmoothStep(BRUSH_RADIUS, 0, Vec2(i, j).Length()); strength > 0)
                edit(Round(point.x) + SIZE / 2 + i, Round(point.z) + SIZE / 2 + j, strength);
}

void Cut(Terrain& terrain, const Vec3& point) {
    Brush(point, [&](int x, int y, float) { terrain.SetHole(x, y, true); });
}

void Raise(Terrain& terrain, const Vec3& point) {
    Brush(point, [&](int x, int y, float strength) {
        terrain.SetElevation(x, y, terrain.GetElevation(x, y) + 0.2f * strength);
    });
}

void Drop(Entity& ball, const Terrain& terrain, const Vec3& point) {
    ball.SetPosition(point.x, terrain.GetElevation(point) + 4, point.z);
    ball.SetVelocity(0, 0, 0);
    ball.Sync();
}

} // namespace

int main(int argc, char** argv) {
    const auto displays = GetDisplays();
    const auto window = displays.empty() ? nullptr : CreateWindow("Terrain", 0, 0, 1280, 720, displays.front());
    if (!window) return 1;
    const auto framebuffer = CreateFramebuffer(window);
    const auto world = CreateWorld();
    world->SetAmbientLight(Vec3(0.16f, 0.2f, 0.28f));

    const auto terrain = CreateTerrain(world, SIZE, SIZE);
    terrain->SetScale(1, TOP, 1);
    AddGeneratedFile(BUILT_IN_HEIGHTS, CreateValley);
    if (!terrain->LoadHeightmap(argc > 1 ? argv[1] : BUILT_IN_HEIGHTS)) return 1;
    Paint(*terrain);
    Cut(*terrain, {0, 0, 0});

    // Without it, holes would show the sky.
    const auto bedrock = CreatePlane(world, SIZE, SIZE);
    bedrock->SetPosition(0, -30, 0);
    bedrock->SetColor(0.03f, 0.02f, 0.015f);

    const auto sun = CreateDirectionalLight(world);
    sun->SetRotation(15, 70, 0);
    sun->SetColor(2.8f, 2.45f, 1.9f);

    const auto camera = CreateCamera(world);
    camera->SetPosition(0, terrain->GetElevation(0.0f, 0.0f, -48.0f) + 14, -48);
    camera->SetRotation(4, 0, 0);
    camera->SetFOV(62);
    camera->SetRange(0.5f, 1500);
    camera->SetClearColor(0.53f, 0.69f, 0.88f);

    const Vec3 ballStart(-20, 0, 8);
    const auto ball = CreateSphere(world, 1.5f, 32);
    ball->SetColor(0.7f, 0.04f, 0.02f);
    ball->SetMass(10);
    Drop(*ball, *terrain, ballStart);

    while (!window->Closed() && !window->KeyDown(KEY_ESCAPE)) {
        while (PeekEvent()) WaitEvent();
        const auto mouse = window->GetMousePosition();
        if (const PickInfo pick = camera->Pick(framebuffer, mouse.x, mouse.y, 0, true); pick.entity == terrain) {
            if (window->MouseDown(MOUSE_LEFT)) Raise(*terrain, pick.position);
            if (window->MouseDown(MOUSE_RIGHT)) Cut(*terrain, pick.position);
            if (window->KeyHit(KEY_SPACE)) Drop(*ball, *terrain, pick.position);
        }
        if (ball->GetPosition().y < -20) Drop(*ball, *terrain, ballStart);
        world->Update();
        world->Render(framebuffer, true, 0);
    }
    return 0;
}
