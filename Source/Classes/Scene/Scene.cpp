#include "Classes/Scene/Scene.h"

#include "Classes/Core/JsonNesting.h"
#include "Classes/Core/JsonText.h"
#include "Classes/Files/AssetJson.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LegacyScene.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Actors/ActorBase.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/EntitySettings.h"
#include "Classes/Scene/Light.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/LuaJson.h"

#include <nlohmann/json.hpp>

#include <functional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace BrelkEngine {
namespace {

using EntityList = std::vector<std::shared_ptr<Entity>>;

constexpr std::pair<const char*, LightKind> LIGHT_KEYS[] = {{"boxLight", LIGHT_BOX},
                                                            {"spotLight", LIGHT_SPOT},
                                                            {"directionalLight", LIGHT_DIRECTIONAL},
                                                            {"pointLight", LIGHT_POINT}};

/// Beside the file that a link leads to, so that every way to a scene finds the same data.
WString SidePath(const WString& path) {
    return StripExt(RealPath(AbsolutePath(path))) + ".bin";
}

std::shared_ptr<Stream> ReadSideFile(const WString& path) {
    FileSet::FinishInterrupted(path, SidePath(path));
    const auto side = ReadFile(SidePath(path));
    return side ? side : ReadFile(StripExt(path) + ".bin");
}

/// Legacy files are known by their extension alone, so a scene saved under it could not be loaded.
bool IsLegacyScene(const WString& path) {
    const WString extension = ExtractExt(path).Lower();
    return extension == "map" || extension == "pfb";
}

/// Whether a side file was left behind by a scene that was deleted. It begins with a vertex, and nobody uses it.
bool IsAbandoned(const WString& sidePath, const WString& scene) {
    const auto file = ReadFile(sidePath, LOAD_SKIP_PACKAGES);
    Vertex first;
    if (!file || file->GetSize() < sizeof first) return false;
    file->Read(&first, sizeof first);
    const auto isFraction = [](float value) { return value >= 0 && value <= 1; };
    const float length = first.normal.Length();
    return isFraction(first.color.x) && isFraction(first.color.y) && isFraction(first.color.z) && first.color.w > 0 &&
           isFraction(first.color.w) && isFraction(first.displacement) &&
           (length == 0 || std::abs(length - 1) < 0.01f) && FindOtherUser(sidePath, scene).empty();
}

WString DescribeConflict(const WString& scene, const WString& sidePath) {
    const WString user = FindOtherUser(sidePath, scene);
    return "The geometry of \"" + StripDir(scene) + "\" would replace \"" + StripDir(sidePath) + "\", which " +
           (user.empty() ? "is not part of it" : "belongs to \"" + StripDir(user) + "\"");
}

std::string Text(const Json& record, const char* key) {
    const Json& value = Member(record, key);
    return value.is_string() ? value.get<std::string>() : std::string();
}

/// A game may have saved the material itself and named that file.
bool HasFile(const Material& material) {
    const WString& path = material.GetPath();
    if (path.empty() || path == material.nameInLibrary) return false;
    return material.GetExactFileTime() != 0 || IsAbsolutePath(path) || CanReadFile(path);
}

/// Depth first. The lists are copied, since a script may change them.
void VisitTrees(const EntityList trees, const std::function<void(const std::shared_ptr<Entity>&)>& visit) {
    for (const auto& entity : trees) {
        if (!entity) continue;
        visit(entity);
        VisitTrees(entity->GetKids(), visit);
    }
}

/// Leaves out the entities that are written as part of another one of the list.
EntityList TopLevel(const EntityList& entities) {
    const std::unordered_set listed(entities.begin(), entities.end());
    EntityList result;
    for (const auto& entity : entities) {
        if (!entity) continue;
        auto above = entity->GetParent();
        while (above && !listed.contains(above)) above = above->GetParent();
        if (!above) result.push_back(entity);
    }
    return result;
}

/// While one lives, its thread looks up each path of a scene only once: thousands of entities may share a model.
struct PathMemory {
    static inline thread_local PathMemory* current = nullptr;

