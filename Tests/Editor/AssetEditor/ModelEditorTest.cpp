#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/PropertyGroup.h"
#include "Classes/GUI/Widgets/Spinner.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/GUI/Widgets/VectorEdit.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Color.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Scene.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/EditorMain.h"
#include "Tests/Editor/Support/EditorTest.h"
#include "Tests/Support/WaitUntil.h"

#include <filesystem>

namespace BrelkEngine::Testing {
namespace {

using Core::MessageAnswer;
using Editor::program;

constexpr const char* FOREIGN_BOX = "/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb";
constexpr const char* UNFILTERED = R"({"metaInfo": {"texture": {"filter": 0}}})";
constexpr const char* PLAIN_MATERIAL = R"({"material": {"metallic": 0.25}})";

class ModelEditorTest : public EditorTest {
protected:
    void SetUp() override { Start(); }

    bool Open(const String& name, const std::shared_ptr<Package>& package = nullptr) {
        editor = program->assetbrowser->OpenAssetEditor(package ? name : folder / name, package);
        Settle();
        return editor != nullptr;
    }

    bool OpenBox() { return CopyFile(FOREIGN_BOX, folder / "box.glb") && Open("box.glb"); }

    String WriteImage(const String& name, uint32_t color) {
        const auto image = CreatePixmap(16, 8);
        image->Fill(color);
        EXPECT_TRUE(image->Save(folder.Write(name, "")));
        return folder / name;
    }

    /// Picks an entry of whichever menu bar is shown.
    void Command(const WString& text) {
        for (const auto& bar : {editor->modelMenu, editor->materialMenu, editor->textureMenu})
            if (const auto item = bar->FindChild(text); item && !bar->GetHidden()) {
                EmitEvent(EVENT_WIDGETACTION, bar, 0, 0, 0, 0, 0, item);
                return Settle();
            }
        ADD_FAILURE() << "No menu entry " << text;
    }

    /// The editor of a row, in the grid that shows that group.
    std::shared_ptr<Widget> Row(const WString& group, const WString& label) {
        for (const auto& grid : {editor->entityGrid, editor->meshGrid, editor->materialGrid, editor->textureGrid})
            if (editor->modelInstance && !grid->GetHidden() && grid->FindGroup(group))
                return grid->FindGroup(group)->FindProperty(label);
        return editor->propertiesGrid->FindGroup(group)->FindProperty(label);
    }

    void Enter(const std::shared_ptr<Widget>& row, double value) {
        row->SetValue(value);
        EmitEvent(EVENT_WIDGETACTION, row);
    }

    void Pick(const std::shared_ptr<Widget>& row, const WString& item) {
        const auto found = std::ranges::find(row->GetItems(), item, &WidgetItem::text);
        ASSERT_NE(found, row->GetItems().end()) << item;
        row->SelectItem(int(found - row->GetItems().begin()));
        EmitEvent(EVENT_WIDGETSELECT, row, row->GetSelectedItem());
    }

    /// Writes a file as another program does, and has the editor hear of it.
    void ChangeOutside(const String& name, std::string_view bytes) {
        SetFileTime(folder.Write(name, bytes), ++outsideTime);
        TellOfChange(name);
    }

    void TellOfChange(const String& name) {
        EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, folder / name);
        Settle();
    }

    /// Selects the first row of the hierarchy that stands for an object of this kind.
    template <class Kind>
    std::shared_ptr<Kind> SelectFirst(std::shared_ptr<Widget> below = nullptr) {
        for (const auto& row : (below ? below : editor->hierarchyTree->GetRoot())->GetKids()) {
            if (auto object = Cast<Kind>(row->GetAttachedObject()))
                return editor->Select(Cast<TreeViewNode>(row)), object;
            if (auto object = SelectFirst<Kind>(row)) return object;
        }
        return nullptr;
    }

    std::shared_ptr<Editor::ModelEditor> editor;
    int64_t outsideTime = 1000;
};

TEST_F(ModelEditorTest, OneWindowServesEachKindAndRefusesWhatItCannotRead) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    WriteImage("wall.PNG", Rgba(1, 2, 3));
    for (const char* name : {"bad.glb", "bad.dds", "bad.json", "notes.txt"}) {
        folder.Write(name, "{ damaged");
        EXPECT_FALSE(Open(name)) << name;
    }
    EXPECT_TRUE(printed.Contains("Error: Failed to load model"));

    ASSERT_TRUE(OpenBox());
    EXPECT_EQ(Row("Model Summary", "Polygons")->GetText(), "12");
    EXPECT_EQ(Row("Model Summary", "Texture format")->GetText(), "PNG");
    Command("Close Window");
    ASSERT_TRUE(Open("wall.PNG"));
    EXPECT_EQ(Row("Texture", "Size")->GetText(), "16 x 8");
    EXPECT_EQ(editor->tabber->CountItems(), 1);
    Command("Close Window");
    ASSERT_TRUE(Open("wall.json") && Open("wall.json"));
    EXPECT_EQ(Row("Material", "Metalness")->GetValue(), 0.25);
    EXPECT_TRUE(editor->textureView->GetHidden());
    EXPECT_EQ(program->assetEditors.size(), 1u);
}

TEST_F(ModelEditorTest, WireframeIsASwitchForModelsAndAChoiceForMaterials) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "box.glb"));
    for (const auto& [name, stays] : {std::pair("box.glb", false), {"wall.json", true}}) {
        ASSERT_TRUE(Open(name));
        for (const bool on : {true, stays}) {
            Command("Wireframe");
            EXPECT_EQ(editor->materialMenu->FindChild("Wireframe")->GetState() == STATE_ON, on) << name;
        }
    }
}

TEST_F(ModelEditorTest, EachAnswerToTheClosingQuestionDoesWhatItSays) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    for (const auto& [given, metalness] : {std::pair(MessageAnswer::No, 0.25), {MessageAnswer::Yes, 0.75}}) {
        ASSERT_TRUE(Open("wall.json"));
        Enter(Row("Material", "Metalness"), 0.75);
        EXPECT_EQ(editor->window->GetText(), "wall.json*");

        answer = MessageAnswer::Cancel;
        EmitEvent(EVENT_QUIT);
        while (PeekEvent()) EXPECT_TRUE(Editor::ProcessNextEvent());
        EXPECT_EQ(boxes.back().text, "Save changes to \"wall.json\" before closing?");
        EXPECT_FALSE(editor->window->GetHidden());

        answer = given;
        Command("Close Window");
        EXPECT_TRUE(editor->window->GetHidden());
        EXPECT_FALSE(FindCachedAsset(folder / "wall.json"));
        EXPECT_EQ(LoadMaterial(folder / "wall.json")->GetMetalness(), metalness);
    }
}

