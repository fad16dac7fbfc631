#include "Classes/Materials/Texture.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/WeakList.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <bit>

namespace BrelkEngine {

using Render::GetRenderingThreadManager;
using Render::RenderTexture;
using MipChain = std::vector<std::shared_ptr<Pixmap>>;

namespace {

struct UpdateRequests : WeakList<Texture> {};
struct EmbeddedTextures : WeakSet<Texture> {};

/// Compressed chains end with the level whose longer side is one block.
int CountFullChain(int width, int height, int format) {
    const unsigned blocks = std::max(width, height) / GetBlockSize(format);
    return std::max<int>(std::bit_width(blocks), 1);
}

/// One axis of a copy between two images, in blocks.
struct Span {
    /// Takes pixels. The starts are rounded down and the length up.
    Span(int64_t from, int64_t to, int64_t pixels, int block) {
        const auto toBlocks = [block](int64_t value) { return (value - (value % block + block) % block) / block; };
        source = toBlocks(from);
        destination = toBlocks(to);
        length = toBlocks(pixels + block - 1);
    }

    void Clip(int sourceBlocks, int destinationBlocks) {
        const int64_t skipped = std::max<int64_t>({0, -source, -destination});
        source += skipped;
        destination += skipped;
        length = std::min({length - skipped, sourceBlocks - source, destinationBlocks - destination});
    }