    PathMemory() = default;
    PathMemory(const PathMemory&) = delete;
    ~PathMemory() { current = outer; }

    /// Gives `find(path)`, which it remembers in `known`.
    template <class Result, class Find>
    static Result Recall(std::unordered_map<std::u16string, Result> PathMemory::* known, const WString& path,
                         Find find) {
        if (!current) return find(path);
        auto& results = current->*known;
        const auto found = results.find(path);
        return found != results.end() ? found->second : results.emplace(path, find(path)).first->second;
    }

    std::unordered_map<std::u16string, Json> written;
    std::unordered_map<std::u16string, WString> read, files;
    PathMemory* const outer = std::exchange(current, this);
};

std::shared_ptr<Entity> CreateEntity(const std::shared_ptr<World>& world, const Json& record, int flags) {
    if (const Json& model = Member(record, "model"); model.is_object()) {
        const WString path = CleanPath(JsonToWString(Member(model, "path")));
        if (path.empty()) return CreateModel(world);
        const WString file = PathMemory::Recall(&PathMemory::files, path, FindProgramData);
        const bool isCopy = ValueOr(Member(model, "isCopy"), false);
        const auto instance = LoadModel(isCopy ? nullptr : world, file, flags);
        if (instance) instance->GetModelBase()->RestoreLook(*instance);
        if (!isCopy || !instance) return instance;
        const auto copy = instance->CopyInto(world, true, false);
        copy->TakeSettings(*instance);
        return copy;
    }
    if (Member(record, "camera").is_object()) return CreateCamera(world);
    if (Member(record, "pointLight").contains("probe")) return CreateProbe(world);
    for (const auto& [key, kind] : LIGHT_KEYS)
        if (Member(record, key).is_object()) return CreateLight(world, kind);
    return CreatePivot(world);
}

std::string Serialize(const Json& document) {
    try {
        return Core::WriteJson(document);
    } catch (const Json::exception&) { // only a game's own actors can have put such text there
        Print("Warning: The scene holds text that is not UTF-8. Those letters are lost.");
        return document.dump(1, '\t', false, Json::error_handler_t::replace);
    }
}

bool IsInside(std::shared_ptr<Entity> entity, const std::shared_ptr<Entity>& tree) {
    while (entity && entity != tree) entity = entity->GetParent();
    return entity != nullptr;
}

/// What a top-level entity hangs on that the scene does not hold, such as the player who carries it. Null when that is
/// not there.
std::shared_ptr<Entity> FindOuterParent(const Json& record, const Entity& entity, const Scene& scene) {
    const std::string uuid = Text(record, "parent");
    if (uuid.empty()) return nullptr;
    if (auto known = scene.uuids.Find(uuid)) return known;
    const auto home = entity.GetWorld();
    const EntityList others = home ? home->GetEntities() : EntityList();
    const auto newest =
        std::find_if(others.rbegin(), others.rend(), [&](const auto& other) { return other->HasUuid(uuid); });
    return newest == others.rend() ? nullptr : *newest;
}

/// Brushes, terrains and sprites have no record of their own, as pivots have none.
void WarnOfLosses(const EntityList& entities) {
    int count = 0;
    VisitTrees(entities, [&](const auto& entity) {
        if (entity->GetSettings().member.empty() && !Cast<Pivot>(entity)) ++count;
    });
    if (count > 0)
        Print("Warning: Scene files hold no brushes, terrains or sprites. Lost in this one: " + String(count) + ".");
}

/// Gives the files that a record names their places after a move. The members of games and scripts stay.
void MovePaths(Json& value, const WString& from, const WString& to, bool isPath = false) {
    if (const WString path = isPath ? JsonToWString(value) : WString(); !path.empty()) {
        if (const auto moved = FollowMove(AbsolutePath(path), from, to)) value = Core::ScenePathToJson(*moved);
    } else if (value.is_array()) {
        for (Json& element : value) MovePaths(element, from, to, isPath);
    } else if (value.is_object()) {
        for (const char* key : {"kids", "model", "lods", "meshes"})
            if (value.contains(key)) MovePaths(value[key], from, to);
        for (const char* key : {"path", "material", "collider", "scripts"})
            if (value.contains(key)) MovePaths(value[key], from, to, true);
    }
}

/// Runs an action at the end of a scope, however that is left.
template <class Action>
struct AtExit {
    ~AtExit() { action(); }
    Action action;
};
template <class Action>
AtExit(Action) -> AtExit<Action>;

/// Adds the members of another scene's document that this one lacks, but for those that each save writes anew.
void TakeMembers(Json& own, const Json& others, const std::set<std::string>& writtenAnew) {
    if (!others.is_object()) return;
    if (!own.is_object()) own = Json::object();
    for (const auto& [key, value] : others.items()) {
        if (writtenAnew.contains(key)) continue;
        const auto [member, isNew] = own.emplace(key, value);
        if (!isNew && *member != value)
            Print("Error: The scene has a \"" + key + "\" of its own, so that of the other file is left out.");
    }
}

Json DescribePath(const WString& path) {
    const WString onDisk = IsUrl(path) || FileType(path, false) == FILE_FILE ? WString() : FixPathCase(path);
    return WStringToJson(PortablePath(onDisk.empty() ? path : onDisk));
}

WString ResolvePath(const WString& path) {
    const WString found = FindProgramData(path);
    return found == AbsolutePath(path) ? path : found;
}

} // namespace

