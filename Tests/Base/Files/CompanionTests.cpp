#include "Classes/Files/Companions.h"

#include "Classes/Files/FileSet.h"
#include "Tests/Base/Files/InTempFolder.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

class CompanionFiles : public InTempFolder {
protected:
    /// Saves a document that names its picture, as a writer does.
    WString SaveWithPicture(const WString& document, const WString& picture, std::string_view bytes) {
        FileSet files;
        Companions companions(document);
        const WString name = companions.AddPicture(files, picture, BufferOf(bytes));
        EXPECT_TRUE(files.Add(document, std::string_view(String(name))) && files.Commit());
        return name;
    }
};

TEST_F(CompanionFiles, APartReplacesOnlyWhatTheDocumentAloneUses) {
    const struct {
        const char *document, *neighbor;
        const char* part;
    } cases[] = {
        {R"({"uri": "car.bin"})", "", "car.bin"},
        {R"({"uri": "c%61r\u002Ebin"})", "uses oldcar.bin and car.bin2", "car.bin"},
        {R"({"uri": "car.bin"})", R"({"uri": "old%20car.bin"})", "car.bin"},
        {"", "", "car_2.bin"},
        {R"({"uri": "car.bin"})", R"({"uri": "./CAR.bin"})", "car_2.bin"},
        {R"({"uri": "car.bin"})", R"({"uri": "c%61r\u002Ebin"})", "car_2.bin"},
    };
    for (const auto& [document, neighbor, part] : cases) {
        folder.Write("car.gltf", document);
        folder.Write("car.bin", "geometry");
        folder.Write("van.gltf", neighbor);
        EXPECT_EQ(Companions("car.gltf").ChoosePart("bin"), part) << document << neighbor;
    }
    folder.Write("Öl \xF0\x9F\x98\x80.bin", "geometry");
    folder.Write("Öl \xF0\x9F\x98\x80.gltf", R"({"uri": "\u00D6l%20\ud83d\uDE00.bin"})");
    EXPECT_EQ(Companions("Öl \xF0\x9F\x98\x80.gltf").ChoosePart("bin"), "Öl \xF0\x9F\x98\x80.bin");
    folder.Write("car.gltf", R"({"uri": "car.bin"})");
    folder.Write("van.gltf", "");
    folder.Write("game.lua", "os.rename('car.bin', 'van.bin')");
    EXPECT_EQ(Companions("car.gltf").ChoosePart("bin"), "car.bin") << "a script loads nothing by itself";
    DeleteFile("car.bin");
    EXPECT_EQ(Companions("car.gltf").ChoosePart("bin"), "car.bin");
    ASSERT_TRUE(Shell("mv van.gltf car.bin && ln -s car.bin van.bin && echo '\"van.bin\"' > van.gltf"));
    EXPECT_EQ(Companions("van.gltf").ChoosePart("bin"), "van_2.bin");
}

TEST_F(CompanionFiles, ASceneUsesTheSideFileOfItsName) {
    folder.Write("level.bin", "geometry");
    folder.Write("level.json", R"({"scene": {"meshes": [{"vertices": 0, "vertexCount": 3}]}})");
    EXPECT_TRUE(BelongsTo("level.bin", "level.json"));
    EXPECT_EQ(Companions("level.gltf").ChoosePart("bin"), "level_2.bin");
    folder.Write("level.json", R"({"scene": {}})");
    EXPECT_FALSE(BelongsTo("level.bin", "level.json"));
}

TEST_F(CompanionFiles, APictureTakesAFreeNameUnlessTheFileHoldsTheSame) {
    folder.Write("Skin.png", "older");
    ASSERT_TRUE(Shell("mkdir -p elsewhere && echo -n precious > elsewhere/notes && ln -s elsewhere/notes skin_2.png"));
    for (int save = 0; save < 2; ++save) {
        EXPECT_EQ(SaveWithPicture("car", "skin.png", "red"), "skin_3.png");
        EXPECT_EQ(SaveWithPicture("van", "skin.png", "blue"), "skin_4.png");
        EXPECT_EQ(SaveWithPicture("van", "skin.png", "older"), "Skin.png");
    }
    EXPECT_EQ(ReadBytes("elsewhere/notes") + ReadBytes("skin_3.png"), "preciousred");

    FileSet files;
    Companions companions("bus");
    EXPECT_EQ(companions.AddPicture(files, "new.png", BufferOf("a")), "new.png");
    EXPECT_EQ(companions.AddPicture(files, "..\\../new.png", BufferOf("b")), "new_2.png");
    EXPECT_EQ(companions.AddPicture(files, "new.png", BufferOf("a")), "new.png");
}

TEST_F(CompanionFiles, TheyLieBesideTheFileThatALinkedDocumentLeadsTo) {
    ASSERT_TRUE(Shell("mkdir store links && touch store/car.gltf links/car.bin && ln -s ../store/car.gltf links/"));
    const Companions companions("links/car.gltf");
    EXPECT_EQ(companions.ChoosePart("bin"), "car_2.bin") << "a loader would take the one beside the link";
    EXPECT_EQ(companions.GetPath("car.png"), folder / "store/car.png");
}

} // namespace
} // namespace BrelkEngine::Testing
