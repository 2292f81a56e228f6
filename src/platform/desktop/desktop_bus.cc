/*
 * Talks to the desktop over the session bus with GLib, and blocks the calling thread until there
 * is a result. Showing a file is a single call whose success is the whole result. A dialog takes
 * longer: the function subscribes to the signal that will carry the answer, sends the question,
 * and then iterates a main context of its own until a callback marks an Answer on its stack as
 * arrived. Both callbacks write to that Answer, so the subscriptions end before the function
 * returns.
 */
#include "platform/desktop/desktop_bus.h"

#include <gio/gio.h>

#include <algorithm>
#include <memory>

#include "platform/desktop/drag_drop.h"
#include "platform/os/random.h"

namespace platform {
namespace {

// One deleter for the GLib types in use, chosen by the pointer's type. A GDBusConnection has no
// overload of its own and converts to void*, which releases it as a GObject. A new type that is no
// GObject needs its own overload, or it would end up there too.
struct Drop {
  void operator()(GVariant* value) const { g_variant_unref(value); }
  void operator()(GMainContext* context) const { g_main_context_unref(context); }
  void operator()(GError* error) const { g_error_free(error); }
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Drop>;

/// `out` receives what a call of GLib leaves behind on failure.
struct Failure {
  // Has to be null when its address is passed, because GLib reports an error only into an empty
  // pointer.
  GError* error = nullptr;
  ~Failure() { g_clear_error(&error); }
  std::unexpected<base::Error> result() const {
    return base::fail(base::ErrorKind::Other, error ? error->message : "no answer");
  }
};

// The caller gets a reference of its own to the connection that GLib shares within the process.
// Releasing it doesn't close the bus for others.
base::Result<Owned<GDBusConnection>> connect() {
  Failure failure;
  Owned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &failure.error));
  if (!bus) return failure.result();
  // By default GLib ends the whole process when a connection from g_bus_get_sync is closed by the
  // other side.
  g_dbus_connection_set_exit_on_close(bus.get(), false);  // the terminals need no bus
  return bus;
}

/// What a dialog answered: 0 and the choice, or how it was closed: 1 with its button, 2 otherwise.
struct Answer {
  // Lies outside the codes 0 to 2 that a dialog sends, so it remains in `code` when the wait ended
  // without an answer.
  static constexpr guint32 none = 3;
  bool arrived = false;
  guint32 code = none;
  std::vector<std::string> uris;
};

void answered(GDBusConnection*, const char*, const char*, const char*, const char*,
              GVariant* arguments, void* data) {
  auto& answer = *static_cast<Answer*>(data);
  GVariant* results = nullptr;
  // The @ hands out a new reference to the dictionary, which is why it gets an owner here.
  g_variant_get(arguments, "(u@a{sv})", &answer.code, &results);
  Owned<GVariant> owned(results);
  const char** uris = nullptr;
  // This format allocates the array but borrows the strings from `results`. So they are copied
  // while `owned` lives, and g_free takes the array alone. Without "uris" the list stays empty.
  if (g_variant_lookup(results, "uris", "^a&s", &uris)) {
    for (const char** uri = uris; *uri; ++uri) answer.uris.emplace_back(*uri);
    g_free(uris);
  }
  answer.arrived = true;
}

/// The service is gone, and the dialog with it.
void owner_changed(GDBusConnection*, const char*, const char*, const char*, const char*,
                   GVariant* arguments, void* data) {
  const char *name, *before, *after;
  g_variant_get(arguments, "(&s&s&s)", &name, &before, &after);
  // The signal also comes when the service starts: old owner "" and new owner ":1.42" is ignored,
  // while ":1.42" and "" ends the wait. The code stays `none`, which ask_portal reports as a
  // failure.
  if (!*after) static_cast<Answer*>(data)->arrived = true;
}

/// Where the answer comes, which has to be known before the question is sent.
std::string request_path(GDBusConnection* bus, const std::string& token) {
  // The + 1 skips the colon of the unique name: ":1.42" becomes "1_42", and with the token
  // "corvelab" the path ends in "/request/1_42/corvelab".
  std::string sender = g_dbus_connection_get_unique_name(bus) + 1;
  std::ranges::replace(sender, '.', '_');
  return "/org/freedesktop/portal/desktop/request/" + sender + "/" + token;
}

// The result is a floating reference that the call consumes, so nobody has to release it. Options
// that weren't requested are left out instead of being sent as false or empty.
GVariant* arguments_of(const PortalRequest& request, const std::string& token) {
  GVariantBuilder options;
  g_variant_builder_init(&options, G_VARIANT_TYPE_VARDICT);
  auto add = [&](const char* name, GVariant* value) {
    g_variant_builder_add(&options, "{sv}", name, value);
  };
  add("handle_token", g_variant_new_string(token.c_str()));
  if (request.accept_label)
    add("accept_label", g_variant_new_string(request.accept_label->c_str()));
  if (request.folders) add("directory", g_variant_new_boolean(true));
  if (request.several) add("multiple", g_variant_new_boolean(true));
  // Sent as bytes with a closing zero, not as a string: a path needn't be valid UTF-8, which a
  // D-Bus string has to be.
  if (!request.folder.empty())
    add("current_folder", g_variant_new_bytestring(request.folder.c_str()));
  if (request.name) add("current_name", g_variant_new_string(request.name->c_str()));
  return g_variant_new("(ssa{sv})", request.owner.c_str(), "", &options);
}

}  // namespace

