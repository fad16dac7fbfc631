#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Files/Path.h"
#include "Classes/GUI/Widgets/ColorEdit.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Editor/AssetEditor/PropertyRows.h"
#include "Editor/FileTypes.h"

namespace BrelkEngine::Editor {
namespace {

constexpr double FULL_TURN = 360;

void ApplyPhysicsEdit(Entity& entity, const WString& row, const Widget& editor) {
    const float number = float(editor.GetValue());
    const int choice = editor.GetSelectedItem();
    const Vec2 friction = entity.GetFriction(), damping = entity.GetDamping();
    if (row == "Physics mode") entity.SetPhysicsMode(PhysicsMode(choice));
    if (row == "Collision type") entity.SetCollisionType(choice);
    if (row == "Pick mode") entity.SetPickMode(PickMode(choice));
    if (row == "Mass") entity.SetMass(number);
    if (row == "Static friction") entity.SetFriction(friction.y, number);
    if (row == "Kinetic friction") entity.SetFriction(number, friction.x);
    if (row == "Linear damping") entity.SetDamping(number, damping.y);
    if (row == "Angular damping") entity.SetDamping(damping.x, number);
    if (row == "Gravity") entity.SetGravityMode(editor.GetState() == STATE_ON);
    if (row == "Nav obstacle") entity.SetNavigationMode(editor.GetState() == STATE_ON);
}

} // namespace

void ModelEditor::AddEntityProperties() {
    PropertyGroup& transform = *entityGrid->AddGroup("Transform");
    AddSignedProperty(transform, "Position", PROPERTY_VEC3);
    transform.AddProperty("Rotation", PROPERTY_VEC3)->SetRange(-FULL_TURN, FULL_TURN);
    AddSignedProperty(transform, "Scale", PROPERTY_VEC3);

    PropertyGroup& appearance = *entityGrid->AddGroup("Appearance");
    appearance.AddProperty("Color", PROPERTY_COLOR, COLOREDIT_ALPHA);
    for (const char* row : {"Shadows", "Hidden"}) appearance.AddProperty(row, PROPERTY_BOOLEAN);

    PropertyGroup& physics = *entityGrid->AddGroup("Physics");
    AddChoiceProperty(physics, "Physics mode", {"Disabled", "Rigid body", "Player"});
    AddChoiceProperty(physics, "Collision type",
                      {"None", "Prop", "Scene", "Player", "Trigger", "Debris", "Projectile", "Line of Sight"});
    AddChoiceProperty(physics, "Pick mode", {"None", "Sphere", "Mesh", "Box", "Capsule"});
    for (const char* row : {"Mass", "Static friction", "Kinetic friction", "Linear damping", "Angular damping"})
        AddUnsignedProperty(physics, row);
    for (const char* row : {"Gravity", "Nav obstacle"}) physics.AddProperty(row, PROPERTY_BOOLEAN);
    entityGrid->ArrangeGroups();
}

void ModelEditor::UpdateEntityProperties(const std::shared_ptr<Entity>& entity) {
    PropertyGrid& grid = *entityGrid;
    grid.SetPropertyValue("Transform", "Position", entity->GetPosition());
    grid.SetPropertyValue("Transform", "Rotation", entity->GetRotation());
    grid.SetPropertyValue("Transform", "Scale", entity->GetScale());
    grid.SetPropertyValue("Appearance", "Color", entity->GetColor());
    grid.SetPropertyState("Appearance", "Shadows", entity->GetShadows());
    grid.SetPropertyState("Appearance", "Hidden", entity->GetHidden());
    grid.SelectPropertyItem("Physics", "Physics mode", entity->GetPhysicsMode());
    grid.SelectPropertyItem("Physics", "Collision type", entity->GetCollisionType());
    grid.SelectPropertyItem("Physics", "Pick mode", entity->GetPickMode());
    grid.SetPropertyValue("Physics", "Mass", entity->GetMass());
    grid.SetPropertyValue("Physics", "Static friction", entity->GetFriction().x);
    grid.SetPropertyValue("Physics", "Kinetic friction", entity->GetFriction().y);
    grid.SetPropertyValue("Physics", "Linear damping", entity->GetDamping().x);
    grid.SetPropertyValue("Physics", "Angular damping", entity->GetDamping().y);
    grid.SetPropertyState("Physics", "Gravity", entity->GetGravityMode());
    grid.SetPropertyState("Physics", "Nav obstacle", entity->GetNavigationMode());
}

void ModelEditor::ApplyEntityEdit(const WString& row, const std::shared_ptr<Widget>& editor) {
    const auto entity = GetCurrent<Entity>();
    if (!entity) return;
    if (row == "Position") entity->SetPosition(GetVector(editor));
    if (row == "Rotation") entity->SetRotation(GetVector(editor));
    if (row == "Scale") entity->SetScale(GetVector(editor));
    if (row == "Color") entity->SetColor(editor->GetColor());
    if (row == "Shadows") entity->SetShadows(editor->GetState() == STATE_ON);
    if (row == "Hidden") entity->SetHidden(editor->GetState() == STATE_ON);
    ApplyPhysicsEdit(*entity, row, *editor);
    entityGrid->SelectPropertyItem("Physics", "Physics mode", entity->GetPhysicsMode()); // a mass may change it
    SetModified();
}

void ModelEditor::AddMeshProperties() {
    PropertyGroup& group = *meshGrid->AddGroup("Mesh");
    group.AddProperty("Name");
    group.AddProperty("Material", PROPERTY_CHOICE);
    for (const char* row : {"Type", "Vertices", "Indices", "Polygons"}) group.AddProperty(row, PROPERTY_LABEL);
    group.AddProperty("Vertex skinning", PROPERTY_BOOLEAN)->SetInteractive(false);
    meshGrid->ArrangeGroups();
}

void ModelEditor::UpdateMeshProperties(const std::shared_ptr<Mesh>& mesh) {
    static constexpr const char* TYPES[] = {"Points", "Lines", "Triangles", "Quads"};
    meshGrid->SetPropertyText("Mesh", "Name", mesh->name);
    meshGrid->SetPropertyText("Mesh", "Type", TYPES[mesh->polygonPoints - MESH_POINTS]);
    meshGrid->SetPropertyText("Mesh", "Vertices", FormatNumber(mesh->CountVertices()));
    meshGrid->SetPropertyText("Mesh", "Indices", FormatNumber(std::ssize(mesh->indices)));
    meshGrid->SetPropertyText("Mesh", "Polygons", FormatNumber(mesh->CountPrimitives()));
    meshGrid->SetPropertyState("Mesh", "Vertex skinning", mesh->GetSkinned());
    OfferAssets(*meshGrid->FindGroup("Mesh")->FindProperty("Material"),
                {statistics.materials.begin(), statistics.materials.end()}, mesh->material, true);
}

void ModelEditor::ApplyMeshEdit(const WString& row, const std::shared_ptr<Widget>& editor) {
    const auto mesh = GetCurrent<Mesh>();
    if (mesh && row == "Material") ChooseMaterial(mesh, *editor);
    if (mesh && row == "Name" && mesh->name != editor->GetText()) {
        mesh->name = editor->GetText();
        RefreshMeshNodeTexts(hierarchyTree->GetRoot());
        SetModified();
    }
}

void ModelEditor::ChooseMaterial(const std::shared_ptr<Mesh>& mesh, const Widget& box) {
    auto material = Cast<Material>(box.GetItemExtra(box.GetSelectedItem()));
    const WString action = material ? WString() : box.GetItemText(box.GetSelectedItem());
    UpdateMeshProperties(mesh); // an action never stays selected
    if (action == CHOICE_EDIT) return Select(FindNode(mesh->material));
    if (action == CHOICE_NEW) {
        material = CreateMaterial();
        material->name = "New material";
    } else if (action == CHOICE_BROWSE) {
        const WString path = BrowseFor(ASSET_MATERIAL, mesh->material);
        material = std::make_shared<Material>();
        if (path.empty() || !ReadOwn(*material, path) || !modelInstance) return;
        material->name = StripAll(path);
    }
    if (material == mesh->material) return;

    AddOnce(modelInstance->GetModelBase()->materials, material);
    mesh->SetMaterial(material);
    WatchUsedFiles(asset);
    UpdateModelSummary();
    UpdateTextureNodes();
    UpdateMaterialNodes();
    RefreshMeshNodeTexts(hierarchyTree->GetRoot());
    UpdateMeshProperties(mesh);
    if (action == CHOICE_NEW) FindNode(material)->GetParent()->Expand();
    SetModified();
}

} // namespace BrelkEngine::Editor
