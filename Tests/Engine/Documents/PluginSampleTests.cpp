#include "Platform/System/ChildProcess.h"
#include "Tests/Engine/Documents/SampleTest.h"
#include "Tests/Support/IsNear.h"

namespace BrelkEngine::Testing {
namespace {

using PluginSample = SampleTest;

TEST_F(PluginSample, IsBuiltAsThePageSaysAndKeepsAForeignModel) {
    setenv("BRELK", RepositoryFolder().c_str(), true);
    folder.Write("Examples/Plugin/STL.cpp", ReadBytes(RepositoryFolder() + "/Examples/Plugin/STL.cpp"));
    CreateDir("Plugins");
    const auto build = Platform::ChildProcess::Start("/bin/sh", {"-c", ReadSamples("Docs/Plugins.md", "sh").at(0)});
    ASSERT_EQ(build->Wait(), 0) << build->error->Take();

    const auto plugin = LoadPlugin("Plugins/STL");
    const String spider = "/usr/share/assimp/models/STL/Spider_binary.stl";
    const auto model = LoadModel(world, spider);
    ASSERT_TRUE(model && model->Save("spider.stl"));
    constexpr size_t HEADER = 80, TRIANGLE = 50, NORMAL = 12;
    const std::string before = ReadBytes(spider), after = ReadBytes(folder / "spider.stl");
    ASSERT_EQ(after.size(), before.size());
    for (size_t at = HEADER + 4 + NORMAL; at < after.size(); at += TRIANGLE)
        ASSERT_EQ(after.substr(at, 36), before.substr(at, 36)) << at;

    // Turned, scaled, with a child, and made of quads.
    const auto box = CreateBox(world, 1, 2, 3, 1, 1, 1, MESH_QUADS), lid = CreateBox(world);
    lid->SetParent(box, false);
    lid->SetPosition(0, 1.5f, 0);
    box->SetRotation(0, 90, 0);
    box->SetScale(2);
    ASSERT_TRUE(box->Save("box.stl"));
    const auto loaded = LoadModel(world, "box.stl");
    EXPECT_THAT(loaded->GetBounds(BOUNDS_GLOBAL).size, IsNear(Vec3(6, 6, 2)));
    EXPECT_TRUE(world->Pick(Vec3(0, 0, -9), Vec3(0, 0, 9)).entity); // the front is outside
    EXPECT_FALSE(LoadModel(world, folder.Write("broken.stl", before.substr(0, 200))));
    expectedErrors = 1;
}

} // namespace
} // namespace BrelkEngine::Testing