    int64_t source, destination, length;
};

/// Unlike Pixmap::CopyRect, this takes every format and the partial blocks at an image's edge.
std::shared_ptr<Pixmap> ExtractBlocks(const Pixmap& pixmap, const Span& across, const Span& down) {
    const uint64_t rowBytes = across.length * pixmap.bytesperblock;
    const auto bytes = CreateBuffer(rowBytes * down.length);
    for (int64_t row = 0; row < down.length; ++row) {
        const uint64_t firstBlock = (down.source + row) * pixmap.blocks.x + across.source;
        bytes->PokeMemory(row * rowBytes, pixmap.pixels->Data() + firstBlock * pixmap.bytesperblock, rowBytes);
    }
    return CreatePixmap(across.length * pixmap.blocksize, down.length * pixmap.blocksize, pixmap.format, bytes);
}

void RequireMipmapBytes(const Pixmap& pixmap, uint64_t bytes) {
    if (!pixmap.pixels || pixmap.pixels->GetSize() != bytes) RuntimeError("Mipmap is incorrect size.");
}

void UploadLayers(Texture& texture, const MipChain& chain, int levels) {
    for (int layer = 0; layer < texture.CountFaces(); ++layer) {
        for (int level = 0; level < levels; ++level) {
            const auto& pixmap = chain[layer * levels + level];
            if (!pixmap) continue;
            RequireMipmapBytes(*pixmap, texture.GetMipmapBytes(level));
            texture.SetPixels(pixmap->pixels, level, layer);
        }
    }
}

void UploadVolume(Texture& texture, const MipChain& chain, int levels) {
    for (int level = 0; level < levels; ++level) {
        const auto volume = CreateBuffer(texture.GetMipmapBytes(level));
        const uint64_t sliceBytes = volume->GetSize() / texture.GetDepth(level);
        for (int slice = 0; slice < texture.GetDepth(level); ++slice) {
            const auto& pixmap = chain[slice * levels + level];
            if (!pixmap) continue;
            RequireMipmapBytes(*pixmap, sliceBytes);
            volume->PokeMemory(slice * sliceBytes, pixmap->pixels->Data(), sliceBytes);
        }
        texture.SetPixels(volume, level, 0);
    }
}

} // namespace

Texture::Texture() : renderTexture(std::make_shared<RenderTexture>(RenderTexture::Owner::Program)) {}

Texture::~Texture() {
    if (!path.empty()) Print("Deleting texture " + ShownPath(path));
    GetRenderingThreadManager()->Release(std::move(renderTexture));
}

void Texture::Unload() {
    GetRenderingThreadManager()->Release(
        std::exchange(renderTexture, std::make_shared<RenderTexture>(RenderTexture::Owner::Program)));
    type = TEXTURE_2D;
    flags = TEXTURE_DEFAULT;
    filter = TEXTUREFILTER_NEAREST;
    size = {0, 0, 1};
    faces = mipmapCount = 1;
    pixmaps.clear();
    preview = nullptr;
    embeddedFile = nullptr;
}

bool Texture::Reload(int loadFlags) {
    const auto stream = OpenSource(loadFlags);
    if (path.empty() && stream) path = stream->GetPath();
    if (!path.empty() && !(loadFlags & LOAD_QUIET)) Print("Loading texture " + ShownPath(path));
    if (!stream || !Load(stream, loadFlags)) return false;

    users.RemoveIf([this](Material& material) { return !material.RebindTexture(*this); });
    return true;
}

void Texture::SetEmbeddedFile(std::shared_ptr<Buffer> file, int loadFlags) {
    embeddedFile = std::move(file);
    isPainted = false;
    isPrivate = loadFlags & LOAD_UNMANAGED;
    if (embeddedFile) Core::Global<EmbeddedTextures>().Add(Self<Texture>());
}

std::vector<std::shared_ptr<Texture>> Texture::ListShared() {
    auto textures = Core::Global<EmbeddedTextures>().Lock();
    std::erase_if(textures, [](const auto& texture) {
        return !texture->embeddedFile || texture->isPainted || texture->isPrivate || texture->GetWidth() == 0;
    });
    return textures;
}

std::shared_ptr<Asset> Texture::Copy() {
    return CreateTexture(type, size.x, size.y, format, {}, type == TEXTURE_3D ? size.z : faces, flags, filter);
}

void Texture::Initialize(const TextureDescription& description) {
    const bool volume = description.type == TEXTURE_3D;
    const bool mipmapped = description.flags & TEXTURE_MIPMAPS;
    type = description.type;
    format = description.format;
    flags = description.flags;
    size = {description.width, description.height, volume ? description.layers : 1};
    faces = volume ? 1 : description.layers;
    filter = description.filter;
    if (filter == TEXTUREFILTER_DEFAULT) filter = mipmapped || volume ? TEXTUREFILTER_LINEAR : TEXTUREFILTER_NEAREST;
    mipmapCount = description.mipmaps;
    if (mipmapCount <= 0) mipmapCount = mipmapped ? CountFullChain(size.x, size.y, format) : 1;

    GetRenderingThreadManager()->Post(&RenderTexture::Initialize, renderTexture, type, format, size.x, size.y, size.z,
                                      0, mipmapCount > 1, faces, flags, filter, mipmapCount);
}

void Texture::CheckImage(int level, int layer) const {
    Assert(size.x > 0 && level >= 0 && level < mipmapCount && layer >= 0 && layer < faces);
}

void Texture::SetPixels(const std::shared_ptr<Buffer>& pixels, int level, int layer) {
    Assert(pixels != nullptr);
    HandOver(CreateBuffer(pixels->Data(), pixels->GetSize()), level, layer);
}

void Texture::HandOver(std::shared_ptr<Buffer> pixels, int level, int layer) {
    CheckImage(level, layer);
    Assert(pixels->GetSize() == GetMipmapBytes(level));
    isPainted = true;
    GetRenderingThreadManager()->Post(&RenderTexture::SetPixels, renderTexture, std::move(pixels), level, layer);
}

void Texture::ReceivePixels(const std::shared_ptr<Buffer>& pixels, int level, int layer) {
    SetPixels(pixels, level, layer);
}

void Texture::SetPixels(const std::shared_ptr<Pixmap>& pixmap, int level, int layer) {
    Assert(pixmap);
    CheckImage(level, layer);
    if (IsCompressedFormat(pixmap->format) && std::max(pixmap->size.x, pixmap->size.y) < COMPRESSED_BLOCK_SIZE)
        RuntimeError("Compressed image formats cannot be smaller than 4x4");
    if (pixmap->format != format) RuntimeError("Pixmap format does not match texture format");
    if (pixmap->size != iVec2(GetWidth(level), GetHeight(level)))
        RuntimeError("Pixmap size does not match mipmap size");
    SetPixels(pixmap->pixels, level, layer);
    if (type == TEXTURE_2D && level == 0 && layer == 0) pixmaps = {pixmap};
}

void Texture::SetMipChain(const MipChain& chain) {
    if (type == TEXTURE_3D)
        UploadVolume(*this, chain, static_cast<int>(chain.size()) / size.z);
    else
        UploadLayers(*this, chain, static_cast<int>(chain.size()) / faces);
}

void Texture::SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int x, int y, int width, int height, int dstx,
                           int dsty, int level, int layer) {
    Assert(pixmap && pixmap->pixels);
    if (pixmap->format != format) return Print("Error: Pixmap format in Texture::SetSubPixels() must match texture.");
    CheckImage(level, layer);
    Assert(width >= 1 && height >= 1);

    const iVec2 levelSize(GetWidth(level), GetHeight(level));
    const bool wholeLevel =
        !x && !y && !dstx && !dsty && iVec2(width, height) == levelSize && pixmap->size == levelSize;
    if (wholeLevel && GetDepth(level) == 1) return SetPixels(pixmap, level, layer);

    const int block = pixmap->blocksize;
    Span across(x, dstx, width, block), down(y, dsty, height, block);
    across.Clip(pixmap->blocks.x, (levelSize.x + block - 1) / block);
    down.Clip(pixmap->blocks.y, (levelSize.y + block - 1) / block);
    if (across.length <= 0 || down.length <= 0) return;

    const auto rectangle = ExtractBlocks(*pixmap, across, down);
    Assert(rectangle);
    const iVec2 corner(int(across.destination) * block, int(down.destination) * block);
    const iVec2 extent = Min(rectangle->size, levelSize - corner);
    GetRenderingThreadManager()->Post(&RenderTexture::SetSubPixels, renderTexture, rectangle, 0, 0, extent.x, extent.y,
                                      corner.x, corner.y, level, layer);
    isPainted = true;
    if (level == 0) pixmaps.clear(); // which no longer show the image
}

