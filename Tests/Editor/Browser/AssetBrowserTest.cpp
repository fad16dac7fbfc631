#include "Editor/Browser/AssetBrowser.h"

#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ScrollPanel.h"
#include "Classes/GUI/Widgets/Slider.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Editor/Browser/PopupPreview.h"
#include "Editor/Thumbnails/ThumbnailManager.h"
#include "Tests/Editor/Browser/Fixtures.h"
#include "Tests/Editor/Support/EditorTest.h"

#include <filesystem>

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using testing::ElementsAre;
namespace fs = std::filesystem;

class Browser : public EditorTest {
protected:
    void SetUp() override {
        const TempFolder contents;
        contents.Write("top.txt", "top");
        contents.Write("Maps/Old/deep.txt", "deep");
        Zip(contents, folder / "Pack.ZIP");
        folder.Write("Tex/a.txt", "a");
        folder.Write("tex/other.txt", "");
        SavePicture(folder, "Textures/Stone/Wall.dds", RED);
        Start();
        program->OpenFolder(folder.Path());
        Settle();
    }

    static AssetBrowser& View() { return *program->assetbrowser; }

    static std::vector<String> Names() {
        std::vector<String> names;
        for (const FilePath& file : View().GetFiles()) names.push_back(StripDir(file.path));
        return names;
    }

    static std::multiset<String> Kids(const WString& path) {
        std::multiset<String> names;
        for (const auto& kid : View().FindNode(path)->GetKids()) names.insert(kid->GetText());
        return names;
    }

    static std::vector<std::shared_ptr<Widget>> Tiles() {
        auto tiles = View().fileView->GetContent()->GetKids();
        std::erase_if(tiles, [](const auto& tile) { return tile->GetHidden(); });
        return tiles;
    }

    static uint32_t ShownColor() {
        const auto image = Tiles().empty() ? nullptr : Tiles()[0]->GetKids()[0]->GetPixmap();
        return image ? image->ReadPixel(0, 0) : 0;
    }

    static void Mouse(int id, const iVec2& at) { program->window->SendEvent(id, id != EVENT_MOUSEMOVE, at.x, at.y); }

    /// Presses the first tile and moves onto a folder's row.
    static iVec2 DragTo(const WString& path) {
        const auto& tree = View().treeView;
        iVec2 point(100, 1);
        while (point.y < tree->GetSize().y && tree->GetNodeAtPoint(point.x, point.y) != View().FindNode(path))
            ++point.y;
        point += tree->GetPosition(true) + iVec2(0, 2);
        Mouse(EVENT_MOUSEDOWN, Tiles().at(0)->GetPosition(true) + 20);
        Mouse(EVENT_MOUSEMOVE, point);
        return point;
    }
};

TEST_F(Browser, FoldersAndPackagesAreBrowsedWithAHistory) {
    EXPECT_THAT(Kids(""), ElementsAre("Pack.ZIP", "Tex", "Textures", "tex"));
    EXPECT_THAT(Names(), ElementsAre("Pack.ZIP"));
    EXPECT_THAT(Kids("Textures"), ElementsAre("Loading..."));
    EXPECT_THAT(Kids("Tex"), ElementsAre());

    const std::pair<const char*, String> cases[] = {{"Tex", folder / "Tex/a.txt"},
                                                    {"tex", folder / "tex/other.txt"},
                                                    {"TEXTURES/stone", folder / "Textures/Stone/Wall.dds"},
                                                    {"Pack.ZIP", "top.txt"},
                                                    {"Pack.ZIP/Maps/Old", "Maps/Old/deep.txt"}};
    for (const auto& [path, file] : cases) {
        ASSERT_TRUE(View().SelectFolder(folder / path)) << path;
        EXPECT_EQ(View().GetFiles().at(0).path, file);
    }
    EXPECT_FALSE(View().SelectFolder("Pack.ZIP/Maps/Old"));
    EXPECT_FALSE(View().SelectFolder(folder.Path() + "Tex"));
    EXPECT_FALSE(View().GoForward());
    EXPECT_TRUE(View().GoBack() && View().GoBack() && View().GoForward());
    EXPECT_THAT(Names(), ElementsAre("top.txt"));
}

