#include "Classes/Models/Model.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/Report.h"

#include <algorithm>
#include <map>
#include <span>
#include <utility>

namespace BrelkEngine {
namespace {

/// A name as it is in the file with the most detail: "Head" of "Head_LOD1".
WString PlainName(const WString& name) {
    const int suffix = name.Lower().Find("_lod");
    return suffix <= 0 ? name : name.Left(suffix);
}

template <class T>
bool AreNamesakes(const std::shared_ptr<T>& a, const std::shared_ptr<T>& b) {
    return a && b ? PlainName(a->name) == PlainName(b->name) : a == b;
}

/// The slot of the bone that moves as `bone` of another skeleton does: the one of that name, else that of the next bone
/// above it. Where the files share no names, their numbers have to do. Negative when there is none.
int FindSlot(const Skeleton& skeleton, const std::shared_ptr<Bone>& bone) {
    const auto count = std::min<ptrdiff_t>(skeleton.CountBones(), MAX_SKELETON_BONES);
    const auto slots = std::span(skeleton.bones).first(count);
    for (auto wanted = bone; wanted; wanted = wanted->GetParent()) {
        const auto rate = [&](const std::shared_ptr<Bone>& own) {
            if (!own || !AreNamesakes(own, wanted)) return 0;
            return 1 + 2 * AreNamesakes(own->GetParent(), wanted->GetParent()) + (own->id == wanted->id);
        };
        const auto best = std::ranges::max_element(slots, {}, rate);
        if (best != slots.end() && rate(*best) > 0) return (*best)->id;
    }
    const auto own = bone->id < count ? slots[bone->id] : nullptr;
    const auto others = bone->GetSkeleton();
    const bool isTaken =
        std::ranges::any_of(others->bones, [&](const auto& other) { return AreNamesakes(other, own); });
    return own && !isTaken ? own->id : -1;
}

/// Binds the vertices of meshes that are bound to `from` to the same bones of `to`, whose numbers may be others. What
/// has to change is copied, as the meshes belong to another model. False when a bone is missing.
bool Rebind(std::vector<std::shared_ptr<Mesh>>& meshes, const Skeleton& from, const Skeleton& to) {
    std::map<uint8_t, int> slots;
    for (auto& mesh : meshes) {
        if (!mesh->GetSkinned()) continue;
        std::vector<Vertex> vertices = mesh->vertices;
        bool changed = false;
        for (Vertex& vertex : vertices) {
            for (int i = 0; i < 4; ++i) {
                uint8_t& index = vertex.boneindices[i];
                if (vertex.boneweights[i] == 0 || index >= from.CountBones() || !from.bones[index]) continue;
                const auto [entry, isNew] = slots.try_emplace(index);
                if (isNew) entry->second = FindSlot(to, from.bones[index]);
                if (entry->second < 0) {
                    Print("Error: Lod model has a bone \"" + from.bones[index]->name + "\" that the base level lacks.");
                    return false;
                }
                changed |= index != entry->second;
                index = static_cast<uint8_t>(entry->second);
            }
        }
        if (!changed) continue;
        mesh = mesh->CopyIn(mesh->material);
        std::ranges::copy(vertices, mesh->EditVertices().begin());
    }
    return true;
}

/// The children of a coarser model in the order of their namesakes. Those without one keep theirs.
std::vector<std::shared_ptr<Entity>> MatchNames(std::vector<std::shared_ptr<Entity>> others,
                                                const std::vector<std::shared_ptr<Entity>>& kids) {
    for (size_t i = 0; i < kids.size(); ++i) {
        if (AreNamesakes(others[i], kids[i])) continue;
        for (size_t k = 0; k < kids.size(); ++k) {
            if (!AreNamesakes(others[k], kids[i]) || AreNamesakes(others[k], kids[k])) continue;
            std::swap(others[i], others[k]);
            break;
        }
    }
    return others;
}

} // namespace

int Model::AddLod(const std::shared_ptr<Model>& lodModel) {
    if (!lodModel) {
        Print("Error: Lod model contains no LODs.");
        return -1;
    }
    if (kids.size() != lodModel->kids.size()) {
        Print("Error: Lod model hierarchy does not match base level.");
        return -1;
    }
    auto meshes = lodModel->lods[0]->meshes;
    if (skeleton && lodModel->skeleton && !Rebind(meshes, *lodModel->skeleton, *skeleton)) return -1;

    const auto lodKids = MatchNames(lodModel->kids, kids);
    for (size_t i = 0; i < kids.size(); ++i) {
        const auto kid = kids[i]->As<Model>(), lodKid = lodKids[i]->As<Model>();
        if (kid && lodKid && kid->AddLod(lodKid) < 0) return -1;
    }
    const int level = AddLod();
    for (const auto& mesh : meshes) AddMesh(mesh, level);
    return level;
}

} // namespace BrelkEngine
