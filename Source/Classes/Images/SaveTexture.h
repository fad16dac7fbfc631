#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Images/TextureFormat.h"

#include <memory>
#include <vector>

namespace BrelkEngine {

class Pixmap;
class Stream;

/// Writes pixmaps of one format as a texture file: "dds", or an extension that a plug-in writes.
///
/// A 2-D texture (1 layer) or cube map (6) lists layer after layer, each from its largest level down; a volume
/// (`layers` slices) lists level after level, each with all its slices. With SAVE_BUILD_MIPMAPS only the top level is
/// given, and its sides must be powers of two. A failure leaves an existing file as it was.
bool SaveTexture(const WString& path, TextureType type, const std::vector<std::shared_ptr<Pixmap>>& mipchain,
                 int layers = 1, int flags = SAVE_DEFAULT);

/// The same into a stream, whose path gives the extension.
bool SaveTexture(const std::shared_ptr<Stream>& stream, TextureType type,
                 const std::vector<std::shared_ptr<Pixmap>>& mipchain, int layers = 1, int flags = SAVE_DEFAULT);

} // namespace BrelkEngine
