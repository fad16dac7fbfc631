#pragma once

#include "Classes/Core/Json.h"

#include <vector>

namespace BrelkEngine::Hub {

/// The user's settings, always an object. Read it with Member(), which inserts nothing. Main thread only.
extern Json ClientSettings;

/// A file that is missing or holds no JSON object gives empty settings, so this cannot fail.
bool LoadClientSettings();

/// Changes only what was changed here since the last time, as another launcher may have saved meanwhile. Tells the user
/// when it fails.
bool SaveClientSettings();

/// Empty when the setting is no text.
WString GetTextSetting(const char* key);

/// The texts in an array setting, without empty ones.
std::vector<WString> GetListSetting(const char* key);

} // namespace BrelkEngine::Hub
