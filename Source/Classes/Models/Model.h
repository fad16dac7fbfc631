#pragma once

#include "Classes/Animation/AnimationMode.h"
#include "Classes/Files/Flags.h"
#include "Classes/Models/Lod.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

class ModelBase;
class Skeleton;
class Stream;
namespace Render {
class RenderModel;
}

/// An entity that shows meshes, in one or more levels of detail, optionally deformed by a skeleton.
/// Instances share their meshes, so an edit of one shows in all; copies own theirs.
class Model : public Entity {
    friend class ModelBase;
    std::vector<std::shared_ptr<Lod>> levels;
    std::shared_ptr<Skeleton> ownSkeleton;

public:
    static constexpr int DEFAULT_BLEND_TIME = 250;

    /// Use CreateModel().
    Model();
    ~Model() override;

    /// Never empty; level 0 has the most detail.
    const std::vector<std::shared_ptr<Lod>>& lods = levels;
    const std::shared_ptr<Skeleton>& skeleton = ownSkeleton;

    /// The file that this is an instance of, or null.
    const std::shared_ptr<ModelBase>& GetModelBase() const { return modelBase; }

    /// Which part of its file an instance or a copy shows, counted depth first from the root's 0. Negative for anything
    /// else.
    int partNumber = -1;

    /// The file of which this is a copy with meshes of its own, or null.
    std::shared_ptr<ModelBase> copiedFrom;

    /// Kind 0 removes the collider. For an instance of a file, 1 sets its triangle mesh and 2 its hulls.
    void ClearCollider(int kind = 0) override;

    /// Appends an empty level and returns its index.
    int AddLod();
    /// Shares level 0 of `lodModel` as a new level, and so down both trees, by name. -1 when they do not fit together.
    int AddLod(const std::shared_ptr<Model>& lodModel);

    /// Level i is drawn up to `distance` * 2^i from the camera. Also set on the child models.
    void SetLodDistance(float distance);
    float GetLodDistance() const { return lodDistance; }

    /// Adds levels as needed; a negative level is ignored. Once the geometry is complete, call UpdateBounds() or wait
    /// for the next render.
    void AddMesh(std::shared_ptr<Mesh> mesh, int lod = 0);
    /// Adds an empty mesh. Null for a negative level or a polygon size outside 1 to 4.
    std::shared_ptr<Mesh> AddMesh(MeshPrimitives polygonPoints = MESH_TRIANGLES, int lod = 0);
    /// The first mesh of a level that matches in all three, or null.
    std::shared_ptr<Mesh> FindMesh(const std::shared_ptr<Material>& material, int lod = 0,
                                   MeshPrimitives polygonPoints = MESH_TRIANGLES, bool skinned = false) const;
    /// Leaves one empty level.
    void Clear();
    /// Updates the bounds if those of the meshes have changed.
    void FitMeshes();
    /// Replaces each mesh by what `find(mesh, level, place)` gives, which has the same shape.
    void ExchangeMeshes(
        const std::function<std::shared_ptr<Mesh>(const std::shared_ptr<Mesh>& mesh, size_t lod, size_t place)>& find);

    // These act on every mesh of every level; `recursive` includes the child models.
    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    void UpdateNormals(bool recursive = false);
    void UpdateTangents(bool recursive = false);
    void UpdateCreases(bool recursive = false);
    void FlipNormals();
    /// Replaces triangle meshes by quad meshes or the reverse. Other meshes stay.
    void ConvertPolygons(MeshPrimitives polygonPoints, bool recursive = false);
    void TranslateMeshes(float x, float y, float z);
    void RotateMeshes(float pitch, float yaw, float roll);
    void ScaleMeshes(float x, float y, float z);

    /// Merges the meshes of this model and its descendants into as few as can be, and detaches the children.
    void Collapse();
    void CollapseInto(std::shared_ptr<Model> target) override;
    void GatherMeshes(std::vector<std::shared_ptr<Mesh>>& meshes, const std::shared_ptr<Entity>& space, bool separate,
                      bool recursive) override;

