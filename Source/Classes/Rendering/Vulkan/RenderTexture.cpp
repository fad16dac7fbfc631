#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Rendering/TextureUser.h"
#include "Classes/Rendering/Vulkan/GPUCommandBuffer.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderTextureCore.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace BrelkEngine::Render {

namespace {

/// Vulkan numbers each signed integer format one above its unsigned counterpart.
constexpr int UNSIGNED_FORMATS[] = {
    VK_FORMAT_R8_UINT,
    VK_FORMAT_R8G8_UINT,
    VK_FORMAT_R8G8B8_UINT,
    VK_FORMAT_B8G8R8_UINT,
    VK_FORMAT_R8G8B8A8_UINT,
    VK_FORMAT_B8G8R8A8_UINT,
    VK_FORMAT_A8B8G8R8_UINT_PACK32,
    VK_FORMAT_A2R10G10B10_UINT_PACK32,
    VK_FORMAT_A2B10G10R10_UINT_PACK32,
    VK_FORMAT_R16_UINT,
    VK_FORMAT_R16G16_UINT,
    VK_FORMAT_R16G16B16_UINT,
    VK_FORMAT_R16G16B16A16_UINT,
    VK_FORMAT_R32_UINT,
    VK_FORMAT_R32G32_UINT,
    VK_FORMAT_R32G32B32_UINT,
    VK_FORMAT_R32G32B32A32_UINT,
    VK_FORMAT_R64_UINT,
    VK_FORMAT_R64G64_UINT,
    VK_FORMAT_R64G64B64_UINT,
    VK_FORMAT_R64G64B64A64_UINT,
};

/// Shaders decode colour themselves, so sRGB data goes into plain images. Few GPUs have three-byte formats.
constexpr std::pair<int, int> IMAGE_FORMATS[] = {
    {TEXTURE_R8_SRGB, TEXTURE_R8},       {TEXTURE_RG8_SRGB, TEXTURE_RG8},
    {TEXTURE_RGB8, TEXTURE_RGBA8},       {TEXTURE_RGB8_SRGB, TEXTURE_RGBA8},
    {TEXTURE_BGR8, TEXTURE_BGRA8},       {TEXTURE_BGR8_SRGB, TEXTURE_BGRA8},
    {TEXTURE_RGBA8_SRGB, TEXTURE_RGBA8}, {TEXTURE_BGRA8_SRGB, TEXTURE_BGRA8},
    {TEXTURE_BC1_SRGB, TEXTURE_BC1},     {TEXTURE_BC1_RGBA_SRGB, TEXTURE_BC1_RGBA},
    {TEXTURE_BC2_SRGB, TEXTURE_BC2},     {TEXTURE_BC3_SRGB, TEXTURE_BC3},
    {TEXTURE_BC7_SRGB, TEXTURE_BC7},
};

bool IsUnsignedFormat(int format) {
    return std::ranges::count(UNSIGNED_FORMATS, format);
}

bool IsSignedFormat(int format) {
    return IsUnsignedFormat(format - 1);
}

VkFormat GetImageFormat(int format) {
    const auto found = std::ranges::find(IMAGE_FORMATS, format, &std::pair<int, int>::first);
    return VkFormat(found != std::end(IMAGE_FORMATS) ? found->second : format);
}

int CountFullChain(int width, int height) {
    return std::bit_width(unsigned(std::max(width, height)));
}

int CountBlocks(int pixels, int format) {
    return (pixels + GetBlockSize(format) - 1) / GetBlockSize(format);
}

bool CanCreate(const VulkanDevice& device, const VkImageCreateInfo& info) {
    VkImageFormatProperties limits;
    if (info.format <= VK_FORMAT_UNDEFINED || info.format > VK_FORMAT_ASTC_12x12_SRGB_BLOCK ||
        vkGetPhysicalDeviceImageFormatProperties(device.physicalDevice, info.format, info.imageType, info.tiling,
                                                 info.usage, info.flags, &limits) != VK_SUCCESS)
        return false;
    const bool squareIfCube =
        !(info.flags & VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT) || info.extent.width == info.extent.height;
    return squareIfCube && info.extent.width <= limits.maxExtent.width &&
           info.extent.height <= limits.maxExtent.height && info.extent.depth <= limits.maxExtent.depth &&
           info.arrayLayers <= limits.maxArrayLayers && (limits.sampleCounts & info.samples);
}

/// Copies `count` blocks, filling what the destination's blocks have beyond the source's with opaque alpha.
void CopyBlocks(const uint8_t* source, int sourceSize, std::byte* destination, int destinationSize, size_t count) {
    if (sourceSize == destinationSize) {
        std::memcpy(destination, source, count * sourceSize);
        return;
    }
    std::memset(destination, 0xFF, count * destinationSize);
    for (size_t i = 0; i < count; ++i)
        std::memcpy(destination + i * destinationSize, source + i * sourceSize, sourceSize);
}

} // namespace

