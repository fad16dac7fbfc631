#pragma once

#include "Classes/Animation/Sequence.h"
#include "Classes/Loaders/GLTFDocument.h"

namespace BrelkEngine {
class Bone;
class Skeleton;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// The skeleton of a glTF file with skins or animations: one bone for each placed node, with the node's index as its
/// id, in the space of the model's root entity. Main thread only.
///
/// Meshes are baked into the rest pose, so one skeleton serves all skins and its bind pose is simply that pose.
class GLTFRig {
public:
    /// Builds the bones and their animation tracks. `placements` must not be empty, and must outlive this.
    GLTFRig(GLTFDocument& document, const std::vector<GLTFPlacement>& placements);

    /// False for geometry that needs no bone: that of a root entity which no animation moves.
    bool Moves(int placement) const;

    /// Carries a placement's geometry into the root entity's space and binds it to its skin, or else to its own bone.
    void Bind(GLTFGeometry& geometry, int placement);

    const std::shared_ptr<Skeleton> skeleton;

private:
    /// The keys of one channel, in glTF's space, by time in seconds.
    using Keys = std::map<float, Vec4>;

    struct Clip {
        std::map<int, Keys> translations, rotations; ///< By node.
        size_t frameCount = 0;
        float duration = 0;
    };

    void BuildBones();
    void BakeSkin(GLTFGeometry& geometry, int skin);

    void BuildAnimation(const GLTFAnimation& animation);
    void ReadChannel(const GLTFChannel& channel, Clip& clip);
    std::vector<KeyFrame> Resample(const Clip& clip, int placement) const;

    bool IsRootEntity(int placement) const { return placement == 0 && !hasContainer; }
    bool IsPlaced(int node) const { return restMatrices.contains(node); }

    GLTFDocument& document;
    const std::vector<GLTFPlacement>& placements;
    const bool hasContainer; // several root nodes hang under a root entity that is no node
    const Mat4 toRoot;
    std::vector<std::shared_ptr<Bone>> bones;             // by placement
    std::map<int, Mat4> restMatrices;                     // by node; unlike the bones', these keep uneven scales
    std::map<int, std::vector<Mat4>> inverseBindMatrices; // by skin
    bool rootIsAnimated = false;
};

} // namespace BrelkEngine::Core
