#pragma once

#include "Classes/Animation/Sequence.h"
#include "Classes/Loaders/GLTFDocument.h"

#include <set>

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
    /// The keys of one channel, in glTF's space. The times are in seconds and ascend.
    struct Keys {
        std::vector<float> times;
        std::vector<Vec4> values;

        Keys() = default;

        /// Of several keys at the same time, the last one counts.
        Keys(const GLTFElements& keyTimes, const GLTFElements& keyValues);

        /// The first or the last key outside their range.
        Vec4 Sample(float time, bool isRotation) const;

        /// Whether samples at even intervals, joined up, come close to every key.
        bool ArePassed(size_t intervals, float duration, bool isRotation) const;
    };

    struct Clip {
        std::map<int, Keys> translations, rotations; ///< By node.
        std::set<int> timeAccessors;
        std::vector<float> times; ///< Of all the keys, ascending and each once.
        float duration = 0;
    };

    /// Takes vertices from one space to another.
    struct Carrier {
        explicit Carrier(const Mat4& matrix);
        void Move(Vertex& vertex) const;

        Mat4 matrix, inverse;
        bool mirrors;
    };

    /// The same turn seen in a mirror, given as the signs of the three axes.
    static Quat MirrorTurn(const Quat& turn, const Vec3& signs);

    void BuildBones();
    void BakeSkin(GLTFGeometry& geometry, int skin);

    /// From the mesh of a skin to where each joint holds it in the rest pose.
    const std::vector<Carrier>& GetJointCarriers(int skin);

    void BuildAnimation(const GLTFAnimation& animation);
    void ReadChannel(const GLTFChannel& channel, Clip& clip);
    /// Into how many even steps to divide a clip so that it passes through its keys. 0 without any.
    size_t CountIntervals(const Clip& clip) const;
    std::vector<KeyFrame> Resample(const Clip& clip, int placement, size_t intervals) const;

    bool IsRootEntity(int placement) const { return placement == 0 && !hasContainer; }
    bool IsPlaced(int node) const { return restMatrices.contains(node); }

    GLTFDocument& document;
    const std::vector<GLTFPlacement>& placements;
    const bool hasContainer; // several root nodes hang under a root entity that is no node
    const Mat4 toRoot;
    std::vector<std::shared_ptr<Bone>> bones;          // by placement
    std::vector<Vec3> signs;                           // by placement; the mirroring that its bone must stand for
    std::map<int, Mat4> restMatrices;                  // by node; unlike the bones', these keep uneven scales
    std::map<int, std::vector<Carrier>> jointCarriers; // by skin
    bool rootIsAnimated = false;
};

} // namespace BrelkEngine::Core
