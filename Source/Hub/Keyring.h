#pragma once

#include "Classes/Core/String.h"

#include <optional>

// The desktop's store for secrets. Everything fails where none runs; a locked one may ask the user first.

namespace BrelkEngine::Hub::Keyring {

bool Store(const String& name, const String& label, const String& secret);
std::optional<String> Find(const String& name);
void Remove(const String& name);

} // namespace BrelkEngine::Hub::Keyring
