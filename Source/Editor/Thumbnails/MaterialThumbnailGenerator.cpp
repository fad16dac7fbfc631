#include "Editor/Thumbnails/MaterialThumbnailGenerator.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Plugin.h"
#include "Editor/Browser/FilePath.h"
#include "Editor/softraster/ThumbnailShader.h"

#include <nlohmann/json.hpp>
#include <numbers>

namespace BrelkEngine::Editor {
namespace {

/// From pole to pole, and across the visible half, which the texture covers once.
constexpr int SEGMENTS = 32;
constexpr float EYE_DISTANCE = 2;
constexpr Vec3 LIGHT_DIRECTION(-1, -1, -1);

Json ReadDocument(const std::shared_ptr<Stream>& stream) {
    if (ExtractExt(stream->GetPath()).Lower() == "json") return LoadJson(stream);
    const auto file = stream->ReadRemaining();
    for (const auto& plugin : GetPlugins())
        if (const auto text = plugin->LoadMaterial(*file, stream->GetPath())) return LoadJson(CreateBufferStream(text));
    return {};
}

} // namespace

MaterialThumbnailGenerator::MaterialThumbnailGenerator() {
    constexpr float PI = std::numbers::pi_v<float>;
    for (int column = 0; column <= SEGMENTS; ++column) {
        for (int ring = 0; ring <= SEGMENTS; ++ring) {
            const float across = float(column) / SEGMENTS, down = float(ring) / SEGMENTS;
            const float longitude = PI * (1 + across), radius = std::sin(PI * down);
            const Vec3 point(-radius * std::cos(longitude), std::cos(PI * down), radius * std::sin(longitude));
            vertices.push_back({point, point, {across, -down}});

            if (column == 0 || ring == 0) continue;
            const uint32_t own = uint32_t(vertices.size()) - 1, previous = own - (SEGMENTS + 1);
            indices.insert(indices.end(), {own - 1, previous - 1, previous, own, own - 1, previous});
        }
    }
}

std::optional<MaterialInfo> MaterialThumbnailGenerator::ReadInfo(const std::shared_ptr<Stream>& stream) {
    MaterialInfo info;
    return stream && info.Load(ReadDocument(stream), stream->GetPath()) ? std::optional(info) : std::nullopt;
}

std::shared_ptr<Pixmap> MaterialThumbnailGenerator::Render(const FilePath& file, int size) {
    const auto info = size > 0 ? ReadInfo(file.Open()) : std::nullopt;
    if (!info) return nullptr;

    softraster::View view;
    view.SetLookAt({0, 0, -EYE_DISTANCE}, {}, {0, 1, 0});
    view.SetProjection(-1 / EYE_DISTANCE);
    view.SetViewport(size / 8, size / 8, size * 3 / 4, size * 3 / 4);

    const softraster::RasterMesh mesh{vertices,
                                      indices,
                                      ToImage(info->diffuse),
                                      ToImage(info->normalMap),
                                      LinearToGamma(Vec4(info->color, 1)).xyz(),
                                      LinearToGamma(Vec4(info->emission, 1)).xyz(),
                                      ToImage(info->emissionMap)};
    softraster::Target target(size, size);
    return DrawMesh(mesh, view, LIGHT_DIRECTION, target, cancelled) ? ToPixmap(target.image) : nullptr;
}

} // namespace BrelkEngine::Editor
