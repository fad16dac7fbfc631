#pragma once

#include "Classes/Files/Companions.h"
#include "Editor/AssetEditor/TextureInfo.h"

#include <functional>
#include <map>

namespace BrelkEngine {

class Entity;
class Material;

namespace Core {
struct ImageFile;
}

namespace Editor {

/// One run that writes the textures of a model as files of another kind beside it, and has its materials use those. A
/// file that lies beside the image that it is named after is taken for its conversion, and used as it is.
class TextureConverter {
public:
    /// Gives the images to write for a texture.
    using ImageSource = std::function<TextureInfo(const std::shared_ptr<Texture>&)>;

    /// `extension` is in lower case, without the dot.
    TextureConverter(WString extension, WString modelPath, ImageSource images);

    /// Stops at the first failure, which is printed; what was replaced until then stays so.
    bool ConvertTextures(const std::shared_ptr<Entity>& model);

    /// The texture slots that got a new texture.
    int CountReplaced() const { return replaced; }

private:
    bool ConvertMaterial(Material& material);
    std::shared_ptr<Texture> ConvertTexture(const std::shared_ptr<Texture>& texture, bool isNormalMap);
    std::shared_ptr<Texture> FindConversion(const WString& source) const;
    std::shared_ptr<Texture> SaveBesideModel(const Core::ImageFile& image, const Texture& source);

    const WString extension, modelPath;
    const ImageSource images;
    std::map<std::shared_ptr<Texture>, std::shared_ptr<Texture>> replacements;
    Companions companions;
    int replaced = 0;
};

} // namespace Editor
} // namespace BrelkEngine
