/*
 * Stores, finds and removes secrets by name through libsecret. read(), write() and remove() first
 * ask may_run(), then make one blocking call and turn a GError into an error of this program. A
 * store that isn't there becomes NotConnected, so callers can tell it from other failures.
 * `in_force` points to the service in use, at first the desktop's.
 */
#include "platform/os/secret_service.h"

#include <libsecret/secret.h>

#include <memory>

#include "platform/os/environment.h"
#include "platform/os/message_bus.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

// Initialized at compile time, like the pointer to it below, so both can be used while other
// globals are still being constructed.
constinit SecretService desktop_store;

// The name in "target" is the only attribute, so it alone tells one entry from another.
const SecretSchema schema{
    .name = "ondrel.corvel.Credential",
    .flags = SECRET_SCHEMA_NONE,
    .attributes = {{"target", SECRET_SCHEMA_ATTRIBUTE_STRING}},
};

/// The library's own file store, which tests use, needs no message bus.
bool may_run() {
  return environment_variable("SECRET_BACKEND") || has_message_bus();
}

std::unexpected<base::Error> not_running() {
  return base::fail(ErrorKind::NotConnected, "no store for passwords runs");
}

// Tells whether an error means that no store can be reached, not that a store refused. The bus
// errors about starting a service lie side by side in GLib's enum, so a range covers them.
bool says_not_running(const GError& error) {
  if (error.domain == G_DBUS_ERROR) {
    return error.code == G_DBUS_ERROR_SERVICE_UNKNOWN ||
           error.code == G_DBUS_ERROR_NAME_HAS_NO_OWNER ||
           (error.code >= G_DBUS_ERROR_SPAWN_EXEC_FAILED &&
            error.code <= G_DBUS_ERROR_SPAWN_NO_MEMORY);
  }
  // A store in which the user has never made a collection takes nothing.
  if (error.domain == SECRET_ERROR) return error.code == SECRET_ERROR_NO_SUCH_OBJECT;
  return error.domain == G_IO_ERROR &&
         (error.code == G_IO_ERROR_NOT_FOUND || error.code == G_IO_ERROR_CONNECTION_REFUSED);
}

std::unexpected<base::Error> failure(GError* error) {
  // Takes over the error, which is freed on both ways out.
  std::unique_ptr<GError, void (*)(GError*)> owned(error, g_error_free);
  if (says_not_running(*error)) return not_running();
  return base::fail(ErrorKind::Other, error->message, error->code);
}

}  // namespace

constinit std::atomic<SecretService*> SecretService::in_force{&desktop_store};

Result<std::optional<std::string>> SecretService::read(const std::string& name) {
  if (!may_run()) return not_running();
  GError* error = nullptr;
  SecretValue* found =
      secret_password_lookup_binary_sync(&schema, nullptr, &error, "target", name.c_str(), nullptr);
  // Null alone doesn't tell a failure from a missing entry, so the error is looked at first.
  if (error) return failure(error);
  if (!found) return std::nullopt;
  gsize size = 0;
  const char* bytes = secret_value_get(found, &size);
  // Copied with its size, since a secret may contain NUL bytes, and before the value that owns the
  // bytes is released.
  std::string secret(bytes, size);
  secret_value_unref(found);
  return secret;
}

Result<> SecretService::write(const std::string& name, const std::string& secret) {
  if (!may_run()) return not_running();
  GError* error = nullptr;
  SecretValue* value = secret_value_new(secret.data(), static_cast<gssize>(secret.size()),
                                        "application/octet-stream");
  // An entry with the same target is replaced. The name also serves as the label that password
  // managers show.
  secret_password_store_binary_sync(&schema, SECRET_COLLECTION_DEFAULT, name.c_str(), value,
                                    nullptr, &error, "target", name.c_str(), nullptr);
  // Released before the error is looked at, so that a failure doesn't leak it.
  secret_value_unref(value);
  if (error) return failure(error);
  return {};
}

Result<bool> SecretService::remove(const std::string& name) {
  if (!may_run()) return not_running();
  GError* error = nullptr;
  // False without an error means that there was no such entry.
  bool removed =
      secret_password_clear_sync(&schema, nullptr, &error, "target", name.c_str(), nullptr);
  if (error) return failure(error);
  return removed;
}

}  // namespace platform