Json Core::ScenePathToJson(const WString& path) {
    return PathMemory::Recall(&PathMemory::written, path, DescribePath);
}

WString Core::JsonToScenePath(const Json& value) {
    const WString path = CleanPath(JsonToWString(value));
    if (path.empty() || IsAbsolutePath(path)) return path;
    return PathMemory::Recall(&PathMemory::read, path, ResolvePath);
}

/// The records of one file's entities that failed to load, with the tables that they refer to.
struct Scene::KeptRecords {
    struct Entry {
        Json record;
        std::weak_ptr<Entity> parent;
        bool isTopLevel;
        size_t place; ///< Among its siblings.

        bool IsBelow(const std::shared_ptr<Entity>& entity) const {
            return isTopLevel ? !entity : entity && parent.lock() == entity;
        }
    };
    std::vector<Entry> entries;
    SceneTable<Collider> colliders;
    SceneTable<Material> materials;
    SceneTable<Mesh> meshes;
};

Scene::Scene() : document(std::make_unique<Json>()) {}

Scene::~Scene() = default;

int Scene::AddEntity(const std::shared_ptr<Entity>& entity) {
    const auto index = std::ranges::find(entities, entity) - entities.begin();
    if (index == std::ssize(entities)) entities.push_back(entity);
    return static_cast<int>(index);
}

void Scene::FinishReading() {
    uuids.SetRecords({});
    luaStates.clear();
}

void Scene::DeferLuaState(const std::shared_ptr<Entity>& entity, const Json& record) {
    luaStates[entity] = &record;
}

void Scene::KeepActor(std::shared_ptr<ActorBase> actor) {
    NoteActor(actor);
    actors.push_back(std::move(actor));
}

void Scene::NoteActor(const std::shared_ptr<ActorBase>& actor) {
    knownActors[actor->GetEntity().get()] = actor;
}

std::shared_ptr<ActorBase> Scene::FindActor(const Entity& entity) const {
    const auto known = knownActors.find(&entity);
    const auto actor = known == knownActors.end() ? nullptr : known->second.lock();
    return actor && actor->GetEntity().get() == &entity ? actor : nullptr;
}

void Scene::LoadMeshes(const Json& records, const std::shared_ptr<Stream>& side, int flags) {
    meshes = {};
    if (!records.is_array()) return;
    for (const Json& record : records) {
        auto mesh = CreateMesh(ValueOr(Member(record, "polygonVertices"), MESH_TRIANGLES));
        if (mesh && !mesh->Load(record, side, *this)) mesh = nullptr;
        const int position = meshes.Append(mesh);
        if (!mesh && !(flags & LOAD_QUIET)) Print("Error: Failed to load mesh " + String(position) + " of the scene.");
    }
}

