#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Math/Aabb.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Math/Plane.h"
#include "Classes/Math/Quat.h"
#include "Classes/Math/Vector.h"
#include "Classes/Models/PickInfo.h"
#include "Classes/Physics/CollisionResponses.h"
#include "Classes/Scene/Connection.h"
#include "Classes/Scene/EntityTypes.h"
#include "Classes/Scene/PendingList.h"

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

namespace BrelkEngine {

class ActorBase;
class Bone;
class Collider;
class EntitySettings;
struct EntityAppearance;
struct EntityPhysics;
struct EntityPlacement;
struct EntityScripts;
class Joint;
class Material;
class Mesh;
class Model;
class NavAgent;
class Prefab;
class Scene;
class Sound;
class Speaker;
class Stream;
class World;

namespace Core {
class OctreeNode;
}
namespace Physics {
class PhysicsNode;
struct BodySettings;
struct PhysicsBodyDescription;
} // namespace Physics
namespace Navigation {
class NavTile;
}
namespace Render {
class RenderNode;
}

/// A node of the scene: a transform in a hierarchy, with bounds, settings and scripts. Main thread only.
///
/// An entity lives as long as someone owns it: its parent does, its world does not. Wherever a function takes
/// `global`, true means world space and false the parent's space. Angles are degrees: pitch, yaw, roll.
class Entity : public Object {
    // What a move of an ancestor reads and writes lies together, in whole cache lines of a pooled entity: in a long
    // hierarchy, every move does this for every link below.
    bool isStatic = false;
    bool boundsStale = false; ///< The global bounds are those of an earlier matrix, and the recursive ones stale too.
    bool recursiveBoundsStale = true;
    uint8_t renderChanges = 0; ///< What the render mirror has yet to hear of.
    PendingMark placementMark;
    bool isListener = false; ///< Of its world.

protected:
    bool carriesAttachments = false; ///< Has every move call CarryAttachments().
    Mat4 ownMatrix;                  ///< Global.
    Vec3 ownPosition;
    Quat ownQuaternion;
    Vec3 ownScale = Vec3(1, 1, 1);
    std::vector<std::shared_ptr<Entity>> ownKids;

private:
    Entity* parent = nullptr; ///< It owns this entity, and takes itself out as it ends.
    std::shared_ptr<Physics::PhysicsNode> body;
    std::vector<std::shared_ptr<Speaker>> speakers;

public:
    ~Entity() override;

    /// For factories: makes the new entity a member of `world`, for good, and attaches its render mirror. A null world
    /// is allowed. An entity that only serves another (a shadow cascade, a widget's sprite) passes `listed` false,
    /// which keeps it out of World::GetEntities().
    void JoinWorld(const std::shared_ptr<World>& world, bool listed = true);

    /// Null when the entity has no world or the world is gone.
    virtual std::shared_ptr<World> GetWorld() const { return world.lock(); }

    /// Made on first use, then kept.
    virtual String GetUuid();
    void SetUuid(const String& value);
    bool HasUuid(const std::string& value) const;

    /// Only for handing to commands: the mirror belongs to the rendering thread.
    const std::shared_ptr<Render::RenderNode>& GetRenderNode() const { return renderNode; }

    /// Makes this entity the ears of its world.
    virtual void SetWorldReference();

    /// Has the transform and colour sent to the render mirror with the next frame.
    virtual void QueueRenderSync();

    /// Marks a jump, also of all that the entity carries: no frame shows it on its way, and physics steps that are
    /// already under way no longer move it.
    virtual void Sync();

    /// The root of the loaded file that this entity is part of, or null.
    virtual std::shared_ptr<Entity> GetAssetRoot();

    virtual void SetFloatValue(float value);
    virtual float GetFloatValue() const;

    // Transform (EntityTransform.cpp). Setters do nothing on a static entity.

    virtual void SetPosition(const Vec3& value, bool global = false);
    void SetPosition(float x, float y, float z, bool global = false) { SetPosition(Vec3(x, y, z), global); }
    void SetPosition(float x, float y) { SetPosition(x, y, ownPosition.z); }
    virtual Vec3 GetPosition(bool global = false) const;

