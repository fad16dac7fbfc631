#include "Editor/Program.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/Actors/ActorFactory.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/Panels/EditMode.h"
#include "Editor/Panels/ObjectTemplate.h"
#include "Editor/Panels/SceneObject.h"
#include "Editor/Panels/Toolbar.h"
#include "Editor/Panels/ViewPanel.h"

#include <unordered_set>

namespace BrelkEngine::Editor {
namespace {

/// Ends what scripts have dropped, as a game would. That includes parts which only their scene objects still keep, such
/// as one that was taken off its parent to remove it.
void EndDropped(Program& editor) {
    std::vector<std::pair<std::shared_ptr<SceneObject>, std::weak_ptr<Entity>>> parts;
    for (const auto& object : editor.sceneObjects)
        if (object->isPart) parts.emplace_back(object, std::exchange(object->entity, nullptr));
    Lua::CollectGarbage();
    for (const auto& [object, entity] : parts) object->entity = entity.lock();
    std::erase_if(editor.sceneObjects, [](const auto& object) { return !object->entity; });
}

/// While one lives, the scene also lists what else stands at the top level of the world.
class WholeScene {
public:
    explicit WholeScene(Program& editor) : scene(editor.scene), own(scene->entities) {
        EndDropped(editor);
        std::unordered_set<std::shared_ptr<Entity>> others(own.begin(), own.end());
        for (const auto& outsider : editor.outsiders) others.insert(outsider.lock());
        for (const auto& entity : editor.world->GetEntities())
            if (!entity->GetParent() && !others.contains(entity)) scene->entities.push_back(entity);
    }
    WholeScene(const WholeScene&) = delete;
    ~WholeScene() { scene->entities = std::move(own); }

private:
    const std::shared_ptr<Scene> scene;
    std::vector<std::shared_ptr<Entity>> own;
};

/// Keeps the record of an actor whose class only the game knows, and runs nothing.
class RecordedActor : public ActorBase {
public:
    bool Update() override { return false; }
    bool Load(const Json& json) override { return record = json, true; }
    bool Save(Json& json) override { return json = record, true; }
    void Collide(std::shared_ptr<Entity>, const Vec3&, const Vec3&, float, std::shared_ptr<Object>) override {}

private:
    Json record;
};

/// While one lives, loaded entities get a RecordedActor.
class RecordedActors : public Core::ActorFactory {
public:
    RecordedActors() { Core::SetActorFactory(this); }
    ~RecordedActors() override { Core::SetActorFactory(outer); }
    std::shared_ptr<ActorBase> Create() override { return std::make_shared<RecordedActor>(); }

private:
    ActorFactory* const outer = Core::GetActorFactory();
};

} // namespace

std::shared_ptr<Scene> Program::LoadScene(const WString& path) {
    const RecordedActors actors;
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
    world->Render(nullptr); // nobody else may draw it, and its commands would pile up
}

size_t Program::HashScene() {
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