void Scene::LoadColliders(const Json& records, const std::shared_ptr<Stream>& side, int flags) {
    colliders = {};
    if (!records.is_array()) return;
    for (const Json& record : records) {
        const auto collider = std::make_shared<Collider>();
        colliders.Append(collider->ReadJson(record, side, flags) ? collider : nullptr);
    }
}

bool Scene::Load(const std::shared_ptr<World>& world, const Json& source, const std::shared_ptr<Stream>& side,
                 int flags) {
    const Json& contents = Member(source, "scene");
    if (!contents.is_object()) return true;
    const Json& records = Member(contents, "entities");
    if (!records.is_array()) return false;

    const AtExit forget{[this] { FinishReading(); }};
    kept.clear();
    uuids.SetRecords(records);
    {
        const PathMemory paths;
        LoadMaterials(contents, flags);
        LoadMeshes(Member(contents, "meshes"), side, flags);
        LoadColliders(Member(contents, "colliders"), side, flags);
        for (const Json& record : records)
            if (auto entity = LoadEntity(world, record, side, *this, flags)) entities.push_back(std::move(entity));
        LoadPictures(contents, side, flags);
    }

    if (!(flags & LOAD_SKIP_START_CALL))
        VisitTrees(entities, [](const auto& entity) {
            const Lua::ComponentStart starting;
            entity->CallScriptMethod("Start");
            if (const auto actor = entity->GetActor()) actor->Start();
        });
    if (flags & LOAD_TO_EDIT) VisitTrees(entities, [](const auto& entity) { NoteDefaults(*entity); });
    RestoreScripts(flags);
    return true;
}

void Scene::RestoreLuaState(const std::shared_ptr<Entity>& entity, const CommonTables& common) {
    const auto record = luaStates.find(entity);
    if (record == luaStates.end()) return;
    Json missing;
    JsonToLuaTable(Member(*record->second, "luaState"), entity, std::bind_front(&EntityIndex::Find, &uuids),
                   Member(*record->second, "luaTypes"), &missing, &common);
    missingReferences.erase(entity);
    if (!missing.empty()) missingReferences.emplace(entity, std::make_shared<Json>(std::move(missing)));
}

void Scene::WriteMissingReferences(const std::shared_ptr<Entity>& entity, Json& fields, Json& types) const {
    if (missingReferences.empty()) return;
    if (const auto found = missingReferences.find(entity); found != missingReferences.end())
        AddMissingReferences(fields, types, *found->second);
}

void Scene::CallLoad(const std::shared_ptr<Entity>& entity) {
    if (luaStates.contains(entity)) entity->CallScriptMethod("Load");
    if (const auto actor = entity->attachedJson ? entity->GetActor() : nullptr) actor->Load(*entity->attachedJson);
}

void Scene::RestoreScripts(int flags) {
    const EntityList trees = TopLevel(entities);
    CommonTables common;
    for (const auto& [entity, record] : luaStates)
        common.Note(Member(*record, "luaState"), *entity, std::bind_front(&EntityIndex::Find, &uuids),
                    Member(*record, "luaTypes"));
    VisitTrees(trees, [&](const auto& entity) { RestoreLuaState(entity, common); });
    if (!(flags & LOAD_TO_EDIT)) VisitTrees(trees, [this](const auto& entity) { CallLoad(entity); });
}

bool Scene::Reload(const WString& filePath, int flags) {
    const WString file = FindProgramData(filePath);
    const auto stream = ReadFile(file);
    return stream && Reload(stream, ReadSideFile(file), flags);
}

