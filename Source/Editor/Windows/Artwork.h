#pragma once

#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine {

class Widget;

namespace Editor {

/// A panel that fills `parent` with a picture and shows the logo on its left half. Either may be missing.
std::shared_ptr<Widget> CreateArtwork(const WString& picturePath, const std::shared_ptr<Widget>& parent);

} // namespace Editor
} // namespace BrelkEngine
