#include "Classes/Models/ModelParts.h"

#include "Classes/Models/Model.h"

#include <nlohmann/json.hpp>

#include <utility>

namespace BrelkEngine {
namespace {

bool IsPart(const Json& record) {
    return ValueOr(Member(Member(record, "model"), "isLimb"), false);
}

/// What the file called the part.
WString PartName(const Json& record) {
    const Json& model = Member(record, "model");
    return JsonToWString(model.contains("partName") ? model["partName"] : Member(record, "name"));
}

/// Whether a part of that name is in the instance's record, be it there or taken away.
bool Mentions(const Json& record, const WString& name) {
    for (const Json* list : {&Member(record, "kids"), &Member(Member(record, "model"), "missing")})
        for (const Json& part : *list)
            if ((IsPart(part) && PartName(part) == name) || Mentions(part, name)) return true;
    return false;
}

} // namespace

ModelParts::Offered ModelParts::Offer(Offered instance) {
    return std::exchange(offered, std::move(instance));
}

std::shared_ptr<Model> ModelParts::Take(const Json& record, const std::shared_ptr<Entity>& parent) {
    if (!IsPart(record)) return nullptr;
    auto& parts = offered.parts;
    const int number = ValueOr(Member(Member(record, "model"), "part"), -1);
    const WString name = PartName(record);
    if (number >= 0 && number < std::ssize(parts) && parts[number] && parts[number]->name == name)
        return std::exchange(parts[number], nullptr);

    // The file has changed since the save, or the scene is an older one. A part with a new name has kept its place,
    // whereas one that another record names has only moved up.
    const auto rate = [&](const std::shared_ptr<Model>& part) {
        if (!part) return 0;
        const bool isNear = part->GetParent() == parent;
        if (part->name == name) return 2 + isNear;
        const bool isInPlace = part->partNumber == number || (number < 0 && isNear);
        return int{isInPlace && !Mentions(*offered.record, part->name)};
    };
    const auto best = std::ranges::max_element(parts, {}, rate);
    return best == parts.end() || rate(*best) == 0 ? nullptr : std::exchange(*best, nullptr);
}

} // namespace BrelkEngine