TEST_F(Browser, SearchesIgnoreCaseAndLinkCyclesAndEndWithAnEmptyText) {
    fs::create_directory_symlink("..", (folder / "Tex/Loop").c_str());
    const std::pair<const char*, std::vector<String>> cases[] = {
        {" WALL", {"Wall.dds"}}, {"*P.txt**", {"deep.txt", "top.txt"}}, {"Stone", {}}, {" ", {"Pack.ZIP"}}};
    for (const auto& [text, names] : cases) {
        EmitEvent(EVENT_WIDGETACTION, View().searchField, 0, 0, 0, 0, 0, nullptr, text);
        EXPECT_EQ(Names(), names) << text;
    }
    EXPECT_TRUE(printed.Contains("2 files found in "));
}

TEST_F(Browser, TheTreeAndTheViewFollowTheDisk) {
    View().SelectFolder("Textures/Stone");
    ASSERT_TRUE(PumpUntil([] { return ShownColor() == RED; }));
    SavePicture(folder, "Textures/Stone/Wall.dds", BLUE);
    EXPECT_TRUE(PumpUntil([] { return ShownColor() == BLUE; }));

    fs::remove_all("Tex");
    fs::rename("Textures/Stone/Wall.dds", "Textures/Stone/Floor.dds");
    ASSERT_TRUE(PumpUntil([] { return Names() == std::vector<String>{"Floor.dds"}; }));
    EXPECT_THAT(Kids(""), ElementsAre("Pack.ZIP", "Textures", "tex"));
    EXPECT_THAT(Kids("Textures/Stone"), ElementsAre());

    fs::rename("Textures", "Images");
    fs::rename("Pack.ZIP", "Images/Moved.zip");
    ASSERT_TRUE(PumpUntil([] { return View().FindNode("Images/Moved.zip/Maps"); }));
    EXPECT_EQ(View().GetFiles().at(0).path, folder / "Images/Stone/Floor.dds");

    fs::create_directory("New");
    fs::remove_all("Images");
    ASSERT_TRUE(PumpUntil([] { return !View().FindNode("Images"); }));
    EXPECT_THAT(Kids(""), ElementsAre("New", "tex"));
    EXPECT_EQ(View().GetCurrentPath(), folder.Path());
}

TEST_F(Browser, ThumbnailsFollowTheFilesThatTheyAreDrawnFrom) {
    folder.Write("Textures/Stone/Paint.json", R"({"material": {"texture0": "Wall.dds"}})");
    folder.Write("Textures/Paint.json", R"({"material": {"texture0": "Stone/Wall.dds"}})");
    const fs::path box = "/usr/share/assimp/models/glTF2/BoxTextured-glTF";
    fs::create_directory("Models");
    fs::copy_file(box / "BoxTextured.gltf", "Models/Box.gltf");
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"Textures/Stone", [&] { SavePicture(folder, "Textures/Stone/Wall.dds", BLUE); }},
        {"Textures", [&] { SavePicture(folder, "Textures/Stone/Wall.dds", RED); }},
        {"Models", [&] { fs::copy_file(box / "BoxTextured0.bin", "Models/BoxTextured0.bin"); }},
    };
    const auto color = [] {
        const auto image = Tiles().empty() ? nullptr : Tiles()[0]->GetKids()[0]->GetPixmap();
        return image ? image->ReadPixel(image->size.x / 2, image->size.y / 2) : 0;
    };
    for (const auto& [shown, change] : cases) {
        View().SelectFolder(shown);
        ASSERT_TRUE(PumpUntil([&] { return color() != 0; })) << shown;
        const uint32_t before = color();
        change();
        EXPECT_TRUE(PumpUntil([&] { return color() != before; })) << shown;
    }
}

TEST_F(Browser, OpeningAFileNeverRunsIt) {
    fs::copy_file("/bin/true", "Tex/a picture");
    View().SelectFolder("Tex");
    EmitEvent(EVENT_DOUBLECLICK, Tiles().at(0));
    EXPECT_TRUE(printed.Contains("Error: No application opens \"Tex/a picture\""));
}

TEST_F(Browser, DraggedFilesMoveOnlyIntoOtherFoldersOnDisk) {
    View().Search("a.txt");
    Mouse(EVENT_MOUSEUP, DragTo("Tex"));
    Mouse(EVENT_MOUSEUP, DragTo("Pack.ZIP"));
    const iVec2 point = DragTo("Textures");
    program->window->SendEvent(EVENT_KEYDOWN, KEY_ESCAPE);
    Mouse(EVENT_MOUSEUP, point);
    EXPECT_TRUE(boxes.empty());
    EXPECT_EQ(ReadBytes("Tex/a.txt"), "a");

    Mouse(EVENT_MOUSEUP, DragTo("Textures"));
    EXPECT_EQ(ReadBytes("Textures/a.txt"), "a");
    EXPECT_FALSE(fs::exists("Tex/a.txt"));

    View().SelectFolder("Pack.ZIP");
    Mouse(EVENT_MOUSEUP, DragTo("Tex"));
    EXPECT_EQ(ReadBytes("Tex/top.txt"), "top");
}

