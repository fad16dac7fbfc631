#pragma once

#include "Classes/Core/Json.h"

#include <optional>

namespace BrelkEngine::Hub {

/// The saved sign-in: "authenticationToken", "id" and "group". Main thread only, so hand workers a copy of the token.
extern Json UserData;

/// No value while nobody is signed in. Never print it.
std::optional<String> GetAuthenticationToken();

/// False, and signed out, when there is no readable record or it belongs to another service.
bool LoadUserData();

/// Whether the record leaves the token to the keyring, from where RecallToken() gets it.
bool IsTokenInKeyring();

/// Blocks for as long as the keyring or its user takes; any thread.
std::optional<String> RecallToken();

/// Signs a user in. The record is saved once the keyring has taken the token, or holds it itself where none does.
void RememberUser(const String& token, const Json& id, const Json& group);

/// Signs out for now. The record on disk stays, for a later start, until somebody else signs in.
void SetUserDataAside();

/// Tells the user about a failure.
bool SaveUserData();

/// Forgets the user, on disk and in the keyring too.
void ClearUserData();

/// Waits until the keyring has forgotten what it should, or does not answer.
void AwaitKeyring();

} // namespace BrelkEngine::Hub