    virtual void SetRotation(const Vec3& angles, bool global = false);
    virtual void SetRotation(const Quat& value, bool global = false);
    void SetRotation(float pitch, float yaw, float roll, bool global = false) {
        SetRotation(Vec3(pitch, yaw, roll), global);
    }
    void SetRotation(float roll) { SetRotation(ownRotation.x, ownRotation.y, roll); }
    virtual void SetQuaternion(const Quat& value, bool global = false) { SetRotation(value, global); }
    /// Sets both forms of the local rotation, for files that store them side by side.
    void RestoreRotation(const Quat& value, const Vec3& angles);
    virtual Vec3 GetRotation(bool global = false) const;
    virtual Quat GetQuaternion(bool global = false) const;

    virtual void SetScale(const Vec3& value);
    void SetScale(float x, float y, float z) { SetScale(Vec3(x, y, z)); }
    void SetScale(float value) { SetScale(value, value, value); }
    virtual Vec3 GetScale(bool global = false) const;

    /// Takes effect at once, also between BeginUpdate() and EndUpdate().
    virtual void SetMatrix(const Mat4& value, bool global = true);
    virtual Mat4 GetMatrix(bool global = true) const;
    /// The local matrix, if position, rotation and scale do not tell it: what has left an unevenly scaled parent leans.
    std::optional<Mat4> FindLeaningMatrix() const;

    virtual void Translate(const Vec3& offset, bool global = false);
    void Translate(float x, float y, float z, bool global = false) { Translate(Vec3(x, y, z), global); }

    /// Moves along the entity's own axes, by world units whatever its scale. Takes effect at once.
    virtual void Move(const Vec3& offset);
    void Move(float x, float y, float z) { Move(Vec3(x, y, z)); }

    /// Turns about the world's axes when `global`, else about the entity's own.
    virtual void Turn(const Vec3& angles, bool global = false);
    void Turn(float pitch, float yaw, float roll, bool global = false) { Turn(Vec3(pitch, yaw, roll), global); }
    void Turn(float roll) { Turn(0, 0, roll); }

    /// Turns `axis` (0 X, 1 Y, 2 Z) towards a world direction, by the fraction `rate` of the way.
    virtual void AlignToVector(const Vec3& direction, int axis = 2, float rate = 1, float roll = 0);
    void AlignToVector(float x, float y, float z, int axis = 2, float rate = 1, float roll = 0) {
        AlignToVector(Vec3(x, y, z), axis, rate, roll);
    }

    /// Turns `axis` towards a point in world space, by the fraction `rate` of the way.
    virtual void Point(const Vec3& target, int axis = 2, float rate = 1, float roll = 0);
    void Point(float x, float y, float z, int axis = 2, float rate = 1, float roll = 0) {
        Point(Vec3(x, y, z), axis, rate, roll);
    }
    virtual void Point(const std::shared_ptr<Entity>& target);
    /// A template, so that the 0 in Point(0, 0, 4) is not taken for an entity.
    template <std::derived_from<Entity> Target>
    void Point(const std::shared_ptr<Target>& target, int axis, float rate = 1, float roll = 0) {
        PointAt(target.get(), axis, rate, roll);
    }

    virtual float GetDistance(const Vec3& point) const;
    float GetDistance(float x, float y, float z) const { return GetDistance(Vec3(x, y, z)); }
    virtual float GetDistance(const std::shared_ptr<Entity>& other) const;

    /// Moves the scale of the entity and its descendants into their positions, meshes, colliders and pick boxes, so
    /// that everything keeps its place and size.
    virtual void ApplyScale();

    /// Freezes the transform of the entity and its descendants, for good.
    virtual void MakeStatic();
    bool IsStatic() const { return isStatic; }

    /// Until the matching EndUpdate(), which takes an UpdateKind, setters change the local values only.
    virtual void BeginUpdate() { ++updateDepth; }
    virtual void EndUpdate(int kind = UPDATE_TRANSFORM);

    // Hierarchy (EntityHierarchy.cpp)

    /// Null detaches. With `keepGlobal` the entity stays where it is, otherwise it keeps its local values.
    virtual void SetParent(const std::shared_ptr<Entity>& newParent, bool keepGlobal = true);
    virtual std::shared_ptr<Entity> GetParent() const;
    const std::vector<std::shared_ptr<Entity>>& GetKids() const { return ownKids; }

    /// The first descendant of that name, depth first.
    virtual std::shared_ptr<Entity> FindChild(const WString& childName, bool caseSensitive = true) const;