RenderTexture::~RenderTexture() {
    if (slot < 0) return;
    GPUDevice::Get().GetTextureSlots().Free(kind, slot);
    FlagDescriptorsDirty();
}

bool RenderTexture::Initialize(TextureType newType, int newFormat, int width, int height, int depth, int sampleCount,
                               bool mipmaps, int layerCount, int newFlags, int newFilter, int levelCount) {
    Assert(newType >= TEXTURE_2D && newType <= TEXTURE_CUBE);
    Assert(width > 0 && height > 0 && depth > 0 && layerCount > 0);
    Assert(newType != TEXTURE_CUBE || layerCount == CUBE_FACE_COUNT);
    if (initialized) RuntimeError("Texture is already initialized.");

    type = newType;
    format = newFormat;
    flags = newFlags;
    filter = newFilter;
    size = iVec3(width, height, type == TEXTURE_3D ? depth : 1);
    layers = type == TEXTURE_3D ? 1 : layerCount;
    samples = type == TEXTURE_2D ? std::max(sampleCount, 1) : 1;
    if (GPUDevice::Get().IsInitialized() && GetFormat() == TEXTURE_UNDEFINED) return false;

    const int wanted = levelCount > 0 ? levelCount : mipmaps ? CountFullChain(width, height) : 1;
    mipCount = samples > 1 ? 1 : std::min(wanted, CountFullChain(std::max(width, size.z), height));
    loaded.assign(size_t(layers) * mipCount, false);

    kind = ChooseKind();
    // Shaders cannot read an image without a slot, but they can draw into it.
    initialized = true;
    QueueUpload();
    if (TakeSlot()) return true;
    GPUDevice::Get().GetTextureSlots().Await(Self<RenderTexture>());
    return owner == Owner::Renderer;
}

bool RenderTexture::TakeSlot() {
    const bool slotPerLevel = (flags & TEXTURE_STORAGE) && (kind == TEXTURE_KIND_2D || kind == TEXTURE_KIND_VOLUME);
    slot = GPUDevice::Get().GetTextureSlots().Allocate(kind, owner == Owner::Renderer, slotPerLevel ? mipCount : 1,
                                                       Self<RenderTexture>());
    return slot >= 0;
}

bool RenderTexture::OnFreeSlot() {
    if (!TakeSlot()) return false;
    FlagDescriptorsDirty();
    ReportNewPixels();
    return true;
}

TextureKind RenderTexture::ChooseKind() const {
    if (type == TEXTURE_3D) return TEXTURE_KIND_VOLUME;
    if (type == TEXTURE_CUBE) {
        if (IsUnsignedFormat(format) || IsSignedFormat(format))
            RuntimeError("Cubemaps with integer image formats are not allowed.");
        return flags & TEXTURE_SHADOW ? TEXTURE_KIND_CUBE_SHADOW : TEXTURE_KIND_CUBE;
    }
    if (samples > 1) return TEXTURE_KIND_MULTISAMPLED;
    if (flags & TEXTURE_SHADOW) return TEXTURE_KIND_SHADOW;
    if (flags & TEXTURE_STORAGE) return TEXTURE_KIND_2D;
    if (IsUnsignedFormat(format)) return TEXTURE_KIND_UNSIGNED;
    return IsSignedFormat(format) ? TEXTURE_KIND_INTEGER : TEXTURE_KIND_2D;
}

