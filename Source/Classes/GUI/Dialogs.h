#pragma once

#include "Classes/Core/String.h"

// Modal dialogs of the desktop; main thread only. Tests answer them through Desktop::SetSystemDialogs.

namespace BrelkEngine {

/// The chosen path, or empty. `filter` has the form "Images:png,jpg;All Files:*"; a name without an extension gets the
/// first one of the chosen group.
WString RequestFile(const WString& title, const WString& defaultPath = {}, const WString& filter = "All Files:*",
                    int filterIndex = 0, bool save = false);

/// The chosen folder, or empty.
WString RequestDir(const WString& title, const WString& defaultPath = {});

/// Takes channels from 0 to 255 and gives 0x00BBGGRR, or -1 when cancelled.
int RequestColor(int red, int green, int blue);

} // namespace BrelkEngine
