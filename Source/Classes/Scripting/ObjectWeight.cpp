#include "Classes/Animation/Bone.h"
#include "Classes/Animation/Skeleton.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Models/Lod.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scripting/VirtualMachine.h"
#include "Classes/Terrain/Terrain.h"

#include <algorithm>

namespace BrelkEngine::Lua::Detail {
namespace {

/// An entity with its mirrors on other threads.
constexpr size_t LEAST_WEIGHT = 2048;

/// The renderer has copies of a mesh, in main memory and in the GPU's.
constexpr size_t MESH_COPIES = 4;

/// With the mipmaps of a texture, or the depth of a texture buffer.
constexpr size_t BYTES_PER_PIXEL = 8;

/// Of a terrain: the meshes that its patches share, and for each sample heights, normals and painting, all with the
/// renderer's copies.
constexpr size_t PATCHES_WEIGHT = 8 << 20, BYTES_PER_SAMPLE = 32;

/// Mostly its crowd, which has room for a thousand agents whatever the size of the mesh.
constexpr size_t NAVMESH_WEIGHT = 4 << 20;

/// A bone with its mirror, and its track in each animation.
constexpr size_t BONE_WEIGHT = 1024, TRACK_WEIGHT = 32;

size_t WeighMesh(const Mesh& mesh) {
    return MESH_COPIES * (mesh.vertices.size() * sizeof(Vertex) + mesh.indices.size() * sizeof(uint32_t));
}

/// Without the meshes that it shares with its copies.
size_t WeighModel(const Model& model) {
    size_t weight = 0;
    if (model.skeleton)
        for (const auto& bone : model.skeleton->bones)
            if (bone) weight += BONE_WEIGHT + TRACK_WEIGHT * bone->animations.size();
    for (const auto& lod : model.lods)
        for (const auto& mesh : lod->meshes)
            if (mesh.use_count() == 1) weight += WeighMesh(*mesh);
    return weight;
}

/// Visits the object, and the entities that came with it.
template <class Visitor>
void VisitTree(const Object& object, const Visitor& visit) {
    visit(object);
    const auto visitAll = [&](const auto& entities) {
        for (const auto& entity : entities)
            if (entity) VisitTree(*entity, visit);
    };
    if (const auto* entity = dynamic_cast<const Entity*>(&object))
        visitAll(entity->GetKids());
    else if (const auto* scene = dynamic_cast<const Scene*>(&object))
        visitAll(scene->entities);
}

size_t WeighScene(const Scene& scene) {
    size_t weight = 0;
    VisitTree(scene, [&](const Object& object) {
        weight += LEAST_WEIGHT;
        if (const auto* model = dynamic_cast<const Model*>(&object)) weight += WeighModel(*model);
    });
    return weight;
}

size_t WeighPixels(const iVec2& size) {
    return size_t(std::max(size.x, 0)) * std::max(size.y, 0) * BYTES_PER_PIXEL;
}

size_t WeighSound(const Sound& sound) {
    return static_cast<size_t>(sound.Length() * sound.GetFrequency() * sound.GetChannels() * sizeof(int16_t));
}

struct Scale {
    const ClassInfo* kind;
    size_t (*weigh)(const Object& object);
};

template <class T, auto WEIGH>
constexpr Scale SCALE = {&classInfo<T>, [](const Object& object) { return WEIGH(static_cast<const T&>(object)); }};

constexpr Scale SCALES[] = {
    SCALE<Buffer, [](const Buffer& buffer) { return buffer.GetSize(); }>,
    SCALE<Pixmap, [](const Pixmap& pixmap) { return pixmap.pixels ? pixmap.pixels->GetSize() : 0; }>,
    SCALE<Sound, WeighSound>,
    SCALE<Mesh, WeighMesh>,
    SCALE<Model, WeighModel>,
    SCALE<Scene, WeighScene>,
    SCALE<Texture, [](const Texture& texture) { return WeighPixels({texture.GetSize().x, texture.GetSize().y}); }>,
    SCALE<Terrain,
          [](const Terrain& terrain) {
              return PATCHES_WEIGHT + BYTES_PER_SAMPLE * terrain.resolution.x * terrain.resolution.y;
          }>,
    SCALE<NavMesh, [](const NavMesh&) { return NAVMESH_WEIGHT; }>,
    SCALE<TextureBuffer, [](const TextureBuffer& buffer) { return WeighPixels(buffer.GetSize()); }>,
};

} // namespace

size_t CountTree(const Object& object) {
    size_t count = 0;
    VisitTree(object, [&](const Object&) { ++count; });
    return count;
}

size_t WeighObject(const BoundClass& boundClass, const Object& object) {
    for (const BoundClass* kind = &boundClass; kind; kind = kind->base) {
        const auto* scale = std::ranges::find(SCALES, kind->info, &Scale::kind);
        if (scale != std::end(SCALES)) return LEAST_WEIGHT + scale->weigh(object);
    }
    return LEAST_WEIGHT;
}

} // namespace BrelkEngine::Lua::Detail
