#pragma once

#include "Classes/Core/String.h"

#include <cstdint>

// Values that tell where other software is, named like "HKEY_LOCAL_MACHINE\SOFTWARE\Vendor\Product\InstallPath".
// They are kept in a key file with one section for each key and one line for each value:
//
//     [HKEY_LOCAL_MACHINE\SOFTWARE\Vendor\Product]
//     InstallPath=/opt/product
//
// Root names must be written in capitals; in the rest, letter case does not count. On failure `value` is untouched.

namespace BrelkEngine::Hub {

/// "registry.ini" in the client's folder. The launcher never writes it.
WString GetRegistryPath();

/// Fails for a text of 4096 bytes or more in UTF-16.
bool ReadRegistryString(const WString& path, WString& value);

/// Decimal numbers; one that does not fit fails.
bool ReadRegistryInt(const WString& path, int& value);
bool ReadRegistryInt64(const WString& path, int64_t& value);

} // namespace BrelkEngine::Hub
