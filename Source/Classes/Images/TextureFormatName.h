#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine {

/// A TextureFormat as Vulkan spells it, such as "R8G8B8A8_UNORM". A number that has no name is given in decimal.
String TextureFormatName(int format);

} // namespace BrelkEngine
