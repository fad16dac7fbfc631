#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine::Editor {

/// Opens the address that the configuration's "helpLinks" gives for a menu command. False when it gives none.
bool OpenHelp(const WString& command);

} // namespace BrelkEngine::Editor
