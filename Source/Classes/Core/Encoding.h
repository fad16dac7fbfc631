#pragma once

#include "Classes/Core/String.h"

#include <span>

// Text that other programs have written in other encodings than UTF-8.

namespace BrelkEngine::Core {

/// The contents of a text file as UTF-8, without a byte order mark. UTF-16 is converted into `storage`, to which the
/// result then refers. Any other text is the file's own.
std::string_view DecodeText(std::span<const uint8_t> file, std::string& storage);

/// False for text that formats such as JSON cannot hold, since it has bytes that are not UTF-8.
bool IsUnicode(const WString& text);

/// The text as UTF-8 that is valid, since such bytes are taken for Latin-1.
std::string ToValidUtf8(WString text);

} // namespace BrelkEngine::Core
