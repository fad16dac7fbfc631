#include "Classes/Loaders/GLTFRig.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/Report.h"

namespace BrelkEngine::Core {

namespace {

constexpr Vec4 RIGID_WEIGHTS(255, 0, 0, 0);

/// Vertices hold bone numbers as bytes.
bool CanDeform(int boneId) {
    if (boneId < MAX_SKELETON_BONES) return true;
    Warn("Warning: Only the first " + WString(MAX_SKELETON_BONES) +
         " nodes of a glTF file can move vertices; those bound to later nodes stay in their rest pose.");
    return false;
}

void Transform(Vertex& vertex, const Mat4& matrix) {
    vertex.position = matrix * vertex.position;
    vertex.normal = matrix.TransformVector(vertex.normal).Normalize();
}

} // namespace

GLTFRig::GLTFRig(GLTFDocument& document, const std::vector<GLTFPlacement>& placements)
    : skeleton(CreateSkeleton()), document(document), placements(placements),
      hasContainer(std::ranges::count(placements, -1, &GLTFPlacement::parent) > 1),
      toRoot(hasContainer ? Mat4() : placements[0].matrix.Inverse()) {
    BuildBones();
    skeleton->CaptureBindPose();
    for (const GLTFAnimation& animation : document.animations) BuildAnimation(animation);
}

void GLTFRig::BuildBones() {
    const auto container = hasContainer ? skeleton->AddBone(nullptr, -1) : nullptr;
    for (int i = 0; i < std::ssize(placements); ++i) {
        const GLTFPlacement& placement = placements[i];
        const GLTFNode& node = document.nodes[placement.node];
        const auto bone = skeleton->AddBone(placement.parent < 0 ? container : bones[placement.parent], placement.node);
        bone->name = node.name;
        if (!IsRootEntity(i))
            bone->InitPose({node.position, (node.scale.x + node.scale.y + node.scale.z) / 3, node.rotation});
        bones.push_back(bone);
        restMatrices[placement.node] = toRoot * placement.matrix;
    }
}

bool GLTFRig::Moves(int placement) const {
    return !IsRootEntity(placement) || rootIsAnimated || document.nodes[placements[placement].node].skin >= 0;
}

void GLTFRig::Bind(GLTFGeometry& geometry, int placement) {
    const int node = placements[placement].node;
    if (const int skin = document.nodes[node].skin; skin >= 0 && !geometry.joints.empty())
        return BakeSkin(geometry, skin);

    const Mat4 matrix = toRoot * placements[placement].matrix;
    const Vec4 weights = CanDeform(node) ? RIGID_WEIGHTS : Vec4();
    for (Vertex& vertex : geometry.vertices) {
        Transform(vertex, matrix);
        vertex.boneweights = weights;
        vertex.boneindices = {static_cast<uint8_t>(node)};
    }
}

void GLTFRig::BakeSkin(GLTFGeometry& geometry, int skinIndex) {
    const GLTFSkin& skin = GLTFAt(document.skins, skinIndex);
    auto& inverseBind = inverseBindMatrices[skinIndex];
    if (inverseBind.empty()) inverseBind = document.ReadInverseBindMatrices(skin);

    for (size_t i = 0; i < geometry.vertices.size(); ++i) {
        Vertex& vertex = geometry.vertices[i];
        Vec3 position, normal;
        float total = 0;
        bool deforms = true;
        for (int k = 0; k < 4; ++k) {
            vertex.boneindices[k] = 0;
            if (vertex.boneweights[k] == 0) continue;
            const int joint = static_cast<int>(geometry.joints[i][k]), node = GLTFAt(skin.joints, joint);
            const auto rest = restMatrices.find(node);
            if (rest == restMatrices.end()) {
                Warn("Bone " + WString(node) + " is missing.");
                vertex.boneweights[k] = 0;
                continue;
            }
            Vertex posed = vertex;
            Transform(posed, rest->second * inverseBind[joint]);
            position += posed.position * vertex.boneweights[k];
            normal += posed.normal * vertex.boneweights[k];
            total += vertex.boneweights[k];
            vertex.boneindices[k] = static_cast<uint8_t>(node);
            deforms = CanDeform(node) && deforms;
        }
        if (total == 0) continue;
        vertex.position = position / total;
        vertex.normal = normal.Normalize();
        if (!deforms) vertex.boneweights = {};
    }
}

} // namespace BrelkEngine::Core
