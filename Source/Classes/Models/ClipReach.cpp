#include "Classes/Models/ClipReach.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Math/Transform.h"
#include "Classes/Models/Model.h"

#include <algorithm>

namespace BrelkEngine {

namespace {

/// What is known of a set of points in the space of a bone.
struct Extent {
    Vec3 low{INFINITY}, high{-INFINITY};
    float radius = 0; ///< the farthest distance from the bone

    bool IsEmpty() const { return low.x > high.x; }

    void Add(const Vec3& point) {
        low = Min(low, point);
        high = Max(high, point);
        radius = std::max(radius, point.Length());
    }

    void Add(const Extent& other) {
        low = Min(low, other.low);
        high = Max(high, other.high);
        radius = std::max(radius, other.radius);
    }
};

std::vector<Extent> EncloseVertices(const Model& model) {
    const auto& bones = model.skeleton->bones;
    std::vector<Extent> extents(bones.size());
    for (const auto& mesh : model.lods[0]->meshes) {
        if (!mesh->GetSkinned()) continue;
        for (const Vertex& vertex : mesh->vertices) {
            for (int i = 0; i < 4; ++i) {
                const size_t bone = vertex.boneindices[i];
                if (vertex.boneweights[i] > 0 && bone < bones.size() && bones[bone])
                    extents[bone].Add(bones[bone]->GetInverseBindMatrix() * vertex.position);
            }
        }
    }
    return extents;
}

/// Everything that hangs on a bone, in the space of its parent and over all its keyframes.
Extent EncloseBone(const Bone& bone, const std::vector<Extent>& own) {
    Extent held = bone.id >= 0 ? own[bone.id] : Extent();
    for (const auto& kid : bone.kids) held.Add(EncloseBone(*kid, own));
    if (held.IsEmpty()) return held;

    const KeyFrame rest{bone.GetPosition(), bone.GetScale(), bone.GetQuaternion()};
    Extent places;
    places.Add(rest.position);
    float scale = rest.scale;
    bool turns = false;
    for (const auto& track : bone.animations) {
        if (!track) continue;
        for (const KeyFrame& key : track->keyframes) {
            places.Add(key.position);
            scale = std::max(scale, key.scale);
            turns |= key.rotation != rest.rotation;
        }
    }
    held.radius *= scale;
    const Aabb box = turns ? Aabb(Vec3(-held.radius), Vec3(held.radius))
                           : TransformAABB(Aabb(held.low, held.high), Mat4(Vec3(), rest.rotation, Vec3(scale)));
    return {places.low + box.min, places.high + box.max, places.radius + held.radius};
}

} // namespace

float FindClipReach(const Model& model) {
    if (model.CountAnimations() == 0) return 0;
    const Extent posed = EncloseBone(*model.skeleton->root, EncloseVertices(model));
    if (posed.IsEmpty()) return 0;

    Aabb rest = model.lods[0]->meshes[0]->bounds;
    for (const auto& mesh : model.lods[0]->meshes) rest.Expand(mesh->bounds);
    const Vec3 excess = Max(rest.min - posed.low, posed.high - rest.max);
    return std::max({excess.x, excess.y, excess.z, 0.0f});
}

} // namespace BrelkEngine
