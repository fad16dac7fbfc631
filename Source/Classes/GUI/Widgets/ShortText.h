#pragma once

#include "Classes/Core/String.h"

#include <functional>

namespace BrelkEngine {

/// The text, or as much of it as fits into `width` together with the "..." that then follows. Empty when not even the
/// first character fits.
WString ShortenText(const WString& text, int width, const std::function<int(const WString&)>& measure);

} // namespace BrelkEngine
