#include "Classes/Files/Package.h"
#include "Editor/Browser/FilePath.h"
#include "Editor/Thumbnails/MaterialThumbnailGenerator.h"
#include "Editor/Thumbnails/ModelThumbnailGenerator.h"
#include "Editor/Thumbnails/ThumbnailManager.h"
#include "Editor/Thumbnails/ThumbnailReceiver.h"
#include "PluginSDK/GMFFile.h"
#include "Tests/Editor/Browser/Fixtures.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/PrintCapture.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;

/// Which of "r", "g" and "b" are lit at a pixel; "clear" for the background.
std::string Hue(const std::shared_ptr<Pixmap>& image, int x, int y) {
    if (!image) return "null";
    const Vec4 color = image->Convert(TEXTURE_RGBA)->Sample(iVec2(x, y));
    if (color.a == 0) return "clear";
    return std::string(color.r > 0 ? "r" : "") + (color.g > 0 ? "g" : "") + (color.b > 0 ? "b" : "");
}

TEST(MaterialThumbnail, FindsItsTextureInEveryFormOfFile) {
    const TempFolder folder;
    SavePicture(folder, "Materials/near.dds", RED);
    const String above = SavePicture(folder, "above.dds", BLUE);
    const std::pair<String, const char*> cases[] = {
        {R"({"material": {"textures": [{"file": "./near.dds"}]}})", "r"},
        {R"({"material": {"textures": [{"file": "../above.dds"}]}})", "b"},
        {R"({"material": {"textures": [{"file": ")" + above + R"("}]}})", "b"},
        {R"({"material": {"texture0": "near.dds"}})", "r"},
        {R"({"material": {"color": [0, 1, 0, 1]}})", "g"},
        {R"({"material": {"textures": [{"file": "./missing.dds"}, 3]}})", "rgb"},
        {R"({"material": {"color": [0, 0, 0, 1], "emission": [0, 0.25, 0]}})", "g"},
        {R"({"scene": {}})", "null"},
        {"{", "null"},
    };
    MaterialThumbnailGenerator generator;
    for (const auto& [text, hue] : cases)
        EXPECT_EQ(Hue(generator.Render(FilePath(folder.Write("Materials/m.json", text)), 32), 16, 16), hue) << text;
}

TEST(MaterialThumbnail, IsASphereLitFromTheUpperRightUntilCancelled) {
    const TempFolder folder;
    const FilePath file(folder.Write("m.json", R"({"material": {}})"));
    MaterialThumbnailGenerator generator;
    const auto image = generator.Render(file, 100);
    ASSERT_TRUE(image);
    EXPECT_EQ(image->format, TEXTURE_BGRA);
    EXPECT_EQ(Hue(image, 90, 50), "rgb");
    EXPECT_EQ(Hue(image, 95, 50), "clear");
    EXPECT_GT(image->Sample(iVec2(70, 30)).r, image->Sample(iVec2(30, 70)).r + 0.5f);

    EXPECT_FALSE(generator.Render(file, 0));
    generator.Cancel();
    EXPECT_FALSE(generator.Render(file, 100));
}

/// Adds a square that faces +Z, from `left` to 1 in x and from `bottom` to 1 in y.
void AddSquare(GMFFile& file, float left, float bottom, float z, std::array<float, 4> color) {
    GMFMesh& mesh = file.meshes.emplace_back();
    for (const auto& [x, y] : {std::pair(1.0f, 1.0f), {left, 1}, {left, bottom}, {1, bottom}})
        mesh.vertices.push_back({.position = {x, y, z}, .normal = {0, 0, 1}});
    mesh.indices = {0, 1, 2, 0, 2, 3};
    GMFNode& node = file.nodes.emplace_back();
    node.kind = GMF_NODE_MODEL;
    node.color = color;
    node.lods = {{int32_t(file.meshes.size())}};
}

std::shared_ptr<Pixmap> Render(const GMFFile& file, int size, size_t bytesCut = 0) {
    MemWriter out;
    file.Write(out);
    const TempFolder folder;
    const std::string_view bytes(reinterpret_cast<const char*>(out.Data()), out.GetSize() - bytesCut);
    return ModelThumbnailGenerator().Render(FilePath(folder.Write("model.gmf", bytes)), size);
}

