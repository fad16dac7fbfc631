#include "Classes/Images/Pixmap.h"

#include "Classes/Images/PixelLayout.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

int RoundToByte(float value) {
    return Clamp(Round(value), 0, 255);
}

uint32_t PackNormal(const Vec3& normal, const Vec3& tangent, TextureFormat format) {
    const auto scale = [](float component) { return Clamp(component * 127, -127, 127); };
    const auto biased = [&](float component) { return Round(127 + scale(component)); };
    if (format != TEXTURE_RGBA) return Rgba(biased(normal.x), biased(normal.y), biased(normal.z));
    return Rgba(biased(normal.x), RoundToByte(normal.y * 255), Round(scale(tangent.x)), Round(scale(tangent.z)));
}

template <class Change>
void ChangeEveryPixel(Pixmap& pixmap, Change change) {
    for (int y = 0; y < pixmap.size.y; ++y)
        for (int x = 0; x < pixmap.size.x; ++x) pixmap.WritePixel(x, y, change(pixmap.ReadPixel(x, y)));
}

} // namespace

std::shared_ptr<Pixmap> Pixmap::BuildNormalMap(float strength, TextureFormat target,
                                               std::shared_ptr<Pixmap> destination) const {
    if (!pixels || (format != TEXTURE_R8 && format != TEXTURE_R16_SFLOAT)) return nullptr;
    if (target != TEXTURE_RG8 && target != TEXTURE_RGB && target != TEXTURE_RGBA) return nullptr;
    if (!destination) destination = CreatePixmap(size, target);

    for (int y = 0; y < size.y; ++y) {
        for (int x = 0; x < size.x; ++x) {
            const auto point = [&](int across, int down) {
                return Vec3(across, Sample(iVec2(x + across, y + down)).x * strength, down);
            };
            const Vec3 center = point(0, 0);
            const Vec3 alongX[] = {center - point(-1, 0), point(1, 0) - center};
            const Vec3 againstZ[] = {point(0, -1) - center, center - point(0, 1)};
            Vec3 normal;
            for (const Vec3& a : alongX)
                for (const Vec3& b : againstZ) normal += a.Cross(b).Normalize();
            const Vec3 tangent = alongX[0].Normalize() + alongX[1].Normalize();
            destination->WritePixel(x, y, PackNormal(normal.Normalize(), tangent.Normalize(), target));
        }
    }
    return destination;
}

bool Pixmap::ReconstructNormalZ() {
    if (blocksize != 1) return false;
    ChangeEveryPixel(*this, [](uint32_t color) {
        const Vec2 xy = Vec2(Red(color), Green(color)) / 255 * 2 - 1;
        const float z = std::sqrt(Max(0, 1 - xy.LengthSquared()));
        return Rgba(Red(color), Green(color), RoundToByte((z * 0.5f + 0.5f) * 255));
    });
    return true;
}

bool Pixmap::ApplyFilter(const WString& filter, const Json& parameters) {
    if (filter != "Colorize" || !parameters.contains("color")) return false;
    const Json& color = parameters["color"];
    if (!color.is_array() || color.size() != 4 || !std::ranges::all_of(color, &Json::is_number)) return false;
    if (!pixels || (format != TEXTURE_RGB && format != TEXTURE_RGBA && !IsBlueFirst(format))) return false;

    auto factors = color.get<std::array<float, 4>>();
    if (IsBlueFirst(format)) std::swap(factors[0], factors[2]);
    ChangeEveryPixel(*this, [&](uint32_t word) {
        return Rgba(RoundToByte(Red(word) * factors[0]), RoundToByte(Green(word) * factors[1]),
                    RoundToByte(Blue(word) * factors[2]), RoundToByte(Alpha(word) * factors[3]));
    });
    return true;
}

} // namespace BrelkEngine
