#include "Editor/Panels/SceneObject.h"

#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/Scene/Entity.h"
#include "Editor/Panels/SceneBrowser.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {

SceneObject::~SceneObject() {
    if (node) node->SetParent(nullptr);
}

void SceneObject::Release() {
    const auto self = Self();
    if (const auto row = std::exchange(node, nullptr)) row->SetParent(nullptr, 0);
    if (const auto owner = std::exchange(entity, nullptr); owner && owner->editorData == self)
        owner->editorData = nullptr;
}

void SceneObject::SetSelected(bool selected) {
    if (const auto tree = node ? node->GetTreeView() : nullptr) tree->SelectNode(node, selected);
    if (!node || !selected) return;
    for (auto ancestor = node->GetParent(); ancestor; ancestor = ancestor->GetParent()) ancestor->Expand();
}

void SceneObject::SetName(const WString& name) {
    if (entity) entity->name = name;
    if (node) node->SetText(name);
}

std::shared_ptr<SceneObject> SceneObject::GetParent() const {
    const auto parent = entity ? entity->GetParent() : nullptr;
    return parent ? Cast<SceneObject>(parent->editorData) : nullptr;
}

std::shared_ptr<SceneObject> CreateSceneObject(const std::shared_ptr<Entity>& entity, bool recursive) {
    if (!entity) return nullptr;
    if (const auto existing = Cast<SceneObject>(entity->editorData)) return existing;

    const auto object = std::make_shared<SceneObject>();
    object->entity = entity;
    object->isPart = entity->GetParent() != nullptr;
    if (const auto& browser = program->scenebrowser) {
        const auto parent = object->GetParent();
        object->node = (parent && parent->node ? parent->node : browser->layerNode)->AddNode(entity->name);
    }
    program->sceneObjects.push_back(object);
    entity->editorData = object;

    if (recursive)
        for (const auto& kid : entity->GetKids()) CreateSceneObject(kid);
    return object;
}

} // namespace BrelkEngine::Editor
