#include "Classes/GUI/Window.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

namespace {

/// Scripts count slots and attachments from 1.
int ToIndex(int number) {
    return std::max(number, 0) - 1;
}

void BindTexture() {
    Class<Texture, Asset>("TextureClass")
        .Method("SetSubPixels", &Texture::SetSubPixels, 0, 0)
        .Property("format", &Texture::GetFormat)
        .Property("size", &Texture::GetSize)
        .Debug([](Texture& texture, const Table& table) {
            table.Set("size", texture.GetSize());
            table.Set("format", texture.GetFormat());
            table.Set("flags", texture.GetFlags());
            table.Set("type", texture.GetType());
            table.Set("faces", texture.CountFaces());
            table.Set("samples", texture.GetSamples());
        });

    Function("LoadTexture", [](const WString& path, int flags) { return LoadTexture(path, flags); }, 0);
}

void BindMaterial() {
    Class<ShaderFamily, Asset>("ShaderFamilyClass");
    Function("LoadShaderFamily", &LoadShaderFamily, 0);

    Class<Material, Asset>("Material")
        .Method("SetColor", Overload<float, float, float, float>(&Material::SetColor))
        .Method("SetColor", Overload<float, float, float>(&Material::SetColor))
        .Method(
            "SetTexture",
            [](Material& material, std::shared_ptr<Texture> texture, int slot) {
                material.SetTexture(std::move(texture), ToIndex(slot));
            },
            1)
        .Method(
            "GetTexture", [](Material& material, int slot) { return material.GetTexture(ToIndex(slot)); }, 1)
        .Method("SetMetalness", &Material::SetMetalness)
        .Method("SetRoughness", &Material::SetRoughness)
        .Method("SetShaderFamily", &Material::SetShaderFamily)
        .Method("SetTransparent", &Material::SetTransparent)
        .Property("texture", &Material::GetTextures)
        .Debug([](Material& material, const Table& table) {
            table.Set("textures", material.GetTextures());
            table.Set("color", material.GetColor());
            table.Set("transparent", material.GetTransparent());
            table.Set("emission", material.GetEmission());
            table.Set("metalness", material.GetMetalness());
            table.Set("roughness", material.GetRoughness());
            table.Set("shaderfamily", material.GetShaderFamily());
        });

    Function("CreateMaterial", &CreateMaterial);
    Function("LoadMaterial", [](const WString& path, int flags) { return LoadMaterial(path, flags); }, LOAD_DEFAULT);
    Constants({{"TEXTURE_DIFFUSE", TEXTURE_BASE + 1},
               {"TEXTURE_NORMAL", TEXTURE_NORMAL + 1},
               {"TEXTURE_METALLIC_ROUGHNESS", TEXTURE_METALLIC_ROUGHNESS + 1},
               {"TEXTURE_DISPLACEMENT", TEXTURE_DISPLACEMENT + 1},
               {"TEXTURE_EMISSION", TEXTURE_EMISSION + 1}});
}

void BindFramebuffers() {
    Class<Framebuffer>("FramebufferClass")
        .Method("GetSize", &Framebuffer::GetSize)
        .Property("size", &Framebuffer::GetSize)
        .Property("window", &Framebuffer::GetWindow)
        .Debug([](Framebuffer& framebuffer, const Table& table) {
            table.Set("size", framebuffer.GetSize());
            table.Set("window", framebuffer.GetWindow());
        });

    Class<TextureBuffer, Framebuffer>("TextureBufferClass")
        .Method(
            "GetColorAttachment",
            [](TextureBuffer& buffer, int number) { return buffer.GetColorAttachment(ToIndex(number)); }, 1);

    Function("CreateFramebuffer", &CreateFramebuffer);
    Function("CreateTextureBuffer", &CreateTextureBuffer, 1, true);
}

} // namespace

void BindMaterials() {
    BindTexture();
    BindMaterial();
    BindFramebuffers();
}

} // namespace BrelkEngine::Lua