bool Scene::Reload(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Stream>& side, int flags) {
    const Json source = LoadAssetJson(stream, flags);
    const Json& contents = Member(source, "scene");
    const Json& records = Member(contents, "entities");
    if (!records.is_array()) return false;

    VisitTrees(entities, [this](const auto& entity) {
        if (!uuids.Find(entity->GetUuid())) uuids.Add(entity, entity->GetUuid());
    });

    // The records' positions refer to this file's tables, which a save since the load may have reordered.
    const AtExit forget{[this] { FinishReading(); }};
    uuids.SetRecords(records);
    LoadColliders(Member(contents, "colliders"), side, flags);
    bool foundAny = records.empty();
    for (const Json& record : records) {
        if (!uuids.Find(uuids.GetUuid(record))) continue;
        const auto entity = LoadEntity(nullptr, record, side, *this, flags | LOAD_REUSE_ENTITIES);
        if (!entity) return false;
        AddEntity(entity);
        foundAny = true;
    }
    // As in a game that was started anew, and has made its level again.
    if (!foundAny && !(flags & LOAD_QUIET))
        Print("Warning: Reload found none of the file's entities in the scene. LoadScene makes them.");
    RestoreScripts(flags);
    return true;
}

template <class T, class Write>
int Scene::AddToTable(SceneTable<T>& table, const char* key, const std::shared_ptr<T>& object, Write write) {
    if (!object) return 0;
    if (const int position = table.Find(object)) return position;
    Json record = Json::object();
    if (!write(record)) return 0;
    (*document)["scene"][key].push_back(std::move(record));
    return table.Append(object);
}

int Scene::AddCollider(const std::shared_ptr<Collider>& collider, const std::shared_ptr<Stream>& side, int flags) {
    return AddToTable(colliders, "colliders", collider,
                      [&](Json& record) { return collider->WriteJson(record, side, flags); });
}

int Scene::AddMesh(const std::shared_ptr<Mesh>& mesh, const std::shared_ptr<Stream>& side, int) {
    return AddToTable(meshes, "meshes", mesh, [&](Json& record) { return mesh->Save(record, side, *this); });
}

int Scene::AddMaterial(const std::shared_ptr<Material>& material) {
    return AddToTable(materials, "materials", material, [&](Json& record) {
        material->Save(record, WString());
        return true;
    });
}

Json Scene::ReferTo(const std::shared_ptr<Material>& material) {
    if (material && HasFile(*material)) return Core::ScenePathToJson(material->GetPath());
    return AddMaterial(material);
}

std::shared_ptr<Material> Scene::ResolveMaterial(const Json& reference) const {
    const WString file = Core::JsonToScenePath(reference);
    if (file.empty()) return materials.Get(ValueOr(reference, 0));
    if (auto material = LoadMaterial(file)) return material;
    auto standIn = CreateMaterial(); // so that the next save still names the file
    standIn->SetPath(AbsolutePath(file));
    return standIn;
}

void Scene::Refuse(const WString& loss) {
    refusal = loss +
              " could not be read when the scene was loaded, and would be lost. Load it again when its .bin file "
              "is complete";
}

void Scene::KeepRecord(const Json& record, const std::shared_ptr<Entity>& parent) {
    if (kept.empty()) kept.push_back({{}, colliders, materials, meshes});
    kept[0].entries.push_back({record, parent, parent == nullptr, CountKids(parent)});
}

void Scene::FollowMove(const WString& from, const WString& to) {
    for (auto& file : kept)
        for (auto& entry : file.entries) MovePaths(entry.record, from, to);
}

size_t Scene::CountKids(const std::shared_ptr<Entity>& parent) const {
    size_t count = parent ? parent->GetKids().size() : entities.size();
    for (const auto& file : kept)
        count += std::ranges::count_if(file.entries, [&](const auto& entry) { return entry.IsBelow(parent); });
    return count;
}

void Scene::Absorb(Scene& other) {
    const size_t place = CountKids(nullptr);
    for (auto& file : other.kept) {
        for (auto& entry : file.entries)
            if (entry.isTopLevel) entry.place += place;
        kept.push_back(std::move(file));
    }
    other.kept.clear();
    std::ranges::move(std::exchange(other.entities, {}), std::back_inserter(entities));
    std::ranges::move(std::exchange(other.actors, {}), std::back_inserter(actors));
    missingReferences.merge(other.missingReferences);
    TakeMembers(*document, *other.document, {"scene"});
    TakeMembers((*document)["scene"], Member(*other.document, "scene"),
                {"base", "entities", "colliders", "materials", "meshes", "textures"});
}

