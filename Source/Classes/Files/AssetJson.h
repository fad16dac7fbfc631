#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Files/Flags.h"

#include <memory>

namespace BrelkEngine {

class Stream;

/// LoadJson() for the file of an asset. When that is broken, prints which line does not parse, and why.
Json LoadAssetJson(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