int RenderTexture::GetFormat() const {
    const auto& device = GPUDevice::Get().GetVulkan();
    if (!device) return format;
    switch (format) {
    case TEXTURE_DEPTH: return device->depthFormat;
    case TEXTURE_DEVICE_FLOAT: return device->floatSurfaceFormat;
    case TEXTURE_DEVICE_COLOR:
    case TEXTURE_UNDEFINED: return device->surfaceFormat.format;
    default: return format;
    }
}

bool RenderTexture::IsDecoded() const {
    return kind == TEXTURE_KIND_2D && !(flags & (TEXTURE_BUFFER | TEXTURE_STORAGE)) &&
           GetDecodingFormat(GetImageFormat(GetFormat())) != VK_FORMAT_UNDEFINED;
}

uint64_t RenderTexture::GetMipByteSize(int level) const {
    const int resolved = GetFormat();
    return TextureMemorySize(GetMipWidth(level), GetMipHeight(level), GetMipDepth(level),
                             resolved > TEXTURE_UNDEFINED ? resolved : TEXTURE_RGBA);
}

bool RenderTexture::IsComplete() const {
    return !loaded.empty() && !std::count(loaded.begin(), loaded.end(), false);
}

void RenderTexture::SetSamplerState(std::array<bool, 3> clamp, int newFilter) {
    flags &= ~TEXTURE_CLAMP_UVW;
    for (int axis = 0; axis < 3; ++axis)
        if (clamp[axis]) flags |= TEXTURE_CLAMP_U << axis;
    filter = newFilter;
    FlagDescriptorsDirty();
}

void RenderTexture::FlagDescriptorsDirty() {
    GPUDevice::Get().descriptorsDirty = true;
}

void RenderTexture::StartBlank() {
    startsBlank = true;
    if (!initialized || !IsCompressedFormat(format)) return;

    // A GPU cannot clear compressed images.
    const auto zeros = CreateBuffer(GetMipByteSize(0));
    zeros->Clear();
    for (int layer = 0; layer < layers; ++layer)
        for (int level = 0; level < mipCount; ++level) SetPixels(zeros, level, layer);
}

bool RenderTexture::SetPixels(const std::shared_ptr<Buffer>& pixels, int level, int layer) {
    if (!initialized) return false; // Initialize has reported why
    Assert(level >= 0 && level < mipCount && layer >= 0 && layer < layers);
    Assert(pixels && pixels->GetSize() >= GetMipByteSize(level));

    std::erase_if(pendingPixels, [&](const PendingPixels& old) { return old.level == level && old.layer == layer; });
    const iVec3 extent(GetMipWidth(level), GetMipHeight(level), GetMipDepth(level));
    pendingPixels.push_back({pixels, level, layer, iVec3(), extent});
    loaded[layer * mipCount + level] = true;
    QueueUpload();
    return true;
}

void RenderTexture::SetSubPixels(const std::shared_ptr<Pixmap>& pixmap, int sourceX, int sourceY, int width, int height,
                                 int x, int y, int level, int layer) {
    if (!initialized || width <= 0 || height <= 0) return;
    if (pixmap->format != GetFormat())
        RuntimeError("Error: Pixmap format in Texture::SetSubPixels() must match texture.");
    Assert(level >= 0 && level < mipCount && layer >= 0 && layer < layers);
    Assert(sourceX >= 0 && sourceY >= 0 && width <= pixmap->size.x - sourceX && height <= pixmap->size.y - sourceY);
    Assert(x >= 0 && y >= 0 && width <= GetMipWidth(level) - x && height <= GetMipHeight(level) - y);

    const int block = pixmap->blocksize;
    Assert(sourceX % block == 0 && sourceY % block == 0 && x % block == 0 && y % block == 0);
    Assert((width % block == 0 || x + width == GetMipWidth(level)) &&
           (height % block == 0 || y + height == GetMipHeight(level)));

    const uint64_t firstBlock =
        uint64_t(sourceY / block) * CountBlocks(pixmap->size.x, pixmap->format) + sourceX / block;
    pendingPixels.push_back({pixmap->pixels, level, layer, iVec3(x, y, 0), iVec3(width, height, 1),
                             firstBlock * GetBytesPerBlock(pixmap->format), pixmap->size.x});
    QueueUpload();
}