TEST_F(ModelEditorTest, ClosingKeepsAValueThatIsStillBeingTyped) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    ASSERT_TRUE(Open("wall.json"));
    const auto field = Row("Material", "Metalness")->GetKids().back();
    field->Activate();
    field->SetText("");
    editor->window->SendEvent(EVENT_KEYCHAR, '1');
    EXPECT_TRUE(editor->CloseFile());
    EXPECT_EQ(LoadMaterial(folder / "wall.json")->GetMetalness(), 1);
}

class ScaledModelEditorTest : public ModelEditorTest {
protected:
    ScaledModelEditorTest() { desktop.monitor.scale = 2; }
};

TEST_F(ScaledModelEditorTest, SidePanesGrowWithTheDisplayScale) {
    ASSERT_TRUE(OpenBox());
    EXPECT_EQ(program->assetbrowser->splitter->GetOffset(), 600);
    editor->Select(Cast<TreeViewNode>(editor->hierarchyTree->GetRoot()->GetKids().back()));
    EXPECT_NEAR(editor->propertiesGrid->GetSize().x, 720, 20);
    EXPECT_NEAR(editor->entityGrid->GetSize().x, 720, 20);
    EXPECT_GE(editor->entityGrid->GetSize().y, 480 - 20) << "its smallest size";
}

TEST_F(ModelEditorTest, SaveAsMovesTheDocumentUnlessItFails) {
    ASSERT_TRUE(OpenBox());
    SelectFirst<Material>();
    Enter(Row("Material", "Roughness"), 0.5);
    chosenPath = folder / "missing/copy.glb";
    Command("Save As");
    EXPECT_TRUE(printed.Contains("Error: Failed to save file \"" + chosenPath + "\""));
    EXPECT_EQ(editor->window->GetText(), "box.glb*");

    chosenPath = folder / "copy.glb";
    Command("Save As");
    Enter(Row("Material", "Roughness"), 0.125);
    Command("Save");
    EXPECT_EQ(editor->window->GetText(), "copy.glb");
    EXPECT_EQ(ReadBytes(folder / "box.glb"), ReadBytes(FOREIGN_BOX));
    Command("Close Window");
    ASSERT_TRUE(Open("copy.glb"));
    const auto material = SelectFirst<Material>();
    EXPECT_EQ(material->GetRoughness(), 0.125f);
    EXPECT_TRUE(material->GetTexture());
}

TEST_F(ModelEditorTest, FilesThatCannotBeWrittenInPlaceAskForAName) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    ASSERT_EQ(std::system(("cd '" + folder.Path() + "' && zip -qm pack.zip wall.json").c_str()), 0);
    const String legacy = ReadBytes(folder.Write("old.mat", "diffuse=1,0,0,1\n"));
    const auto mounted = LoadPackage(folder / "pack.zip");
    for (const auto& [name, package] :
         {std::pair("wall.json", mounted), {"wall.json", nullptr}, {"old.mat", nullptr}}) {
        ASSERT_TRUE(Open(name, package));
        fileRequests.clear();
        Command("Save");
        EXPECT_EQ(fileRequests.size(), 1u) << name;
    }
    EXPECT_EQ(program->assetEditors.size(), 2u) << "a search finds the entry under another path";
    EXPECT_EQ(ReadBytes(folder / "old.mat"), legacy);
    EXPECT_EQ(FileType(folder / "wall.json", false), FILE_NONE);
}

TEST_F(ModelEditorTest, AMaterialKeepsItsTextureAndSettings) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    ASSERT_TRUE(Open("wall.json"));
    Pick(Row("Textures", "Normal"), "Browse...");
    EXPECT_FALSE(editor->IsModified());
    chosenPath = WriteImage("bumps.png", Rgba(128, 128, 255));
    Pick(Row("Textures", "Normal"), "Browse...");
    Enter(Row("Material", "Offset"), -0.5);
    Row("Material", "Alpha mask")->SetState(true);
    EmitEvent(EVENT_WIDGETACTION, Row("Material", "Alpha mask"), 1);
    Command("Save");
    Command("Close Window");

    ASSERT_TRUE(Open("wall.json"));
    const auto material = Cast<Material>(editor->asset);
    EXPECT_EQ(material->GetTexture(TEXTURE_NORMAL)->GetPath(), chosenPath);
    EXPECT_EQ(material->GetDisplacement().y, -0.5f);
    EXPECT_TRUE(material->GetAlphaMask());
    Pick(Row("Textures", "Normal"), "Edit...");
    ASSERT_EQ(program->assetEditors.size(), 2u);
    EXPECT_EQ(program->assetEditors[1]->window->GetText(), "bumps.png");
}

TEST_F(ModelEditorTest, AnOpenFileIsSavedWhereItWasMovedTo) {
    folder.Write("Materials/wall.json", R"({"material": {"texture0": "Textures/wall.png"}})");
    WriteImage("Textures/wall.png", Rgba(1, 2, 3));
    folder.Write("Other/notes.txt", "");
    program->OpenFolder(folder.Path());
    ASSERT_TRUE(Open("Materials/wall.json"));
    auto& browser = *program->assetbrowser;
    for (const char* moved : {"Materials", "Textures"})
        EmitEvent(EVENT_WIDGETDROP, browser.FindNode(moved), 0, 0, 0, 0, 0, browser.FindNode("Other"));
    Enter(Row("Material", "Roughness"), 0.5);
    Command("Save");
    EXPECT_EQ(FileType(folder / "Materials", false), FILE_NONE);
    const Json saved = LoadJson(folder / "Other/Materials/wall.json")["material"];
    EXPECT_EQ(saved["roughness"], 0.5);
    EXPECT_EQ(saved["texture0"], "Other/Textures/wall.png");

    // Another program may rename it too.
    ASSERT_TRUE(RenameFile(folder / "Other/Materials/wall.json", folder / "renamed.json"));
    EXPECT_TRUE(WaitUntil([&] {
        Settle();
        return editor->window->GetText() == "renamed.json";
    }));
}