    /// Appends the descendants whose names match `pattern`, in which `*` is a wildcard, and returns their number.
    virtual int FindChildren(const WString& pattern, std::vector<std::shared_ptr<Entity>>& results,
                             bool caseSensitive = true) const;

    /// Takes the entity out of the scene: it becomes a hidden root without actor, physics or connections. Its
    /// descendants go with it, without physics either. Sounds end, but for its own that do not loop.
    virtual void Remove();

    /// Renderable entities in this subtree, this one included.
    int GetRenderableCount() const { return renderableCount; }
    virtual int CountRenderableDescendants() const { return renderableCount - (rendersItself ? 1 : 0); }

    /// Lights in this subtree, this one included.
    int GetLightCount() const { return lightCount; }

    // Bounds and octree (EntityBounds.cpp)

    /// `kind` is exactly one of BOUNDS_LOCAL, BOUNDS_GLOBAL and BOUNDS_RECURSIVE.
    virtual Aabb GetBounds(int kind = BOUNDS_GLOBAL);

    /// Recomputes the boxes named by `flags`. Most subclasses override ComputeLocalBounds() instead.
    virtual void UpdateBounds(int flags = BOUNDS_ALL);

    /// Files a root entity in its world's octree: now, or before the next query or frame.
    virtual void UpdateOctree(bool immediate = false);
    const std::shared_ptr<Core::OctreeNode>& GetOctreeNode() const;

    /// Has the lights redraw the shadows of the entity and its children. It is for changes that neither the transforms
    /// nor the meshes and materials show, such as a new pose.
    virtual void RecordShadowBounds();

    /// For lights: has the shadow map redrawn.
    virtual void InvalidateShadows() {}

    // Appearance (EntityAppearance.cpp)

    virtual void SetHidden(bool value);

    /// With `recursive`, also true when an ancestor is hidden.
    virtual bool GetHidden(bool recursive = false) const;

    virtual void SetColor(const Vec4& value, bool recursive = false);
    void SetColor(float r, float g, float b, float a = 1, bool recursive = false) {
        SetColor(Vec4(r, g, b, a), recursive);
    }
    void SetColor(float gray, bool recursive = false) { SetColor(gray, gray, gray, 1, recursive); }
    virtual Vec4 GetColor() const { return ownColor; }

    virtual void SetMaterial(std::shared_ptr<Material> material, bool recursive = false);

    virtual void SetShadows(bool value);
    virtual bool GetShadows() const { return shadows; }

    /// A camera draws the entity when their masks share a bit.
    virtual void SetRenderMask(unsigned mask);
    virtual unsigned GetRenderMask() const;

    /// With 0, probes leave the entity out of the surroundings that they capture.
    virtual void SetCullingValue(int value);
    int GetCullingValue() const;

    virtual void SetOcclusionCulling(bool value, bool recursive = false);
    virtual bool GetOcclusionCulling() const;

    /// Takes a ViewDistanceClass; other values are clamped.
    virtual void SetViewDistanceClass(int value, bool recursive = false);
    virtual int GetViewDistanceClass() const { return viewDistanceClass; }

    /// Wrapped into [0, 1). Offset and scale are only stored: no shader uses them. See Material::SetTextureMapping.
    virtual void SetTextureOffset(const Vec2& value);
    void SetTextureOffset(float u, float v) { SetTextureOffset(Vec2(u, v)); }
    Vec2 GetTextureOffset() const;

    /// Clamped to [-16, 16].
    virtual void SetTextureScale(const Vec2& value);
    void SetTextureScale(float u, float v) { SetTextureScale(Vec2(u, v)); }
    Vec2 GetTextureScale() const;

    /// Shifts and scales the texture coordinates that the entity is drawn with.
    virtual void SetTextureMapping(float offsetU, float offsetV, float scaleU, float scaleV);

    /// The offset, then the scale.
    Vec4 GetTextureMapping() const;

    // Picking (EntityPick.cpp)

    /// Tests the segment, in world space and thickened by `radius`, against this entity. With `closest` the nearest
    /// hit is found; without, the first ends the search and may leave position and normal unset.
    virtual bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius = 0, bool closest = false,
                      bool recursive = true, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {});

