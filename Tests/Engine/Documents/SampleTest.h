#pragma once

#include "Brelk.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/Samples.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// What the samples of Docs/ take for granted: a window, a world, and a current folder with the files that they name.
/// A sample fails when it prints an error.
class SampleTest : public testing::Test {
protected:
    SampleTest() {
        StartDesktop();
        SetMultithreading(false);
        std::filesystem::current_path(folder.Path().c_str());
        const String examples = RepositoryFolder() + "/Examples/";
        const std::string picture = ReadBytes(examples + "Textures/Bricks.png");
        for (const char* name : {"stone.jpg", "Materials/brick.dds", "Materials/brick_normal.dds"})
            folder.Write(name, picture);
        folder.Write("Sounds/door.wav", ReadBytes(examples + "Game/Chime.wav"));
        folder.Write("Scripts/Items.lua", "Items = {gold = 5}");
        folder.Write("Valley.r16", std::string(2 * 1024 * 1024, 'h'));
        folder.Write("Spin.lua", ReadSamples("Docs/Scene.md", "lua").at(2));
        folder.Write("Prefabs/shed.json", ReadBytes(examples + "Game/Level.json"));
        CreateDir("Scenes");
        CreateDir("Export");

        window = CreateWindow("Samples", 0, 0, 960, 540, GetDisplays().at(0));
        framebuffer = CreateFramebuffer(window);
        world = CreateWorld();
        camera = CreateCamera(world);
    }

    ~SampleTest() override {
        EXPECT_EQ(printed.Count("Error: "), expectedErrors) << testing::PrintToString(printed.Lines());
        std::filesystem::current_path(BinFolder().c_str());
    }

    const TempFolder folder;
    PrintCapture printed;
    int expectedErrors = 0;
    const std::shared_ptr<Plugin> pictures = LoadPlugin(AppDir() + "/Plugins/FITextureLoader");
    std::shared_ptr<Window> window;
    std::shared_ptr<Framebuffer> framebuffer;
    std::shared_ptr<World> world;
    std::shared_ptr<Camera> camera;
};

} // namespace BrelkEngine::Testing