TEST_F(ModelEditorTest, AnImageBecomesACompressedTextureWithMipmaps) {
    folder.Write("wall.png.meta", UNFILTERED);
    const auto heldWithoutImages = LoadTexture(WriteImage("wall.png", Rgba(255, 0, 0)));
    ASSERT_TRUE(Open("wall.png"));
    EXPECT_EQ(editor->textureView->GetSize(), iVec2(512));
    editor->window->SetSize(760, 400);
    Settle();
    EXPECT_LT(editor->textureView->GetSize().y, 400) << "all of it in view";
    Command("Build Mipmaps");
    EXPECT_EQ(Row("Texture", "Mipmap")->CountItems(), 5);
    Pick(Row("Texture", "Mipmap"), "2");
    EXPECT_EQ(editor->textureView->GetPixmap()->size, iVec2(8, 4));
    Pick(Row("Texture", "Format"), "BC7_UNORM_BLOCK");
    chosenPath = folder / "wall.dds";
    Command("Save");

    const auto saved = LoadTexture(chosenPath, LOAD_UNMANAGED);
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->GetFormat(), TEXTURE_BC7);
    EXPECT_EQ(saved->CountMipmaps(), 2); // the reader leaves out the level of 4 x 2
    EXPECT_EQ(saved->GetFilter(), TEXTUREFILTER_NEAREST);
    EXPECT_EQ(heldWithoutImages->GetPath(), folder / "wall.png");
}

TEST_F(ModelEditorTest, EveryFormatOnOfferCanBeSaved) {
    WriteImage("wall.png", Rgba(255, 0, 0));
    ASSERT_TRUE(Open("wall.png"));
    const auto formats = Row("Texture", "Format");
    for (const WidgetItem& item : std::vector(formats->GetItems())) {
        SCOPED_TRACE(item.text);
        Pick(formats, item.text);
        chosenPath = folder / String(item.text) + ".dds";
        Command("Save As");
        const auto saved = LoadPixmap(chosenPath, 0, 0, LOAD_UNMANAGED);
        ASSERT_TRUE(saved);
        EXPECT_GT(Red(saved->Convert(TEXTURE_RGBA)->ReadPixel(0, 0)), 250);
    }
    EXPECT_FALSE(printed.Contains("Error: "));
}

TEST_F(ModelEditorTest, ConvertingKeepsTexturesOfOneNameApart) {
    ASSERT_TRUE(OpenBox());
    const auto material = SelectFirst<Material>();
    const std::string unrelated = ReadBytes(WriteImage("wall.dds", Rgba(0, 0, 255)));
    folder.Write("a/wall.png.meta", UNFILTERED);
    material->SetTexture(LoadTexture(WriteImage("a/wall.png", Rgba(255, 0, 0))), TEXTURE_NORMAL);
    material->SetTexture(LoadTexture(WriteImage("b/wall.png", Rgba(0, 255, 0))), TEXTURE_EMISSION);
    Command("Convert Textures to KTX2");
    EXPECT_TRUE(printed.Contains("Error: Failed to successfully convert all textures."));
    EXPECT_FALSE(editor->IsModified());

    Command("Convert Textures to DDS");
    EXPECT_EQ(boxes.back().text, "Modified 3 textures in model.");
    EXPECT_EQ(material->GetTexture(TEXTURE_BASE)->GetPath(), folder / "box0.dds");
    EXPECT_EQ(material->GetTexture(TEXTURE_NORMAL)->GetFormat(), TEXTURE_BC5);
    EXPECT_EQ(material->GetTexture(TEXTURE_NORMAL)->GetFilter(), TEXTUREFILTER_NEAREST);
    EXPECT_EQ(ReadBytes(folder / "wall.dds"), unrelated);
    const auto emission =
        Editor::TextureInfo(*material->GetTexture(TEXTURE_EMISSION)).GetTexturePixmap()->Convert(TEXTURE_RGBA);
    EXPECT_GT(Green(emission->ReadPixel(0, 0)), 250);
    Command("Convert Textures to DDS");
    EXPECT_EQ(boxes.back().text, "Modified 0 textures in model.");
}

TEST_F(ModelEditorTest, SavingAModelAsksAboutTextureEditsThatItCannotHold) {
    ASSERT_TRUE(OpenBox());
    SelectFirst<Texture>();
    Pick(Row("Texture", "Format"), "R16G16B16A16_SFLOAT");
    answer = MessageAnswer::Cancel;
    Command("Save");
    EXPECT_TRUE(editor->IsModified());
    EXPECT_EQ(ReadBytes(folder / "box.glb"), ReadBytes(FOREIGN_BOX));
}

TEST_F(ModelEditorTest, SavingAModelNamesWhatItLosesAndWhatItBringsIn) {
    const String source = "/usr/share/assimp/models/glTF2/BoxTextured-glTF/BoxTextured", secret = folder / "secret.png";
    Json document = LoadJson(source + ".gltf");
    document["images"][0]["uri"] = "../secret.png";
    document["textures"][0].erase("sampler");
    document["cameras"].push_back(Json::object());
    const String path = folder.Write("models/box.gltf", document.dump());
    ASSERT_TRUE(CopyFile(source + "0.bin", folder / "models/BoxTextured0.bin"));
    WriteImage("secret.png", Rgba(1, 2, 3));

    ASSERT_TRUE(Open("models/box.gltf"));
    for (const auto given : {MessageAnswer::Cancel, MessageAnswer::Yes}) {
        answer = given;
        Command("Save");
        EXPECT_EQ(boxes.back().text, "This model contains cameras that will not be saved. These files from outside the "
                                     "project folder will be copied into it:\n\n" +
                                         secret + "\n\nDo you want to continue?");
        EXPECT_EQ(ReadBytes(path) == document.dump(), given == MessageAnswer::Cancel);
        EXPECT_EQ(ReadBytes(folder / "models/secret.png") == ReadBytes(secret), given == MessageAnswer::Yes);
    }
}

