#include "Hub/Keyring.h"

#include <atomic>
#include <filesystem>
#include <libsecret/secret.h>
#include <memory>
#include <mutex>
#include <thread>

namespace BrelkEngine::Hub::Keyring {

namespace {

using namespace std::chrono_literals;

constexpr const char* NAME_ATTRIBUTE = "name";

constexpr std::chrono::milliseconds USER_ANSWER_TIME = 120s;

std::atomic<int> hushCount;

/// Calls take turns, so that a removal never takes a secret that was stored after it.
std::mutex turn;

/// Breaks off the calls that it is given to, once they take too long.
class Patience {
public:
    explicit Patience(std::chrono::milliseconds limit)
        : cancellable(g_cancellable_new(), g_object_unref),
          watch(
              [cancellable = cancellable.get(), end = std::chrono::steady_clock::now() + limit](std::stop_token done) {
                  constexpr auto INTERVAL = 20ms;
                  while (!done.stop_requested() && hushCount == 0 && std::chrono::steady_clock::now() < end)
                      std::this_thread::sleep_for(INTERVAL);
                  if (!done.stop_requested()) g_cancellable_cancel(cancellable);
              }) {}

    operator GCancellable*() const { return cancellable.get(); }

private:
    std::unique_ptr<GCancellable, decltype(&g_object_unref)> cancellable;
    std::jthread watch;
};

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

/// A frozen keyring would use up the patience that is meant for the user.
bool IsAnswering() {
    if (!HasSessionBus()) return false;
    secret_service_disconnect(); // or an answer of long ago would count
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, Patience(answerTime), nullptr);
    if (!service) return false;
    // GLib would end the program along with the bus, even in the midst of an installation.
    g_dbus_connection_set_exit_on_close(g_dbus_proxy_get_connection(G_DBUS_PROXY(service)), false);
    g_object_unref(service);
    return true;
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