    virtual void SetPickMode(PickMode mode, bool recursive = false);
    virtual PickMode GetPickMode() const { return pickMode; }
    virtual void SetPickRadius(float radius);
    virtual float GetPickRadius() const;
    virtual void SetPickBox(float minX, float minY, float minZ, float maxX, float maxY, float maxZ);
    virtual Aabb GetPickBox() const;

    // Physics and navigation settings (EntityPhysics.cpp)

    /// A collider or a mass makes an entity without physics a rigid body by itself.
    virtual void SetPhysicsMode(PhysicsMode mode);
    virtual PhysicsMode GetPhysicsMode() const;

    /// Kilograms. An entity with mass does not follow its parent.
    virtual void SetMass(float value);
    virtual float GetMass() const;

    /// The other six numbers mean nothing.
    void SetMass(float value, float, float, float, float, float, float) { SetMass(value); }

    /// A flag and a number for the game's own use.
    virtual void SetPhysicsFlag(bool value);
    virtual bool GetPhysicsFlag() const;
    virtual void SetPhysicsValue(int value);
    virtual int GetPhysicsValue() const;

    /// Null removes the body of an entity without mass; one with mass keeps its shape.
    virtual void SetCollider(std::shared_ptr<Collider> value);
    virtual const std::shared_ptr<Collider>& GetCollider() const { return collider; }

    /// Sets a collider made from the geometry: a hull for each mesh when `convex`, else one triangle mesh. False, with
    /// nothing changed, when there is none.
    virtual bool BuildCollider(bool convex, bool recursive = true);

    /// Removes the collider. A Model gives `kind` a meaning.
    virtual void ClearCollider(int kind = 0);

    virtual void SetCollisionType(int type, bool recursive = false);
    virtual int GetCollisionType() const;

    /// Whether the body's contacts reach Collide().
    virtual void SetCollisionReporting(bool value);
    bool GetCollisionReporting() const;

    /// Can switch collision reporting on, never off.
    virtual void SetCollisionCallback(bool value);

    virtual void SetFriction(float kineticFriction, float staticFriction);

    /// Static, then kinetic friction.
    virtual Vec2 GetFriction() const;

    virtual void SetElasticity(float value);
    virtual float GetElasticity() const;

    virtual void SetContinuousCollision(bool value);
    virtual bool GetContinuousCollision() const;

    /// How quickly motion and spin die down, per second.
    virtual void SetDamping(float linear, float angular);
    virtual Vec2 GetDamping() const;

    virtual void SetGravityMode(bool value);
    virtual bool GetGravityMode() const;

    /// Newtons and newton metres. They add up, and act during the next step. Here `global` false means along the
    /// entity's own axes.
    virtual void AddForce(const Vec3& force, bool global = true);
    void AddForce(float x, float y, float z, bool global = true) { AddForce(Vec3(x, y, z), global); }
    virtual void AddTorque(const Vec3& torque, bool global = true);
    void AddTorque(float x, float y, float z, bool global = true) { AddTorque(Vec3(x, y, z), global); }
    virtual void AddPointForce(const Vec3& force, const Vec3& point, bool global = true);
    void AddPointForce(float fx, float fy, float fz, float px, float py, float pz, bool global = true) {
        AddPointForce(Vec3(fx, fy, fz), Vec3(px, py, pz), global);
    }

    /// Metres per second.
    virtual void SetVelocity(const Vec3& value, bool global = true);
    void SetVelocity(float x, float y, float z, bool global = true) { SetVelocity(Vec3(x, y, z), global); }
    virtual Vec3 GetVelocity(bool global = true) const;

    /// Radians per second.
    virtual void SetOmega(const Vec3& value, bool global = true);
    void SetOmega(float x, float y, float z, bool global = true) { SetOmega(Vec3(x, y, z), global); }
    virtual Vec3 GetOmega(bool global = true) const;

    /// The velocity of a point that is given in world space and moves with the entity.
    virtual Vec3 GetPointVelocity(const Vec3& point) const;
    Vec3 GetPointVelocity(float x, float y, float z) const { return GetPointVelocity(Vec3(x, y, z)); }

    /// Steers an entity in PHYSICS_PLAYER mode, until the next call. `angle` is the yaw that `move` and `strafe` are
    /// relative to; they and `jump` are metres per second, the two limits metres per second squared.
    virtual void SetInput(float angle, float move, float strafe, float jump, bool crouch, float acceleration,
                          float deceleration);
    virtual bool GetAirborne() const;

