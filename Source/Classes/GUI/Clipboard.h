#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine {

/// Empty when the clipboard holds no text or there is no desktop. Main thread only.
WString GetClipboardText();

/// False without a desktop. Main thread only.
bool SetClipboardText(const WString& text);

} // namespace BrelkEngine
