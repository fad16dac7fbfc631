#include "Account.h"

#include "Classes/Files/FileSystem.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <span>

namespace BrelkEngine::Service {

namespace {

constexpr size_t PASSWORD_BYTES = 8, SALT_BYTES = 16, TOKEN_BYTES = 32, HASH_BYTES = 32;
constexpr int PASSWORD_ROUNDS = 200000;
constexpr int OWNER_ONLY = 0600;

/// A token is too long to guess, so its hash need not be slow.
constexpr int TOKEN_ROUNDS = 1;

/// Signing in more often than this retires the oldest token.
constexpr size_t MAX_TOKENS = 32;

String ToHex(std::span<const unsigned char> bytes) {
    String text;
    for (const unsigned char byte : bytes) text += (byte < 16 ? "0" : "") + Hex(byte);
    return text;
}

String Hash(const String& secret, const Json& record, int rounds) {
    const String salt = JsonToWString(Member(record, "salt"));
    unsigned char hash[HASH_BYTES];
    if (!PKCS5_PBKDF2_HMAC(secret.data(), secret.GetSize(), reinterpret_cast<const unsigned char*>(salt.data()),
                           salt.GetSize(), rounds, EVP_sha256(), HASH_BYTES, hash))
        throw std::runtime_error("Failed to compute a hash.");
    return ToHex(hash);
}

} // namespace

String RandomHex(size_t bytes) {
    std::vector<unsigned char> random(bytes);
    if (RAND_bytes(random.data(), static_cast<int>(bytes)) != 1) throw std::runtime_error("No random numbers.");
    return ToHex(random);
}

bool SecretsMatch(const String& a, const String& b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

bool Account::Exists() const {
    return Member(LoadJson(path), "passwordHash").is_string();
}

String Account::Create() {
    const String password = RandomHex(PASSWORD_BYTES);
    Json record = {{"salt", RandomHex(SALT_BYTES)}};
    record["passwordHash"] = Hash(password, record, PASSWORD_ROUNDS);
    Save(record);
    return password;
}

std::optional<String> Account::SignIn(const String& name, const String& password) {
    std::scoped_lock lock(mutex);
    Json record = LoadJson(path);
    if (!SecretsMatch(Hash(password, record, PASSWORD_ROUNDS), JsonToWString(Member(record, "passwordHash"))) ||
        name.Lower() != USER_NAME)
        return std::nullopt;

    const String token = RandomHex(TOKEN_BYTES);
    Json& hashes = record["tokenHashes"];
    if (!hashes.is_array()) hashes = Json::array();
    if (hashes.size() >= MAX_TOKENS) hashes.erase(0);
    hashes.push_back(Hash(token, record, TOKEN_ROUNDS));
    Save(record);
    return token;
}

bool Account::Accepts(const String& token) const {
    const Json record = LoadJson(path);
    const String hash = Hash(token, record, TOKEN_ROUNDS);
    return std::ranges::any_of(Member(record, "tokenHashes"),
                               [&](const Json& known) { return SecretsMatch(hash, JsonToWString(known)); });
}

void Account::Save(const Json& record) const {
    if (!SaveJson(record, path) || !SetFileMode(path, OWNER_ONLY))
        throw std::runtime_error("Failed to write \"" + String(path) + "\".");
}

} // namespace BrelkEngine::Service
