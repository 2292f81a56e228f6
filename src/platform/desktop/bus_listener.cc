#include "platform/desktop/bus_listener.h"

#include "platform/os/message_bus.h"

namespace platform {
namespace {

void hang_up(GCancellable*, GSocketConnection* line) {
  g_socket_shutdown(g_socket_connection_get_socket(line), true, true, nullptr);
}

/// A connection of our own: the one that GIO shares ends the program when the bus goes. `cancel`
/// hangs up, and with that every call fails at once. GIO's greeting, which is the first, knows no
/// other way, and a bus that doesn't answer it would hold the thread for 25 seconds.
GDBusConnection* connect(GBusType type, GCancellable* cancel) {
  if (type == G_BUS_TYPE_SESSION && !has_message_bus()) return nullptr;
  g_autofree char* address = g_dbus_address_get_for_bus_sync(type, cancel, nullptr);
  if (!address) return nullptr;
  g_autoptr(GIOStream) line = g_dbus_address_get_stream_sync(address, nullptr, cancel, nullptr);
  if (!line) return nullptr;
  g_cancellable_connect(cancel, G_CALLBACK(hang_up), g_object_ref(line), g_object_unref);
  return g_dbus_connection_new_sync(
      line, nullptr,
      static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                        G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
      nullptr, cancel, nullptr);
}

}  // namespace

void listen_to_bus(GBusType type, const std::stop_token& stop, const MakeBusListener& make) {
  g_autoptr(GMainContext) context = g_main_context_new();
  g_autoptr(GCancellable) cancel = g_cancellable_new();
  std::stop_callback stopped(stop, [&] {
    g_cancellable_cancel(cancel);
    g_main_context_wakeup(context);
  });
  g_main_context_push_thread_default(context);
  if (g_autoptr(GDBusConnection) bus = connect(type, cancel)) {
    const BusListener listener = make(bus);
    while (!stop.stop_requested() && !g_dbus_connection_is_closed(bus))
      g_main_context_iteration(context, true);
  }
  while (g_main_context_iteration(context, false)) {
  }
  g_main_context_pop_thread_default(context);
}

}  // namespace platform
