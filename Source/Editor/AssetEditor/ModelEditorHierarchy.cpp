#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Rendering/RenderMesh.h"
#include "Classes/Rendering/RenderNode.h"
#include "Editor/AssetEditor/DisplayNames.h"
#include "Editor/AssetEditor/RenderMasks.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {
namespace {

/// The masks of the objects themselves are settings, which a save would keep.
void ShowIn(const Model& model, unsigned cameras) {
    Post(&Render::RenderNode::SetRenderMask, model.GetRenderNode(), cameras);
}

void ShowIn(const Mesh& mesh, unsigned cameras) {
    Post(&Render::RenderMesh::SetRenderMask, mesh.renderMesh, cameras);
}

std::shared_ptr<TreeViewNode> AddObjectNode(Widget& parent, const WString& text, std::shared_ptr<Object> object) {
    auto node = parent.AddNode(text);
    node->SetAttachedObject(std::move(object));
    return node;
}

/// Has the top-level row `name`, which an empty list does without, list the assets. A selected one stays so.
template <class Kind>
void FillBranch(TreeView& tree, const char* name, int place, const std::vector<std::shared_ptr<Kind>>& assets) {
    const auto selectedNode = tree.GetSelectedNode();
    const auto selection = selectedNode ? Cast<Kind>(selectedNode->GetAttachedObject()) : nullptr;
    if (selection) tree.SelectNode(nullptr);

    // A model may have the same name as the branch.
    const auto& root = tree.GetRoot();
    const auto& rows = root->GetKids();
    const auto found = std::ranges::find_if(
        rows, [&](const auto& row) { return !row->GetAttachedObject() && row->GetText() == name; });
    auto branch = found == rows.end() ? nullptr : Cast<TreeViewNode>(*found);
    if (assets.empty()) {
        if (branch) branch->SetParent(nullptr, 0);
        return;
    }
    if (!branch) {
        branch = root->AddNode(name);
        if (place + 1 < std::ssize(rows)) branch->SetParent(root, place);
    }
    branch->ClearNodes();
    for (const auto& asset : assets) {
        const auto node = AddObjectNode(*branch, AssetDisplayName(*asset), asset);
        if (asset == selection) tree.SelectNode(node);
    }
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
    UpdateTextureNodes();
    UpdateMaterialNodes();
    AddEntityNode(hierarchyTree->GetRoot(), modelInstance);
    ShowSelection(nullptr);
}

void ModelEditor::UpdateTextureNodes() {
    FillBranch(*hierarchyTree, "Textures", 0, modelTextures);
}

void ModelEditor::ShowOtherTextures() {
    if (modelInstance) {
        modelTextures.clear();
        UpdateModelSummary();
        const auto isGone = [&](const auto& entry) {
            const auto texture = Cast<Texture>(entry.first);
            return texture && !std::ranges::count(modelTextures, texture);
        };
        std::erase_if(textureInfos, isGone);
        std::erase_if(editedAssets, isGone);
        UpdateTextureNodes();
        if (!Cast<Material>(GetSelectedObject())) ShowSelection(hierarchyTree->GetSelectedNode());
    }
    if (const auto material = GetCurrent<Material>()) UpdateTextureSlots(material); // the other rows may be in use
}

void ModelEditor::TakeMaterials() {
    auto& materials = modelInstance->GetModelBase()->materials;
    const auto isShared = [](const auto& material) {
        return !material->GetPath().empty() && FindCachedAsset(material->GetPath()) == material;
    };
    if (std::ranges::none_of(materials, isShared)) return;
    for (auto& material : materials) {
        if (!isShared(material)) continue;
        const auto shared = std::exchange(material, std::make_shared<Material>());
        Json record = Json::object();
        shared->Save(record, document.path);
        material->Load(record, LOAD_KEEP_PIXMAPS, document.path);
        if (material->name.empty()) material->name = StripAll(shared->GetPath());
        ForEachModel(modelInstance, [&](Model& model) {
            for (const auto& level : model.lods)
                for (const auto& mesh : level->meshes)
                    if (mesh->material == shared) mesh->SetMaterial(material);
        });
    }
    RebuildHierarchy();
}

void ModelEditor::UpdateMaterialNodes() {
    FillBranch(*hierarchyTree, "Materials", modelTextures.empty() ? 0 : 1, statistics.materials);
}

void ModelEditor::AddEntityNode(const std::shared_ptr<Widget>& parent, const std::shared_ptr<Entity>& entity) {
    const auto node = AddObjectNode(*parent, EntityDisplayName(*entity), entity);
    for (const auto& kid : entity->GetKids()) AddEntityNode(node, kid);
    if (const auto model = Cast<Model>(entity))
        for (const auto& mesh : model->lods[0]->meshes) AddObjectNode(*node, MeshDisplayName(*model, *mesh), mesh);
    node->Expand();
}

void ModelEditor::RefreshMeshNodeTexts(const std::shared_ptr<Widget>& node) {
    for (const auto& row : node->GetKids()) {
        if (const auto mesh = Cast<Mesh>(row->GetAttachedObject()))
            row->SetText(MeshDisplayName(*Cast<Model>(node->GetAttachedObject()), *mesh));
        else if (const auto shown = Cast<Asset>(row->GetAttachedObject()))
            row->SetText(AssetDisplayName(*shown));
        RefreshMeshNodeTexts(row);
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
        ShowIn(model, MASK_SCENE);
        for (const auto& mesh : model.lods[0]->meshes) ShowIn(*mesh, MASK_SCENE);
    });
    if (!selection) return;
    const auto owner = Cast<Mesh>(selection) && hierarchyTree->GetSelectedNode()
                           ? hierarchyTree->GetSelectedNode()->GetParent()->GetAttachedObject()
                           : nullptr;
    ForEachModel(modelInstance, [&](Model& model) {
        for (const auto& mesh : model.lods[0]->meshes) {
            const bool isSelectedMesh = mesh == selection && (!owner || &model == owner.get());
            if (&model != selection.get() && !isSelectedMesh && mesh->material != selection) continue;
            ShowIn(model, MASK_SCENE | MASK_OUTLINE);
            ShowIn(*mesh, MASK_SCENE | MASK_OUTLINE);
        }
    });
}

} // namespace BrelkEngine::Editor
