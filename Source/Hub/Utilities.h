#pragma once

#include "Classes/Core/Json.h"

#include <ctime>

// Small helpers for launcher pages. Any thread.

namespace BrelkEngine::Hub {

/// Reads a time as strptime does. Points just past what was read; null when the text does not fit the format.
const char* ParseDateTime(const char* text, const char* format, std::tm* time);

/// False for the characters that not every platform allows in a file's name: " \ / : < > ? and |.
bool IsFileNameChar(char16_t character);

/// Where to keep a file that is about to be replaced: "backup/<file>.bak<N>" with a number that is free in `folder`.
WString GetBackupName(const WString& folder, const WString& file);

/// The latest modification time among a folder's files, in seconds since 1970; 0 when it has none.
uint64_t NewestFileTime(const WString& folder, bool recursive);

/// Finds a text in either of its stored forms. False for anything but an array.
bool JsonArrayContains(const Json& array, const WString& text);

/// `path` without a leading `folder` and "/", or else unchanged. Letter case counts.
WString StripFolderPrefix(const WString& path, const WString& folder);

} // namespace BrelkEngine::Hub
