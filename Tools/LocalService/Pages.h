#pragma once

#include "Classes/Core/String.h"

#include <optional>

namespace BrelkEngine::Service {

/// The HTML of a page that the launcher links to; no value for any other path.
std::optional<String> FindPage(const String& path);

} // namespace BrelkEngine::Service