    /// Whether to draw a player crouched. Under a low ceiling it stays so, whatever the input asks for.
    virtual bool GetRenderFlag() const;

    /// The live joints that were made with this entity as parent or child.
    std::vector<std::shared_ptr<Joint>> GetJoints() const;

    /// Whether the entity is an obstacle for navigation meshes.
    virtual void SetNavigationMode(bool value);
    virtual bool GetNavigationMode() const { return navigationMode; }

    // Scripts and actors (EntityScripts.cpp)

    /// Runs a script file and gives the entity the members of the script's `entity` table.
    virtual bool AttachScript(const WString& path, bool start = true);

    /// Calls a script function with the entity as its argument; false when there is none. Lua errors are raised.
    virtual bool CallScriptMethod(const std::string& method);

    /// Delivers a contact to the actor and to the script's `Collision`; false when neither exists.
    virtual bool Collide(const std::shared_ptr<Entity>& other, const Vec3& point, const Vec3& normal, float speed,
                         const std::shared_ptr<Material>& material = {});

    virtual void SetField(const std::string& field, double value);
    void SetField(const std::string& field, int value) { SetField(field, static_cast<double>(value)); }
    virtual void SetField(const std::string& field, bool value);
    virtual void SetField(const std::string& field, const std::string& value);
    void SetField(const std::string& field, const char* value) { SetField(field, std::string(value)); }
    virtual void SetField(const std::string& field, const std::shared_ptr<Object>& value);
    virtual void SetField(const std::string& field, const Vec2& value);
    virtual void SetField(const std::string& field, const Vec3& value);
    virtual void SetField(const std::string& field, const Vec4& value);

    /// The Lua type name of a field or member: "function", "nil" and so on.
    virtual std::string GetField(const std::string& field);

    /// For the Lua binding: a script field was assigned.
    void OnFieldAssigned(const std::string& field, bool isFunction);

    /// Has the world update this entity's script and actor, for as long as either wants it.
    virtual void RegisterUpdate();

    /// The link is weak: it is the actor that keeps the entity alive. Set by ActorBase::SetEntity().
    std::shared_ptr<ActorBase> GetActor() const;

    // Connections, attachments and tags (EntityLinks.cpp)

    /// See Connection::Fire() for what `input` may be. The connection keeps another entity as `target` alive.
    virtual void Connect(const std::string& output, const std::string& input, std::shared_ptr<Entity> target);
    virtual void FireOutputs(const std::string& output);
    const std::vector<Connection>& GetConnections() const { return connections; }

    /// Follows a bone of `model`, with the entity's present local transform as offset. False when the model has no such
    /// bone; an earlier attachment ends either way.
    virtual bool Attach(const std::shared_ptr<Model>& model, const std::shared_ptr<Bone>& bone);
    virtual bool Attach(const std::shared_ptr<Model>& model, const WString& boneName);

    /// Follows an agent, with the entity's present local transform as offset. False for null.
    virtual bool Attach(const std::shared_ptr<NavAgent>& agent);
    virtual void Detach();

    /// World::GetTaggedEntities() finds the entity by its tags, in any letter case.
    virtual void AddTag(const WString& tag);
    virtual void RemoveTag(const WString& tag);
    virtual void ClearTags();
    const std::set<WString>& GetTags() const { return tags; }

    // Sounds (EntitySounds.cpp)

    /// Plays a sound that follows the entity and fades out over `range` metres. Null without audio, and with `cull` for
    /// a mono sound that does not loop and starts out of the listener's range.
    virtual std::shared_ptr<Speaker> EmitSound(const std::shared_ptr<Sound>& sound, float range = 50, float volume = 1,
                                               float pitch = 1, bool loop = false, bool cull = true);

    /// Moves the entity's speakers to it and drops those that have stopped.
    virtual void UpdateSounds();
    const std::vector<std::shared_ptr<Speaker>>& GetSpeakers() const { return speakers; }

    // Files (EntityRecord.cpp, EntityGLTFExtras.cpp). The flags are SaveFlags and LoadFlags.

    /// Everything that users can set on an entity of this class, as files and copies know it. A class with settings of
    /// its own overrides it.
    virtual const EntitySettings& GetSettings() const;

