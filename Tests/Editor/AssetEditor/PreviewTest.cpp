#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Plugin.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/GUI/Window.h"
#include "Classes/Models/Mesh.h"
#include "Editor/EditorEvents.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/Support/Folders.h"

#include <malloc.h>

namespace BrelkEngine::Testing {
namespace {

using Editor::ModelEditor;

constexpr const char* FOREIGN_BOX = "/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb";
constexpr uint32_t CYAN = 0x00FFFF;

/// Asset editors on a real screen, under the validation layers.
class PreviewTest : public testing::Test {
protected:
    void SetUp() override {
        StartDesktop();
        EnableValidation();
        SetMultithreading(false);
        parent = CreateWindow("Parent", 0, 0, 64, 64, GetDisplays().at(0), WINDOW_TITLEBAR);
    }

    void TearDown() override { EXPECT_EQ(TakeValidationMessages(), ""); }

    std::shared_ptr<ModelEditor> Open(const String& path) {
        auto editor = std::make_shared<ModelEditor>();
        EXPECT_TRUE(editor->BuildWindow(parent) && editor->OpenFile(path) && WaitUntilShown(editor->window));
        return editor;
    }

    /// Renders only what the editors ask for, so that a missing request shows.
    bool RunUntil(const std::function<bool()>& condition) {
        return PumpUntil(
            [&] {
                while (PeekEvent())
                    if (const Event event = WaitEvent(); event.id == Editor::EVENT_ASSETEDITORREDRAW)
                        Cast<ModelEditor>(event.source)->RenderPreview();
                return condition();
            },
            120000);
    }

    static bool Shows(const ModelEditor& editor, uint32_t color) {
        return std::ranges::count(TakeScreenshot(editor.viewportWindow).pixels, color) > 100;
    }

    std::shared_ptr<Plugin> imageReader = LoadPlugin(BinFolder() + "/Plugins/FITextureLoader.so");
    std::shared_ptr<Window> parent;
    TempFolder folder;
};

TEST_F(PreviewTest, AClickedMeshIsOutlinedInItsOwnWindow) {
    const auto other = Open(
        folder.Write("red.json", R"({"material": {"color": [1, 0, 0, 1], "shaderFamily": "Shaders/Unlit.json"}})"));
    other->window->SetShape(0, 600, 760, 400);
    const auto editor = Open(FOREIGN_BOX);
    editor->window->SetShape(800, 0, 760, 400);
    ASSERT_TRUE(RunUntil([&] { return editor->viewportWindow->ClientSize().x < 400 && Shows(*other, RED); }));

    const iVec2 middle = editor->viewportWindow->ClientSize() / 2;
    ClickAt(editor->viewportWindow, middle.x, middle.y);
    ASSERT_TRUE(RunUntil([&] { return Shows(*editor, CYAN); }));
    EXPECT_TRUE(Cast<Mesh>(editor->hierarchyTree->GetSelectedNode()->GetAttachedObject()));
    EXPECT_TRUE(Shows(*other, RED) && !Shows(*other, CYAN));

    // A drag whose button is up again must not hold the editor.
    editor->NavigateView(middle);
    ClickAt(editor->viewportWindow, 2, 2);
    EXPECT_TRUE(RunUntil([&] { return !Shows(*editor, CYAN); }));
    EXPECT_FALSE(editor->hierarchyTree->GetSelectedNode());
}

TEST_F(PreviewTest, OpeningAndClosingLeaksNothing) {
    const String files[] = {FOREIGN_BOX, folder.Write("plain.json", R"({"material": {}})"),
                            RepositoryFolder() + "/Examples/Textures/Bricks.png"};
    const auto editor = Open(files[0]);
    const auto cycle = [&](int times) {
        for (int i = 0; i < times; ++i) {
            ASSERT_TRUE(editor->CloseFile() && editor->OpenFile(files[i % std::size(files)]));
            ASSERT_TRUE(RunUntil([] { return true; }));
        }
    };
    const auto allocated = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    cycle(9);
    const size_t bytes = allocated(), descriptors = LoadDir("/proc/self/fd").size(), listeners = Core::CountListeners();
    cycle(51);
    EXPECT_LT(allocated(), bytes + (1 << 20));
    EXPECT_LE(LoadDir("/proc/self/fd").size(), descriptors);
    EXPECT_LE(Core::CountListeners(), listeners);
}

} // namespace
} // namespace BrelkEngine::Testing
