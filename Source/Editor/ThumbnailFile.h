#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine::Editor {

/// Where the thumbnail of a file goes: below "Batch" in the thumbnail cache, at the file's own path plus ".dds".
WString GetThumbnailFilePath(const WString& source);

/// Writes the image in a file there, reduced to at most 256 pixels. Needs no display. A failure prints an error.
bool GenerateThumbnailFile(const WString& path);

} // namespace BrelkEngine::Editor