    /// Write and read the entity's record in a scene file, with those of its descendants. `side` may be null. Load()
    /// leaves alone what the record lacks, and expects the entity to have its parent already.
    virtual bool Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags);
    virtual bool Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags);

    bool Save(Json& record, const std::shared_ptr<Stream>& side, const std::shared_ptr<Scene>& scene, int flags) {
        return scene && Save(record, side, *scene, flags);
    }
    bool Load(const Json& record, const std::shared_ptr<Stream>& side, const std::shared_ptr<Scene>& scene, int flags) {
        return scene && Load(record, side, *scene, flags);
    }

    /// For when a file or folder was moved: has the next save name what lay there, even if it was missing.
    virtual void FollowMove(const WString& from, const WString& to);

    /// Writes a scene file that holds only this entity and its descendants.
    virtual bool SaveBinary(const WString& path, int flags = 0);
    /// The same: the file needs nothing of another scene.
    bool SaveBinary(const WString& path, const std::shared_ptr<Scene>& /*scene*/, int flags) {
        return SaveBinary(path, flags);
    }

    /// Writes this entity and its descendants as one GLB file for the extension "glb", else as glTF with a side file
    /// and images beside it. A failure leaves an earlier file whole.
    virtual bool SaveGLTF(const WString& path, int flags = 0);

    /// Write and apply the engine settings of a glTF node: the member "brelk" of its extras. Skips what is of the wrong
    /// type.
    void SaveGLTFExtras(Json& settings) const;
    virtual void LoadGLTFExtras(const Json& settings);

    // Copies (EntityCopy.cpp). They have the transform, the look and the collider. They lack scripts, actor, tags,
    // connections, attachments and motion, and start with the usual gravity and damping. What has a mass or a collider
    // becomes a rigid body, whatever its physics mode was. TakeSettings() hands on the rest.

    virtual std::shared_ptr<Entity> Copy() { return CopyInto(GetWorld(), true, true); }
    virtual std::shared_ptr<Entity> Instantiate() { return InstantiateInto(GetWorld(), true, true); }

    /// Subclasses make an entity of their kind and hand it to FinishCopy().
    virtual std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true,
                                             bool start = true) = 0;
    virtual std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                                    bool start = true) = 0;

    /// For a copy: takes over the settings that copies lack and the motion of its source, and so do its descendants. It
    /// still has no scripts and no actor.
    void TakeSettings(const Entity& source);

    /// Merges the geometry of this subtree into `target`.
    virtual void CollapseInto(std::shared_ptr<Model> target);

    /// Collects pickable geometry as triangles in the space of `space`: with `separate` as one new mesh each, otherwise
    /// into the first mesh of `meshes`. Overrides add their own with GatherMesh(), then call this for the children.
    virtual void GatherMeshes(std::vector<std::shared_ptr<Mesh>>& meshes, const std::shared_ptr<Entity>& space,
                              bool separate, bool recursive);

    // The local transform, the global matrix and the rest as they are now, for reading only.
    const Vec3& position = ownPosition;
    const Vec3& rotation = ownRotation;
    const Quat& quaternion = ownQuaternion;
    const Vec3& scale = ownScale;
    const Mat4& matrix = ownMatrix;
    const Vec4& color = ownColor;
    const std::vector<std::shared_ptr<Entity>>& kids = ownKids;
    const std::shared_ptr<Collider>& collider;
    const std::vector<Connection>& connections;
    const std::set<WString>& tags;
    const Vec3& velocity; ///< Global, as is `omega`.
    const Vec3& omega;

    WString name;
    std::shared_ptr<Object> editorData; ///< Whatever an editor wants to keep with the entity.
    std::shared_ptr<Json> extras;       ///< The `extras` of a glTF node; null when there are none.
    std::shared_ptr<Json> attachedJson; ///< Properties read from a map file; null when there are none.
    std::shared_ptr<Prefab> prefab;     ///< The prefab that this is an instance of, kept loaded.
    bool fromPrefab = false;
    bool isAssetRoot = false;    ///< The root entity of a loaded model file.
    bool isPartOfAsset = false;  ///< Any other entity of a loaded model file.
    bool hasLegacyFaces = false; ///< Made from a legacy map: contacts name the mesh that was touched.

