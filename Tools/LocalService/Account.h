#pragma once

#include "Classes/Core/Json.h"

#include <mutex>
#include <optional>

namespace BrelkEngine::Service {

/// The service's one user. Its file holds a salted hash of the password and hashes of the tokens. Any thread.
class Account {
public:
    static constexpr const char* USER_NAME = "developer";

    explicit Account(WString path) : path(std::move(path)) {}

    bool Exists() const;

    /// Gives the new random password, which cannot be found out later. Throws when the file cannot be written.
    String Create();

    /// A new token, which outlives the service; no value for a wrong name or password.
    std::optional<String> SignIn(const String& name, const String& password);

    bool Accepts(const String& token) const;

private:
    void Save(const Json& record) const;

    const WString path;
    std::mutex mutex; // held while the file is rewritten
};

/// Unguessable text, two hexadecimal digits for each byte.
String RandomHex(size_t bytes);

/// Compares in a time that does not tell where the texts differ.
bool SecretsMatch(const String& a, const String& b);

} // namespace BrelkEngine::Service
