#include "Classes/Animation/Skeleton.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/ModelBase.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

using WorldPtr = std::shared_ptr<World>;

void BindMeshes() {
    Class<Vertex>("VertexClass")
        .Field("position", &Vertex::position)
        .Field("normal", &Vertex::normal)
        .Field("texcoords", &Vertex::texcoords)
        .Method("__lt", &Vertex::operator<)
        .Debug([](Vertex& vertex, const Table& table) {
            table.Set("position", vertex.position).Set("normal", vertex.normal).Set("texcoords", vertex.texcoords);
            table.Set("displacement", vertex.displacement);
            table.Set("tangent", vertex.tangent).Set("bitangent", vertex.bitangent);
            table.Set("boneweights", vertex.boneweights).Set("boneindices", vertex.boneindices);
        });

    Class<Mesh>("MeshClass")
        .Method("Finalize", &Mesh::Finalize)
        .Method("UpdateBounds", &Mesh::UpdateBounds)
        .Method("UpdateTangents", &Mesh::UpdateTangents)
        .Method("AddPrimitive", Overload<uint32_t, uint32_t, uint32_t, uint32_t, int>(&Mesh::AddPrimitive))
        .Method("AddPrimitive", Overload<uint32_t, uint32_t, uint32_t, int>(&Mesh::AddPrimitive))
        .Method("AddPrimitive", Overload<uint32_t, uint32_t, int>(&Mesh::AddPrimitive))
        .Method("SetMaterial", &Mesh::SetMaterial)
        .Debug([](Mesh& mesh, const Table& table) {
            table.Set("vertices", mesh.vertices).Set("indices", mesh.indices);
            table.Set("bounds", mesh.bounds).Set("material", mesh.material);
        });

    Class<Lod>("LodClass")
        .Property("meshes", [](Lod& lod) { return lod.meshes; })
        .Debug([](Lod& lod, const Table& table) { table.Set("meshes", lod.meshes); });
}

/// Anything but a skeleton removes the model's.
void SetSkeleton(Model& model, const Reference& value) {
    model.SetSkeleton(ToObject<Skeleton>(value));
}

/// The model gets levels of its own with the same meshes, so that its mirror learns of them.
void SetLods(Model& model, const std::vector<std::shared_ptr<Lod>>& lods) {
    model.Clear();
    for (int level = 0; level < std::ssize(lods); ++level) {
        if (level > 0) model.AddLod();
        if (!lods[level]) continue;
        for (const auto& mesh : lods[level]->meshes) model.AddMesh(mesh, level);
    }
    model.UpdateBounds();
    model.UpdateOctree();
}

void BindPrimitives() {
    Function("CreateBox", Overload<WorldPtr, float>(&CreateBox), 1);
    Function("CreateBox", Overload<WorldPtr, float, float, float, int, int, int, int>(&CreateBox), 1, 1, 1,
             MESH_TRIANGLES);
    Function("CreatePlane", &CreatePlane);
    Function("CreateCone", &CreateCone, 0.5, 1, 16, 1, 1);
    Function("CreateSphere", &CreateSphere, 0.5, 16);
    Function("CreateCubeSphere", &CreateCubeSphere, 0.5, 8, MESH_TRIANGLES);
}

} // namespace

void BindModels() {
    BindMeshes();
    BindPrimitives();
    Constants({BRELK_CONSTANT(ANIMATION_LOOP), BRELK_CONSTANT(ANIMATION_ONCE), BRELK_CONSTANT(ANIMATION_STOP)});

    Class<Model, Entity>("ModelClass")
        .Method("new", [] { return CreateModel(); })
        .Method("Animate", Overload<int, float, int, AnimationMode>(&Model::Animate), 0, 1, Model::DEFAULT_BLEND_TIME,
                ANIMATION_LOOP)
        .Method("Animate", Overload<const WString&, float, int, AnimationMode>(&Model::Animate), 1,
                Model::DEFAULT_BLEND_TIME, ANIMATION_LOOP)
        .Method("SetSkeleton", &SetSkeleton)
        .Method("Collapse", &Model::Collapse)
        .Method("Clear", &Model::Clear)
        .Property(
            "lods", [](Model& model) { return model.lods; }, &SetLods)
        .Property(
            "skeleton", [](Model& model) { return model.skeleton; }, &SetSkeleton)
        .Debug([](Model& model, const Table& table) { table.Set("lods", model.lods).Set("skeleton", model.skeleton); });
    Function("Model", [](const Reference& entity) { return ToObject<Model>(entity); });
    Function("CreateModel", &CreateModel, nullptr);
    Function("LoadModel", Overload<WorldPtr, const WString&, int>(&LoadModel), LOAD_DEFAULT);

    Class<ModelBase, Asset>("ModelBase")
        .Factory([](const Reference& object) { return ToObject<ModelBase>(object); })
        .ReadOnlyField("model", &ModelBase::root);
}

} // namespace BrelkEngine::Lua
