#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/String.h"

#include <cstdint>

namespace BrelkEngine {

/// A random UUID: lower-case hexadecimal in groups of 8-4-4-4-12.
String CreateUuid();

/// Resident memory of the process in bytes; 0 when unknown.
uint64_t GetMemoryUsage();

/// "+name value" gives a boolean, an integer or a text, "-name" gives true. Null when there is no option.
Json ParseCommandLine(int argc, const char* const* argv);

/// Prints the prompt, then reads and echoes one line of standard input.
String Input(const String& prompt);
WString Input(const WString& prompt);

/// Does not echo, and reads nothing when the prompt is empty.
String Input(const char* prompt);

/// A process-wide table of named texts.
void SetStringValue(const WString& key, const WString& value);
WString GetStringValue(const WString& key, const WString& fallback = {});

} // namespace BrelkEngine