TEST_F(ModelEditorTest, WhatIsWrittenDuringAQuestionOfASaveIsNotLost) {
    ASSERT_TRUE(OpenBox());
    Cast<ModelBase>(editor->asset)->missing = {"cameras"};
    int questions = 0;
    Core::SetMessageBoxHandler([&](const Core::MessageBox&) {
        if (++questions > 1) return MessageAnswer::Cancel;
        SetFileTime(folder.Write("box.glb", "theirs"), ++outsideTime);
        return MessageAnswer::Yes;
    });
    Command("Save");
    EXPECT_EQ(questions, 2);
    EXPECT_EQ(ReadBytes(folder / "box.glb"), "theirs");
}

TEST_F(ModelEditorTest, TheHierarchyFollowsEdits) {
    ASSERT_TRUE(OpenBox());
    const auto root = SelectFirst<Entity>();
    const auto& position = Cast<VectorEdit>(Row("Transform", "Position"))->GetSpinners();
    Enter(position[0], -2);
    Enter(position[1], 3);
    EXPECT_EQ(root->GetPosition(), Vec3(-2, 3, 0));
    Command("Delete");
    EXPECT_EQ(boxes.back().text, "Cannot delete the model root.");

    Command("Collapse");
    const auto mesh = SelectFirst<Mesh>();
    Pick(Row("Mesh", "Material"), "New...");
    EXPECT_EQ(editor->FindNode(mesh)->GetText(), "Mesh 1: New material");
    Pick(Row("Mesh", "Material"), "Edit...");
    EXPECT_EQ(editor->hierarchyTree->GetSelectedNode()->GetAttachedObject(), mesh->material);

    editor->modelInstance->AddMesh(CreateBox(nullptr)->lods[0]->meshes[0], 1);
    SelectFirst<Mesh>();
    Command("Delete");
    EXPECT_FALSE(editor->FindNode(mesh));
    EXPECT_TRUE(editor->modelInstance->lods[0]->meshes.empty());
    EXPECT_EQ(editor->modelInstance->lods.at(1)->meshes.size(), 1u);
}

TEST_F(ModelEditorTest, AFailedSaveSaysWhyInOneBox) {
    SetFileMode(folder.Write("wall.json", PLAIN_MATERIAL), 0444);
    ASSERT_TRUE(OpenBox() && Open("wall.json"));
    boxes.clear();
    Command("Save");
    ASSERT_EQ(boxes.size(), 1u);
    EXPECT_EQ(boxes[0].text, "Failed to save file \"" + folder / "wall.json" + "\": \"wall.json\" is read-only");
}

TEST_F(ModelEditorTest, AChangeOnDiskAsksBeforeItTakesEdits) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    ASSERT_TRUE(Open("wall.json"));
    int64_t time = FileTime(folder / "wall.json");
    const auto change = [&](const String& text) {
        SetFileTime(folder.Write("wall.json", text), ++time);
        EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, folder / "wall.json");
        Settle();
        return Row("Material", "Metalness")->GetValue();
    };
    Enter(Row("Material", "Metalness"), 0.75);
    answer = MessageAnswer::Cancel;
    EXPECT_EQ(change(PLAIN_MATERIAL), 0.75);
    EXPECT_TRUE(boxes.empty()) << "the same bytes";
    EXPECT_EQ(change(R"({"material": {"metallic": 0.125}})"), 0.75);
    EXPECT_TRUE(editor->IsModified());
    EXPECT_EQ(boxes.back().enterKey, MessageAnswer::Cancel) << "which may have been meant for a field";
    program->Quit(); // would end the process
    EXPECT_EQ(boxes.size(), 2u);

    answer = MessageAnswer::Yes;
    EXPECT_EQ(change(R"({"material": {"metallic": 0.5}})"), 0.5);
    EXPECT_FALSE(editor->IsModified());
    EXPECT_EQ(change(PLAIN_MATERIAL), 0.25);
    EXPECT_EQ(boxes.size(), 3u) << "nothing to lose";

    answer = MessageAnswer::Cancel;
    const auto field = Row("Material", "Metalness")->GetKids().back();
    field->Activate();
    field->SetSelection(0, -1);
    field->KeyChar('1');
    EXPECT_EQ(change(R"({"material": {"metallic": 0.5}})"), 1) << "still being typed";
    EXPECT_EQ(boxes.size(), 4u);

    // Nothing may have told of the change yet.
    SetFileTime(folder.Write("wall.json", "theirs"), ++time);
    Command("Save");
    EXPECT_EQ(ReadBytes(folder / "wall.json"), "theirs");
    EXPECT_EQ(boxes.back().enterKey, MessageAnswer::Cancel);
}

TEST_F(ModelEditorTest, ChangesDuringAQuestionAskNoOther) {
    folder.Write("wall.json", PLAIN_MATERIAL);
    ASSERT_TRUE(Open("wall.json"));
    int questions = 0;
    for (const auto& [given, shown] : {std::pair(MessageAnswer::Cancel, 0.75), {MessageAnswer::Yes, 0.0625}}) {
        Core::SetMessageBoxHandler([&, given = given](const Core::MessageBox&) {
            ++questions;
            for (const char* metalness : {"0.25", "0.125", "0.0625"}) {
                const String text = String(R"({"material": {"metallic": )") + metalness + "}}";
                SetFileTime(folder.Write("wall.json", text), ++outsideTime);
                EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, folder / "wall.json");
            }
            return given;
        });
        Enter(Row("Material", "Metalness"), 0.75);
        ChangeOutside("wall.json", R"({"material": {"metallic": 0.5}})");
        EXPECT_EQ(Row("Material", "Metalness")->GetValue(), shown);
    }
    EXPECT_EQ(questions, 2);
}

TEST_F(ModelEditorTest, AChangedFileRefreshesTheWindowEvenWhenDamaged) {
    ASSERT_TRUE(OpenBox());
    int64_t time = FileTime(folder / "box.glb");
    for (const std::string& bytes : {std::string("damaged"), ReadBytes(FOREIGN_BOX)}) {
        const auto before = editor->modelInstance;
        SetFileTime(folder.Write("box.glb", bytes), ++time);
        EmitEvent(EVENT_FILECHANGE, nullptr, 0, 0, 0, 0, 0, nullptr, folder / "box.glb");
        Settle();
        EXPECT_EQ(editor->modelInstance == before, bytes == "damaged");
        EXPECT_EQ(SelectFirst<Mesh>()->material, SelectFirst<Material>());
    }
}