void Scene::WriteKeptRecords(Json& records, const std::shared_ptr<Entity>& parent, const std::shared_ptr<Stream>& side,
                             int flags) {
    for (const auto& file : kept) {
        for (const auto& entry : file.entries) {
            if (!entry.IsBelow(parent)) continue;
            Json record = entry.record;
            RenewReferences(record, file, side, flags);
            if (records.is_null()) records = Json::array();
            records.insert(records.begin() + std::min(entry.place, records.size()), std::move(record));
        }
    }
}

void Scene::RenewReferences(Json& record, const KeptRecords& file, const std::shared_ptr<Stream>& side, int flags) {
    if (!record.is_object()) return;
    const WString name = JsonToWString(Member(record, "name"));
    if (file.colliders.Lacks(ValueOr(Member(record, "collider"), 0))) Refuse("The collider of \"" + name + "\"");
    if (const Json& collider = Member(record, "collider"); collider.is_number())
        record["collider"] = AddCollider(file.colliders.Get(ValueOr(collider, 0)), side, flags);
    if (Member(Member(record, "model"), "lods").is_array())
        for (Json& lod : record["model"]["lods"]) {
            if (!Member(lod, "meshes").is_array()) continue;
            for (Json& mesh : lod["meshes"]) {
                if (file.meshes.Lacks(ValueOr(mesh, 0))) Refuse("The geometry of \"" + name + "\"");
                if (mesh.is_number()) mesh = AddMesh(file.meshes.Get(ValueOr(mesh, 0)), side, flags);
                if (const Json& material = Member(mesh, "material"); material.is_number())
                    mesh["material"] = AddMaterial(file.materials.Get(ValueOr(material, 0)));
            }
        }
    if (Member(record, "kids").is_array())
        for (Json& kid : record["kids"]) RenewReferences(kid, file, side, flags);
}

bool Scene::WriteEntities(const std::shared_ptr<Stream>& side, int flags) {
    if (!document->is_object()) *document = Json::object();
    Json& contents = (*document)["scene"];
    if (!contents.is_object()) contents = Json::object();

    // The old entries hold offsets into the old side file.
    for (const char* key : {"colliders", "materials", "meshes", "textures"}) contents.erase(key);
    colliders = {};
    materials = {};
    meshes = {};
    textures = {};
    modelParts = {};
    refusal.clear();

    contents["base"] = WStringToJson(WithoutAppDir(path));
    const PathMemory paths;
    const EntityList trees = TopLevel(entities);
    VisitTrees(trees, [this](const auto& entity) { uuids.Identify(entity); });
    Json& records = contents["entities"] = Json::array();
    const bool written = std::ranges::all_of(trees, [&](const auto& entity) {
        Json& record = records.emplace_back(Json::object());
        if (const auto parent = entity->GetParent()) record["parent"] = uuids.Identify(parent);
        return entity->Save(record, side, *this, flags);
    });
    WriteKeptRecords(records, nullptr, side, flags);
    return (written || FailSave("An entity cannot be saved")) && (refusal.empty() || FailSave(refusal.ToUtf8()));
}

bool Scene::Save(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Stream>& side, int flags) {
    if (!stream || !WriteEntities(side, flags) || !WritePictures(side)) return false;
    if (Core::IsNestedTooDeeply(*document)) return FailSave("The hierarchy is too deep to be loaded again");
    const std::string text = Serialize(*document);
    return stream->Write(text.data(), text.size()) == text.size();
}

