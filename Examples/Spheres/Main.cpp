// Rows of spheres, from rough to smooth and from plastic to metal, under every kind of light.

#include "Classes/Core/Event.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Font.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Models/Sprite.h"
#include "Classes/Scene/BoxLight.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Classes/Scene/PointLight.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/SpotLight.h"
#include "Classes/Scene/World.h"
#include "Classes/Scene/WorldInterface.h"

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
    explicit Gallery(const std::shared_ptr<Window>& window) {
        world->SetAmbientLight(Vec3(0, 0, 0));
        world->SetEnvironmentMap(LoadTexture("Materials/Environment/neutral/diffuse.dds"), ENVIRONMENTMAP_DIFFUSE);
        world->SetEnvironmentMap(LoadTexture("Materials/Environment/neutral/specular.dds"), ENVIRONMENTMAP_SPECULAR);

        const auto camera = Add(CreateCamera(world), {0, 5.6f, -6.2f}, {39, 0, 0});
        camera->SetFOV(45);
        camera->SetClearColor(0.2f, 0.21f, 0.24f);
        camera->SetRefraction(true);

        AddModels();
        AddLights();
        AddCaptions();
        AddInterface(window);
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
        const auto sun = Add(CreateDirectionalLight(world), {}, {38, 55, 0});
        sun->SetColor(1.2f, 1.15f, 1.05f);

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

        lights = {{"Sun", sun}, {"Point light", bulb}, {"Spot light", spot}, {"Box light", skylight}};
    }

    /// Text sprites that lie on the floor.
    void AddCaptions() {
        const std::pair<const char*, Vec3> captions[] = {
            {"rough", {-3.7f, 0.01f, -1.45f}}, {"smooth", {3.5f, 0.01f, -1.45f}}, {"metal", {-5.5f, 0.01f, 2.85f}}};
        for (const auto& [text, position] : captions)
            Add(CreateSprite(world, font, text, 48, TEXT_CENTER | TEXT_MIDDLE), position, {90, 0, 0})->SetScale(0.007f);
    }

    /// A second camera draws the interface over the scene. The render mask keeps the two apart.
    void AddInterface(const std::shared_ptr<Window>& window) {
        constexpr int INTERFACE_MASK = 2, ROW_HEIGHT = 26;
        const iVec2 size = window->ClientSize();
        const auto camera = Add(CreateCamera(world, PROJECTION_ORTHOGRAPHIC), Vec3(size.x / 2.0f, size.y / 2.0f, 0));
        camera->SetClearMode(CLEAR_DEPTH);
        camera->SetRenderMask(INTERFACE_MASK);

        interface = CreateInterface(world, font, size);
        interface->SetRenderMask(INTERFACE_MASK);
        interface->GetRoot()->SetColor(0, 0, 0, 0);
        ListenEvent(EVENT_NONE, window, interface, [this](const Event& event) {
            interface->ProcessEvent(event);
            return true;
        });

        const auto panel = CreatePanel(16, 16, 150, 42 + ROW_HEIGHT * std::ssize(lights), interface->GetRoot());
        CreateLabel("Lights", 12, 8, 126, 22, panel);
        for (int y = 32; const auto& [name, light] : lights) {
            const auto checkBox = CreateButton(name, 12, y, 126, ROW_HEIGHT, panel, BUTTON_CHECKBOX);
            checkBox->SetState(STATE_ON);
            ListenEvent(EVENT_WIDGETACTION, checkBox, [light = light](const Event& event) {
                light->SetHidden(event.data != STATE_ON);
                return true;
            });
            y += ROW_HEIGHT;
        }
    }

    const std::shared_ptr<Font> font = LoadFont("Fonts/arial.ttf");
    std::shared_ptr<Interface> interface;
    std::vector<std::pair<WString, std::shared_ptr<Entity>>> lights;
    std::vector<std::shared_ptr<Entity>> entities;
};

} // namespace

int main() {
    const auto displays = GetDisplays();
    const auto window = displays.empty() ? nullptr : CreateWindow("Spheres", 0, 0, 1280, 720, displays.front());
    if (!window) return 1;
    const auto framebuffer = CreateFramebuffer(window);

    Gallery gallery(window);
    while (!window->Closed() && !window->KeyDown(KEY_ESCAPE)) {
        while (PeekEvent()) WaitEvent();
        gallery.world->Update();
        gallery.world->Render(framebuffer, true, 0);
    }
    return 0;
}
