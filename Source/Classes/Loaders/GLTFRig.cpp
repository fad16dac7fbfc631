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

/// Keeps the front of each polygon once a mirroring matrix has moved its corners.
void ReverseWinding(GLTFGeometry& geometry) {
    for (auto first = geometry.indices.begin(); first != geometry.indices.end(); first += geometry.polygonPoints)
        std::reverse(first, first + geometry.polygonPoints);
}

} // namespace

GLTFRig::Carrier::Carrier(const Mat4& matrix)
    : matrix(matrix), inverse(matrix.Inverse()), mirrors(matrix.GetDeterminant() < 0) {}

void GLTFRig::Carrier::Move(Vertex& vertex) const {
    const Vec3 normal = vertex.normal;
    vertex.position = matrix * vertex.position;
    vertex.normal =
        Vec3(inverse.i.xyz().Dot(normal), inverse.j.xyz().Dot(normal), inverse.k.xyz().Dot(normal)).Normalize();
}

GLTFRig::GLTFRig(GLTFDocument& document, const std::vector<GLTFPlacement>& placements)
    : skeleton(CreateSkeleton()), document(document), placements(placements),
      hasContainer(std::ranges::count(placements, -1, &GLTFPlacement::parent) > 1),
      toRoot(hasContainer ? Mat4() : placements[0].matrix.Inverse()) {
    BuildBones();
    skeleton->CaptureBindPose();
    for (const GLTFAnimation& animation : document.animations) BuildAnimation(animation);
}

Quat GLTFRig::MirrorTurn(const Quat& turn, const Vec3& signs) {
    const Vec3 axis = signs * (signs.x * signs.y * signs.z);
    return {turn.x * axis.x, turn.y * axis.y, turn.z * axis.z, turn.w};
}

// A bone cannot mirror. Where a node does, the bones below it move as in a mirror instead.
void GLTFRig::BuildBones() {
    const auto getSigns = [](const Vec3& v) { return Vec3(v.x < 0 ? -1 : 1, v.y < 0 ? -1 : 1, v.z < 0 ? -1 : 1); };
    const auto container = hasContainer ? skeleton->AddBone(nullptr, -1) : nullptr;
    for (int i = 0; i < std::ssize(placements); ++i) {
        const GLTFPlacement& placement = placements[i];
        const GLTFNode& node = document.nodes[placement.node];
        const auto bone = skeleton->AddBone(placement.parent < 0 ? container : bones[placement.parent], placement.node);
        bone->name = node.name;
        if (IsRootEntity(i)) {
            signs.push_back(getSigns(node.scale));
        } else {
            const int parent = placement.parent;
            const bool isPlain = parent < 0 || IsRootEntity(parent);
            signs.push_back(isPlain ? Vec3(1)
                                    : signs[parent] * getSigns(document.nodes[placements[parent].node].scale));
            const float scale = (std::abs(node.scale.x) + std::abs(node.scale.y) + std::abs(node.scale.z)) / 3;
            bone->InitPose({node.position * signs[i], scale, MirrorTurn(node.rotation, signs[i])});
        }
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

    const Carrier toPlace(toRoot * placements[placement].matrix);
    const Vec4 weights = CanDeform(node) ? RIGID_WEIGHTS : Vec4();
    for (Vertex& vertex : geometry.vertices) {
        toPlace.Move(vertex);
        vertex.boneweights = weights;
        vertex.boneindices = {static_cast<uint8_t>(node)};
    }
    if (toPlace.mirrors) ReverseWinding(geometry);
}

const std::vector<GLTFRig::Carrier>& GLTFRig::GetJointCarriers(int skinIndex) {
    auto& carriers = jointCarriers[skinIndex];
    if (!carriers.empty()) return carriers;
    const GLTFSkin& skin = document.skins[skinIndex];
    const std::vector<Mat4> inverseBind = document.ReadInverseBindMatrices(skin);
    for (size_t joint = 0; joint < skin.joints.size(); ++joint) {
        const auto rest = restMatrices.find(skin.joints[joint]);
        carriers.emplace_back(rest == restMatrices.end() ? Mat4() : rest->second * inverseBind[joint]);
    }
    return carriers;
}

void GLTFRig::BakeSkin(GLTFGeometry& geometry, int skinIndex) {
    const GLTFSkin& skin = GLTFAt(document.skins, skinIndex);
    const std::vector<Carrier>& carriers = GetJointCarriers(skinIndex);

    for (size_t i = 0; i < geometry.vertices.size(); ++i) {
        Vertex& vertex = geometry.vertices[i];
        Vec3 position, normal;
        float total = 0;
        bool deforms = true;
        for (int k = 0; k < 4; ++k) {
            vertex.boneindices[k] = 0;
            if (vertex.boneweights[k] == 0) continue;
            const int joint = static_cast<int>(geometry.joints[i][k]), node = GLTFAt(skin.joints, joint);
            if (!IsPlaced(node)) {
                Warn("Bone " + WString(node) + " is missing.");
                vertex.boneweights[k] = 0;
                continue;
            }
            Vertex posed = vertex;
            carriers[joint].Move(posed);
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
    if (!carriers.empty() && carriers[0].mirrors) ReverseWinding(geometry);
}

} // namespace BrelkEngine::Core