    /// Ends the attachments to the old skeleton's bones that were made through this model.
    void SetSkeleton(std::shared_ptr<Skeleton> skeleton);
    /// For loaders, once the skeleton has its clips: has culling allow for wherever they take the meshes.
    void FitClips();
    int CountAnimations() const;
    /// The index of the first animation of that name in any letter case, or -1.
    int FindAnimation(const WString& name) const;
    /// Fades an animation in over `blendTime` milliseconds, from the next render on. Does nothing without a world or
    /// such an animation.
    void Animate(int sequence = 0, float speed = 1, int blendTime = DEFAULT_BLEND_TIME,
                 AnimationMode mode = ANIMATION_LOOP);
    /// False when no animation has that name.
    bool Animate(const WString& name, float speed = 1, int blendTime = DEFAULT_BLEND_TIME,
                 AnimationMode mode = ANIMATION_LOOP);

    /// With PICK_MESH, tests the meshes of level 0 as they are without skinning.
    bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float radius = 0, bool closest = false,
              bool recursive = true, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {}) override;

    // Files (ModelFiles.cpp, ModelRecord.cpp)

    /// Writes the model and its descendants in the format that the extension names: "gltf", "glb", "obj" or one that a
    /// plug-in saves. A failure leaves an earlier file whole.
    bool Save(const WString& path, int flags = SAVE_DEFAULT);
    using Entity::Load;
    using Entity::Save;
    bool Save(Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) override;
    bool Load(const Json& record, const std::shared_ptr<Stream>& side, Scene& scene, int flags) override;
    void FollowMove(const WString& from, const WString& to) override;
    const EntitySettings& GetSettings() const override;

    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;

protected:
    /// For subclasses that are drawn through their own kind of mirror.
    explicit Model(std::shared_ptr<Render::RenderModel> mirror);

    Aabb ComputeLocalBounds() override;
    void CarryAttachments() override;
    std::vector<std::shared_ptr<Entity>> FindAttachments() const override;
    bool TransformGeometry(const Mat4& change) override;
    /// Gives `target` the meshes, level distance and a copy of the skeleton; follow with FinishCopy().
    void CopyModelState(Model& target, CopyMode mode) const;
    std::shared_ptr<Render::RenderModel> GetRenderModel() const;

private:
    void ForEachMesh(const std::function<void(Mesh&)>& visit) const;
    void ForEachChildModel(const std::function<void(Model&)>& visit) const;
    void EditMeshes(bool recursive, const std::function<void(Mesh&)>& edit);
    void ReshapeMeshes(const std::function<void(Mesh&)>& edit);
    /// Empties the model and returns the levels that it had.
    std::vector<std::shared_ptr<Lod>> TakeLevels();
    void ShareMesh(std::shared_ptr<Mesh> mesh, int lod);
    /// The mesh of a level that `source` can be merged into; made if there is none.
    std::shared_ptr<Mesh> GetMergeTarget(const Mesh& source, int lod);
    void DetachFromBones();
    void SetOwnLodDistance(float distance);

    /// Shows the meshes of a file in the materials that a scene file's levels of detail name.
    void LoadMaterials(const Json& levelRecords, const Scene& scene);

    std::shared_ptr<ModelBase> modelBase;
    float lodDistance = 10;
    bool lacksMeshes = false; ///< The scene file that it came from has some that could not be read.
};

/// An empty model. `world` may be null.
std::shared_ptr<Model> CreateModel(std::shared_ptr<World> world = nullptr);

/// An instance of a model file, or null. The file is read again only once all its instances are gone.
std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const WString& path, int flags = LOAD_DEFAULT);
/// Never cached.
std::shared_ptr<Model> LoadModel(std::shared_ptr<World> world, const std::shared_ptr<Stream>& stream,
                                 int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
