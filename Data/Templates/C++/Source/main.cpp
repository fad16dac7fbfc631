#include "Brelk.h"

using namespace BrelkEngine;

int main() {
    // Reads PNG, JPEG and other pictures for as long as something refers to it. By itself the engine reads DDS only.
    const auto pictures = LoadPlugin(AppDir() + "/Plugins/FITextureLoader");
    RunScript(AppDir() + "/Scripts/Start/AttachScript.lua"); // lets entities have scripts

    const auto window = CreateWindow(R"title($PROJECTNAME)title", 0, 0, 1280, 720, std::shared_ptr<Display>());
    if (!window) {
        Print("Error: Failed to create a window.");
        return 1;
    }
    const auto framebuffer = CreateFramebuffer(window);
    const auto world = CreateWorld();

    const auto camera = CreateCamera(world);
    camera->SetClearColor(0.125f, 0.125f, 0.125f);
    camera->SetPosition(0, 1.2f, -2.4f);
    camera->SetRotation(26, 0, 0);

    const auto light = CreateDirectionalLight(world);
    light->SetRotation(45, 35, 0);
    light->SetColor(2, 2, 2);

    const auto box = CreateBox(world);
    box->SetColor(0.18f, 0.5f, 0.82f);

    // Each update is one step of a sixtieth of a second.
    while (!window->Closed() && !window->KeyDown(KEY_ESCAPE)) {
        while (PeekEvent()) WaitEvent(); // unread events would keep released windows and worlds alive
        box->Turn(0, 0.75f, 0);
        world->Update();
        world->Render(framebuffer);
    }
    return 0;
}
