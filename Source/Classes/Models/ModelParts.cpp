#include "Classes/Models/ModelParts.h"

#include "Classes/Models/Model.h"

#include <nlohmann/json.hpp>

#include <utility>

namespace BrelkEngine {

std::vector<std::shared_ptr<Model>> ModelParts::Offer(std::vector<std::shared_ptr<Model>> parts) {
    return std::exchange(offered, std::move(parts));
}

std::shared_ptr<Model> ModelParts::Take(const Json& record, const std::shared_ptr<Entity>& parent) {
    const Json& model = Member(record, "model");
    if (!ValueOr(Member(model, "isLimb"), false)) return nullptr;
    const int number = ValueOr(Member(model, "part"), -1);
    const WString name = JsonToWString(model.contains("partName") ? model["partName"] : Member(record, "name"));
    if (number >= 0 && number < std::ssize(offered) && offered[number] && offered[number]->name == name)
        return std::exchange(offered[number], nullptr);

    // The file has changed since the save, or the scene is an older one.
    const auto rate = [&](const std::shared_ptr<Model>& part) {
        if (!part) return 0;
        const bool isNear = part->GetParent() == parent;
        return part->name == name ? 2 + isNear : int{part->partNumber == number || (number < 0 && isNear)};
    };
    const auto best = std::ranges::max_element(offered, {}, rate);
    return best == offered.end() || rate(*best) == 0 ? nullptr : std::exchange(*best, nullptr);
}

} // namespace BrelkEngine
