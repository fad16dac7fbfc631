#pragma once

#include "Classes/Core/Json.h"

#include <optional>

namespace BrelkEngine::Hub {

/// The saved sign-in: "authenticationToken", "id" and "group". Main thread only, so hand workers a copy of the token.
extern Json UserData;

/// No value while nobody is signed in. Never print it.
std::optional<String> GetAuthenticationToken();

/// False, and signed out, when there is no readable record.
bool LoadUserData();

/// The token goes to the desktop's keyring if one runs, else into a file that only the user can read.
/// Tells the user about a failure.
bool SaveUserData();

/// Forgets the user, on disk too.
void ClearUserData();

} // namespace BrelkEngine::Hub
