#include "Editor/Thumbnails/ModelThumbnailGenerator.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Browser/FilePath.h"
#include "Editor/Thumbnails/ModelInfo.h"
#include "Editor/softraster/ThumbnailShader.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int LARGEST_FRONT_VIEW = 72;
constexpr Vec3 LIGHT_DIRECTION(0, 1, 1);

/// Reads glTF, GLB, GMF2 or what a plug-in converts to that.
std::optional<ModelInfo> LoadInfo(const FilePath& file) {
    const auto stream = file.Open();
    if (!stream) return std::nullopt;
    ModelInfo info;
    const WString extension = ExtractExt(stream->GetPath()).Lower();
    if (extension == "gltf" || extension == "glb") return info.LoadGLTF(*stream) ? std::optional(info) : std::nullopt;
    if (info.Load(stream)) return info;

    stream->Seek(0);
    const auto bytes = stream->ReadRemaining();
    for (const auto& plugin : GetPlugins()) {
        const auto container = plugin->LoadModel(*bytes, stream->GetPath());
        if (container && info.Load(CreateBufferStream(container, stream->GetPath()))) return info;
    }
    return std::nullopt;
}

softraster::View FrameBounds(const Aabb& bounds, int size) {
    softraster::View view;
    const Vec3 towardsEye = size <= LARGEST_FRONT_VIEW ? Vec3(0, 0, 1) : Vec3(1, 1, 1);
    view.SetLookAt(bounds.center + towardsEye * bounds.radius, bounds.center, {0, -1, 0});
    view.projection = Mat4::MakeScale(Vec3(1 / bounds.radius));
    view.SetViewport(0, 0, size, size);
    return view;
}

} // namespace

std::shared_ptr<Pixmap> ModelThumbnailGenerator::Render(const FilePath& file, int size) {
    const auto info = size > 0 ? LoadInfo(file) : std::nullopt;
    if (!info) return nullptr;
    const Aabb bounds = info->GetBounds();
    if (!std::isnormal(bounds.radius)) return nullptr;

    const softraster::View view = FrameBounds(bounds, size);
    softraster::Target target(size, size);
    softraster::RasterMesh mesh;
    std::shared_ptr<Pixmap> texture;
    for (const MeshInfo& source : info->meshes) {
        mesh.vertices = source.vertices;
        mesh.indices = source.indices;
        mesh.color = LinearToGamma(Vec4(source.material.color * source.color.xyz(), 1)).xyz();
        mesh.emission = LinearToGamma(Vec4(source.material.emission, 1)).xyz();
        mesh.emissionMap = ToImage(source.material.emissionMap);
        if (std::exchange(texture, source.material.diffuse) != source.material.diffuse) mesh.diffuse = ToImage(texture);
        if (!DrawMesh(mesh, view, LIGHT_DIRECTION, target, cancelled)) return nullptr;
    }
    const auto pixmap = ToPixmap(target.image);
    pixmap->GetMetaData() = info->json;
    return pixmap;
}

} // namespace BrelkEngine::Editor
