#pragma once

#include "Classes/Core/String.h"
#include "Classes/Materials/ImageDecoder.h"

#include <map>
#include <memory>
#include <vector>

namespace BrelkEngine {
class Buffer;
class Material;
class Object;
class Texture;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

class GLTFDocument;
struct GLTFMaterial;
struct GLTFTexture;

/// Whether glTF files can name the shader family of that name. They have no place for those of a game.
bool IsStandardFamily(std::string_view name);

/// Makes the materials of a glTF document, loading each image that they use once. Main thread only.
class GLTFMaterials {
public:
    GLTFMaterials(GLTFDocument& document, int loadFlags);

    /// In the order of the file.
    std::vector<std::shared_ptr<Material>> materials;

    /// The textures that came from buffer views.
    std::vector<std::shared_ptr<Object>> embeddedTextures;

    /// See ModelBase::numberedTextures.
    std::map<int, std::shared_ptr<Texture>> numberedTextures;

private:
    std::shared_ptr<Material> BuildMaterial(const GLTFMaterial& record);
    void SetTextures(Material& material, const GLTFMaterial& record);

    /// Those that the materials use and that are not loaded yet.
    std::vector<ImageDecoder::File> ListImageFiles() const;

    /// Null when there is no such record or its image does not load.
    std::shared_ptr<Texture> GetTexture(int texture);
    std::shared_ptr<Texture> LoadImage(const GLTFTexture& record);

    /// Takes the texture of `present` that shows the same, if there is one.
    std::shared_ptr<Texture> TakePresent(const GLTFTexture& record, const Buffer& picture);

    /// The file that a texture's image names, or empty.
    WString FindImagePath(int texture) const;

    GLTFDocument& document;
    const int flags;

    /// Textures from inside a file that may be used in place of new ones: those of levels.
    std::vector<std::shared_ptr<Texture>> present;

    /// By image and then, for those inside the file, by clamping and whether it is unfiltered.
    std::map<int, std::map<std::pair<int, bool>, std::shared_ptr<Texture>>> textures;
    std::map<int, std::shared_ptr<Buffer>> embeddedFiles; // by image
};

} // namespace BrelkEngine::Core