TEST(ModelThumbnail, ShowsTheNearerSurfaceUprightAndUnmirrored) {
    GMFFile file;
    file.json = R"({"fileInfo": ["Two squares"]})";
    AddSquare(file, 0, 0, 0.1f, {1, 0, 0, 1});
    AddSquare(file, -1, -1, 0, {0, 0, 1, 1});

    // Seen from +Z, +X lies on the left.
    for (const int size : {64, 128}) {
        const auto image = Render(file, size);
        EXPECT_EQ(Hue(image, size * 3 / 8, size * 3 / 8), "r") << size;
        EXPECT_EQ(Hue(image, size * 5 / 8, size * 3 / 8), "b") << size;
        EXPECT_EQ(Hue(image, size * 3 / 8, size * 11 / 16), "b") << size;
        EXPECT_EQ(Hue(image, 1, 1), "clear") << size;
    }
    EXPECT_EQ(Render(file, 8)->GetMetaData()["fileInfo"][0], "Two squares");

    const std::string_view material = R"({"material": {"color": [0, 1, 1, 1]}})";
    file.materials.push_back({u"m.json", {reinterpret_cast<const uint8_t*>(material.data()), material.size()}});
    file.nodes[0].color = {1, 1, 0, 1};
    EXPECT_EQ(Hue(Render(file, 64), 24, 24), "g");
}

TEST(ModelThumbnail, DamagedOrEmptyContainersGiveNothing) {
    GMFFile file;
    EXPECT_FALSE(Render(file, 32));
    AddSquare(file, 1, 1, 0, {1, 1, 1, 1});
    EXPECT_FALSE(Render(file, 32)) << "a point";
    AddSquare(file, 0, 0, 0, {1, 1, 1, 1});
    EXPECT_TRUE(Render(file, 32));
    EXPECT_FALSE(Render(file, 32, 3)) << "cut off";
    file.meshes[1].indices[0] = 4;
    EXPECT_FALSE(Render(file, 32)) << "no such vertex";
}

TEST(ModelThumbnail, DrawsForeignGLTFFilesAndSurvivesDamagedOnes) {
    const String models = "/usr/share/assimp/models/glTF2/";
    ModelThumbnailGenerator generator;
    const auto render = [&](const char* name) { return generator.Render(FilePath(models + name), 96); };

    const auto untextured = render("BoxTextured-glTF/BoxTextured.gltf");
    const auto plugin = LoadImagePlugin();
    const auto separate = render("BoxTextured-glTF/BoxTextured.gltf");
    ASSERT_TRUE(untextured && separate);
    EXPECT_GT(LargestDifference(separate, untextured), 100);
    for (const char* name : {"BoxTextured-glTF-Binary/BoxTextured.glb", "BoxTextured-glTF-Embedded/BoxTextured.gltf"})
        EXPECT_LE(LargestDifference(render(name), separate), 1) << name;
    for (const char* name :
         {"RecursiveNodes/RecursiveNodes.gltf", "MissingBin/BoxTextured.gltf", "TestNoRootNode/NoScene.gltf"})
        EXPECT_FALSE(render(name)) << name;
    EXPECT_TRUE(render("BoxWithInfinites-glTF-Binary/BoxWithInfinites.glb")) << "the rest of it";
}

struct Inbox : ThumbnailReceiver {
    bool ReceiveThumbnail(std::shared_ptr<Pixmap> thumbnail, const WString&, int) override {
        image = std::move(thumbnail);
        return true;
    }

    std::shared_ptr<Pixmap> image;
};

class Thumbnails : public testing::Test {
protected:
    Thumbnails() { manager->Start(); }

    std::shared_ptr<Pixmap> Make(const WString& path, int size, std::shared_ptr<Package> package = nullptr) {
        const auto inbox = std::make_shared<Inbox>();
        const auto request = manager->Request(path, std::move(package), size, inbox);
        if (const auto known = Cast<Pixmap>(request)) return known;
        EXPECT_TRUE(PumpUntil([&] { return inbox->image; })) << path;
        return inbox->image;
    }

