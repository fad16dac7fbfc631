#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine::Editor {

/// Opens the address that the configuration's "helpLinks" gives for a menu command. False when it gives none.
bool OpenHelp(const WString& command);

/// Hands a file, folder or address to its application and prints an error when there is none. Never runs a file.
void OpenInShell(const WString& path);

} // namespace BrelkEngine::Editor
