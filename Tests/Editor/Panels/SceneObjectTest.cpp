#include "Editor/Panels/SceneObject.h"
#include "Classes/GUI/Widgets/ButtonStrip.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/VectorEdit.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Scene.h"
#include "Editor/AssetEditor/PropertyRows.h"
#include "Editor/Panels/SceneBrowser.h"
#include "Editor/Panels/Toolbar.h"
#include "Tests/Editor/Panels/PanelHost.h"
#include "Tests/Engine/Support/RunLua.h"

namespace BrelkEngine::Testing {
namespace {

using namespace Editor;
using SceneTree = PanelHost;
using SceneWithoutTree = EditorTest;

constexpr int NEW = 0, OPEN = 1, SAVE = 2;

/// A table that carries a lamp.
void AddFurniture() {
    const auto table = CreatePivot(program->world), lamp = CreatePivot(program->world);
    table->name = "Table";
    lamp->name = "Lamp";
    lamp->SetParent(table);
    program->scene->entities.push_back(table);
}

TEST_F(SceneTree, FollowsTheSceneThatTheToolbarSavesClearsAndOpens) {
    const auto strip = program->toolbar->fileStrip;
    const auto layer = program->scenebrowser->layerNode;
    const auto tree = program->scenebrowser->tree;
    AddFurniture();
    chosenPath = folder / "room.json";
    for (const int button : {SAVE, NEW, OPEN}) ClickItem(strip, button);

    ASSERT_EQ(layer->GetKids().size(), 1u);
    const auto table = layer->GetKids()[0];
    const std::weak_ptr<Entity> lamp = program->scene->entities.at(0)->GetKids().at(0);
    const auto object = CreateSceneObject(lamp.lock());
    ASSERT_THAT(table->GetKids(), testing::ElementsAre(object->node));
    EXPECT_EQ(object->GetParent()->node->GetText(), "Table");
    EXPECT_FALSE(object->GetParent()->GetParent());

    object->SetName("Candle");
    EXPECT_TRUE(lamp.lock()->name == "Candle" && object->node->GetText() == "Candle");
    object->SetSelected(true);
    EXPECT_TRUE(tree->GetSelectedNode() == object->node && object->node->AreAncestorsExpanded());

    const iVec2 secondRow = tree->GetPosition(true) + iVec2(150, tree->GetRowHeight() * 3 / 2);
    Click(program->window, secondRow, 1, 2);
    EXPECT_TRUE(table->GetCollapsed());

    EXPECT_TRUE(RunLua("program.scenebrowser = assert(program.scenebrowser)"));

    ClickItem(strip, NEW);
    EXPECT_TRUE(layer->GetKids().empty());
    EXPECT_TRUE(lamp.expired());
}

TEST_F(SceneTree, ShowsAModelThatWasOpened) {
    chosenPath = RepositoryFolder() + "/Examples/Models/Signpost.gltf";
    ClickItem(program->toolbar->fileStrip, OPEN);
    ASSERT_EQ(program->scene->entities.size(), 1u);
    const auto object = Cast<SceneObject>(program->scene->entities[0]->editorData);
    ASSERT_TRUE(object);
    EXPECT_THAT(program->scenebrowser->layerNode->GetKids(), testing::ElementsAre(object->node));
}

TEST_F(SceneTree, AnEditedComponentLeavesNegativeOnesAlone) {
    auto& sheet = *program->scenebrowser->propertyGrid;
    for (const char* row : {"Position", "Rotation", "Scale"}) {
        sheet.SetPropertyValue("Transform", row, Vec3(1, 2, -5));
        const auto editor = sheet.FindGroup("Transform")->FindProperty(row);
        Click(Cast<VectorEdit>(editor)->GetSpinners()[0]);
        Xdotool("key ctrl+a");
        TypeText("-3");
        Xdotool("key Return");
        EXPECT_TRUE(RunUntil([&] { return GetVector(editor) == Vec3(-3, 2, -5); })) << row << GetVector(editor);
    }
}

TEST_F(SceneWithoutTree, ObjectsWorkWithoutNodesInScriptsToo) {
    Start();
    AddFurniture();
    ASSERT_TRUE(program->scene->Save(folder / "room.json"));
    const auto loaded = program->LoadScene(folder / "room.json");
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(Cast<SceneObject>(loaded->entities.at(0)->GetKids().at(0)->editorData));

    EXPECT_TRUE(RunLua(R"(
        assert(program.scenebrowser == nil)
        local parent, kid = CreatePivot(program.world), CreatePivot(program.world)
        kid:SetParent(parent)
        local object = CreateSceneObject(kid, false)
        assert(object:GetParent() == nil)
        CreateSceneObject(parent)
        object:SetSelected(true)
        object:GetParent():SetName("Shelf")
        assert(parent.name == "Shelf")
    )"));
}

} // namespace
} // namespace BrelkEngine::Testing