TEST_F(Browser, AMovedFolderIsSelectedAndHasOneNode) {
    EmitEvent(EVENT_WIDGETDROP, View().FindNode("Tex"), 0, 0, 0, 0, 0, View().FindNode("Textures"));
    EXPECT_EQ(View().GetCurrentPath(), folder / "Textures/Tex");

    const TempFolder outside;
    outside.Write("Dropped/b.txt", "b");
    EmitEvent(EVENT_FILEDROP, program->window, 0, 0, 0, 0, 0, nullptr, outside / "Dropped");
    ASSERT_TRUE(PumpUntil([] { return View().FindNode("Dropped"); }));
    EXPECT_THAT(Kids(""), ElementsAre("Dropped", "Pack.ZIP", "Textures", "tex"));
    EXPECT_THAT(Kids("Textures"), ElementsAre("Stone", "Tex"));
    EXPECT_THAT(Names(), ElementsAre("a.txt"));
}

TEST_F(Browser, OnlyFilesInViewGetTilesAndThumbnails) {
    const String picture = SavePicture(folder, "Many/1000.dds", GREEN);
    for (int i = 1001; i < 2000; ++i) fs::create_hard_link(picture.c_str(), ("Many/" + String(i) + ".dds").c_str());
    program->OpenFolder(folder.Path());
    ASSERT_TRUE(View().RevealFile(folder / "Many/1999.dds"));

    const auto tiles = Tiles();
    EXPECT_LE(View().fileView->GetContent()->GetKids().size(), 30u);
    EXPECT_EQ(Cast<FilePath>(tiles.back()->GetAttachedObject())->path, folder / "Many/1999.dds");
    EXPECT_EQ(tiles.back()->GetColor(), View().fileView->GetColor(COLOR_SELECTION));
    ASSERT_TRUE(PumpUntil([&] { return tiles.back()->GetKids()[0]->GetPixmap(); }));
    EXPECT_LE(LoadDir(GetThumbnailCacheFolder() + "/128_dds" + (folder / "Many")).size(), 2 * 60u);
}

TEST_F(Browser, RestingOnATileShowsAPreviewInsideTheScreen) {
    program->window->SetShape(850, 300, 1050, 720);
    program->window->Activate();
    const auto tile = Tiles().at(0);
    Mouse(EVENT_MOUSEMOVE, tile->GetPosition(true) + 20);
    ASSERT_TRUE(PumpUntil([] { return program->popupPreview; }));
    const auto popup = program->popupPreview->GetPopupWindow();
    EXPECT_FALSE(popup->GetHidden());
    EXPECT_TRUE(popup->GetInterfaces().at(0)->GetRoot()->FindChild("Pack.ZIP"));
    EXPECT_EQ(popup->GetPosition(), iVec2(850, 300) + tile->GetPosition(true) + iVec2(tile->GetSize().x + 4, -4));

    program->popupPreview->Show(FilePath("top.txt"), {900, 600, 100, 100});
    EXPECT_EQ(popup->GetPosition() + popup->GetSize(), iVec2(850 + 900 - 4, 300 + 700 + 4));
    Mouse(EVENT_MOUSEMOVE, {5, 300});
    EXPECT_TRUE(popup->GetHidden());
}

TEST_F(Browser, FolderSplitterAndThumbnailSizeAreRemembered) {
    View().SelectFolder("Tex");
    View().splitter->SetOffset(350);
    program->SettingsGroup("assetBrowser")["thumbnailSize"] = -1000;
    Start();
    EXPECT_THAT(Names(), ElementsAre("a.txt"));
    EXPECT_EQ(View().splitter->GetOffset(), 350);
    EXPECT_EQ(Tiles().at(0)->GetKids()[0]->GetSize(), iVec2(64, 64));

    EmitEvent(EVENT_WIDGETACTION, View().thumbnailSlider, 15);
    Start();
    EXPECT_EQ(Tiles().at(0)->GetKids()[0]->GetSize(), iVec2(256, 256));

    program->CloseFolder();
    EXPECT_TRUE(View().splitter->GetHidden());
    EXPECT_FALSE(View().SelectFolder({}));
}

} // namespace
} // namespace BrelkEngine::Testing
