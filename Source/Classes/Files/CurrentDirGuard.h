#pragma once

#include "Classes/Files/Path.h"

namespace BrelkEngine {

/// Goes back to the current folder when it goes out of scope. Main thread only.
class CurrentDirGuard {
public:
    CurrentDirGuard() = default;

    /// Changes into `folder` until then, if it is still there.
    explicit CurrentDirGuard(const WString& folder) {
        if (folder != saved) ChangeDir(folder);
    }
    ~CurrentDirGuard() {
        if (CurrentDir() != saved) ChangeDir(saved);
    }
    CurrentDirGuard(const CurrentDirGuard&) = delete;
    CurrentDirGuard& operator=(const CurrentDirGuard&) = delete;

private:
    const WString saved = CurrentDir();
};

} // namespace BrelkEngine