/// A triangle whose file names its geometry or its materials in another one.
String MakeGLTF(const char* buffer, float scale) {
    Json document = Json::parse(R"({"asset": {"version": "2.0"}, "scenes": [{"nodes": [0]}], "nodes": [{"mesh": 0}],
        "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}], "buffers": [{"byteLength": 36}],
        "bufferViews": [{"buffer": 0, "byteLength": 36}],
        "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"}]})");
    document["buffers"][0]["uri"] = buffer;
    document["nodes"][0]["scale"] = {scale, 1, 1};
    return document.dump();
}

std::string MakeBuffer(float width) {
    const float corners[] = {0, 0, 0, width, 0, 0, 0, 1, 0};
    return {reinterpret_cast<const char*>(corners), sizeof corners};
}

String MakeOBJ(int width) {
    return "mtllib part.mtl\nv 0 0 0\nv " + String(width) + " 0 0\nv 0 1 0\nusemtl Paint\nf 1 2 3\n";
}

std::string MakeSolid(int width) {
    return Json{{"collider", {{"subShapes", {{{"shape", "BOX"}, {"size", {width, 1, 1}}}}}}}}.dump();
}

TEST_F(ModelEditorTest, WhatAnotherProgramWritesToAnyFileOfAModelIsNeverLost) {
    const struct {
        const char *model, *changed;
        std::string newer;
        float width, red, solidWidth = 1;
    } cases[] = {
        {"part.gltf", "part.gltf", MakeGLTF("part.bin", 2), 2, 1},
        {"part.gltf", "part.bin", MakeBuffer(3), 3, 1},
        {"part.gltf", "part.phy", MakeSolid(4), 1, 1, 4},
        {"part.obj", "part.obj", MakeOBJ(2), 2, 0.5f},
        {"part.obj", "part.mtl", "newmtl Paint\nKd 0.25 1 1\n", 1, 0.25f},
    };
    for (const auto& [model, changed, newer, width, red, solidWidth] : cases) {
        const auto expectNewer = [&, width = width, red = red, solidWidth = solidWidth] {
            EXPECT_EQ(editor->modelInstance->GetCollider()->GetBounds().size.x, solidWidth);
            EXPECT_EQ(editor->modelInstance->GetBounds(BOUNDS_RECURSIVE).size.x, width);
            const auto material = SelectFirst<Mesh>()->material;
            EXPECT_EQ(material ? material->GetColor().x : 1, red);
        };
        for (const bool edited : {false, true}) {
            SCOPED_TRACE(String(changed) + (edited ? ", with edits" : ""));
            folder.Write("part.gltf", MakeGLTF("part.bin", 1));
            folder.Write("part.bin", MakeBuffer(1));
            folder.Write("part.obj", MakeOBJ(1));
            folder.Write("part.mtl", "newmtl Paint\nKd 0.5 1 1\n");
            folder.Write("part.phy", MakeSolid(1));
            ASSERT_TRUE(Open(model));
            if (edited) editor->SetModified();
            boxes.clear();
            answer = MessageAnswer::Cancel;
            ChangeOutside(changed, newer);
            EXPECT_EQ(boxes.size(), edited ? 1u : 0u);
            if (!edited) expectNewer();

            Command("Save");
            EXPECT_EQ(boxes.size(), edited ? 2u : 0u);
            if (edited) {
                EXPECT_TRUE(boxes.back().text.Contains(changed)) << boxes.back().text;
                EXPECT_EQ(ReadBytes(folder / changed), newer);
            }
            answer = MessageAnswer::No;
            Command("Close Window");
            ASSERT_TRUE(Open(model));
            expectNewer();

            // The files of a save are watched like those that were opened.
            answer = MessageAnswer::Yes;
            Command("Save");
            const auto saved = editor->modelInstance;
            ChangeOutside(changed, ReadBytes(folder / changed) + "\n");
            EXPECT_NE(editor->modelInstance, saved);
            Command("Close Window");
        }
    }
}

TEST_F(ModelEditorTest, CoarserLevelsOfDetailAreFollowedAndStay) {
    for (const char* name : {"part.obj", "part_LOD1.obj"}) folder.Write(name, MakeOBJ(1));
    folder.Write("part.mtl", "newmtl Paint");
    ASSERT_TRUE(Open("part.obj"));
    const auto getWidth = [&](int level) {
        return editor->modelInstance->lods.at(level)->meshes[0]->GetBounds().size.x;
    };
    ChangeOutside("part_LOD1.obj", MakeOBJ(3));
    EXPECT_EQ(getWidth(1), 3);
    Command("Save");
    EXPECT_TRUE(boxes.empty()) << boxes.back().text;
    ChangeOutside("part_LOD2.obj", MakeOBJ(4));
    EXPECT_EQ(getWidth(2), 4);

    chosenPath = folder / "copy.obj";
    Command("Save As");
    EXPECT_TRUE(boxes.back().text.Contains("coarser levels of detail"));
}

TEST_F(ModelEditorTest, AnExportIsReadOnceItIsComplete) {
    folder.Write("part.gltf", MakeGLTF("part.bin", 1));
    folder.Write("part.bin", MakeBuffer(1));
    ASSERT_TRUE(Open("part.gltf"));
    const auto before = editor->modelInstance;
    const String newer = MakeGLTF("new.bin", 1);
    ChangeOutside("part.gltf", newer);
    ChangeOutside("new.bin", MakeBuffer(2).substr(0, 20));
    EXPECT_EQ(editor->modelInstance, before);
    answer = MessageAnswer::Cancel;
    Command("Save");
    EXPECT_EQ(ReadBytes(folder / "part.gltf"), newer);

    // Some programs write under another name first.
    const WString target = folder / "new.bin", temporary = folder.Write("new.tmp", MakeBuffer(2));
    ASSERT_TRUE(DeleteFile(target) && RenameFile(temporary, target));
    EmitEvent(EVENT_FILERENAME, nullptr, target.GetSize(), 0, 0, 0, 0, nullptr, target + temporary);
    Settle();
    EXPECT_EQ(editor->modelInstance->GetBounds(BOUNDS_RECURSIVE).size.x, 2);
}

