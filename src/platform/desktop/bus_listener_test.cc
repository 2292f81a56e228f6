/*
 * Checks that listen_to_bus returns soon after a stop request, even while the bus owes it an
 * answer. SilentBus plays the bus, and the listener finds it through the environment. Clients are
 * let in by the default main context, which the test's thread runs in wait_for_question. The stop
 * is requested only after the question has arrived, so the listener is really waiting by then.
 */
#include "platform/desktop/bus_listener.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <future>
#include <string_view>

#include "platform/os/temporary.h"

namespace platform {
namespace {

/// Lets everybody in, and answers the greeting at most.
class SilentBus {
 public:
  explicit SilentBus(bool greets) : greets_(greets) {
    g_autofree char* guid = g_dbus_generate_guid();
    server_ = g_dbus_server_new_sync(("unix:path=" + folder_.path() + "/bus").c_str(),
                                     G_DBUS_SERVER_FLAGS_NONE, guid, nullptr, nullptr, nullptr);
    g_signal_connect(server_, "new-connection", G_CALLBACK(let_in), this);
    g_dbus_server_start(server_);
    // GIO looks for the session bus in this variable, so it must be set before the listener
    // starts.
    setenv("DBUS_SESSION_BUS_ADDRESS", g_dbus_server_get_client_address(server_), true);
  }
  ~SilentBus() {
    unsetenv("DBUS_SESSION_BUS_ADDRESS");
    g_dbus_server_stop(server_);
    g_object_unref(server_);
    // Needs a client, which is there once wait_for_question has returned.
    g_dbus_connection_close_sync(client_, nullptr, nullptr);
    g_object_unref(client_);
  }

  /// Returns when somebody waits for an answer.
  void wait_for_question() const {
    while (!is_asked_) g_main_context_iteration(nullptr, true);
  }

 private:
  static gboolean let_in(GDBusServer*, GDBusConnection* client, SilentBus* self) {
    self->client_ = G_DBUS_CONNECTION(g_object_ref(client));
    // GIO processes no message of the client before this handler returns, so the filter also sees
    // the first one.
    g_dbus_connection_add_filter(client, take, self, nullptr);
    return true;
  }
  static GDBusMessage* take(GDBusConnection* client, GDBusMessage* message, gboolean is_incoming,
                            void* data) {
    // The filter sees outgoing messages as well, and the greeting has to get through.
    if (!is_incoming) return message;
    auto& self = *static_cast<SilentBus*>(data);
    const std::string_view call = g_dbus_message_get_member(message);
    if (call == "Hello" && self.greets_) {
      g_autoptr(GDBusMessage) greeting = g_dbus_message_new_method_reply(message);
      g_dbus_message_set_body(greeting, g_variant_new("(s)", ":1.1"));
      g_dbus_connection_send_message(client, greeting, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr,
                                     nullptr);
    } else if (call == (self.greets_ ? "GetId" : "Hello")) {
      self.is_asked_ = true;
      // The filter runs on a thread of GIO. Without this call, the test's thread could sleep on in
      // its iteration although `is_asked_` is set.
      g_main_context_wakeup(nullptr);
    }
    // The filter owns the message, and null ends its way here. Passed on, it would get an error
    // from GIO as its answer, and nobody would be waiting.
    g_object_unref(message);
    return nullptr;
  }

  const bool greets_;
  const TemporaryFolder folder_ = TemporaryFolder::create(temporary_folder_path(), "bus").value();
  std::atomic<bool> is_asked_ = false;
  GDBusServer* server_;
  GDBusConnection* client_ = nullptr;
};

BusListener ask_for_id(GDBusConnection* bus) {
  // No cancellable is given, so before the timeout only the end of the connection can end this
  // call.
  g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
      bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "GetId",
      nullptr, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
  return nullptr;
}

TEST(BusListener, StopsAlthoughTheBusNeverAnswers) {
  for (const bool greets : {false, true}) {
    SCOPED_TRACE(greets ? "a call" : "the greeting");
    SilentBus bus(greets);
    std::stop_source stop;
    // Declared after `bus` and `stop`, which the thread uses: the future's destructor waits for
    // the thread before those two go.
    auto listening = std::async(std::launch::async, [&] {
      listen_to_bus(G_BUS_TYPE_SESSION, stop.get_token(), ask_for_id);
    });
    bus.wait_for_question();
    stop.request_stop();
    // By itself GIO gives a call up after 25 seconds.
    EXPECT_EQ(listening.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  }
}

}  // namespace
}  // namespace platform
