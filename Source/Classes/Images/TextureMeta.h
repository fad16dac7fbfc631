#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine {

struct TextureDescription;

/// Adds the clamp flags and takes the filter that "metaInfo" > "texture" gives in the ".meta" file beside a texture.
/// Whatever is missing or malformed changes nothing.
void ApplyTextureMeta(const WString& texturePath, TextureDescription& description);

} // namespace BrelkEngine
