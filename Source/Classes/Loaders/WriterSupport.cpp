#include "Classes/Loaders/WriterSupport.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureMeta.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine::Core {

namespace {

/// Where AddPicture() notes its files on this thread; or null.
thread_local std::map<const Texture*, WString>* collectedPictures = nullptr;

/// By the first bytes; empty for any other kind of file.
const char* FindImageExtension(const Buffer& file) {
    constexpr std::pair<std::string_view, const char*> SIGNATURES[] = {
        {"\x89PNG", "png"}, {"\xFF\xD8\xFF", "jpg"}, {"DDS ", "dds"}, {"TEX", "tex"}};
    const std::string_view start(reinterpret_cast<const char*>(file.Data()), file.GetSize());
    for (const auto& [signature, extension] : SIGNATURES)
        if (start.starts_with(signature)) return extension;
    return "";
}

bool IsPlain(const ImageFile& image) {
    const std::string_view extension = FindImageExtension(*image.bytes);
    return extension == "png" || extension == "jpg";
}

/// Null without pixels, or without a plug-in that writes the format.
std::shared_ptr<Buffer> EncodeAsPng(std::shared_ptr<Pixmap> pixmap) {
    if (!pixmap) return nullptr;
    const TextureFormat format = pixmap->format;
    if (format != TEXTURE_RGBA && format != TEXTURE_RGB) pixmap = pixmap->Convert(TEXTURE_RGBA);
    if (!pixmap) return nullptr;
    if (format == TEXTURE_BC5 || format == TEXTURE_BC5_SNORM) pixmap->ReconstructNormalZ();
    const auto stream = CreateBufferStream(nullptr, "temp.png");
    return pixmap->Save(stream) ? stream->GetBuffer() : nullptr;
}

} // namespace

std::optional<ImageFile> ReadImageFile(const Texture& texture, const WString& modelPath) {
    const WString& path = texture.GetPath();
    WString stem = path.empty() ? StripDir(CleanPath(texture.name)) : StripAll(path); // a name may look like a path
    if (stem.empty()) stem = StripAll(modelPath) + "_texture";
    const auto& embedded = texture.GetEmbeddedFile();
    const auto file = embedded || path.empty() ? embedded : LoadBuffer(path, LOAD_QUIET);
    const auto& images = texture.GetPixmaps();
    const bool needsEncoding = !images.empty() && (!file || texture.IsPainted());
    if (const auto png = needsEncoding ? EncodeAsPng(images.front()) : nullptr) return ImageFile{stem + ".png", png};
    if (!file) return std::nullopt;
    if (!embedded) return ImageFile{StripDir(path), file};
    const WString extension = FindImageExtension(*embedded);
    return ImageFile{stem + "." + (extension.empty() ? ExtractExt(path) : extension), embedded};
}

std::optional<ImageFile> ToPlainImage(const ImageFile& image) {
    if (IsPlain(image)) return image;
    const auto png = EncodeAsPng(LoadPixmap(CreateBufferStream(image.bytes, image.name), 0, 0, LOAD_UNMANAGED));
    return png ? std::optional(ImageFile{StripExt(image.name) + ".png", png}) : std::nullopt;
}

WString AddPicture(FileSet& files, Companions& companions, const ImageFile& image, const Texture& texture) {
    const std::string settings = DescribeTextureMeta(texture.GetFlags(), texture.GetFilter());
    const auto readSettings = [&](const WString& picture) {
        return picture == texture.GetPath() ? settings : DescribeTextureMeta(picture);
    };
    const WString name = companions.AddPicture(files, image.name, image.bytes, settings, readSettings);
    if (collectedPictures && !name.empty()) (*collectedPictures)[&texture] = companions.GetPath(name);
    return name;
}

std::map<const Texture*, WString> CollectPictures(const std::function<void()>& save) {
    struct Scope {
        std::map<const Texture*, WString>* outer;
        ~Scope() { collectedPictures = outer; }
    };
    std::map<const Texture*, WString> pictures;
    const Scope scope{std::exchange(collectedPictures, &pictures)};
    save();
    return pictures;
}

bool AddColliderFile(FileSet& files, const Entity& model, const WString& path) {
    const auto& collider = model.GetCollider();
    const auto bytes = collider ? LoadBuffer(collider->GetPath(), LOAD_QUIET) : nullptr;
    if (!bytes) return true;
    const WString target = StripExt(AbsolutePath(path)) + ".phy";
    if (FileType(target, false) != FILE_NONE) {
        const auto present = LoadBuffer(target, LOAD_QUIET | LOAD_SKIP_PACKAGES);
        if (present && std::ranges::equal(present->Bytes(), bytes->Bytes())) return true;
        if (!BelongsTo(target, path)) {
            Print("Warning: The collider is not saved, since " + ShownPath(target) + " belongs to another model.");
            return true;
        }
    }
    return files.Add(target, bytes->Bytes(), SAVE_IN_FOLDER);
}

WString UniqueNames::Take(const WString& stem, const WString& suffix) {
    WString name = stem + suffix;
    for (int number = 2; !taken.insert(name).second; ++number) name = stem + "_" + WString(number) + suffix;
    return name;
}

std::vector<uint32_t> GetMirroredCorners(const Mesh& mesh) {
    if (mesh.polygonPoints < MESH_TRIANGLES) return {};
    auto corners = mesh.ListCorners();

    // Quads wind the other way already.
    if (mesh.polygonPoints == MESH_TRIANGLES)
        for (size_t i = 0; i < corners.size(); i += MESH_TRIANGLES) std::swap(corners[i], corners[i + 2]);
    return corners;
}

} // namespace BrelkEngine::Core
