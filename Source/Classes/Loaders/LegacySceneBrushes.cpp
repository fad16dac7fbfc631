#include "Classes/Loaders/LegacyScene.h"

#include "Classes/Brushes/Brush.h"
#include "Classes/Files/Path.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Model.h"

namespace BrelkEngine::Core {
namespace {

/// The material of faces that collide but are not drawn.
constexpr const char* CAULK = "caulk.mat";

void CollectBrushes(const std::shared_ptr<Entity>& entity, std::set<const Entity*>& visited,
                    std::vector<std::shared_ptr<Brush>>& brushes) {
    if (!visited.insert(entity.get()).second) return;
    if (auto brush = entity->As<Brush>()) brushes.push_back(std::move(brush));
    for (const auto& kid : entity->GetKids()) CollectBrushes(kid, visited, brushes);
}

/// Brushes that agree in these share a model.
auto GroupKey(const Entity& entity) {
    return std::tuple(entity.GetCollisionType(), entity.GetNavigationMode(), entity.GetShadows(), entity.GetColor(),
                      entity.GetHidden());
}

} // namespace

void LegacyScene::DissolveGroups() {
    if (prefab) groups.erase(scene.root); // it is what holds the prefab together
    for (const auto& entity : scene.entities) {
        if (!groups.contains(entity)) continue;
        for (const auto& kid : std::vector(entity->GetKids())) kid->SetParent(entity->GetParent());
    }
    std::erase_if(scene.entities, [&](const auto& entity) { return groups.contains(entity); });
}

void LegacyScene::BuildBrushes() {
    std::set<const Entity*> visited;
    std::vector<std::shared_ptr<Brush>> brushes;
    for (const auto& entity : scene.entities) CollectBrushes(entity, visited, brushes);

    const auto blank = CreateMaterial();
    blank->SetShaderFamily(nullptr);
    for (const auto& brush : brushes) {
        brush->Build();
        if (prefab) continue;
        if (brush->GetMass() > 0) brush->collapse = false;
        if (!brush->collapse) continue;
        MergeFaces(*brush);
        brush->SetMaterial(blank);
        brush->SetPickMode(PICK_NONE);
    }

    for (const auto& model : groupModels) {
        for (const auto& mesh : model->lods[0]->meshes) {
            mesh->UpdateBounds();
            mesh->UpdateTangents();
        }
        model->UpdateBounds();
        model->UpdateOctree();
        scene.entities.push_back(model);
    }
}

void LegacyScene::MergeFaces(Brush& brush) {
    for (const auto& face : brush.GetHull()->faces) {
        const auto& material = face->GetMaterial();
        if (face->GetHidden() || (material && StripDir(material->GetPath()).Lower() == CAULK)) continue;

        Model& model = GetGroupModel(brush);
        auto mesh = model.FindMesh(material);
        if (!mesh) {
            mesh = model.AddMesh();
            mesh->SetMaterial(material);
        }
        brush.AddFaceTo(*face, *mesh, true);
    }
}

Model& LegacyScene::GetGroupModel(const Brush& brush) {
    for (const auto& model : groupModels)
        if (GroupKey(*model) == GroupKey(brush)) return *model;

    Model& model = *groupModels.emplace_back(CreateModel(world));
    model.hasLegacyFaces = true;
    model.SetCollisionType(brush.GetCollisionType());
    model.SetNavigationMode(brush.GetNavigationMode());
    model.SetShadows(brush.GetShadows());
    model.SetHidden(brush.GetHidden());
    model.SetColor(brush.GetColor());
    return model;
}

} // namespace BrelkEngine::Core
