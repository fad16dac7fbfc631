#pragma once

#include "Classes/Core/String.h"

#include <chrono>
#include <optional>

// The desktop's store for secrets. Everything fails where none runs or where it does not answer. Each call may take a
// while, and a locked keyring asks the user first, so keep them off the main thread.

namespace BrelkEngine::Hub::Keyring {

/// How long the keyring may take to answer while no user is asked.
extern std::chrono::milliseconds answerTime;

/// While one lives, the user is asked nothing, and questions that are open are withdrawn.
class Hush {
public:
    Hush();
    Hush(const Hush&) = delete;
    ~Hush();
};

bool Store(const String& name, const String& label, const String& secret);
std::optional<String> Find(const String& name);
void Remove(const String& name);

} // namespace BrelkEngine::Hub::Keyring
