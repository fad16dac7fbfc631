#include "Editor/Program.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/GarbageCollection.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/Panels/EditMode.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Panels/SceneObject.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Panels/ViewPanel.h"

#include <unordered_set>

namespace BrelkEngine::Editor {
namespace {

/// Whether only its scene object still keeps an entity, as when a script has taken it off its parent to remove it.
bool IsDropped(const std::shared_ptr<Entity>& entity) {
    constexpr int OWNERS = 2; // that object, and the list of entities that the caller walks
    if (!Cast<SceneObject>(entity->editorData)) return false;
    return entity.use_count() == OWNERS || Lua::IsDropped(*entity, OWNERS);
}

/// While one lives, the scene also lists what else stands at the top level of the world.
class WholeScene {
public:
    explicit WholeScene(const Program& editor) : scene(editor.scene), own(scene->entities) {
        std::unordered_set<std::shared_ptr<Entity>> others(own.begin(), own.end());
        for (const auto& outsider : editor.outsiders) others.insert(outsider.lock());
        for (const auto& entity : editor.world->GetEntities())
            if (!entity->GetParent() && !others.contains(entity) && !IsDropped(entity))
                scene->entities.push_back(entity);
    }
    WholeScene(const WholeScene&) = delete;
    ~WholeScene() { scene->entities = std::move(own); }

private:
    const std::shared_ptr<Scene> scene;
    std::vector<std::shared_ptr<Entity>> own;
};

} // namespace

std::shared_ptr<Scene> Program::LoadScene(const WString& path) {
    const auto loaded = BrelkEngine::LoadScene(world, path, LOAD_SKIP_START_CALL | LOAD_TO_EDIT);
    if (loaded)
        for (const auto& entity : loaded->entities) CreateSceneObject(entity);
    return loaded;
}

bool Program::SaveScene(const WString& path) {
    {
        const WholeScene whole(*this);
        if (!scene->Save(path)) return false;
    }
    savedScene = HashScene();
    return true;
}

void Program::ClearScene() {
    for (const auto& object : std::exchange(sceneObjects, {})) object->Release();
    scene = std::make_shared<Scene>();
    Lua::CollectGarbage();
    const auto left = world->GetEntities();
    outsiders.assign(left.begin(), left.end());
    savedScene = 0;
    InvalidateViews();
}

size_t Program::HashScene() const {
    const WholeScene whole(*this);
    const auto text = CreateBufferStream(), side = CreateBufferStream();
    scene->Save(text, side); // the document also has what keeps it from being saved
    const Json& document = scene->GetDocument();
    if (Member(Member(document, "scene"), "entities").empty()) return 0;
    const auto geometry = side->GetBuffer()->Bytes();
    return std::hash<Json>()(document) ^
           std::hash<std::string_view>()({reinterpret_cast<const char*>(geometry.data()), geometry.size()});
}

void Program::InvalidateViews() {
    if (viewpanel) viewpanel->Invalidate();
}

void Program::SetEditMode(int index) {
    if (index == editMode || index < 0 || index >= std::ssize(editModes)) return;

    const auto parked = activeTool;
    if (index == 0) {
        activeTool = nullptr;
        SetActiveTool(parked);
    } else {
        SetActiveTool(nullptr);
        activeTool = parked;
    }
    for (const auto& tool : GetObjectTemplates())
        if (tool->menuItem) index == 0 ? tool->menuItem->Enable() : tool->menuItem->Disable();

    if (editMode >= 0) editModes[editMode]->SetCurrent(false);
    editModes[index]->SetCurrent(true);
    editMode = index;
    UpdatePanels();
}

void Program::SetActiveTool(std::shared_ptr<ObjectTemplate> tool) {
    if (tool == activeTool) return;
    if (const auto previous = std::exchange(activeTool, tool)) {
        previous->SetActive(false);
        EmitEvent(EVENT_TOOLCHANGE, previous, 0);
    }
    if (tool) {
        tool->SetActive(true);
        EmitEvent(EVENT_TOOLCHANGE, tool, 1);
    }
    if (toolbar) toolbar->UpdateLayout();
}

int Program::AddObjectTemplateGroup(const WString& name) {
    auto found = std::ranges::find(objectTemplateGroups, name, &ObjectTemplateGroup::name);
    if (found == objectTemplateGroups.end()) found = objectTemplateGroups.insert(found, {name, {}});
    return int(found - objectTemplateGroups.begin());
}

std::vector<std::shared_ptr<ObjectTemplate>> Program::GetObjectTemplates() const {
    std::vector<std::shared_ptr<ObjectTemplate>> all;
    for (const ObjectTemplateGroup& group : objectTemplateGroups)
        all.insert(all.end(), group.templates.begin(), group.templates.end());
    return all;
}

} // namespace BrelkEngine::Editor