void RenderTexture::RequestMipmaps(int layer) {
    if (!initialized || mipCount == 1 || layer < 0 || layer >= layers) return;
    mipmapLayers.insert(layer);
    QueueUpload();
}

void RenderTexture::QueueUpload() {
    if (std::exchange(uploadQueued, true)) return;
    auto& pending = GPUDevice::Get().pendingTextures;
    // Without frames nothing drains the list.
    if (pending.size() == pending.capacity()) std::erase_if(pending, [](const auto& entry) { return entry.expired(); });
    pending.push_back(Self<RenderTexture>());
    ReportNewPixels();
}

void RenderTexture::ReportNewPixels() {
    users.RemoveIf([this](TextureUser& user) { return !user.OnNewPixels(*this); });
}

void RenderTexture::Wrap(std::shared_ptr<RenderTextureCore> image) {
    core = std::move(image);
    format = core->GetInfo().format;
    size = iVec3(int(core->GetExtent(0).width), int(core->GetExtent(0).height), 1);
    flags = TEXTURE_BUFFER;
}

const std::shared_ptr<RenderTextureCore>& RenderTexture::GetCore() {
    if (!core && !unsupported && initialized && GPUDevice::Get().IsInitialized()) CreateImage();
    return core;
}

void RenderTexture::CreateImage() {
    auto info = MakeInfo<VkImageCreateInfo>(VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO);
    info.flags = type == TEXTURE_CUBE ? VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT : 0;
    if (IsDecoded()) info.flags |= VK_IMAGE_CREATE_MUTABLE_FORMAT_BIT;
    info.imageType = type == TEXTURE_3D ? VK_IMAGE_TYPE_3D : VK_IMAGE_TYPE_2D;
    info.format = GetImageFormat(GetFormat());
    info.extent = {uint32_t(size.x), uint32_t(size.y), uint32_t(size.z)};
    info.mipLevels = mipCount;
    info.arrayLayers = layers;
    // A texture of the multisampled kind must stay multisampled, and every GPU has four samples.
    const int supportedSamples = GPUDevice::Get().GetSupportedSamples(samples);
    info.samples =
        samples > 1 && supportedSamples == 1 ? VK_SAMPLE_COUNT_4_BIT : VkSampleCountFlagBits(supportedSamples);
    info.usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT | VK_IMAGE_USAGE_SAMPLED_BIT;
    if (flags & TEXTURE_STORAGE) info.usage |= VK_IMAGE_USAGE_STORAGE_BIT;
    if (flags & TEXTURE_BUFFER)
        info.usage |= IsDepthFormat(info.format) ? VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT
                                                 : VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;

    VkImageViewType viewType = type == TEXTURE_3D ? VK_IMAGE_VIEW_TYPE_3D : VK_IMAGE_VIEW_TYPE_2D;
    if (kind == TEXTURE_KIND_CUBE) viewType = VK_IMAGE_VIEW_TYPE_CUBE;
    if (kind == TEXTURE_KIND_CUBE_SHADOW) viewType = VK_IMAGE_VIEW_TYPE_2D_ARRAY;

    const auto& device = GPUDevice::Get().GetVulkan();
    unsupported = true;
    if (!CanCreate(*device, info)) {
        Print("Error: The GPU does not support a " + std::to_string(size.x) + " x " + std::to_string(size.y) +
              " texture of format " + std::to_string(format) + ".");
        return;
    }
    Core::ReportExceptions([&] { core = std::make_shared<RenderTextureCore>(device, info, viewType); });
    unsupported = !core;
    if (!core) return;
    imageHandle = reinterpret_cast<uint64_t>(core->GetImage());
    viewHandle = reinterpret_cast<uint64_t>(core->GetView());
}

