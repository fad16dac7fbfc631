#pragma once

#include "Classes/Core/String.h"

#include <functional>

namespace BrelkEngine::Core {

/// Tells where the script is that has led to an error on this thread, such as "Main.lua:12". Empty when no script has,
/// or when the message names a place itself.
using PlaceFinder = std::function<String(const WString& message)>;

/// The scripting layer installs the one that the message boxes of errors use.
void SetPlaceFinder(PlaceFinder finder);

/// While one lives that is `muted`, errors on this thread are printed and thrown, but show no message box.
class ErrorBoxMute {
public:
    explicit ErrorBoxMute(bool muted);
    ~ErrorBoxMute();
    ErrorBoxMute(const ErrorBoxMute&) = delete;

private:
    const bool outer;
};

} // namespace BrelkEngine::Core
