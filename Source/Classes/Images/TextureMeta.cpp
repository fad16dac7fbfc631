#include "Classes/Images/TextureMeta.h"

#include "Classes/Core/Json.h"
#include "Classes/Core/JsonText.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/TextureTarget.h"
#include "Classes/Math/Scalar.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

constexpr TextureFlags AXES[] = {TEXTURE_CLAMP_U, TEXTURE_CLAMP_V, TEXTURE_CLAMP_W};

} // namespace

Json LoadTextureMeta(const WString& texturePath) {
    return texturePath.empty() ? Json() : LoadJson(texturePath + ".meta", LOAD_QUIET);
}

void ApplyTextureMeta(const Json& meta, TextureDescription& description) {
    const Json settings = Member(Member(meta, "metaInfo"), "texture");

    if (const Json clamp = Member(settings, "clamp"); clamp.is_array())
        for (size_t axis = 0; axis < std::min(clamp.size(), std::size(AXES)); ++axis)
            if (clamp[axis] == true) description.flags |= AXES[axis];

    if (const Json filter = Member(settings, "filter"); filter.is_number())
        description.filter = TextureFilter(SaturateCast<int>(filter.get<double>()));
}

std::string DescribeTextureMeta(TextureFlags flags, TextureFilter filter) {
    if (!(flags & TEXTURE_CLAMP_UVW) && filter == TEXTUREFILTER_LINEAR) return {};
    Json settings = {{"filter", filter}};
    for (const TextureFlags axis : AXES) settings["clamp"].push_back((flags & axis) != 0);
    return Core::WriteJson({{"metaInfo", {{"texture", std::move(settings)}}}});
}

std::string DescribeTextureMeta(const WString& texturePath) {
    TextureDescription description;
    ApplyTextureMeta(LoadTextureMeta(texturePath), description);
    return DescribeTextureMeta(description.flags, description.filter);
}

} // namespace BrelkEngine