bool show_in_file_manager(const std::string& uri) {
  base::Result<Owned<GDBusConnection>> bus = connect();
  if (!bus) return false;
  const char* uris[] = {uri.c_str(), nullptr};
  Failure failure;
  Owned<GVariant> done(g_dbus_connection_call_sync(
      bus->get(), "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
      "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", uris, ""), nullptr,
      G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &failure.error));
  // The reply carries no values, so its mere presence means success.
  return done != nullptr;
}

base::Result<std::optional<std::vector<std::string>>> ask_portal(const PortalRequest& request) {
  Owned<GDBusConnection> bus = TRY(connect());
  // The random part keeps the answers of different dialogs on paths of their own.
  std::string token = "corvel" + TRY(random_hex(8));

  // Answers come to this thread while it iterates the context.
  Owned<GMainContext> context(g_main_context_new());
  // Comes before the subscriptions, because GLib delivers signals to the context that was the
  // thread's default when they were subscribed. No return may stand between this and the pop.
  g_main_context_push_thread_default(context.get());
  Answer answer;
  // Subscribed before the call, since a quick answer could otherwise pass before anybody listens.
  guint subscriptions[] = {g_dbus_connection_signal_subscribe(
                               bus.get(), portal, "org.freedesktop.portal.Request", "Response",
                               request_path(bus.get(), token).c_str(), nullptr,
                               G_DBUS_SIGNAL_FLAGS_NONE, answered, &answer, nullptr),
                           g_dbus_connection_signal_subscribe(
                               bus.get(), "org.freedesktop.DBus", "org.freedesktop.DBus",
                               "NameOwnerChanged", "/org/freedesktop/DBus", portal,
                               G_DBUS_SIGNAL_FLAGS_NONE, owner_changed, &answer, nullptr)};
  Failure failure;
  // Returns as soon as the portal has accepted the request, not when the dialog closes. The
  // default timeout of -1 therefore limits this call, while the loop after it waits for the user
  // as long as it takes.
  Owned<GVariant> handle(g_dbus_connection_call_sync(
      bus.get(), portal, portal_path, "org.freedesktop.portal.FileChooser", request.method,
      arguments_of(request, token), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &failure.error));
  while (handle && !answer.arrived) g_main_context_iteration(context.get(), true);
  for (guint subscription : subscriptions)
    g_dbus_connection_signal_unsubscribe(bus.get(), subscription);
  // Dispatches what is still queued in the context, without blocking, while `answer` exists.
  while (g_main_context_iteration(context.get(), false)) {
  }
  g_main_context_pop_thread_default(context.get());

  if (!handle) return failure.result();
  if (answer.code == Answer::none)
    return base::fail(base::ErrorKind::Other, "the file dialog failed");
  if (answer.code != 0) return std::nullopt;
  std::vector<std::string> files;
  for (const std::string& uri : answer.uris) {
    for (std::string& file : files_of_uris(uri)) files.push_back(std::move(file));
  }
  return files;
}

}  // namespace platform
