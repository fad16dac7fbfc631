#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Editor/AssetEditor/DisplayNames.h"
#include "Editor/AssetEditor/RenderMasks.h"

namespace BrelkEngine::Editor {
namespace {

std::shared_ptr<TreeViewNode> AddObjectNode(Widget& parent, const WString& text, std::shared_ptr<Object> object) {
    auto node = parent.AddNode(text);
    node->SetAttachedObject(std::move(object));
    return node;
}

/// Has the top-level row `name`, which an empty list does without, list the assets. Gives the number of such rows.
template <class Kind>
int FillBranch(const std::shared_ptr<TreeViewNode>& root, const char* name, int place,
               const std::vector<std::shared_ptr<Kind>>& assets) {
    // A model may have the same name as the branch.
    const auto& rows = root->GetKids();
    const auto found = std::ranges::find_if(
        rows, [&](const auto& row) { return !row->GetAttachedObject() && row->GetText() == name; });
    auto branch = found == rows.end() ? nullptr : Cast<TreeViewNode>(*found);
    if (assets.empty()) {
        if (branch) branch->SetParent(nullptr, 0);
        return 0;
    }
    if (!branch) {
        branch = root->AddNode(name);
        if (place + 1 < std::ssize(rows)) branch->SetParent(root, place);
    }
    branch->ClearNodes();
    for (const auto& asset : assets) AddObjectNode(*branch, AssetDisplayName(*asset), asset);
    return 1;
}

void ForEachModel(const std::shared_ptr<Entity>& entity, const std::function<void(Model&)>& visit) {
    if (const auto model = Cast<Model>(entity)) visit(*model);
    for (const auto& kid : entity->GetKids()) ForEachModel(kid, visit);
}

} // namespace

void ModelEditor::RebuildHierarchy() {
    hierarchyTree->SelectNode(nullptr);
    hierarchyTree->GetRoot()->ClearNodes();
    UpdateModelSummary();
    UpdateAssetNodes();
    AddEntityNode(hierarchyTree->GetRoot(), modelInstance);
    ShowSelection(nullptr);
}

void ModelEditor::UpdateAssetNodes() {
    const auto selection = Cast<Asset>(GetSelectedObject());
    if (selection) hierarchyTree->SelectNode(nullptr);
    const int place = FillBranch(hierarchyTree->GetRoot(), "Textures", 0, modelTextures);
    FillBranch(hierarchyTree->GetRoot(), "Materials", place, statistics.materials);
    if (selection) hierarchyTree->SelectNode(FindNode(selection));
}

void ModelEditor::AddEntityNode(const std::shared_ptr<Widget>& parent, const std::shared_ptr<Entity>& entity) {
    const auto node = AddObjectNode(*parent, EntityDisplayName(*entity), entity);
    for (const auto& kid : entity->GetKids()) AddEntityNode(node, kid);
    if (const auto model = Cast<Model>(entity))
        for (const auto& mesh : model->lods[0]->meshes) AddObjectNode(*node, MeshDisplayName(*model, *mesh), mesh);
    node->Expand();
}

void ModelEditor::RefreshNodeTexts(const std::shared_ptr<Widget>& node) {
    for (const auto& row : node->GetKids()) {
        if (const auto mesh = Cast<Mesh>(row->GetAttachedObject()))
            row->SetText(MeshDisplayName(*Cast<Model>(node->GetAttachedObject()), *mesh));
        else if (const auto shown = Cast<Asset>(row->GetAttachedObject()))
            row->SetText(AssetDisplayName(*shown));
        RefreshNodeTexts(row);
    }
}

std::shared_ptr<TreeViewNode> ModelEditor::FindNode(const std::shared_ptr<Object>& object,
                                                    const std::shared_ptr<Widget>& below) const {
    if (!object) return nullptr;
    const auto& rows = below ? below->GetKids() : hierarchyTree->GetRoot()->GetKids();
    if (const auto row = std::ranges::find(rows, object, &Widget::GetAttachedObject); row != rows.end())
        return Cast<TreeViewNode>(*row);
    for (const auto& row : rows)
        if (auto node = FindNode(object, row)) return node;
    return nullptr;
}

std::shared_ptr<Object> ModelEditor::GetSelectedObject() const {
    const auto node = hierarchyTree->GetSelectedNode();
    return node ? node->GetAttachedObject() : nullptr;
}

void ModelEditor::Select(const std::shared_ptr<TreeViewNode>& node) {
    if (node == hierarchyTree->GetSelectedNode()) return;
    hierarchyTree->SelectNode(node);
    ShowSelection(node);
    if (node) hierarchyTree->EnsureVisible(node);
}

void ModelEditor::ShowSelection(const std::shared_ptr<TreeViewNode>& node) {
    if (!modelInstance) return;
    const auto object = node ? node->GetAttachedObject() : nullptr;
    const auto texture = Cast<Texture>(object);
    const auto material = Cast<Material>(object);
    const auto entity = Cast<Entity>(object);
    const auto mesh = Cast<Mesh>(object);
    if (texture) UpdateTextureProperties(texture);
    if (material) UpdateMaterialProperties(material);
    if (entity) UpdateEntityProperties(entity);
    if (mesh) UpdateMeshProperties(mesh);

    textureGrid->SetHidden(!texture);
    materialGrid->SetHidden(!material);
    entityGrid->SetHidden(!entity);
    meshGrid->SetHidden(!mesh);
    if (object)
        hierarchySplitter->ShowSecondPane();
    else
        hierarchySplitter->HideSecondPane();

    HighlightSelection(object);
    ShowMenu(texture ? textureMenu : modelMenu);
    ShowTextureView(texture != nullptr);
}

void ModelEditor::HighlightSelection(const std::shared_ptr<Object>& selection) {
    // Two passes, since models may share a mesh.
    ForEachModel(modelInstance, [](Model& model) {
        model.SetRenderMask(MASK_SCENE);
        for (const auto& mesh : model.lods[0]->meshes) mesh->SetSurfaceValue(MASK_SCENE);
    });
    if (!selection) return;
    const auto owner = Cast<Mesh>(selection) && hierarchyTree->GetSelectedNode()
                           ? hierarchyTree->GetSelectedNode()->GetParent()->GetAttachedObject()
                           : nullptr;
    ForEachModel(modelInstance, [&](Model& model) {
        for (const auto& mesh : model.lods[0]->meshes) {
            const bool isSelectedMesh = mesh == selection && (!owner || &model == owner.get());
            if (&model != selection.get() && !isSelectedMesh && mesh->material != selection) continue;
            model.SetRenderMask(MASK_SCENE | MASK_OUTLINE);
            mesh->SetSurfaceValue(MASK_SCENE | MASK_OUTLINE);
        }
    });
}

} // namespace BrelkEngine::Editor
