#include "Classes/Materials/TextureBuffer.h"

#include "Classes/Core/Report.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"

namespace BrelkEngine {

using Render::GetRenderingThreadManager;
using Render::RenderBuffer;

namespace {

constexpr TextureFormat COLOR_FORMAT = TEXTURE_RGBA16_SFLOAT;
constexpr TextureFormat DEPTH_FORMAT = TEXTURE_D32;

} // namespace

TextureBuffer::TextureBuffer(const iVec2& size) : size(size), buffer(std::make_shared<RenderBuffer>()) {
    GetRenderingThreadManager()->AddCommand(
        [buffer = buffer, size] { buffer->Initialize(COLOR_FORMAT, size.x, size.y); });
}

TextureBuffer::~TextureBuffer() {
    GetRenderingThreadManager()->Post(&RenderBuffer::Release, std::move(buffer));
}

bool TextureBuffer::Accepts(const Texture* texture) const {
    return !texture ||
           (iVec2(texture->GetWidth(), texture->GetHeight()) == size && (texture->GetFlags() & TEXTURE_BUFFER));
}

bool TextureBuffer::SetColorAttachment(std::shared_ptr<Texture> texture, int index) {
    if (index < 0 || index >= MAX_COLOR_ATTACHMENTS || !Accepts(texture.get())) return false;
    if (std::exchange(colorAttachments[index], texture) == texture) return true;
    GetRenderingThreadManager()->Post(&RenderBuffer::SetColorAttachment, buffer,
                                      texture ? texture->GetRenderTexture() : nullptr, index, 0);
    return true;
}

bool TextureBuffer::SetDepthAttachment(std::shared_ptr<Texture> texture) {
    if (!Accepts(texture.get())) return false;
    if (std::exchange(depthAttachment, texture) == texture) return true;
    GetRenderingThreadManager()->Post(&RenderBuffer::SetDepthAttachment, buffer,
                                      texture ? texture->GetRenderTexture() : nullptr);
    return true;
}

const std::shared_ptr<Texture>& TextureBuffer::GetColorAttachment(int index) const {
    if (index < 0 || index >= MAX_COLOR_ATTACHMENTS) RuntimeError("Index out of range.");
    return colorAttachments[index];
}

std::shared_ptr<TextureBuffer> CreateTextureBuffer(int width, int height, int colorAttachments, bool depthAttachment) {
    if (width < 1 || height < 1 || colorAttachments < (depthAttachment ? 0 : 1) ||
        colorAttachments > TextureBuffer::MAX_COLOR_ATTACHMENTS) {
        Print("Error: A texture buffer needs a size and one to four colour attachments, or none and depth.");
        return nullptr;
    }

    const auto makeAttachment = [&](TextureFormat format) {
        return CreateTexture(TEXTURE_2D, width, height, format, {}, 1, TEXTURE_BUFFER, TEXTUREFILTER_LINEAR);
    };
    auto buffer = std::make_shared<TextureBuffer>(iVec2(width, height));
    for (int index = 0; index < colorAttachments; ++index)
        buffer->SetColorAttachment(makeAttachment(COLOR_FORMAT), index);
    if (depthAttachment) buffer->SetDepthAttachment(makeAttachment(DEPTH_FORMAT));
    return buffer;
}

} // namespace BrelkEngine
