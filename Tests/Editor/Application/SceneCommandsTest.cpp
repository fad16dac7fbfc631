#include "Classes/Files/FileSystem.h"
#include "Tests/Editor/Support/EditorTest.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;

/// Works on the scene as a level designer does: by menu commands, and by scripts.
class SceneCommands : public EditorTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(Start());
        ChangeDir(folder.Path());
    }

    void Run(const char* command, const String& path) {
        chosenPath = path;
        program->ProcessMenuCommand(command);
    }

    const String copy = folder / "copy.json";
};

TEST_F(SceneCommands, WhatIsNoSceneIsRefused) {
    for (const char* contents : {R"({"material": {"color": [1, 0, 0, 1]}})", R"({"currentPath": "", "converters": []})",
                                 R"({"scene": 0, "scenes": [{}]})", "[]"}) {
        const int errors = printed.Count("Error: ");
        Run("Open File", folder.Write("other.json", contents));
        EXPECT_EQ(printed.Count("Error: "), errors + 1) << contents;
    }
    Run("Save", copy);
    EXPECT_EQ(Json::parse(ReadBytes(copy)).size(), 1u);
    EXPECT_EQ(printed.Count("File loaded in "), 0);
}

} // namespace
} // namespace BrelkEngine::Testing