TEST_F(ModelEditorTest, ADocumentIsFollowedWhateverFolderIsOpen) {
    folder.Write("project/Brelk.json", "{}");
    folder.Write("other/Brelk.json", "{}");
    folder.Write("project/part.obj", MakeOBJ(1));
    folder.Write("project/part.mtl", "newmtl Paint");
    program->OpenFolder(folder / "other");
    ASSERT_TRUE(Open("project/part.obj"));
    const std::pair<const char*, std::function<bool()>> cases[] = {
        {"0.5", [] { return true; }},
        {"0.25", [&] { return program->OpenFolder(folder / "project"); }},
        {"0.125", [] { return program->CloseFolder(); }},
        {"0.75", [&] { return program->OpenFolder(folder / "other"); }},
    };
    for (const auto& [red, prepare] : cases) {
        ASSERT_TRUE(prepare());
        folder.Write("project/part.mtl", String("newmtl Paint\nKd ") + red + " 1 1");
        EXPECT_TRUE(WaitUntil([&] { return Settle(), SelectFirst<Material>()->GetColor().x == std::stof(red); }))
            << red;
    }
}

TEST_F(ModelEditorTest, AMaterialKeepsThePicturesOfItsOwnProject) {
    const String wall = R"({"material": {"texture0": "Textures/wall.png", "texture1": "Textures/bumps.png"}})";
    folder.Write("project/Materials/wall.json", wall);
    for (const char* name : {"project/Textures/wall.png", "other/Textures/wall.png", "other/Textures/bumps.png"})
        WriteImage(name, Rgba(255, 0, 0));
    program->OpenFolder(folder / "project");
    ASSERT_TRUE(Open("project/Materials/wall.json"));
    const auto pathOf = [&](int slot) {
        const auto texture = Cast<Material>(editor->asset)->GetTexture(slot);
        return texture ? texture->GetPath() : WString();
    };
    program->OpenFolder(folder / "other");
    ChangeOutside("project/Materials/wall.json", wall + "\n");
    EXPECT_EQ(pathOf(TEXTURE_BASE), folder / "project/Textures/wall.png");
    EXPECT_EQ(pathOf(TEXTURE_NORMAL), "");

    Enter(Row("Material", "Roughness"), 0.5);
    WriteImage("project/Textures/bumps.png", Rgba(128, 128, 255));
    TellOfChange("project/Textures/bumps.png");
    EXPECT_EQ(pathOf(TEXTURE_NORMAL), folder / "project/Textures/bumps.png");
    EXPECT_EQ(CurrentDir(), folder / "other");
}

TEST_F(ModelEditorTest, PicturesAreFollowedThroughLinks) {
    folder.Write("disk/Materials/wall.json",
                 R"({"material": {"texture0": "Textures/wall.png", "texture1": "Library/bumps.png"}})");
    for (const char* name : {"disk/Textures/wall.png", "library/bumps.png"}) WriteImage(name, Rgba(255, 0, 0));
    std::filesystem::create_directory_symlink(std::string(folder / "disk"), std::string(folder / "project"));
    std::filesystem::create_directory_symlink(std::string(folder / "library"), std::string(folder / "disk/Library"));
    program->OpenFolder(folder / "project");
    ASSERT_TRUE(Open("project/Materials/wall.json"));
    const auto material = Cast<Material>(editor->asset);
    for (const auto& [slot, name] :
         {std::pair(TEXTURE_BASE, "disk/Textures/wall.png"), {TEXTURE_NORMAL, "library/bumps.png"}}) {
        const auto texture = material->GetTexture(slot);
        ASSERT_TRUE(texture) << name;
        WriteImage(name, Rgba(0, 255, 0));
        EXPECT_TRUE(WaitUntil([&, texture = texture] {
            return Settle(), Green(Editor::TextureInfo(*texture).GetTexturePixmap()->ReadPixel(0, 0)) == 255;
        })) << name;
    }
    ASSERT_TRUE(RenameFile(folder / "disk/Textures", folder / "disk/Pictures"));
    EXPECT_TRUE(
        WaitUntil([&] { return Settle(), material->GetTexture()->GetPath() == folder / "disk/Pictures/wall.png"; }));
}

TEST_F(ModelEditorTest, AProjectThatIsMadeAgainGoesOn) {
    const String project = folder / "project";
    folder.Write("project/Brelk.json", "{}");
    program->OpenFolder(project);
    ASSERT_TRUE(DeleteDir(project, true));
    EXPECT_TRUE(WaitUntil([&] { return Settle(), CurrentDir() == project; }));
    folder.Write("project/Models/wall.json", PLAIN_MATERIAL);
    EXPECT_TRUE(WaitUntil([&] { return Settle(), program->assetbrowser->FindNode("Models") != nullptr; }));

    ASSERT_TRUE(Open("project/Models/wall.json"));
    Enter(Row("Material", "Metalness"), 0.75);
    Command("Save");
    const Json saved = LoadJson(project + "/Models/wall.json")["material"];
    EXPECT_EQ(saved["metallic"], 0.75);
    EXPECT_EQ(saved["shaderFamily"], "Shaders/PBR.json");
}

TEST_F(ModelEditorTest, ARepaintedTextureShowsInAllThatUseIt) {
    WriteImage("wall.png", Rgba(255, 0, 0));
    folder.Write("wall.json", R"({"material": {"texture0": "wall.png"}})");
    folder.Write("part.obj", MakeOBJ(1));
    folder.Write("part.mtl", "newmtl Paint\nmap_Kd wall.png\n");
    ASSERT_TRUE(Open("wall.json"));
    const auto material = Cast<Material>(editor->asset);
    ASSERT_TRUE(Open("part.obj"));
    const auto texture = SelectFirst<Texture>();
    WriteImage("wall.png", Rgba(0, 255, 0));
    SetFileTime(folder / "wall.png", ++outsideTime);
    TellOfChange("wall.png");
    EXPECT_EQ(material->GetTexture(), texture);
    for (const auto& image : {editor->textureView->GetPixmap(), Editor::TextureInfo(*texture).GetTexturePixmap()})
        EXPECT_EQ(Green(image->ReadPixel(0, 0)), 255);

    SelectFirst<Mesh>();
    Command("Convert Textures to DDS");
    const auto converted = LoadPixmap(folder / "wall.dds", 0, 0, LOAD_UNMANAGED);
    ASSERT_TRUE(converted);
    EXPECT_GT(Green(converted->Convert(TEXTURE_RGBA)->ReadPixel(0, 0)), 250);
}