void RenderTexture::RecordUploads(GPUCommandBuffer& commands) {
    uploadQueued = false;
    const auto pixels = std::exchange(pendingPixels, {});
    const auto mipmapped = std::exchange(mipmapLayers, {});
    if (!GetCore()) return;

    if (!std::exchange(core->prepared, true)) {
        commands.TransitionLayout(core, VK_IMAGE_LAYOUT_UNDEFINED, VK_IMAGE_LAYOUT_GENERAL);
        if (!IsCompressedFormat(format) && (!IsComplete() || samples > 1)) commands.ClearImage(core);
    }
    if (samples == 1)
        for (const PendingPixels& entry : pixels) UploadImageData(commands, entry);
    if (!pixels.empty() && !mipmapped.empty()) commands.MemoryBarrier();

    if (int(mipmapped.size()) == layers)
        commands.GenerateMipmaps(core, 0, layers);
    else
        for (int layer : mipmapped) commands.GenerateMipmaps(core, layer, 1);

    if (!hasContents && (startsBlank || !pixels.empty() || (flags & (TEXTURE_BUFFER | TEXTURE_STORAGE)))) {
        hasContents = true;
        FlagDescriptorsDirty();
    }
}

void RenderTexture::UploadImageData(GPUCommandBuffer& commands, const PendingPixels& pixels) {
    const int sourceFormat = GetFormat();
    const int sourceBlock = GetBytesPerBlock(sourceFormat);
    const int imageBlock = GetBytesPerBlock(core->GetInfo().format);
    const size_t columns = CountBlocks(pixels.extent.x, sourceFormat);
    const size_t rows = size_t(CountBlocks(pixels.extent.y, sourceFormat)) * pixels.extent.z;
    const size_t pitch = (pixels.rowLength ? CountBlocks(pixels.rowLength, sourceFormat) : columns) * sourceBlock;
    if (!sourceBlock || pixels.firstByte + (rows - 1) * pitch + columns * sourceBlock > pixels.buffer->GetSize())
        return;

    const GPUCommandBuffer::Staging staging = commands.Stage(rows * columns * imageBlock);
    for (size_t row = 0; row < rows; ++row)
        CopyBlocks(pixels.buffer->Data() + pixels.firstByte + row * pitch, sourceBlock,
                   staging.memory + row * columns * imageBlock, imageBlock, columns);

    // A rectangle may overlap what was sent just before it.
    if (pixels.rowLength) commands.MemoryBarrier();

    VkBufferImageCopy region{};
    region.bufferOffset = staging.offset;
    region.imageSubresource = core->GetLayers(pixels.level, pixels.layer, 1);
    region.imageOffset = {pixels.offset.x, pixels.offset.y, pixels.offset.z};
    region.imageExtent = {uint32_t(pixels.extent.x), uint32_t(pixels.extent.y), uint32_t(pixels.extent.z)};
    commands.Retain(core);
    vkCmdCopyBufferToImage(commands.GetHandle(), staging.buffer, core->GetImage(), VK_IMAGE_LAYOUT_GENERAL, 1, &region);
}

std::shared_ptr<RenderTexture> CreateTargetTexture(iVec2 size, int format, int mipCount, int samples) {
    auto texture = std::make_shared<RenderTexture>();
    texture->Initialize(TEXTURE_2D, format, size.x, size.y, 1, samples, mipCount > 1, 1,
                        TEXTURE_BUFFER | TEXTURE_CLAMP_UVW, TEXTUREFILTER_LINEAR, mipCount);
    return texture;
}

} // namespace BrelkEngine::Render
