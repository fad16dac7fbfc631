#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Files/Flags.h"
#include "Classes/Models/ModelParts.h"
#include "Classes/Scene/EntityIndex.h"

#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace BrelkEngine {

class ActorBase;
class Collider;
class CommonTables;
class Entity;
class Material;
class Mesh;
class Stream;
class Texture;
class World;

/// The objects of one kind that a scene file holds itself. Records name them by position, counting from 1.
template <class T>
class SceneTable {
public:
    /// Null for an entry that failed to load, and outside the table.
    std::shared_ptr<T> Get(int position) const {
        return position >= 1 && position <= std::ssize(entries) ? entries[position - 1] : nullptr;
    }

    /// Whether the entry failed to load.
    bool Lacks(int position) const { return position >= 1 && position <= std::ssize(entries) && !Get(position); }

    /// 0 when the table does not hold the object.
    int Find(const std::shared_ptr<T>& object) const {
        const auto found = positions.find(object.get());
        return found == positions.end() ? 0 : found->second;
    }

    /// Returns the new entry's position.
    int Append(std::shared_ptr<T> object) {
        entries.push_back(std::move(object));
        return positions[entries.back().get()] = static_cast<int>(entries.size());
    }

private:
    std::vector<std::shared_ptr<T>> entries;
    std::unordered_map<const T*, int> positions;
};

/// A scene file in memory: a JSON document, with the bulk data in a side file. Docs/SceneFiles.md gives the format.
/// It owns the entities that it loaded, so keep it for as long as they are wanted. Main thread only.
class Scene : public Object {
public:
    Scene();
    ~Scene() override;

    /// What Save() writes, with all descendants. After a legacy file it lists children too.
    std::vector<std::shared_ptr<Entity>> entities;
    std::shared_ptr<Entity> root; ///< The first top-level entity of a legacy file.
    WString path;                 ///< Of a legacy file; otherwise empty.

    /// The document as read. Save() replaces the entities and tables, and writes every other member back.
    Json& GetDocument() { return *document; }

    /// The entity's index in `entities`, which it joins unless it is there.
    int AddEntity(const std::shared_ptr<Entity>& entity);

    /// Takes over all that a save of another scene would write. Where this one's document has the same member with
    /// another value, that stays, with an error line.
    void Absorb(Scene& other);

    /// Makes the document's entities, then calls their scripts' `Start`, restores their fields and calls `Load`.
    /// Whatever fails to load is left out, and Save() writes its record back. `world` and `side` may be null.
    bool Load(const std::shared_ptr<World>& world, const Json& source, const std::shared_ptr<Stream>& side,
              int flags = LOAD_DEFAULT);

    /// Gives the entities the state that the file has under their UUIDs, and their places in the hierarchy. Makes and
    /// removes none.
    bool Reload(const WString& filePath, int flags = LOAD_DEFAULT);
    bool Reload(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Stream>& side, int flags = LOAD_DEFAULT);

    /// Writes the file and, without SAVE_ASCII, a side file for any geometry. Refuses to replace another file's. A
    /// failure leaves the earlier pair as it was.
    bool Save(const WString& filePath, int flags = SAVE_DEFAULT);
    bool Save(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Stream>& side, int flags = SAVE_DEFAULT);

    /// Brings the document up to date. Without `side` the bulk data goes into the document. TakeSaveError() tells why
    /// it failed.
    bool WriteEntities(const std::shared_ptr<Stream>& side, int flags = SAVE_DEFAULT);

    // For the Save() and Load() of entities and meshes

    /// Each writes the object into the document unless it is there, and gives its position; 0 on failure.
    int AddCollider(const std::shared_ptr<Collider>& collider, const std::shared_ptr<Stream>& side, int flags);
    int AddMesh(const std::shared_ptr<Mesh>& mesh, const std::shared_ptr<Stream>& side, int flags);
    int AddMaterial(const std::shared_ptr<Material>& material);

    /// How a record names a material: by the path of its file, or else by its position.
    Json ReferTo(const std::shared_ptr<Material>& material);
    std::shared_ptr<Material> ResolveMaterial(const Json& reference) const;

    const SceneTable<Collider>& GetColliders() const { return colliders; }
    const SceneTable<Mesh>& GetMeshes() const { return meshes; }

    EntityIndex uuids;
    ModelParts modelParts;

    /// Has the present save fail, since it would lose what the load could not read: "The geometry of "Ball"".
    void Refuse(const WString& loss);

    /// Keeps the record of an entity that failed to load, as when its model file is away. Null for a top-level one.
    void KeepRecord(const Json& record, const std::shared_ptr<Entity>& parent);

