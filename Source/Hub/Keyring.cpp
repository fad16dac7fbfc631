#include "Hub/Keyring.h"

#include "Platform/Desktop/SessionBus.h"

#include <atomic>
#include <libsecret/secret.h>
#include <memory>
#include <mutex>

namespace BrelkEngine::Hub::Keyring {

namespace {

using namespace std::chrono_literals;

constexpr const char* NAME_ATTRIBUTE = "name";

constexpr std::chrono::milliseconds USER_ANSWER_TIME = 120s;

std::atomic<int> hushCount;

/// Calls take turns, so that a removal never takes a secret that was stored after it.
std::mutex turn;

/// Also ends with the first Hush.
struct Patience : Desktop::Patience {
    explicit Patience(std::chrono::milliseconds limit) : Desktop::Patience(limit, [] { return hushCount > 0; }) {}
};

const SecretSchema* Schema() {
    static const std::unique_ptr<SecretSchema, decltype(&secret_schema_unref)> schema(
        secret_schema_new("org.brelk.Launcher", SECRET_SCHEMA_NONE, NAME_ATTRIBUTE, SECRET_SCHEMA_ATTRIBUTE_STRING,
                          nullptr),
        secret_schema_unref);
    return schema.get();
}

/// A frozen keyring would use up the patience that is meant for the user.
bool IsAnswering() {
    const Patience patience(answerTime);
    const auto bus = Desktop::ConnectToSessionBus(patience);
    if (!bus) return false;

    secret_service_disconnect(); // or an answer of long ago would count
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, patience, nullptr);
    if (service) g_object_unref(service);
    return service != nullptr;
}

} // namespace

std::chrono::milliseconds answerTime = 5s;

Hush::Hush() {
    ++hushCount;
}

Hush::~Hush() {
    --hushCount;
}

bool Store(const String& name, const String& label, const String& secret) {
    const std::scoped_lock lock(turn);
    return IsAnswering() &&
           secret_password_store_sync(Schema(), SECRET_COLLECTION_DEFAULT, label.c_str(), secret.c_str(),
                                      Patience(USER_ANSWER_TIME), nullptr, NAME_ATTRIBUTE, name.c_str(), nullptr);
}

std::optional<String> Find(const String& name) {
    const std::scoped_lock lock(turn);
    if (!IsAnswering()) return {};
    const std::unique_ptr<char, decltype(&secret_password_free)> secret(
        secret_password_lookup_sync(Schema(), Patience(USER_ANSWER_TIME), nullptr, NAME_ATTRIBUTE, name.c_str(),
                                    nullptr),
        secret_password_free);
    return secret ? std::optional<String>(secret.get()) : std::nullopt;
}

void Remove(const String& name) {
    const std::scoped_lock lock(turn);
    if (IsAnswering())
        secret_password_clear_sync(Schema(), Patience(answerTime), nullptr, NAME_ATTRIBUTE, name.c_str(), nullptr);
}

} // namespace BrelkEngine::Hub::Keyring