protected:
    Entity();

    /// Runs after every change of the local transform.
    virtual void UpdateTransform();

    /// Moves what follows this entity without being its child.
    virtual void CarryAttachments() {}
    /// What that is.
    virtual std::vector<std::shared_ptr<Entity>> FindAttachments() const { return {}; }

    /// Rebuilds the global matrix from the local values.
    void UpdateMatrix(bool recursive);

    /// Reshapes what the entity shows and collides with, for ApplyScale(). False for a class that cannot, which then
    /// keeps its scale.
    virtual bool TransformGeometry(const Mat4& change);

    /// Derives the local values from the global matrix.
    void UpdateGlobals();

    /// The entity's extent in its own space; that of the pick shape unless overridden.
    virtual Aabb ComputeLocalBounds();

    /// For overrides of UpdateBounds() that write the boxes themselves: has them sent with the next frame.
    void QueueBoundsSync(int flags);

    void InvalidateRecursiveBounds() {
        if (!recursiveBoundsStale) PassOnStaleBounds();
    }
    void RemoveFromOctree();

    /// Tells the world that a navigation obstacle changed.
    void UpdateNavigation();

    /// Gives the entity a plain render mirror unless it has one.
    void CreateRenderNode();

    /// Changes the count of this entity and its ancestors.
    void AddRenderableCount(int delta);
    void AddLightCount(int delta);

    /// The second half of Pick(), for overrides. `end` is the nearest hit so far.
    bool PickChildren(const Vec3& start, Vec3 end, PickInfo& info, float radius, bool closest, const PickFilter& filter,
                      const std::shared_ptr<Object>& extra);

    /// CopyState(), then the children when `recursive`, then the target's `Start` when `start`.
    void FinishCopy(const std::shared_ptr<Entity>& target, CopyMode mode, bool recursive, bool start);
    void CopyState(const std::shared_ptr<Entity>& target, CopyMode mode);
    void CopyChildren(const std::shared_ptr<Entity>& target, CopyMode mode, bool start);
    void StartCopy();

    /// Adds one mesh of this entity as GatherMeshes() describes.
    void GatherMesh(const std::shared_ptr<Mesh>& mesh, std::vector<std::shared_ptr<Mesh>>& meshes,
                    const std::shared_ptr<Entity>& space, bool separate) const;

    Vec4 ownColor = Vec4(1, 1, 1, 1);
    Aabb recursiveBounds;
    Vec3 ownRotation;
    Aabb localBounds;
    Aabb bounds; ///< Global. A move leaves it behind until GetBounds() is called.

    // A subclass's constructor may write these directly.
    std::shared_ptr<Render::RenderNode> renderNode;
    int renderableCount = 0;
    int lightCount = 0;
    int viewDistanceClass = VIEWDISTANCE_MAX;
    PickMode pickMode = PICK_NONE;
    bool rendersItself = false;
    bool shadows = false;
    bool navigationMode = false;
    bool staysInOctreeRoot = false; ///< Cameras are never re-filed.
    float drawnReach = 0;           ///< How far animation may carry the surface beyond the local bounds.

