#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/String.h"
#include "Classes/Images/TextureFormat.h"

namespace BrelkEngine {

struct TextureDescription;

/// The ".meta" file beside a texture; null when there is none.
Json LoadTextureMeta(const WString& texturePath);

/// Adds the clamp flags and takes the filter that "metaInfo" > "texture" gives in such a file. Whatever is missing or
/// malformed changes nothing.
void ApplyTextureMeta(const Json& meta, TextureDescription& description);

/// The text of such a file. Empty for a texture that is smooth and repeats, which needs none.
std::string DescribeTextureMeta(TextureFlags flags, TextureFilter filter);

/// The same for the texture at that path, as the ".meta" file beside it has it sampled.
std::string DescribeTextureMeta(const WString& texturePath);

} // namespace BrelkEngine
