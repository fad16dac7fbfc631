#include "Classes/Files/Base64.h"
#include "Classes/Files/BuiltinFiles.h"
#include "PluginSDK/GMFFile.h"
#include "PluginSDK/HalfFloat.h"
#include "Tests/Base/Files/InTempFolder.h"

#include <cmath>
#include <nlohmann/json.hpp>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

using namespace std::string_literals;

namespace {

GMFFile SampleModel() {
    static constexpr uint8_t EMBEDDED[] = {1, 2, 3};
    GMFFile file;
    file.json = "{}";
    file.textures = {{u"ä.dds", EMBEDDED}};
    file.materials = {{u"m.json", {}}};
    file.meshes = {{1, {}, std::vector<GMFVertex>(3), {0, 1, 2}}};
    file.nodes.resize(2);
    file.nodes[0].parent = 2;
    file.nodes[0].kind = GMF_NODE_MODEL;
    file.nodes[0].lods = {{}, {1}};
    file.nodes[1].name = u"root";
    return file;
}

std::string Encode(const GMFFile& file) {
    MemWriter out;
    file.Write(out);
    return {out.Data(), out.Data() + out.GetSize()};
}

bool Decode(const std::string& bytes, GMFFile&& file = {}) {
    MemReader in(bytes.data(), bytes.size());
    return file.Read(in);
}

} // namespace

TEST(GMF, FollowsTheDocumentedLayout) {
    const std::string bytes = Encode(SampleModel());
    EXPECT_THAT(bytes,
                StartsWith("GMF2\0\xC8\0\0\0\2\0\0\0{}\1\0\0\0\5\0\0\0\xE4\0.\0d\0d\0s\0\3\0\0\0\0\0\0\0\1\2\3"s));
    EXPECT_EQ(bytes.size(), 15u + (4 + 25) + (4 + 24) + (4 + 56 + 244 + 16) + 4 + (232 + 8 + 16) + (232 + 16));

    GMFFile file;
    MemReader in(bytes.data(), bytes.size());
    ASSERT_TRUE(file.Read(in));
    EXPECT_EQ(Encode(file), bytes);
}

TEST(GMF, RefusesDamage) {
    const std::string bytes = Encode(SampleModel());
    for (size_t size = 0; size < bytes.size(); ++size) EXPECT_FALSE(Decode(bytes.substr(0, size))) << size;

    void (*const faults[])(GMFFile&) = {
        [](GMFFile& f) { f.meshes[0].material = 2; },  [](GMFFile& f) { f.meshes[0].indices[2] = 3; },
        [](GMFFile& f) { f.nodes[0].lods[1][0] = 0; }, [](GMFFile& f) { f.nodes[1].parent = -1; },
        [](GMFFile& f) { f.nodes[1].parent = 1; },
    };
    for (const auto& fault : faults) {
        GMFFile file = SampleModel();
        fault(file);
        EXPECT_FALSE(Decode(Encode(file))) << &fault - faults;
    }
}

TEST(HalfFloats, RoundToTheNearestEven) {
    const std::pair<float, uint16_t> cases[] = {
        {1, 0x3C00},   {-0.0f, 0x8000}, {65519, 0x7BFF}, {65520, 0x7C00}, {-1e9f, 0xFC00}, {0x1p-24f, 1},
        {0x1p-25f, 0}, {0x3p-25f, 2},   {2049, 0x6800},  {2051, 0x6802},  {NAN, 0x7E00},
    };
    for (const auto& [value, half] : cases) EXPECT_EQ(FloatToHalf(value), half) << value;
    for (int half = 0; half <= 0x7C00; ++half) ASSERT_EQ(FloatToHalf(-HalfToFloat(half)), half | 0x8000);
}

TEST(Base64, MatchesTheStandardAndStopsAtForeignCharacters) {
    const std::pair<std::string, const char*> cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foobar", "Zm9vYmFy"}, {"\xFB\xFF\0"s, "+/8A"}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(EncodeBase64(bytes.data(), bytes.size()), text);
        EXPECT_EQ(DecodeBase64(text), bytes);
    }
    EXPECT_EQ(DecodeBase64("YWJjY\nWJj"), "abc");
}

using BuiltinFiles = InTempFolder;

TEST_F(BuiltinFiles, AreTheLastResortAndCopiedForEachReader) {
    ReadFile("Fonts/arial.ttf")->WriteInt(-1);
    EXPECT_THAT(LoadString(folder / "Fonts/arial.ttf"), StartsWith("\0\1\0\0"s));
    EXPECT_THAT(LoadString("Materials/Logos/brelkengine.svg"), EndsWith("</svg>\n"));
    EXPECT_EQ(ReadFile("fonts/arial.ttf"), nullptr);

    RegisterBuiltinFile("Materials/Logos/vulkan.svg", BufferOf("registered"));
    EXPECT_EQ(LoadString(folder / "Materials/Logos/vulkan.svg"), "registered");
    EXPECT_EQ(LoadString(folder.Write("Materials/Logos/vulkan.svg", "real")), "real");
    EXPECT_THAT([] { RegisterBuiltinFile("x", nullptr); }, Raises("Buffer cannot be NULL"));
}

TEST_F(BuiltinFiles, TheReflectanceTableMatchesTheClosedForms) {
    EXPECT_EQ(LoadJson("Materials/BRDF/lut_ggx.dds.meta"), Json({{"clamp", {true, true}}, {"filter", 1}}));
    const auto table = LoadBuffer("Materials/BRDF/lut_ggx.dds");
    ASSERT_EQ(table->GetSize(), 1048704u);
    const auto green = [&](int x, int y) { return table->PeekByte(128 + (y * 512 + x) * 4 + 1) / 255.0; };
    const auto red = [&](int x, int y) { return table->PeekByte(128 + (y * 512 + x) * 4 + 2) / 255.0; };

    // A mirror follows Schlick's formula; the roughest surface, seen head-on, returns 1 - ln 2.
    EXPECT_NEAR(green(128, 0), std::pow(0.75, 5), 0.01);
    EXPECT_NEAR(red(128, 0), 1 - std::pow(0.75, 5), 0.01);
    EXPECT_NEAR(red(511, 511), 1 - std::log(2), 0.01);
}