bool Scene::Save(const WString& filePath, int flags) {
    const WString target = AbsolutePath(filePath), sidePath = SidePath(target);
    Print("Saving scene \"" + WithoutAppDir(target) + "\"...");
    const auto fail = [](const WString& reason) {
        Print("Error: Failed to save scene." + (reason.empty() ? reason : " " + reason + "."));
        return FailSave(reason.ToUtf8());
    };
    if (IsLegacyScene(target)) return fail("Legacy maps and prefabs can only be read");
    if (!(flags & SAVE_QUIET)) WarnOfLosses(entities);

    const auto side = flags & SAVE_ASCII ? nullptr : CreateBufferStream();
    FileSet files;
    if (!files.Add(target, [&](const std::shared_ptr<Stream>& out) { return Save(out, side, flags); }))
        return fail(TakeSaveError());

    // The side file's name is fixed, and may be taken.
    const bool ownsSideFile = BelongsTo(sidePath, target), needsSideFile = side && side->GetSize() > 0;
    const bool isFree = ownsSideFile || FileType(sidePath, false) == FILE_NONE;
    if (needsSideFile && !isFree && !IsAbandoned(sidePath, target)) return fail(DescribeConflict(target, sidePath));
    if ((needsSideFile && !files.Add(sidePath, side->GetBuffer()->Bytes(), SAVE_IN_FOLDER)) || !files.Commit())
        return fail(TakeSaveError());
    if (ownsSideFile && !needsSideFile) DeleteFile(sidePath);
    return true;
}

bool World::Save(const WString& path, int flags) const {
    Scene scene;
    scene.entities = GetEntities();
    for (const auto& entity : scene.entities) scene.uuids.Identify(entity); // an instance is younger than its source
    std::erase_if(scene.entities, [](const auto& entity) { return entity->GetParent() != nullptr; });
    scene.GetDocument()["worldSettings"]["gravity"] = {gravity.x, gravity.y, gravity.z};
    return scene.Save(path, flags);
}

std::shared_ptr<Entity> LoadEntity(const std::shared_ptr<World>& world, const Json& record,
                                   const std::shared_ptr<Stream>& side, Scene& scene, int flags,
                                   const std::shared_ptr<Entity>& parent) {
    if (!record.is_object()) return nullptr;
    const std::string uuid = scene.uuids.GetUuid(record);
    const bool reuse = flags & LOAD_REUSE_ENTITIES;
    const auto known = reuse ? scene.uuids.Find(uuid) : scene.modelParts.Take(record, parent);
    const auto entity = known || reuse ? known : CreateEntity(world, record, flags);
    if (!entity && !reuse) scene.KeepRecord(record, parent);
    if (!entity) return nullptr;
    const auto owner = parent ? parent : FindOuterParent(record, *entity, scene);
    if (IsInside(owner, entity) || (owner && owner->GetWorld() != entity->GetWorld())) return nullptr;

    if (!uuid.empty()) scene.uuids.Add(entity, uuid);
    entity->SetParent(owner, false);
    if (entity->Load(record, side, scene, flags)) return entity;
    if (!known) entity->Remove();
    return nullptr;
}

std::shared_ptr<Scene> LoadScene(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                 const std::shared_ptr<Stream>& side, int flags) {
    auto scene = std::make_shared<Scene>();
    const Json& document = scene->GetDocument() = LoadAssetJson(stream, flags);
    return document.is_object() && scene->Load(world, document, side, flags) ? scene : nullptr;
}

std::shared_ptr<Scene> Core::ReadSceneFile(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                           const WString& path, int flags) {
    if (IsLegacyScene(path)) return LoadLegacyScene(stream, world, flags, ExtractExt(path).Lower() == "pfb");
    return LoadScene(world, stream, ReadSideFile(path), flags);
}

std::shared_ptr<Scene> LoadScene(const std::shared_ptr<World>& world, const WString& path, int flags) {
    const WString file = FindProgramData(path);
    Print("Loading scene " + ShownPath(file));
    const auto stream = ReadFile(file);
    auto scene = stream ? Core::ReadSceneFile(world, stream, file, flags) : nullptr;
    if (!scene) Print("Error: Failed to load scene " + ShownPath(file));
    return scene;
}

} // namespace BrelkEngine