TEST_F(ModelEditorTest, AMaterialFollowsTheModelThatHoldsItsTexture) {
    ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "box.glb"));
    folder.Write("wall.json", R"({"material": {"texture0": "box.glb#0"}})");
    ASSERT_TRUE(Open("wall.json"));
    const auto shared = LoadMaterial(folder / "wall.json");

    const auto box = LoadModel(nullptr, FOREIGN_BOX);
    const auto paint = CreateMaterial();
    paint->SetTexture(LoadTexture(WriteImage("wall.png", Rgba(255, 0, 0))));
    box->SetMaterial(paint, true);
    ASSERT_TRUE(box->Save(folder / "new.glb"));
    ChangeOutside("box.glb", ReadBytes(folder / "new.glb"));
    for (const auto& material : {Cast<Material>(editor->asset), shared})
        EXPECT_EQ(material->GetTexture()->GetWidth(), 16);
}

TEST_F(ModelEditorTest, LevelsHavePicturesOfTheirOwn) {
    ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "box.glb"));
    const auto findPicture = [](const Entity& box) {
        return Cast<Model>(box.GetKids().at(0))->lods[0]->meshes.at(0)->material->GetTexture();
    };
    {
        Scene level;
        level.entities = {LoadModel(program->world, folder / "box.glb")->Copy()};
        ASSERT_TRUE(level.Save(folder / "level.json"));
    }
    ASSERT_TRUE(Open("box.glb"));
    const auto level = LoadScene(program->world, folder / "level.json");
    EXPECT_NE(findPicture(*level->entities.at(0)), findPicture(*editor->modelInstance));
}

TEST_F(ModelEditorTest, ADocumentHasChangesWhileItsFileNamesARenamedPicture) {
    const auto rename = [&](const char* from, const char* to) {
        ASSERT_TRUE(RenameFile(folder / from, folder / to));
        program->FollowMove(folder / from, folder / to);
        Settle();
    };
    folder.Write("Walls/notes.txt", "");
    WriteImage("Walls/other.png", Rgba(0, 0, 255));
    folder.Write("Walls/part.obj", MakeOBJ(1));
    folder.Write("Walls/part.mtl", "newmtl Paint\nmap_Kd wall.png\n");
    folder.Write("Walls/wall.json", R"({"material": {"texture0": "./wall.png"}})");
    ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "Walls/box.glb"));
    folder.Write("Walls/box.json", R"({"material": {"texture0": "./box.glb#0"}})");
    folder.Write("Walls/brick.json", R"({"material": {"texture0": "Bricks/brick.png"}})");
    folder.Write("Walls/Bricks/notes.txt", "");
    program->OpenFolder(folder.Path());
    const std::array<const char*, 3> cases[] = {
        {"Walls/wall.json", "Walls/wall.json", "Walls/wall.png"},
        {"Walls/part.obj", "Walls/part.mtl", "Walls/wall.png"},
        {"Walls/box.json", "Walls/box.json", "Walls/box.glb"},
        {"Walls/brick.json", "Walls/brick.json", "Walls/Bricks/brick.png"},
    };
    for (const auto& [document, naming, picture] : cases) {
        SCOPED_TRACE(document);
        if (ExtractExt(picture) == "png") WriteImage(picture, Rgba(255, 0, 0));
        ASSERT_TRUE(Open(document));
        const String title = StripDir(document);
        const auto expectChanges = [&](bool changes) {
            EXPECT_EQ(editor->IsModified(), changes);
            EXPECT_EQ(editor->window->GetText(), title + (changes ? "*" : ""));
        };
        rename("Walls/other.png", "Walls/another.png");
        rename("Walls/another.png", "Walls/other.png");
        rename("Walls", "Moved");
        expectChanges(false);
        rename("Moved", "Walls");
        expectChanges(false);
        const auto shown = editor->asset;
        rename(picture, "Walls/new");
        expectChanges(true);
        rename("Walls/new", picture);
        TellOfChange(picture);
        expectChanges(false);
        EXPECT_EQ(editor->asset, shown) << "which has nothing new to show";

        const String renamed = "renamed." + String(ExtractExt(picture));
        rename(picture, ("Walls/" + renamed).c_str());
        boxes.clear();
        answer = MessageAnswer::Yes;
        Command("Close Window");
        EXPECT_EQ(boxes.size(), 1u);
        EXPECT_NE(ReadBytes(folder / naming).find(renamed), std::string::npos) << ReadBytes(folder / naming);
        ASSERT_TRUE(Open(document));
        expectChanges(false);
        Command("Close Window");
    }

    // What has taken its place is what the file names.
    const String first = WriteImage("Walls/renamed.png", Rgba(255, 0, 0));
    ASSERT_TRUE(Open("Walls/wall.json"));
    rename("Walls/renamed.png", "Walls/old.png");
    WriteImage("Walls/renamed.png", Rgba(0, 255, 0));
    TellOfChange("Walls/renamed.png");
    EXPECT_FALSE(editor->IsModified());
    EXPECT_EQ(Cast<Material>(editor->asset)->GetTexture()->GetPath(), first);
}

TEST_F(ModelEditorTest, PicturesArriveInAnEditedMaterialWithoutAQuestion) {
    ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "box.glb"));
    folder.Write("Materials/wall.json", R"({"material": {"texture0": "box.glb#0", "texture1": "bumps.png",
                                                         "texture4": "./glow.png", "texture6": "late.glb#0"}})");
    program->OpenFolder(folder.Path());
    ASSERT_TRUE(Open("Materials/wall.json"));
    const auto material = Cast<Material>(editor->asset);
    boxes.clear(); // of the missing files
    Enter(Row("Material", "Roughness"), 0.5);

    WriteImage("bumps.png", Rgba(128, 128, 255));
    WriteImage("Materials/glow.png", Rgba(255, 0, 0));
    ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "late.glb"));
    for (const char* name : {"bumps.png", "Materials/glow.png", "late.glb"}) TellOfChange(name);
    for (const int slot : {TEXTURE_NORMAL, TEXTURE_EMISSION, TEXTURE_OCCLUSION})
        EXPECT_TRUE(material->GetTexture(slot)) << slot;

    const auto box = LoadModel(nullptr, FOREIGN_BOX);
    const auto paint = CreateMaterial();
    paint->SetTexture(LoadTexture(folder / "bumps.png"));
    box->SetMaterial(paint, true);
    ASSERT_TRUE(box->Save(folder / "new.glb"));
    ChangeOutside("box.glb", ReadBytes(folder / "new.glb"));
    EXPECT_EQ(material->GetTexture()->GetWidth(), 16);
    EXPECT_EQ(editor->asset, material);
    EXPECT_EQ(material->GetRoughness(), 0.5f);
    EXPECT_TRUE(boxes.empty()) << boxes.back().text;
}