void Texture::RequestUpdate() {
    if (!std::exchange(updateRequested, true)) Core::Global<UpdateRequests>().Add(Self<Texture>());
}

void Texture::UpdateRequested() {
    for (const auto& texture : Core::Global<UpdateRequests>().Take()) {
        texture->updateRequested = false;
        texture->Update();
    }
}

void Texture::BuildMipmaps(int face) {
    if (mipmapCount == 1) return;
    CheckImage(0, face);
    GetRenderingThreadManager()->Post(&RenderTexture::RequestMipmaps, renderTexture, face);
}

void Texture::BuildMipmaps() {
    for (int face = 0; face < faces; ++face) BuildMipmaps(face);
}

void Texture::SetFilter(TextureFilter value) {
    filter = value;
    const std::array<bool, 3> clamp = {(flags & TEXTURE_CLAMP_U) != 0, (flags & TEXTURE_CLAMP_V) != 0,
                                       (flags & TEXTURE_CLAMP_W) != 0};
    GetRenderingThreadManager()->Post(&RenderTexture::SetSamplerState, renderTexture, clamp, filter);
}

void Texture::SetClamp(TextureFlags axes) {
    flags = TextureFlags((flags & ~TEXTURE_CLAMP_UVW) | (axes & TEXTURE_CLAMP_UVW));
    SetFilter(filter);
}

int Texture::CountLayers(int level) const {
    if (type != TEXTURE_3D) return type == TEXTURE_CUBE ? CUBE_FACE_COUNT : 1;
    return level >= 0 && level < mipmapCount ? GetDepth(level) : 0;
}

uint64_t Texture::GetImageHandle() const {
    return renderTexture->GetImageHandle();
}

uint64_t Texture::GetCoreHandle() const {
    return renderTexture->GetViewHandle();
}

int Texture::GetWidth(int level) const {
    return level > 0 ? MipmapExtent(size.x, level) : size.x;
}
int Texture::GetHeight(int level) const {
    return level > 0 ? MipmapExtent(size.y, level) : size.y;
}
int Texture::GetDepth(int level) const {
    return level > 0 ? MipmapExtent(size.z, level) : size.z;
}

uint64_t Texture::GetMipmapBytes(int level) const {
    return TextureMemorySize(GetWidth(level), GetHeight(level), GetDepth(level), format);
}

std::shared_ptr<Texture> CreateTexture(TextureType type, int width, int height, TextureFormat format,
                                       const MipChain& mipchain, int layers, TextureFlags flags, TextureFilter filter,
                                       int samples) {
    if (format == TEXTURE_RGB || format == TEXTURE_BGR) return nullptr;
    if (type == TEXTURE_CUBE && layers != CUBE_FACE_COUNT) {
        Print("Error: Texture type TEXTURE_CUBE must have 6 layers");
        return nullptr;
    }
    if (width < 1 || height < 1 || layers < 1) return nullptr;
    Assert(samples == 0);

    const int levels = static_cast<int>(mipchain.size()) / layers;
    const bool keepsSuppliedLevels = (flags & TEXTURE_GENMIPMAPS) && IsCompressedFormat(format);
    auto texture = std::make_shared<Texture>();
    texture->Initialize({type, width, height, layers, keepsSuppliedLevels ? levels : 0, format, flags, filter});
    if (mipchain.empty()) {
        Post(&RenderTexture::StartBlank, texture->GetRenderTexture());
        return texture;
    }

    if ((flags & TEXTURE_MIPMAPS) && !(flags & TEXTURE_GENMIPMAPS) && levels != texture->CountMipmaps()) {
        Print("Error: Mipmap chain is incorrect size and TEXTURE_GENMIPMAPS is not included in texture flags.");
        return nullptr;
    }
    texture->SetMipChain(mipchain);
    texture->SetPixmaps(mipchain);
    if (flags & TEXTURE_GENMIPMAPS) texture->BuildMipmaps();
    return texture;
}

std::shared_ptr<Texture> LoadTexture(const WString& path, int flags) {
    return LoadCachedAsset<Texture>(path, flags, [flags](Texture& texture) {
        if (texture.Reload(flags)) return true;
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load texture " + ShownPath(texture.GetPath()));
        return false;
    });
}

std::shared_ptr<Texture> LoadTexture(const std::shared_ptr<Stream>& stream, int flags) {
    if (!stream) return nullptr;
    auto texture = std::make_shared<Texture>();
    if (texture->ReloadFrom(stream, flags)) return texture;
    const WString source = texture->GetPath().empty() ? WString("from a stream") : ShownPath(texture->GetPath());
    if (!(flags & LOAD_QUIET)) Print("Error: Failed to load texture " + source);
    texture->SetPath({});
    return nullptr;
}

} // namespace BrelkEngine