    /// For when a file or folder was moved: has the kept records go on naming it.
    void FollowMove(const WString& from, const WString& to);

    /// Puts in the kept records of the parent's children, or of the top-level entities.
    void WriteKeptRecords(Json& records, const std::shared_ptr<Entity>& parent, const std::shared_ptr<Stream>& side,
                          int flags);

    /// Takes over the actor of a loaded entity.
    void KeepActor(std::shared_ptr<ActorBase> actor);

    /// Remembers the actor of a saved entity, in case Entity::Remove() parts them.
    void NoteActor(const std::shared_ptr<ActorBase>& actor);
    std::shared_ptr<ActorBase> FindActor(const Entity& entity) const;

    /// Has the entity's script fields set from its record once the load has made every entity.
    void DeferLuaState(const std::shared_ptr<Entity>& entity, const Json& record);

    /// Adds what the entity's saved fields referred to and the load did not find, as when its model file is away.
    void WriteMissingReferences(const std::shared_ptr<Entity>& entity, Json& fields, Json& types) const;

private:
    struct KeptRecords;

    void LoadMaterials(const Json& contents, int flags);

    /// Gives the materials the pictures that the scene file has for them. Comes after the entities, whose models may
    /// have loaded the same ones.
    void LoadPictures(const Json& contents, const std::shared_ptr<Stream>& side, int flags);
    void LoadTextures(const Json& records, const std::shared_ptr<Stream>& side, int flags);
    void LoadMeshes(const Json& records, const std::shared_ptr<Stream>& side, int flags);
    void LoadColliders(const Json& records, const std::shared_ptr<Stream>& side, int flags);
    void FinishReading();
    void RestoreLuaState(const std::shared_ptr<Entity>& entity, const CommonTables& common);
    void CallLoad(const std::shared_ptr<Entity>& entity);
    void RestoreScripts(int flags);

    template <class T, class Write>
    int AddToTable(SceneTable<T>& table, const char* key, const std::shared_ptr<T>& object, Write write);

    /// Gives the materials that something wears their pictures from inside model files, which may have others by the
    /// time that the scene is loaded. False when one cannot be written.
    bool WritePictures(std::shared_ptr<Stream> side);
    int AddTexture(const std::shared_ptr<Texture>& texture, const std::shared_ptr<Stream>& side);

    /// Puts what a kept record of that file refers to into the tables of this save.
    void RenewReferences(Json& record, const KeptRecords& file, const std::shared_ptr<Stream>& side, int flags);

    /// With those that failed to load. Null for the top level.
    size_t CountKids(const std::shared_ptr<Entity>& parent) const;

    std::unique_ptr<Json> document;
    std::vector<KeptRecords> kept; ///< By file.
    WString refusal;               ///< Why the present save has to fail, if it has.
    std::vector<std::shared_ptr<ActorBase>> actors;
    std::unordered_map<const Entity*, std::weak_ptr<ActorBase>> knownActors;
    std::map<std::shared_ptr<Entity>, const Json*> luaStates; // records of the document being loaded
    std::map<std::weak_ptr<Entity>, std::shared_ptr<const Json>, std::owner_less<>> missingReferences;
    SceneTable<Collider> colliders;
    SceneTable<Material> materials;
    SceneTable<Mesh> meshes;
    SceneTable<Texture> textures;
};

/// Reads a JSON scene, or by the extensions "map" and "pfb" a legacy file. Null, with an error line, on failure.
std::shared_ptr<Scene> LoadScene(const std::shared_ptr<World>& world, const WString& path, int flags = LOAD_DEFAULT);

/// Reads a JSON scene and prints nothing. `side` may be null.
std::shared_ptr<Scene> LoadScene(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                 const std::shared_ptr<Stream>& side, int flags = LOAD_DEFAULT);

/// Makes the entity that a record describes, below `parent`, and loads it; null on failure. With LOAD_REUSE_ENTITIES
/// it loads into the scene's entity of the record's UUID instead.
std::shared_ptr<Entity> LoadEntity(const std::shared_ptr<World>& world, const Json& record,
                                   const std::shared_ptr<Stream>& side, Scene& scene, int flags = LOAD_DEFAULT,
                                   const std::shared_ptr<Entity>& parent = {});

namespace Core {

/// Reads an opened scene file of either format, chosen by the extension of `path`, and announces nothing.
std::shared_ptr<Scene> ReadSceneFile(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                     const WString& path, int flags);

/// A path as scene files store it: relative when it lies below the current folder or the program's.
Json ScenePathToJson(const WString& path);

/// Empty unless the value is a path.
WString JsonToScenePath(const Json& value);

} // namespace Core
} // namespace BrelkEngine