TEST_F(ModelEditorTest, PicturesThatChangeDuringACommandAreFollowed) {
    const auto box = LoadModel(nullptr, FOREIGN_BOX);
    const auto paint = CreateMaterial();
    paint->SetTexture(LoadTexture(WriteImage("paint.png", Rgba(255, 0, 0))));
    box->SetMaterial(paint, true);
    ASSERT_TRUE(box->Save(folder / "new.glb"));
    chosenPath = folder / "paint.png";
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"Save", [&] { Command("Save"); }},
        {"Browse", [&] { Pick(Row("Textures", "Emission"), "Browse..."); }},
        {"a declined question",
         [&] {
             answer = MessageAnswer::Cancel;
             ChangeOutside("wall.json", PLAIN_MATERIAL);
         }},
    };
    for (const auto& [name, command] : cases) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(CopyFile(FOREIGN_BOX, folder / "box.glb"));
        folder.Write("wall.json", R"({"material": {"texture0": "box.glb#0", "texture1": "late.png"}})");
        ASSERT_TRUE(Open("wall.json"));
        Enter(Row("Material", "Metalness"), 0.75);
        SetFileTime(folder.Write("box.glb", ReadBytes(folder / "new.glb")), ++outsideTime);
        WriteImage("late.png", Rgba(128, 128, 255));
        command();
        for (const char* changed : {"box.glb", "late.png"}) TellOfChange(changed);
        const auto material = Cast<Material>(editor->asset);
        EXPECT_EQ(material->GetTexture()->GetWidth(), 16);
        EXPECT_TRUE(material->GetTexture(TEXTURE_NORMAL));
        EXPECT_EQ(material->GetMetalness(), 0.75f);
        answer = MessageAnswer::No;
        Command("Close Window");
        DeleteFile(folder / "late.png");
    }
}

TEST_F(ModelEditorTest, ACopiedModelGoesOnWithTheCopiesOfItsPictures) {
    WriteImage("wall.png", Rgba(255, 0, 0));
    folder.Write("part.obj", MakeOBJ(1));
    folder.Write("part.mtl", "newmtl Paint\nmap_Kd wall.png\n");
    CreateDir(folder / "copies");
    for (const char* copy : {"copies/part.obj", "copies/part.gltf"}) {
        ASSERT_TRUE(Open("part.obj"));
        chosenPath = folder / copy;
        Command("Save As");
        WriteImage("copies/wall.png", Rgba(0, 255, 0));
        SetFileTime(folder / "copies/wall.png", ++outsideTime);
        TellOfChange("copies/wall.png");
        EXPECT_EQ(Green(Editor::TextureInfo(*SelectFirst<Texture>()).GetTexturePixmap()->ReadPixel(0, 0)), 255) << copy;
        Command("Save");
        EXPECT_FALSE(LoadDir(folder / "copies").empty());
        EXPECT_EQ(std::ranges::count_if(LoadDir(folder / "copies"),
                                        [](const WString& name) { return ExtractExt(name) == "png"; }),
                  1)
            << copy;
        Command("Close Window");
        DeleteFile(folder / "copies/wall.png");
    }

    // A GLB file holds its pictures, and differs from what is shown once one was painted again.
    ASSERT_TRUE(Open("part.obj"));
    chosenPath = folder / "copies/part.glb";
    Command("Save As");
    const std::string blue = ReadBytes(WriteImage("new.png", Rgba(0, 0, 255)));
    ChangeOutside("wall.png", blue);
    EXPECT_TRUE(editor->IsModified());
    Command("Close Window");

    // Others only name them, such as this one, which was saved without.
    DeleteFile(folder / "wall.png");
    ASSERT_TRUE(Open("part.obj"));
    Command("Save As");
    Command("Close Window");
    WriteImage("wall.png", Rgba(255, 0, 0));
    ASSERT_TRUE(Open("copies/part.glb"));
    ChangeOutside("wall.png", blue);
    EXPECT_EQ(Blue(Editor::TextureInfo(*SelectFirst<Texture>()).GetTexturePixmap()->ReadPixel(0, 0)), 255);
    EXPECT_FALSE(editor->IsModified());
}

TEST_F(ModelEditorTest, ACopiedModelHasMaterialsOfItsOwn) {
    ASSERT_TRUE(OpenBox());
    const auto& mesh = SelectFirst<Mesh>();
    const auto shared = LoadMaterial(folder.Write("wall.json", PLAIN_MATERIAL)); // as models of older formats have
    editor->modelInstance->GetModelBase()->materials = {shared};
    mesh->SetMaterial(shared);
    chosenPath = folder / "copy.gltf";
    Command("Save As");
    ChangeOutside("wall.json", R"({"material": {"metallic": 0.5}})");
    EXPECT_EQ(shared->GetMetalness(), 0.5f);
    EXPECT_EQ(mesh->material->GetMetalness(), 0.25f);
    EXPECT_EQ(mesh->material->name, "wall");
}

TEST_F(ModelEditorTest, AnImageThatWasNotEditedKeepsItsBytes) {
    WriteImage("wall.jpg", Rgba(255, 0, 0));
    const std::string bytes = ReadBytes(folder / "wall.jpg") + "a camera's notes";
    folder.Write("wall.jpg", bytes);
    ASSERT_TRUE(Open("wall.jpg"));
    Command("Save");
    EXPECT_EQ(ReadBytes(folder / "wall.jpg"), bytes);
    chosenPath = folder / "copy.jpg";
    Command("Save As");
    EXPECT_EQ(ReadBytes(folder / "copy.jpg"), bytes);
    Command("Clear Mipmaps"); // of which there are none
    Command("Save");
    EXPECT_EQ(ReadBytes(folder / "copy.jpg"), bytes);
    for (const char* command : {"Build Mipmaps", "Clear Mipmaps", "Save"}) Command(command);
    EXPECT_NE(ReadBytes(folder / "copy.jpg"), bytes);
}

} // namespace
} // namespace BrelkEngine::Testing
