#include "Classes/Files/Package.h"
#include "Classes/Files/Plugin.h"
#include "PluginSDK/GMFFile.h"
#include "Tests/Base/Files/InTempFolder.h"
#include "Tests/Support/PrintCapture.h"

#include <latch>
#include <sys/resource.h>
#include <thread>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

using namespace std::string_literals;

namespace {

class Plugins : public InTempFolder {
protected:
    void SetUp() override { ASSERT_TRUE(plugin); }

    const String path = BuildFolder() + "/TestPlugins/SamplePlugin";
    std::shared_ptr<Plugin> plugin = LoadPlugin(path);
};

} // namespace

TEST_F(Plugins, AreLoadedOnceAndServeWhileHeld) {
    EXPECT_EQ(plugin->GetDescription(), "Toy formats");
    EXPECT_TRUE(plugin->ListsExtension("saveModelExtensions", "tri"));
    EXPECT_EQ(LoadPlugin(path + ".so"), plugin);
    EXPECT_THAT(GetPlugins(), ElementsAre(plugin));
    plugin.reset();
    EXPECT_THAT(GetPlugins(), IsEmpty());
}

TEST_F(Plugins, DamagedLibrariesGiveNull) {
    const std::string bytes = ReadBytes(path + ".so");
    for (const size_t size : {0, 10, 100, 5000})
        EXPECT_EQ(LoadPlugin(folder.Write("cut.so", bytes.substr(0, size))), nullptr) << size;
    EXPECT_EQ(LoadPlugin(folder.Write("other.so", String(bytes).Replace("GetPluginInfo", "GetOtherStuff"))), nullptr);
    EXPECT_EQ(LoadPlugin("missing"), nullptr);
}

TEST_F(Plugins, ExchangeTextures) {
    const auto file = BufferOf("GREYabc");
    const auto texture = plugin->LoadTexture(*file, "a.grey");
    ASSERT_TRUE(texture);
    EXPECT_EQ(texture->header.width, 3);
    EXPECT_EQ(TextOf(CreateBuffer(texture->GetImage(0, 0).pixels, *texture->GetImage(0, 0).size)), "abc");
    for (const char* refused : {"PNG", "VER?abc", "MAG?abc", "GREY"})
        EXPECT_FALSE(plugin->LoadTexture(*BufferOf(refused), "a"));

    const uint8_t level0[] = {'x', 'y'}, level1[] = {'z'};
    const auto save = [&](const char* name, int format) {
        const auto stream = CreateBufferStream(nullptr, name);
        return plugin->SaveTexture(*stream, 1, 2, 1, format, {level0, level1}, 1, 0) ? TextOf(stream->GetBuffer()) : "";
    };
    EXPECT_EQ(save("a.Grey", 9), "GREYxy");
    EXPECT_EQ(save("a.grey", 37), "");
    EXPECT_EQ(save("a.png", 9), "");

    uint8_t converted[2];
    EXPECT_FALSE(plugin->ConvertPixmap(2, 1, 9, level0, 37, converted));
    EXPECT_TRUE(plugin->ConvertPixmap(2, 1, 9, level0, 10, converted));
    EXPECT_THAT(converted, ElementsAre(60, 60));
}

TEST_F(Plugins, NeverWaitForEachOther) {
    const auto other = LoadPlugin(folder.Write("other.so", ReadBytes(path + ".so")));
    const auto file = BufferOf("GREYabc");
    std::latch ready(2);
    const auto decodeAndConvert = [&](Plugin& reader, Plugin& converter) {
        ready.arrive_and_wait();
        for (int i = 0; i < 10'000; ++i) {
            const auto texture = reader.LoadTexture(*file, "a.grey");
            EXPECT_TRUE(texture && converter.CanConvertPixmap(3, 1, 9, 10));
        }
    };
    const std::jthread thread([&] { decodeAndConvert(*other, *plugin); });
    decodeAndConvert(*plugin, *other);
}

TEST_F(Plugins, ExchangeModelsAndMaterials) {
    const auto container = plugin->LoadModel(*BufferOf("TRI"), "a.tri");
    MemReader in(container->Bytes());
    GMFFile model;
    ASSERT_TRUE(model.Read(in));
    EXPECT_THAT(model.meshes.at(0).vertices.at(1).position, ElementsAre(0, 1, 0));
    EXPECT_EQ(plugin->LoadModel(*BufferOf("MTL"), "a"), nullptr);
    EXPECT_THAT(TextOf(plugin->LoadMaterial(*BufferOf("MTL"), "a")), HasSubstr("material"));
    EXPECT_EQ(TextOf(plugin->SaveModel("{}", BufferOf("bin")->Bytes(), "a.tri", 0)), "{}\0bin"s);
}

TEST_F(Plugins, APackageKeepsItsPluginLoaded) {
    const auto package = LoadPackage(folder.Write("a.lines", "maps/one\nmaps/two\n"));
    plugin.reset();
    ASSERT_TRUE(package);
    EXPECT_THAT(LoadDir("maps"), ElementsAre("one", "two"));
    EXPECT_EQ(LoadString("maps/two"), "maps/two");

    const PrintCapture printed;
    EXPECT_FALSE(package->AddFile("x", BufferOf("x")));
    EXPECT_TRUE(printed.Contains("Error: This plugin does not support writing files to packages"));
}

TEST_F(Plugins, AFalseSizeCostsNoMemory) {
    const auto package = LoadPackage(folder.Write("a.lines", "huge=1099511627776\nlarge=3000000000\n"));
    const auto getPeak = [] { // in KiB
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const PrintCapture printed;
    const auto before = getPeak();
    for (const WString& name : package->LoadDir()) EXPECT_EQ(package->ReadFile(name), nullptr) << name;
#ifndef BRELK_SANITIZED // The thread sanitizer marks every byte of a block as soon as it is allocated.
    EXPECT_LT(getPeak() - before, 100'000);
#endif
    EXPECT_EQ(printed.Count("Error: Failed to read file"), 2);
}
