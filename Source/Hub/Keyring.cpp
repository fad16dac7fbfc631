#include "Hub/Keyring.h"

#include <filesystem>
#include <libsecret/secret.h>
#include <memory>

namespace BrelkEngine::Hub::Keyring {

namespace {

constexpr const char* NAME_ATTRIBUTE = "name";

const SecretSchema* Schema() {
    static const std::unique_ptr<SecretSchema, decltype(&secret_schema_unref)> schema(
        secret_schema_new("org.brelk.Launcher", SECRET_SCHEMA_NONE, NAME_ATTRIBUTE, SECRET_SCHEMA_ATTRIBUTE_STRING,
                          nullptr),
        secret_schema_unref);
    return schema.get();
}

/// Without this test, a session that has no bus would get one started for it.
bool HasSessionBus() {
    std::error_code ignored;
    return g_getenv("DBUS_SESSION_BUS_ADDRESS") ||
           std::filesystem::is_socket(std::filesystem::path(g_get_user_runtime_dir()) / "bus", ignored);
}

} // namespace

bool Store(const String& name, const String& label, const String& secret) {
    return HasSessionBus() &&
           secret_password_store_sync(Schema(), SECRET_COLLECTION_DEFAULT, label.c_str(), secret.c_str(), nullptr,
                                      nullptr, NAME_ATTRIBUTE, name.c_str(), nullptr);
}

std::optional<String> Find(const String& name) {
    if (!HasSessionBus()) return {};
    const std::unique_ptr<char, decltype(&secret_password_free)> secret(
        secret_password_lookup_sync(Schema(), nullptr, nullptr, NAME_ATTRIBUTE, name.c_str(), nullptr),
        secret_password_free);
    return secret ? std::optional<String>(secret.get()) : std::nullopt;
}

void Remove(const String& name) {
    if (HasSessionBus()) secret_password_clear_sync(Schema(), nullptr, nullptr, NAME_ATTRIBUTE, name.c_str(), nullptr);
}

} // namespace BrelkEngine::Hub::Keyring
