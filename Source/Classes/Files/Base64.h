#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace BrelkEngine {

/// The alphabet of RFC 4648. Stops at "=" or any other character outside it, white space included.
std::string DecodeBase64(std::string_view text);

std::string EncodeBase64(const void* data, size_t length);

} // namespace BrelkEngine