private:
    friend class ActorBase;
    friend class Joint;
    friend class Speaker;
    friend class World;
    friend class Navigation::NavTile;
    friend class Core::OctreeNode;

    /// The upper bits of `renderChanges`. The lower ones are those of EntityBounds.
    enum RenderChange : uint8_t { CHANGE_TRANSFORM = 8, CHANGE_JUMP = 16, CHANGE_SHADOW = 32, CHANGE_COUNT = 64 };

    void SplitLocalMatrix(const Mat4& local, const Mat4& space = {});

    void SetLocalMatrix(const Mat4& local) { SetMatrix(parent ? parent->ownMatrix * local : local); }
    void MoveScaleIntoGeometry(const Mat4& space);
    void PointAt(const Entity* target, int axis, float rate, float roll);
    void UpdateTransformUnlessDeferred();
    void UpdateChildren();
    void PropagateMatrixChange();
    void LeaveParent(Entity& oldParent);
    void LeaveSimulation();
    void JoinParent(const std::shared_ptr<Entity>& newParent);

    /// Brings everything in line with a change of parent: the local values, or without `keepGlobal` the global ones.
    void EnterSpace(bool keepGlobal);
    void UpdateGlobalBounds();
    void UpdateRecursiveBounds();

    /// The recursive bounds with room for what animation does below here, for culling.
    Aabb AddReach(const Aabb& box) const;
    void PassOnStaleBounds();

    /// Has the world bring the bounds and the place in the octree up to date before it needs them.
    void QueuePlacement() {
        if (!placementMark.IsWaiting()) AddToUnplaced();
    }
    void AddToUnplaced();
    void PlaceInOctree(World& home);
    bool HoldsShadowCaster() const;
    void ForgetTag(const WString& tag);
    bool PickOwnBox(const Vec3& start, const Vec3& end, PickInfo& info, float radius, bool closest);
    void QueueRenderChanges(uint8_t changes);
    void SyncAttachments();
    void SendRenderChanges();
    void InvalidateNavigationTiles();
    void DetachFromAgent();
    /// For a speaker of EmitSound() that starts to play, at first or again.
    void CarrySpeaker(const std::shared_ptr<Speaker>& speaker);
    void SetSoundVelocity(const Vec3& value);
    void StopSounds(bool loopingOnly);

    void LoadSettings(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags);
    void LoadKids(const Json& records, const std::shared_ptr<Stream>& side, Scene& scene, int flags);
    void LoadTransform(const Json& record);
    bool LoadActor(const Json& record, Scene& scene);

    /// Unlike SetCollider(), also takes the shape from a body with mass.
    void DropCollider();
    /// A body that was there before a load is a step ahead of the entity.
    void ResetBody();
    void BuildPhysicsBody();
    void DestroyPhysicsBody();
    /// False for scenery, for kinematic bodies, which only the game moves, and for what follows a bone.
    bool IsMovedByPhysics() const;
    /// To be called when that may have changed.
    void UpdateMobility(bool wasMoving);
    /// Has the entity follow a bone of a model, or none.
    void FollowBone(const std::shared_ptr<Bone>& bone, const std::shared_ptr<Entity>& owner);

    /// The body that entities without a mass below this one move along with.
    std::shared_ptr<Physics::PhysicsNode> GetCarrierOfKids() const;
    void UpdateCarrier();
    void UpdateCarrierOfKids();
    /// What the body gets: a kinematic one has no mass.
    Physics::BodySettings GetBodySettings() const;
    /// Runs `change`, and builds a body that it calls for only afterwards, with all settings at once.
    void ChangePhysics(const std::function<void()>& change);
    template <class T>
    void ChangeBodySetting(T Physics::BodySettings::* setting, const std::type_identity_t<T>& value);
    template <class Method, class... Arguments>
    void PostToBody(Method method, Arguments... arguments);

    /// Has the matrix sent to the body once, before the next command or step.
    void SyncPhysicsMatrix() {
        if (body) QueuePhysicsMatrix();
    }
    void QueuePhysicsMatrix();
    void FlushPhysicsMatrix();
    void SendPhysicsMatrix(World& home);
    void NoteBodyPlace();
    void ApplyBodyState(const Physics::PhysicsBodyDescription& state, uint64_t step);

    std::weak_ptr<World> world;
    int updateDepth = 0;
    bool hidden = false;
    bool staticSent = false;
    float recursiveReach = 0; ///< The largest `drawnReach` from here down, in world space.

    PendingMark navigationMark, updateMark, bodyMatrixMark;

    // All other state is in types of its own, so that a new member there compiles a few files and not the whole engine.
    // They share one block of memory.
    struct Parts;
    explicit Entity(std::shared_ptr<Parts> made);

    const std::shared_ptr<Parts> parts;
    EntityPlacement& placement;
    EntityAppearance& appearance;
    EntityPhysics& physics;
    EntityScripts& scripts;
};

/// Conversions from the space of one entity to that of another; null stands for world space.
Vec3 TransformPoint(const Vec3& point, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Vec3 TransformPoint(float x, float y, float z, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Vec3 TransformVector(const Vec3& vector, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Vec3 TransformNormal(const Vec3& normal, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Vec3 TransformNormal(float x, float y, float z, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Plane TransformPlane(const Plane& plane, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Vec3 TransformRotation(const Vec3& angles, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Quat TransformRotation(const Quat& rotation, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);
Aabb TransformAABB(const Aabb& box, const std::shared_ptr<Entity>& from, const std::shared_ptr<Entity>& to);

} // namespace BrelkEngine
