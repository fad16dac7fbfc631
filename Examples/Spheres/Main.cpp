// Rows of spheres, from rough to smooth and from plastic to metal, under every kind of light.

#include "Classes/GUI/Display.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/SpotLight.h"
#include "Classes/Scene/World.h"

using namespace BrelkEngine;

namespace {

constexpr int COLUMNS = 7;
constexpr int ROWS = 3;
constexpr float SPACING = 1.3f;
constexpr float RADIUS = 0.5f;

std::shared_ptr<Material> Paint(const Vec4& color, float metalness, float roughness) {
    auto material = CreateMaterial();
    material->SetColor(color);
    material->SetMetalness(metalness);
    material->SetRoughness(roughness);
    material->SetTransparent(color.w < 1);
    return material;
}

class Gallery {
public:
    Gallery() {
        world->SetAmbientLight(Vec3(0, 0, 0));
        world->SetEnvironmentMap(LoadTexture("Materials/Environment/neutral/diffuse.dds"), ENVIRONMENTMAP_DIFFUSE);
        world->SetEnvironmentMap(LoadTexture("Materials/Environment/neutral/specular.dds"), ENVIRONMENTMAP_SPECULAR);

        const auto camera = Add(CreateCamera(world), {0, 5.6f, -6.2f}, {39, 0, 0});
        camera->SetFOV(45);
        camera->SetClearColor(0.2f, 0.21f, 0.24f);
        camera->SetRefraction(true);

        AddModels();
        AddLights();
    }

    const std::shared_ptr<World> world = CreateWorld();

private:
    /// A world does not own its entities, so they are kept here.
    template <class Kind>
    std::shared_ptr<Kind> Add(std::shared_ptr<Kind> entity, const Vec3& position, const Vec3& rotation = {}) {
        entity->SetPosition(position);
        entity->SetRotation(rotation);
        entities.push_back(entity);
        return entity;
    }

    void AddModels() {
        Add(CreateBox(world, 40, 0.2f, 30), {0, -0.1f, 5})->SetMaterial(Paint({0.07f, 0.07f, 0.08f, 1}, 0, 0.9f));

        for (int row = 0; row < ROWS; ++row) {
            for (int column = 0; column < COLUMNS; ++column) {
                const Vec3 position((column - COLUMNS / 2) * SPACING, RADIUS, row * SPACING * 1.25f - 0.4f);
                const float metalness = float(row) / (ROWS - 1), roughness = 1 - 0.92f * column / (COLUMNS - 1);
                const Vec4 color =
                    Vec4(0.35f, 0.02f, 0.015f, 1) * (1 - metalness) + Vec4(0.7f, 0.48f, 0.18f, 1) * metalness;
                Add(CreateSphere(world, RADIUS, 48), position)->SetMaterial(Paint(color, metalness, roughness));
            }
        }

        const auto glass = Paint({0.2f, 0.4f, 0.5f, 0.1f}, 0, 0.05f);
        glass->SetRefractionStrength(0.2f);
        Add(CreateSphere(world, 0.65f, 48), {0.6f, 1.7f, -1.9f})->SetMaterial(glass);
    }

    void AddLights() {
        Add(CreateDirectionalLight(world), {}, {38, 55, 0})->SetColor(1.2f, 1.15f, 1.05f);

        const auto bulb = Add(CreatePointLight(world), {-3.2f, 1.3f, -1.5f});
        bulb->SetColor(3, 1.4f, 0.4f);
        bulb->SetRange(3.2f);

        const auto spot = Add(CreateSpotLight(world), {5.5f, 3.5f, -2.5f}, {48, -55, 0});
        spot->SetColor(0.6f, 1.6f, 4);
        spot->SetConeAngles(22, 16);

        const auto skylight = Add(CreateBoxLight(world), {-2.6f, 4, 6.1f}, {68, 180, 0});
        skylight->SetColor(0.4f, 1.8f, 0.7f);
        skylight->SetArea(3, 1.6f);

        const auto probe = Add(CreateProbe(world), {0, 1.9f, 1});
        probe->SetScale(14, 4, 10);
        probe->SetShadowMapSize(128);
    }

    std::vector<std::shared_ptr<Entity>> entities;
};

} // namespace

int main() {
    const auto displays = GetDisplays();
    const auto window = displays.empty() ? nullptr : CreateWindow("Spheres", 0, 0, 1280, 720, displays.front());
    if (!window) return 1;
    const auto framebuffer = CreateFramebuffer(window);

    Gallery gallery;
    while (!window->Closed() && !window->KeyDown(KEY_ESCAPE)) {
        gallery.world->Update();
        gallery.world->Render(framebuffer, true, 0);
    }
    return 0;
}