    const TempFolder folder;
    const std::set<WString> materials{"json"}, models{"glb"};
    const std::shared_ptr<ThumbnailManager> manager = std::make_shared<ThumbnailManager>(materials, models);
};

TEST_F(Thumbnails, EveryFileGetsAFittedImageWithoutAMessage) {
    const PrintCapture printed;
    const std::pair<String, iVec2> cases[] = {
        {SavePicture(folder, "wide.dds", RED, 300, 150), {128, 64}},
        {SavePicture(folder, "small.DDS", RED, 100, 40), {100, 40}},
        {SavePicture(folder, "line.dds", RED, 1, 1000), {1, 128}},
        {folder.Write("a.svg", R"(<svg width="8" height="4"><rect width="8" height="4"/></svg>)"), {128, 64}},
        {folder.Write("m.json", R"({"material": {}})"), {128, 128}},
        {folder.Write("damaged.dds", "DDS "), {128, 128}}, // the theme's icon
        {folder / "missing.glb", {128, 128}},
    };
    for (const auto& [path, size] : cases) EXPECT_EQ(Make(path, 128)->size, size) << path;
    EXPECT_THAT(printed.Lines(), testing::IsEmpty());
    const WString record = GetThumbnailCacheFolder() + "/128_dds" + (folder / "wide");
    EXPECT_EQ(LoadPixmap(record + ".dds", LOAD_QUIET)->size, iVec2(128, 64));
    EXPECT_EQ(FileType(record + ".json"), FILE_FILE);
}

TEST_F(Thumbnails, RequestsAreSharedRememberedAndForgotten) {
    const String path = SavePicture(folder, "Textures/a.dds", RED);
    const auto first = std::make_shared<Inbox>(), second = std::make_shared<Inbox>();
    const auto abandoned = std::make_shared<Inbox>();
    manager->Request(path, nullptr, 4, abandoned);
    const auto request = manager->Request(path, nullptr, 8, first);
    EXPECT_EQ(manager->Request(path, nullptr, 8, second), request);
    ASSERT_TRUE(PumpUntil([&] { return first->image; }));
    EXPECT_EQ(second->image, first->image);
    EXPECT_FALSE(abandoned->image);
    EXPECT_EQ(manager->Request(path, nullptr, 8, nullptr), first->image);

    for (const auto& [changed, color] : {std::pair(path, GREEN), {folder / "Textures", BLUE}}) {
        SavePicture(folder, "Textures/a.dds", color);
        manager->Forget(changed);
        EXPECT_EQ(Make(path, 8)->ReadPixel(0, 0), color) << changed;
    }
}

TEST_F(Thumbnails, CancelledWorkResumesWhenAskedForAgain) {
    const String path = folder.Write("m.json", R"({"material": {}})");
    std::vector<std::shared_ptr<Object>> held;
    for (int size = 100; size > 90; --size) held.push_back(manager->Request(path, nullptr, size, nullptr));
    manager->CancelPending();
    EXPECT_EQ(Make(path, 91)->size, iVec2(91, 91));
}

TEST_F(Thumbnails, PackagesKeepTheirImagesApartAndInsideTheCache) {
    std::shared_ptr<Package> package;
    for (const auto& [name, color] : {std::pair("red.zip", RED), {"blue.zip", BLUE}}) {
        const TempFolder contents;
        SavePicture(contents, "a.dds", color);
        contents.Write("b.svg", R"(<svg width="8" height="2"><rect width="8" height="2"/></svg>)");
        package = LoadPackage(Zip(contents, folder / name), LOAD_QUIET);
        EXPECT_EQ(Make("a.dds", 8, package)->ReadPixel(0, 0), color);
    }
    EXPECT_EQ(Make("b.svg", 16, package)->size, iVec2(16, 4));

    WString climbing = "x.dds";
    for (int depth = 0; depth < 12; ++depth, climbing = "../" + climbing) {
        const WString file = GetThumbnailCacheFile(climbing, package, 8);
        EXPECT_TRUE(file.empty() || IsInsideDir(file, GetThumbnailCacheFolder())) << file;
    }
}

} // namespace
} // namespace BrelkEngine::Testing
